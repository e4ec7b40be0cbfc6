// Turns the text of a stylesheet into its records.
#pragma once

#include <string_view>

#include "css/sheet/records.h"

namespace bo {

struct ParsedSheet {
  StyleSheet sheet;
  Array<Warning> warnings;
  // All that the sheet's records consist of, apart from their texts, which lie in the sheet's
  // `buf`. None if hooks had a hand in them.
  SheetChunks chunks;
};

// Never fails: what can't be understood is left out and reported. `path` is where the sheet lies in
// the bundle, for the paths that it names. Both texts are UTF-8.
ParsedSheet parse_style_sheet_with_hooks(std::string_view path, std::string_view source,
                                         const CParserHooks* hooks = nullptr);

}  // namespace bo
