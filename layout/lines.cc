/*
 * Turns the children of a block into flat lists and places inline units in lines.
 * CollectFlowContent gathers the nodes in flow and looks through inline boxes, whose children join
 * the flow of the block; its lists live in the arena of the pass. LayoutLines needs units whose
 * results and margins are filled in, and writes their positions in place. FillLine cuts one line
 * after another off the front, then a second pass shifts the units, since alignment depends on the
 * widest line.
 */
#include "layout/lines.h"

#include <algorithm>
#include <vector>

namespace bo::layout {
namespace {

bool IsInlineBox(const Node& node) {
  const Display display = node.style().box->display;
  // A node with a measure callback has content of its own, so it is collected as a node whatever
  // its display.
  return !node.measure && (display == Display::Inline || display == Display::Grid);
}

template <class T>
std::span<T> CopyToArena(Arena& arena, const std::vector<T>& items) {
  const std::span<T> copy = arena.make<T>(items.size());
  std::copy(items.begin(), items.end(), copy.begin());
  return copy;
}

struct Line {
  std::span<InlineUnit> units;
  Length extent = 0;    // along the line, margins included
  Length height = 0;    // across it
  Length baseline = 0;  // the lowest one of its units
};

// Inline boxes may nest as deep as the input likes, so the boxes found so far are the stack.
FlowContent OpenInlineBoxes(Arena& arena, const Node& block) {
  std::vector<Node*> nodes;
  std::vector<InlineBox> boxes;
  size_t next_child_of_block = 0;
  for (int open = InlineBox::kBlock;;) {
    const bool in_block = open == InlineBox::kBlock;
    const std::vector<Node*>& children = (in_block ? block : *boxes[open].node).children();
    size_t& next = in_block ? next_child_of_block : boxes[open].next_child;
    if (next == children.size()) {
      if (in_block) break;
      // The box is done and its parent goes on after it: children a, box(b), c give the nodes a,
      // b, c.
      open = boxes[open].parent;
      continue;
    }
    // Step past the child before the push_back below: `next` may refer into `boxes`, whose
    // elements can move when it grows.
    Node* const child = children[next++];
    if (!IsInFlow(*child)) continue;
    if (IsInlineBox(*child)) {
      boxes.push_back({child, open, 0, {}});
      open = static_cast<int>(boxes.size()) - 1;
    } else {
      nodes.push_back(child);
    }
  }
  return {CopyToArena(arena, nodes), CopyToArena(arena, boxes)};
}

// Fills a line from the front of `units` and puts its units side by side.
Line FillLine(std::span<InlineUnit> units, Axis inline_axis, Length room, Length offset) {
  const Axis block_axis = across(inline_axis);
  Line line;
  size_t count = 0;
  for (InlineUnit& unit : units) {
    const Edges margin = unit.margin.absent_as_zero();
    const Length extent = unit.result.size[inline_axis] + margin.sum(inline_axis);
    // The first unit is taken even if it is too wide, so a line is never empty and LayoutLines
    // always advances. In a room of 100, units of 60, 30 and 20 break before the third, which
    // would reach 110.
    if (count > 0 && !fits(line.extent + extent, room)) break;
    unit.position[inline_axis] = line.extent + margin.start(inline_axis);
    unit.position[block_axis] = offset + margin.start(block_axis);
    line.extent += extent;
    line.height = std::max(line.height, unit.result.size[block_axis] + margin.sum(block_axis));
    line.baseline = std::max(line.baseline, unit.result.first_baseline[block_axis]);
    ++count;
  }
  line.units = units.first(count);
  return line;
}

Length LineShift(TextAlign align, Length free) {
  switch (align) {
    case TextAlign::Right:
    case TextAlign::End:
      return free;
    case TextAlign::Center:
      return free / 2;
    default:
      return 0;
  }
}

}  // namespace

bool IsInFlow(const Node& node) {
  return node.style().box->display != Display::None && !IsOutOfFlow(node);
}

bool IsBlockLevel(const Node& node) {
  const Display display = node.style().box->display;
  return display == Display::Block || display == Display::Flex || display == Display::FlowRoot;
}

FlowContent CollectFlowContent(Pass& pass, const Node& block) {
  const std::vector<Node*>& children = block.children();
  if (std::any_of(children.begin(), children.end(),
                  [](const Node* child) { return IsInlineBox(*child) && IsInFlow(*child); }))
    return OpenInlineBoxes(pass.arena, block);

  const std::span<Node*> nodes = pass.arena.make<Node*>(children.size());
  const auto end = std::copy_if(children.begin(), children.end(), nodes.begin(),
                                [](const Node* child) { return IsInFlow(*child); });
  return {nodes.first(static_cast<size_t>(end - nodes.begin())), {}};
}

Size LayoutLines(std::span<InlineUnit> units, Axis inline_axis, Length room, TextAlign align) {
  const Axis block_axis = across(inline_axis);
  std::vector<Line> lines;
  Size all;
  for (std::span<InlineUnit> rest = units; !rest.empty();) {
    const Line line = FillLine(rest, inline_axis, room, all[block_axis]);
    rest = rest.subspan(line.units.size());
    all[inline_axis] = std::max(all[inline_axis], line.extent);
    all[block_axis] += line.height;
    lines.push_back(line);
  }

  // Text that already fills the room in one line stays as it is in the others as well.
  const bool aligned = all[inline_axis] < room;
  for (const Line& line : lines) {
    // With an absent room the comparison above is false, so no NaN gets into the positions here.
    const Length shift = aligned ? LineShift(align, room - line.extent) : 0;
    for (InlineUnit& unit : line.units) {
      unit.position[inline_axis] += shift;
      // Baselines meet at the lowest one: with 12 and 20 in a line, the first unit moves by 8.
      unit.position[block_axis] += line.baseline - unit.result.first_baseline[block_axis];
    }
  }
  // A given room is the answer even if the lines are narrower or overflow it; without one the
  // widest line counts.
  if (present(room)) all[inline_axis] = room;
  return all;
}

}  // namespace bo::layout
