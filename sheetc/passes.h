#pragma once

#include "sheetc/syntax_tree.h"

namespace sheetc {

// Prepares a parsed stylesheet for the output: class and element names, rpx lengths and urls get
// their replacements, rules for the component's host element are marked, ":root" is left out, and a
// selector that components may not use is noted in the tree. With `debug`, every rule and every
// converted declaration also gets declarations that name their source.
void MarkGood(Tree& tree, bool debug);

}  // namespace sheetc
