// Reads selector lists such as "view > .title:first-child, #main".
//
// A compound selector is a SelectorFragment; what stands left of it hangs on its relation, so a
// list holds the rightmost compound of each alternative.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "css/parser/token_stream.h"
#include "css/sheet/records.h"

namespace bo {

// Lists under construction; whoever reads many selectors keeps one for all of them.
struct SelectorScratch {
  std::vector<SelectorFragment> fragments;
  std::vector<StrRef> classes;
};

// Uses up the whole range. What it refuses is reported as a warning.
std::optional<Selector> parse_selector(TokenStream& in, SelectorScratch& scratch);

// For a text that is nothing but a selector. A single warning stands for all that is wrong with it.
std::optional<Selector> parse_selector_only(std::string_view text, Warning* refused = nullptr);

// How specific a compound is, with everything that it is related to.
uint16_t weight_of(const SelectorFragment& fragment);

}  // namespace bo
