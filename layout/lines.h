#pragma once
// The content of a block: which nodes take part in its flow, and how inline ones form lines.

#include <span>

#include "css/values/keywords.h"
#include "layout/compute.h"

namespace bo::layout {

// An inline node without content of its own. Its children flow in the block around it, and its box
// is drawn around theirs afterwards.
struct InlineBox {
  static constexpr int kBlock = -1;

  Node* node;
  int parent;         // the inline box that holds it, or kBlock
  size_t next_child;  // while the content is collected
  Point origin;       // relative to the block
};

struct FlowContent {
  std::span<Node*> nodes;      // in document order, those inside inline boxes included
  std::span<InlineBox> boxes;  // each before the ones inside it
};

FlowContent CollectFlowContent(Pass& pass, const Node& block);

bool IsInFlow(const Node& node);
// Block-level nodes stand alone, the others side by side in lines.
bool IsBlockLevel(const Node& node);

struct InlineUnit {
  Node* node;
  Edges margin;
  Result result;
  Point position;  // relative to the first line
};

// Breaks the units into lines of the given room along `inline_axis` (a single line when it is
// absent), aligns them and answers the size of all lines.
Size LayoutLines(std::span<InlineUnit> units, Axis inline_axis, Length room, TextAlign align);

}  // namespace bo::layout
