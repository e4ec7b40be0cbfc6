// Block flow: block-level children below each other with collapsing margins, runs of inline ones in
// lines between them. Told for horizontal writing; "start" is the top there, and the left or right
// side in the vertical modes.

#include <algorithm>

#include "layout/compute.h"
#include "layout/lines.h"

namespace bo::layout {
namespace {

// Margins that touch become one: the larger of two with the same sign, the sum of two with
// different ones.
Length Collapse(Length a, Length b) {
  if ((a < 0) != (b < 0)) return a + b;
  return std::abs(a) > std::abs(b) ? a : b;
}

class Flow {
 public:
  Flow(Pass& pass, Node& node, const Request& request, const Box& box);

  void find_content_extent();
  void place_content();
  void close_last_margin();
  Result result() const;
  void finish_positions(const Result& result);

 private:
  bool is_final() const { return request_.kind == RequestKind::Position; }
  Length start_of(const Edges& edges) const {
    return or_zero(flipped_ ? edges.end(block_axis_) : edges.start(block_axis_));
  }
  Length end_of(const Edges& edges) const {
    return or_zero(flipped_ ? edges.start(block_axis_) : edges.end(block_axis_));
  }

  Request request_for_block(const Node& child, const Box& child_box) const;
  Request request_for_unit(const Node& child, const Box& child_box) const;
  std::span<InlineUnit> measure_units(std::span<Node*> nodes);
  template <class OnBlock, class OnUnits>
  void visit_content(OnBlock on_block, OnUnits on_units);

  void place_block(Node& child);
  void place_lines(std::span<InlineUnit> units);
  void settle_margin(Length start_margin);
  Length ascent_of(Length baseline, const Size& size) const;
  void note_baseline(Length position, Length ascent);
  void widen(Length extent) { extent_ = std::max(extent_, extent); }

  void draw_inline_boxes();
  void place_inside_inline_boxes(const Container& container);

  Pass& pass_;
  Node& node_;
  const Request& request_;
  const Box& box_;
  const Axis inline_axis_;
  const Axis block_axis_;
  const bool flipped_;  // the block axis runs from right to left
  const FlowContent content_;

