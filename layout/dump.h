#pragma once

#include <string>

#include "layout/node.h"

namespace bo::layout {

struct DumpOptions {
  bool recursive = false;  // with everything below the node
  bool layout = false;     // with the boxes of the last layout
  bool style = false;      // with the style groups that a node doesn't share with all others
};

// A text for debugging that looks a little like HTML, without closing tags.
std::string DumpNode(const Node& node, const DumpOptions& options);

}  // namespace bo::layout
