#pragma once

#include <vector>

#include "tarnwell/css/stylesheet.h"

namespace bo {
struct StyleSheet;
struct Selector;
}  // namespace bo

namespace tarnwell::css {

// The stylesheet engine's records as the renderer's rules; nothing of the records is needed
// afterwards.
base::RefPtr<const CSSStyleSheet> CreateStyleSheet(const bo::StyleSheet& sheet);
std::vector<Selector> ConvertSelectors(const bo::Selector& selectors);

}  // namespace tarnwell::css