  Size inner_;             // content box, absent where it isn't known
  Length available_ = 0;   // room for the content along the inline axis
  Length extent_ = 0;      // the widest content so far
  Length offset_;          // where the next content goes along the block axis
  Length pending_margin_;  // waits for the content below it
  Length start_margin_;    // of the node, as its parent gets to see it
  Length end_margin_;
  bool measuring_ = false;  // only the extent of the content is looked for
  bool has_content_ = false;
  Length first_baseline_ = kAbsent;  // measured from the start side
};

Flow::Flow(Pass& pass, Node& node, const Request& request, const Box& box)
    : pass_(pass),
      node_(node),
      request_(request),
      box_(box),
      inline_axis_(node.style().is_horizontal() ? Axis::X : Axis::Y),
      block_axis_(across(inline_axis_)),
      flipped_(node.style().other->writing_mode == WritingMode::VerticalRl),
      content_(CollectFlowContent(pass, node)),
      offset_(start_of(box.padding_border)),
      pending_margin_(start_of(box.margin)),
      start_margin_(pending_margin_),
      end_margin_(end_of(box.margin)) {
  const ContentRoom room(request, box);
  inner_ = room.size;
  available_ = room.available[inline_axis_];
}

// --- Requests ---

Request Flow::request_for_block(const Node& child, const Box& child_box) const {
  const Length margins = child_box.margin.sum(inline_axis_);
  Request request = request_for_unit(child, child_box);
  if (!present(request.size[inline_axis_]))
    request.size[inline_axis_] =
        child_box.limits.clamp(inline_axis_, inner_[inline_axis_] - margins);
  request.in_block = true;
  return request;
}

Request Flow::request_for_unit(const Node& child, const Box& child_box) const {
  Request request;
  request.size = child_box.limits.clamp(SpecifiedSize(child, inner_, child_box));
  request.available[inline_axis_] =
      child_box.limits.clamp(inline_axis_, available_ - child_box.margin.sum(inline_axis_));
  request.parent_inner = inner_;
  request.kind = measuring_ ? RequestKind::Size : request_.kind;
  return request;
}

std::span<InlineUnit> Flow::measure_units(std::span<Node*> nodes) {
  const std::span<InlineUnit> units = pass_.arena.make<InlineUnit>(nodes.size());
  for (size_t i = 0; i < nodes.size(); ++i) {
    const Box unit_box = ResolveBox(*nodes[i], inner_);
    const Request request = request_for_unit(*nodes[i], unit_box);
    units[i] = {nodes[i], unit_box.margin, Compute(pass_, *nodes[i], request), {}};
    // The text around a unit of several lines goes on at its last one.
    Result& result = units[i].result;
    result.first_baseline = result.last_baseline;
    // Lines begin at the start side, which is told as the left one.
    if (!flipped_) continue;
    std::swap(units[i].margin.start(block_axis_), units[i].margin.end(block_axis_));
    result.first_baseline[block_axis_] = ascent_of(result.first_baseline[block_axis_], result.size);
  }
  return units;
}

// --- Steps ---

template <class OnBlock, class OnUnits>
void Flow::visit_content(OnBlock on_block, OnUnits on_units) {
  const auto is_block_level = [](const Node* node) { return IsBlockLevel(*node); };
  const std::span<Node*> nodes = content_.nodes;
  for (auto next = nodes.begin(); next != nodes.end();) {
    if (is_block_level(*next)) {
      on_block(**next++);
      continue;
    }
    const auto end = std::find_if(next, nodes.end(), is_block_level);
    on_units(measure_units({next, end}));
    next = end;
  }
}

// A node of free extent shrinks to its content: the widest block, or the longest line without
// breaks.
void Flow::find_content_extent() {
  if (present(inner_[inline_axis_])) return;
  measuring_ = true;
  visit_content(
      [&](Node& child) {
        const Box child_box = ResolveBox(child, inner_);
        const Request request = request_for_block(child, child_box);
        const bool known = present(request.size[inline_axis_]) && !child.measure;
        const Size size = known ? request.size : Compute(pass_, child, request).size;
        widen(size[inline_axis_] + child_box.margin.sum(inline_axis_));
      },
      [&](std::span<InlineUnit> units) {
        widen(LayoutLines(units, inline_axis_, kAbsent, TextAlign::Start)[inline_axis_]);
      });
  measuring_ = false;

  const Length edges = box_.padding_border.sum(inline_axis_);
  const Length outer = box_.limits.clamp(inline_axis_, extent_ + edges);
  // Taken from the clamped size only when that differs: rounding could break a line that fits.
  if (outer != extent_ + edges) extent_ = outer - edges;
  inner_[inline_axis_] = available_ = extent_;
}

void Flow::place_content() {
  visit_content([&](Node& child) { place_block(child); },
                [&](std::span<InlineUnit> units) { place_lines(units); });
}

void Flow::place_block(Node& child) {
  const Box child_box = ResolveBox(child, inner_);
  const Result answer = Compute(pass_, child, request_for_block(child, child_box));
  settle_margin(start_of(answer.margin));
  pending_margin_ = end_of(answer.margin);

  if (is_final()) {
    const Edges& margin = child_box.margin;
    const bool centred = !present(margin.start(inline_axis_)) && !present(margin.end(inline_axis_));
    Point origin;
    origin[block_axis_] = offset_;
    origin[inline_axis_] = box_.padding_border.start(inline_axis_) +
                           (centred ? (inner_[inline_axis_] - answer.size[inline_axis_]) / 2
                                    : or_zero(margin.start(inline_axis_)));
    SetOrigin(child, origin);
    note_baseline(offset_, ascent_of(answer.first_baseline[block_axis_], answer.size));
  }
  offset_ += answer.size[block_axis_];
  widen(answer.size[inline_axis_] + child_box.margin.sum(inline_axis_));
}

void Flow::place_lines(std::span<InlineUnit> units) {
  const Size lines =
      LayoutLines(units, inline_axis_, inner_[inline_axis_], node_.style().other->text_align);
  settle_margin(0);
  pending_margin_ = 0;

  if (is_final()) {
    for (const InlineUnit& unit : units) {
      Point origin = unit.position;
      origin[inline_axis_] += box_.padding_border.start(inline_axis_);
      origin[block_axis_] += offset_;
      SetOrigin(*unit.node, origin);
      note_baseline(origin[block_axis_], unit.result.first_baseline[block_axis_]);
    }
  }
  offset_ += lines[block_axis_];
  widen(lines[inline_axis_]);
}

// Puts the margin between the content so far and the next one. Above the first one there is only
// the node's own margin, which lies outside.
void Flow::settle_margin(Length start_margin) {
  const Length between = Collapse(pending_margin_, start_margin);
  const bool collapses_through = request_.in_block && start_of(box_.padding_border) == 0;
  if (has_content_)
    offset_ += between;
  else if (!collapses_through)
    offset_ += start_margin;
  else if (between > 0)
    start_margin_ = between;
  has_content_ = true;
}

// From the start side; nodes tell their baselines from the top or left.
Length Flow::ascent_of(Length baseline, const Size& size) const {
  return flipped_ ? size[block_axis_] - baseline : baseline;
}

void Flow::note_baseline(Length position, Length ascent) {
  if (!present(first_baseline_)) first_baseline_ = position + ascent;
}

// The margin below the last content lies inside the node, or joins the node's own margin when
// nothing stands between the two.
void Flow::close_last_margin() {
  if (!has_content_) return;
  const Length height = offset_ - start_of(box_.padding_border);
  const Length min = box_.limits.min[block_axis_], max = box_.limits.max[block_axis_];
  const bool fills_limits = !(height > max) && !(height < min && !present(max));
  const bool open_end = !present(request_.size[block_axis_]) && end_of(box_.padding_border) == 0;
  if (request_.in_block && open_end && (start_of(box_.padding_border) != 0 || fills_limits))
    end_margin_ = Collapse(pending_margin_, end_margin_);
  else
    offset_ += pending_margin_;
}

Result Flow::result() const {
  Size free;
  free[inline_axis_] = extent_ + box_.padding_border.sum(inline_axis_);
  free[block_axis_] = offset_ + end_of(box_.padding_border);

  Result result;
  for (const Axis axis : kAxes)
    result.size[axis] = box_.limits.clamp(axis, or_else(request_.size[axis], free[axis]));
  const Length extent = result.size[block_axis_];
  const Length baseline = !present(first_baseline_) ? extent
                          : flipped_                ? extent - first_baseline_
                                                    : first_baseline_;
  result.first_baseline[block_axis_] = result.last_baseline[block_axis_] = baseline;

  result.margin = box_.margin.absent_as_zero();
  result.margin.start(block_axis_) = flipped_ ? end_margin_ : start_margin_;
  result.margin.end(block_axis_) = flipped_ ? start_margin_ : end_margin_;
  return result;
}

// --- Final positions ---

void Flow::finish_positions(const Result& result) {
  if (flipped_) {
    for (Node* node : content_.nodes) {
      const Rect& rect = node->unit.result;
      SetOrigin(*node, {result.size.width - rect.origin.x - rect.size.width, rect.origin.y});
    }
  }
  draw_inline_boxes();
  const Container container{node_, result, box_};
  PlaceSpecialChildren(pass_, container, node_, {});
  place_inside_inline_boxes(container);
}

// Gives every inline box the bounds of its content, which is relative to the block until then.
void Flow::draw_inline_boxes() {
  for (auto box = content_.boxes.rbegin(); box != content_.boxes.rend(); ++box) {
    Node& node = *box->node;
    Length left = kAbsent, right = kAbsent, top = kAbsent, bottom = kAbsent;
    for (const Node* child : node.children()) {
      const Rect& rect = child->unit.result;
      if (!IsInFlow(*child) || !(rect.size.width > 0 && rect.size.height > 0)) continue;
      left = std::fmin(left, rect.origin.x);
      right = std::fmax(right, rect.origin.x + rect.size.width);
      top = std::fmin(top, rect.origin.y);
      bottom = std::fmax(bottom, rect.origin.y + rect.size.height);
    }
    node.unit.cache.drop_position();
    node.has_new_layout = true;
    node.unit.result = {};
    if (present(left)) node.unit.result = {{left, top}, {right - left, bottom - top}};
    SaveEdges(node, ResolveBox(node, inner_));
    const Point origin = node.unit.result.origin;
    for (Node* child : node.children()) {
      if (!IsInFlow(*child)) continue;
      const Point old = child->unit.result.origin;
      SetOrigin(*child, {old.x - origin.x, old.y - origin.y});
    }
  }
}

void Flow::place_inside_inline_boxes(const Container& container) {
  for (InlineBox& box : content_.boxes) {
    box.origin = box.node->unit.result.origin;
    if (box.parent != InlineBox::kBlock) {
      const Point parent_origin = content_.boxes[box.parent].origin;
      box.origin = {box.origin.x + parent_origin.x, box.origin.y + parent_origin.y};
    }
    PlaceSpecialChildren(pass_, container, *box.node, box.origin);
  }
}

}  // namespace

Result LayoutFlow(Pass& pass, Node& node, const Request& request, const Box& box) {
  const Arena::Scope scope(pass.arena);
  Flow flow(pass, node, request, box);
  flow.find_content_extent();
  flow.place_content();
  flow.close_last_margin();
  const Result result = flow.result();
  if (request.kind == RequestKind::Position) flow.finish_positions(result);
  return result;
}

}  // namespace bo::layout
