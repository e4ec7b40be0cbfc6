// Boxes that don't just stay where the flow or the flex layout puts them.

#include "layout/compute.h"

namespace bo::layout {
namespace {

Edges ResolveInsets(const Node& node, Size base) {
  const PositionStyle& style = *node.style().position;
  const BOResolveCalcFunc calc = node.resolve_calc;
  return {style.left.resolve(base.width, calc), style.right.resolve(base.width, calc),
          style.top.resolve(base.height, calc), style.bottom.resolve(base.height, calc)};
}

void ShiftRelative(Node& node, Size padding_box) {
  const Edges insets = ResolveInsets(node, padding_box);
  Point origin = node.unit.result.origin;
  for (const Axis axis : kAxes)
    origin[axis] += or_else(insets.start(axis), -or_zero(insets.end(axis)));
  SetOrigin(node, origin);
}

// What a box out of flow is placed in, told in the coordinates of its container's border box. For a
// fixed box that is the viewport, whose coordinates are recorded as they are.
struct Area {
  Point origin;
  Size size;
  Edges padding;
};

Area AreaFor(const Pass& pass, const Container& container, bool fixed) {
  if (fixed) return {{}, pass.viewport, {}};
  const Edges& border = container.box.border;
  const Edges& edges = container.box.padding_border;
  Area area{{border.left, border.top}, container.result.size, {}};
  for (const Axis axis : kAxes) {
    area.size[axis] -= border.sum(axis);
    area.padding.start(axis) = edges.start(axis) - border.start(axis);
    area.padding.end(axis) = edges.end(axis) - border.end(axis);
  }
  return area;
}

// Lays the node out at its final size: between two insets it fills the space, otherwise it sizes
// itself by its style or its content.
Result LayoutOutOfFlow(Pass& pass, Node& node, const Area& area, const Edges& insets,
                       const Box& box) {
  const Size specified = SpecifiedSize(node, area.size, box);
  Request request;
  request.parent_inner = area.size;
  for (const Axis axis : kAxes) {
    const Length between = area.size[axis] - insets.sum(axis) - box.margin.sum(axis);
    const bool stretched = present(insets.start(axis)) && present(insets.end(axis));
    request.size[axis] =
        box.limits.clamp(axis, or_else(specified[axis], stretched ? between : kAbsent));
    request.available[axis] = box.limits.clamp(axis, between);
  }
  if (!request.size.both_present()) request.size = Compute(pass, node, request).size;
  request.kind = RequestKind::Position;
  return Compute(pass, node, request);
}

// Without an inset the box stands where the first content of the container would.
Length StaticPosition(const Container& container, const Node& node, const Result& result,
                      const Area& area, Axis axis) {
  const Length start = area.origin[axis] + area.padding.start(axis);
  const Length free = area.size[axis] - area.padding.sum(axis) - result.size[axis];
  const Display display = container.node.style().box->display;
  if (display != Display::Flex && display != Display::InlineFlex) return start;

  const FlexAxes axes(container.node);
  if (axis == axes.main) {
    const Length offset = JustifySingleItem(container.node, free);
    return start + (axes.main_reversed ? free - offset : offset);
  }
  const AlignSelf align = ResolvedAlignSelf(node, container.node.style().flex->align_items);
  if (align == AlignSelf::Baseline)
    return container.result.first_baseline[axis] - result.first_baseline[axis];
  return start + AlignSelfOffset(align, free);
}

void PlaceOutOfFlow(Pass& pass, const Container& container, Node& node, Point holder_origin) {
  const bool fixed = node.style().position->position == Position::Fixed;
  const Area area = AreaFor(pass, container, fixed);
  const Edges insets = ResolveInsets(node, area.size);
  const Box box = ResolveBox(node, area.size);
  const Result result = LayoutOutOfFlow(pass, node, area, insets, box);

  Point origin;
  for (const Axis axis : kAxes) {
    const Length start = insets.start(axis), end = insets.end(axis);
    const Length start_margin = box.margin.start(axis), end_margin = box.margin.end(axis);
    const Length free = area.size[axis] - insets.sum(axis) - result.size[axis];
    if (present(start) && present(end) && !present(start_margin) && !present(end_margin))
      origin[axis] = area.origin[axis] + start + free / 2;
    else if (present(start))
      origin[axis] = area.origin[axis] + start;
    else if (present(end))
      origin[axis] = area.origin[axis] + free;
    else
      origin[axis] = StaticPosition(container, node, result, area, axis);
    origin[axis] += or_else(start_margin, -or_zero(end_margin));
    if (!fixed) origin[axis] -= holder_origin[axis];
  }
  SetOrigin(node, origin);
}

}  // namespace

bool IsOutOfFlow(const Node& node) {
  const Position position = node.style().position->position;
  return position != Position::Static && position != Position::Relative;
}

void PlaceSpecialChildren(Pass& pass, const Container& container, const Node& holder,
                          Point holder_origin) {
  Size padding_box;
  for (const Axis axis : kAxes)
    padding_box[axis] = container.result.size[axis] - container.box.border.sum(axis);

  for (Node* child : holder.children()) {
    const Style& style = child->style();
    if (style.box->display == Display::None)
      HideSubtree(*child);
    else if (!style.position.is_private())
      continue;
    else if (IsOutOfFlow(*child))
      PlaceOutOfFlow(pass, container, *child, holder_origin);
    else if (style.position->position == Position::Relative)
      ShiftRelative(*child, padding_box);
  }
}

// --- Rows of views that scroll ---

namespace {

// Of a row that fills the column neither way; `size` and `room` know one way each. Its length stays
// open where the last layout finds it as well.
Size SizeByContent(Pass& pass, Node& row, const Box& box, Size size, Size room, Size view) {
  const Axis main = present(room.width) ? Axis::Y : Axis::X, cross = across(main);
  Request request{.size = size, .available = room, .parent_inner = view};
  Size content = Compute(pass, row, request).size;
  const Style& style = row.style();
  const bool has_ratio = present(style.aspect_ratio());
  if (!present(size[main]) && (has_ratio || main == Axis::X)) {
    // Words need more lines where limits leave them less room.
    size[main] = request.size[main] = box.limits.clamp(main, content[main]);
    content = Compute(pass, row, request).size;
  }
  size[cross] = has_ratio ? style.by_ratio(cross, size[main]) : content[cross];
  if (!has_ratio && cross == Axis::X) size.width = std::min(size.width, room.width);
  return size;
}

}  // namespace

void LayoutRow(Pass& pass, Node& row, Size available, Size view, AlignItems align_items) {
  pass.root = &row;
  const Position position = row.style().position->position;
  if (position == Position::Absolute) {
    const Node content{};
    Result content_box;
    content_box.size = view;
    return PlaceOutOfFlow(pass, {content, content_box, {}}, row, {});
  }

  const Axis main = present(available.width) ? Axis::Y : Axis::X, cross = across(main);
  const Style& style = row.style();
  const Box box = ResolveBox(row, view);
  const Size specified = box.limits.clamp(SpecifiedSize(row, view, box));
  const AlignSelf align = ResolvedAlignSelf(row, align_items);
  const bool stretches = IsStretch(align);
  // In the column it is as long as its ratio wants, or else its content.
  Length length = specified[main];
  if (!present(length)) {
    const Length breadth = style.length(cross).resolve(view[cross], row.resolve_calc);
    const Length given = or_else(breadth, stretches ? available[cross] : kAbsent);
    length = box.limits.clamp(main, style.by_ratio(main, given));
  }
  Size room = available;
  // Between automatic margins, or at a side of the column, a box is as large as its content.
  const bool fills =
      stretches && present(box.margin.start(cross)) && present(box.margin.end(cross));
  if (!fills && !present(specified[cross])) {
    const Length margins = box.margin.sum(cross);
    const Size size = SizeByContent(pass, row, box, SizeAt(main, length, kAbsent),
                                    SizeAt(cross, available[cross] - margins, kAbsent), view);
    length = size[main];
    room[cross] = size[cross] + margins;
  }
  if (present(length)) room[main] = length + box.margin.sum(main);
  const Size size = LayoutRoot(pass, row, room, view);

  Point origin = row.unit.result.origin;
  for (const Axis axis : kAxes) {
    const Length free = available[axis] - size[axis] - box.margin.sum(axis);
    if (!(free > 0)) continue;  // Also where the room has no end.
    if (!present(box.margin.start(axis)))
      origin[axis] += present(box.margin.end(axis)) ? free : free / 2;
    else if (axis == cross && present(box.margin.end(axis)))
      origin[axis] += AlignSelfOffset(align, free);
  }
  SetOrigin(row, origin);
  if (position == Position::Relative) ShiftRelative(row, view);
}

}  // namespace bo::layout
