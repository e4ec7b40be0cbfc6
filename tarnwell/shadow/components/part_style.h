#pragma once

#include <string>
#include <string_view>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"

namespace tarnwell {

class ShadowTree;

// A part of an element that has no node, as the placeholder of a field: what it can show, and how
// it looks without a word.
struct StyledPart {
  base::RefPtr<const ComputedStyle> defaults;
  PropertySet properties;
  std::string_view unsupported;  // What the developer is told ahead of another property's name.
};

// Its look from a text of declarations. What the text doesn't name is as by default; what it does
// name stands in declared(). `font_size` is what em means.
base::RefPtr<const ComputedStyle> ResolvePartStyle(ShadowTree& tree, const StyledPart& part,
                                                   const std::string& text, float font_size);

}  // namespace tarnwell
