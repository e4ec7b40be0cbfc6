// Flex containers. All sizes are border boxes unless they are called inner.

#include <algorithm>
#include <cmath>

#include "layout/compute.h"

namespace bo::layout {
namespace {

// Kept small: a list may have thousands of them, and every step walks through all.
struct FlexItem {
  Node* node;
  Edges margin;  // absent where it is "auto" and has got no space yet
  Limits limits;
  Length main_edges;       // padding and border along the main axis
  Length specified_cross;  // absent if it isn't
  Length grow;
  Length shrink;
  int32_t order;
  AlignSelf align;
  bool stretches;    // as wide or high as its line
  bool on_baseline;  // aligned with the text of other items

  // Not clamped, so it may lie outside the limits. The flexing steps compare it with main_size to
  // see which limit has already cut in.
  Length base;         // main size before it flexes
  Length main_size;    // and after
  // The gap to the item before it, or to the start of the line for the first one. place_items adds
  // these up along the line.
  Length main_offset;  // free space before the item
  // Counted from the start side of the line and added to the margin there. It stays 0 when an auto
  // margin takes up the space instead.
  Length cross_offset;

  Size size;  // as laid out
  Point first_baseline;
  Point last_baseline;

  Length outer_main_size(Axis main) const { return main_size + margin.sum(main); }
  Length outer_cross_size(Axis cross) const { return size[cross] + margin.sum(cross); }
  // An item that waits for its line gets here twice: find_cross_sizes stores a provisional size,
  // and stretch_items replaces it.
  void set_result(const Result& result) {
    size = result.size;
    first_baseline = result.first_baseline;
    last_baseline = result.last_baseline;
  }
};

// A line is a view into the container's items, not a copy. Sorting must therefore be over before
// lines are made, and what is changed through a line shows up in the whole list as well.
struct FlexLine {
  std::span<FlexItem> items;
  Length cross_size = 0;
};

// Free space before the first of `count` things in a row, and between two of them.
struct Spacing {
  Length first = 0;
  Length between = 0;
};

// Three items with 60 to spare get 0 before the first and 30 between them. A single item has no
// gap to fill, and the check also avoids a division by zero.
Spacing SpaceBetween(Length free, size_t count) {
  return {0, count > 1 ? free / Length(count - 1) : 0};
}
// Every item gets an equal share, half of it on either side: 60 for three items makes 10 at the
// start and 20 between. The count must not be zero; lines without items are skipped by the caller,
// and a container has at least one line.
Spacing SpaceAround(Length free, size_t count) {
  return {free / Length(count) / 2, free / Length(count)};
}
// All gaps are equal, including the two at the ends: 60 for three items makes four gaps of 15.
Spacing SpaceEvenly(Length free, size_t count) {
  return {free / Length(count + 1), free / Length(count + 1)};
}

// The result is measured from the side where the main axis starts. That is why left and right
// depend on the direction: with 40 to spare in a reversed row, left puts all 40 before the first
// item, which stands at the right.
Spacing JustifyContentSpacing(JustifyContent justify, bool reversed, Length free, size_t count) {
  switch (justify) {
    case JustifyContent::FlexStart:
    case JustifyContent::Start:
    case JustifyContent::Stretch:
    case JustifyContent::Baseline:
      return {};
    case JustifyContent::FlexEnd:
    case JustifyContent::End:
      return {free, 0};
    case JustifyContent::Left:
      return {reversed ? free : 0, 0};
    case JustifyContent::Right:
      return {reversed ? 0 : free, 0};
    case JustifyContent::Center:
      return {free / 2, 0};
    case JustifyContent::SpaceBetween:
      return SpaceBetween(free, count);
    case JustifyContent::SpaceAround:
      return SpaceAround(free, count);
    case JustifyContent::SpaceEvenly:
      return SpaceEvenly(free, count);
  }
  // A value that no case names packs the items at the start.
  return {};
}

// Stretch yields no gaps here because size_lines has already given the spare space to the lines
// themselves.
Spacing AlignContentSpacing(AlignContent align, Length free, size_t count) {
  switch (align) {
    case AlignContent::Normal:
    case AlignContent::Start:
    case AlignContent::Stretch:
    case AlignContent::FlexStart:
    case AlignContent::Baseline:
      return {};
    case AlignContent::End:
    case AlignContent::FlexEnd:
      return {free, 0};
    case AlignContent::Center:
      return {free / 2, 0};
    case AlignContent::SpaceBetween:
      return SpaceBetween(free, count);
    case AlignContent::SpaceAround:
      return SpaceAround(free, count);
    case AlignContent::SpaceEvenly:
      return SpaceEvenly(free, count);
  }
  return {};
}

// Grows or shrinks the items of a line from their base sizes until they fill `room`. Those that hit
// one of their limits keep it, and the others share what is left. Hits of minimum and maximum in
// the same round both count, as authors of mini-apps know it; a browser would first look at the
// larger sum.
void FlexItemsToFill(std::span<FlexItem> items, Axis main, Length room, Arena& arena) {
  const Arena::Scope scope(arena);
  Length used = 0;
  for (FlexItem& item : items) {
    // Without a definite room this clamped size is the final one. Otherwise the sum of these sizes
    // decides the direction below, and the flexing starts again from the unclamped base.
    item.main_size = item.limits.clamp(main, item.base);
    used += item.outer_main_size(main);
  }
  if (!present(room)) return;
  // Chosen once for the line. Items that get frozen later change the free space but not the
  // direction.
  const bool grows = room > used;

  std::span<FlexItem*> flexible = arena.make<FlexItem*>(items.size());
  size_t count = 0;
  Length frozen_space = 0, flexible_space = 0;
  for (FlexItem& item : items) {
    const bool rigid = item.grow == 0 && item.shrink == 0;
    // An item whose maximum lies below its base can't grow, and one whose minimum lies above its
    // base can't shrink. They keep the clamped size from the start and take no part in the rounds.
    if (rigid || (grows ? item.base > item.main_size : item.base < item.main_size)) {
      frozen_space += item.outer_main_size(main);
    } else {
      flexible[count++] = &item;
      flexible_space += item.base + item.margin.sum(main);
    }
  }
  // Kept from before the first round, since factors that add up to less than 1 claim a part of
  // this space and not of what later rounds have left.
  const Length initial_free = room - frozen_space - flexible_space;

  // A round that changes something freezes at least one item, so the loop ends. With a room of 300
  // and three items of base 0 and grow 1, the first limited to 50, round one wants 100 for each
  // and freezes the first at 50; round two splits the other 250 into 125 and 125.
  for (bool changed = true; changed && count > 0;) {
    flexible_space = 0;
    Length factors = 0, weights = 0;
    // Growing goes by the factor alone, shrinking by factor times inner base size, so that large
    // items give up more. Bases of 200 and 100 without edges in a room of 240 have 60 too much:
    // they lose 40 and 20 and end at 160 and 80. The lower bound of 0 keeps an item whose edges
    // exceed its base from getting a negative weight.
    const auto weight = [&](const FlexItem& item) {
      const Length inner_base = item.base - item.main_edges;
      return grows ? item.grow : item.shrink * std::max(inner_base, Length(0));
    };
    for (const FlexItem* item : flexible.first(count)) {
      flexible_space += item->base + item->margin.sum(main);
      factors += grows ? item->grow : item->shrink;
      weights += weight(*item);
    }
    Length free = room - frozen_space - flexible_space;
    // A lone item with grow 0.5 and 100 to spare takes 50. Free space is negative when shrinking,
    // so the value closer to zero is the larger one there.
    if (factors < 1) {  // a part of the space stays free
      const Length part = factors * initial_free;
      free = grows ? std::min(part, free) : std::max(part, free);
    }

    changed = false;
    size_t still_flexible = 0;
    for (FlexItem* item : flexible.first(count)) {
      // Computed from the base in every round, so nothing adds up from earlier ones. When no item
      // has a weight they stay at their bases, and 0 is not divided by 0.
      const Length wanted = item->base + (weights > 0 ? free * (weight(*item) / weights) : 0);
      item->main_size = item->limits.clamp(main, wanted);
      // The exact comparison works because clamping leaves a value within the limits untouched.
      // The list is compacted in place, which is fine as the write position never overtakes the
      // read position.
      if (item->main_size == wanted) {
        flexible[still_flexible++] = item;
      } else {
        frozen_space += item->outer_main_size(main);
        changed = true;
      }
    }
    count = still_flexible;
  }
}

// Holds the state of one container's layout. Each step reads what earlier ones stored, so the
// order in LayoutFlex matters: the steps up to size_lines find the sizes, the later ones need
// those to position items. The request and box are kept by reference and the lists live in the
// arena, so the object must not outlive any of them.
class Flex {
 public:
  Flex(Pass& pass, Node& node, const Request& request, const Box& box);

  void collect_items();
  void break_lines();
  void resolve_flexible_sizes();
  void find_cross_sizes();
  void size_lines();
  Result size_result() const;

  void stretch_items();
  void share_main_space();
  void share_cross_space();
  Result place_items();

 private:
  const FlexStyle& style() const { return *node_.style().flex; }
  bool wraps() const { return style().flex_wrap != FlexWrap::NoWrap; }
  bool stretches_lines() const {
    return style().align_content == AlignContent::Stretch ||
           style().align_content == AlignContent::Normal;
  }

  // The sides where the axes start.
  Length main_start(const Edges& edges) const {
    // An auto margin that got no space counts as zero here.
    return or_zero(axes_.main_reversed ? edges.end(axes_.main) : edges.start(axes_.main));
  }
  // Returns a reference, which may hold an absent value, because share_cross_space writes the
  // space for auto margins through it. Whoever only reads it has to deal with absence.
  Length& cross_start(Edges& edges) const {
    return wrap_reversed_ ? edges.end(axes_.cross) : edges.start(axes_.cross);
  }
  Length& cross_end(Edges& edges) const {
    return wrap_reversed_ ? edges.start(axes_.cross) : edges.end(axes_.cross);
  }

  FlexItem make_item(Node& child);
  Length base_size(const FlexItem& item, Length specified_main);
  bool needs_measuring(const Node& child) const;
  Length cross_size_before_lines(const FlexItem& item) const;
  // With a single line and a known inner cross size the stretched size is clear from the start, so
  // such an item needs no second layout. Otherwise the line's size must be found first.
  bool waits_for_line(const FlexItem& item) const {
    return item.stretches && (wraps() || !present(inner_[axes_.cross]));
  }
  Length natural_cross_size(const FlexLine& line) const;

  Pass& pass_;
  Node& node_;
  const Request& request_;
  const Box& box_;
  const FlexAxes axes_;
  const bool wrap_reversed_;

  Size inner_;            // content box, absent on the axes where it isn't imposed
  Size available_inner_;  // room for the content
  std::span<FlexItem> items_;
  std::span<FlexLine> lines_;
  // The main axis is filled in by resolve_flexible_sizes, the cross axis by size_lines.
  Size size_;        // the container's border box, as far as it is found
  Size inner_size_;  // and its content box
};

Flex::Flex(Pass& pass, Node& node, const Request& request, const Box& box)
    : pass_(pass),
      node_(node),
      request_(request),
      box_(box),
      axes_(node),
      wrap_reversed_(node.style().flex->flex_wrap == FlexWrap::WrapReverse) {
  const ContentRoom room(request, box);
  inner_ = room.size;
  for (const Axis axis : kAxes)
    available_inner_[axis] = or_else(inner_[axis], room.available[axis]);
}

// --- Items ---

void Flex::collect_items() {
  // Room for all children is an upper bound; the span is cut to the real count once hidden and
  // out-of-flow ones have been skipped.
  items_ = pass_.arena.make<FlexItem>(node_.children().size());
  size_t count = 0;
  bool ordered = false;
  for (Node* child : node_.children()) {
    if (child->style().box->display == Display::None || IsOutOfFlow(*child)) continue;
    const FlexItem& item = *new (&items_[count++]) FlexItem(make_item(*child));
    ordered |= item.order != 0;
  }
  items_ = items_.first(count);
  // Sorting is stable, so items of equal order stay in document order. It is left out in the usual
  // case where all orders are 0.
  if (ordered)
    std::stable_sort(items_.begin(), items_.end(),
                     [](const FlexItem& a, const FlexItem& b) { return a.order < b.order; });
}

FlexItem Flex::make_item(Node& child) {
  const FlexStyle& flex = *child.style().flex;
  const Box box = ResolveBox(child, inner_);
  const Size specified = SpecifiedSize(child, inner_, box);
  FlexItem item{};
  item.node = &child;
  item.margin = box.margin;
  item.limits = box.limits;
  item.main_edges = box.padding_border.sum(axes_.main);
  item.specified_cross = specified[axes_.cross];
  item.grow = std::max(Length(0), usable_or_zero(flex.flex_grow));
  // An unusable shrink factor falls back to 1, unlike grow, which falls back to 0. Negative values
  // become 0 in both.
  item.shrink = usable(flex.flex_shrink) ? std::max(0.0f, flex.flex_shrink) : 1;
  item.order = flex.order;
  item.align = ResolvedAlignSelf(child, style().align_items);
  const bool auto_margin =
      !present(box.margin.start(axes_.cross)) || !present(box.margin.end(axes_.cross));
  // An auto margin takes the free space across the line, so the item neither stretches nor takes
  // part in baseline alignment. The latter also means that baseline items have both cross margins
  // present.
  item.stretches = IsStretch(item.align) && !auto_margin && !present(item.specified_cross);
  item.on_baseline = item.align == AlignSelf::Baseline && !auto_margin;
  // Must come after the other fields, as base_size reads the margin, limits, alignment and
  // specified cross size from the item.
  item.base = base_size(item, specified[axes_.main]);
  // break_lines runs before any flexing and needs this clamped size.
  item.main_size = item.limits.clamp(axes_.main, item.base);
  return item;
}

// The size that the item starts from on the main axis: flex-basis, or what its aspect ratio makes
// of the cross size, or the size that it takes when it is left alone.
Length Flex::base_size(const FlexItem& item, Length specified_main) {
  const Style& style = item.node->style();
  const BOResolveCalcFunc calc = item.node->resolve_calc;
  const Length basis = style.flex->flex_basis.resolve(inner_[axes_.main], calc);
  // A usable flex-basis wins over the specified main size and the aspect ratio.
  if (present(basis)) return std::max(basis, Length(0));

  if (present(style.aspect_ratio()) && !present(specified_main)) {
    Length cross = style.length(axes_.cross).resolve(inner_[axes_.cross], calc);
    if (!present(cross) && IsStretch(item.align)) cross = inner_[axes_.cross];
    if (present(cross)) return style.by_ratio(axes_.main, cross);
  }

  const Length cross_room = available_inner_[axes_.cross] - item.margin.sum(axes_.cross);
  // An item that will be stretched is measured at the full cross room, since the main size of its
  // content can depend on it, as the height of wrapped text depends on the width.
  const bool fills_cross = !present(item.specified_cross) && IsStretch(item.align);
  const Size size = item.limits.clamp(
      SizeAt(axes_.main, specified_main, fills_cross ? cross_room : item.specified_cross));
  if (present(size[axes_.main]) && !needs_measuring(*item.node)) return size[axes_.main];
  // Room along the main axis is left absent so that the item reports its size without regard to
  // the container; a lack of space is dealt with later by wrapping or shrinking.
  const Request request{.size = size,
                        .available = SizeAt(axes_.main, kAbsent, cross_room),
                        .parent_inner = available_inner_};
  return Compute(pass_, *item.node, request).size[axes_.main];
}

// A specified size settles the base size, unless the host has the last word or percentages resolve
// once the room of the container serves as their base.
bool Flex::needs_measuring(const Node& child) const {
  if (child.measure) return true;
  // Specified sizes were resolved against inner_, while the measuring request offers
  // available_inner_ as the parent's size. Only where the two differ can a child that depends on
  // its parent come out differently.
  return std::any_of(std::begin(kAxes), std::end(kAxes), [&](Axis axis) {
    return child.depends_on_parent(axis) && !same(inner_[axis], available_inner_[axis]);
  });
}

// --- Lines and sizes ---

void Flex::break_lines() {
  // Without wrapping the room is absent, and everything has to fit on the one line that is
  // allocated below.
  const Length room = wraps() ? available_inner_[axes_.main] : kAbsent;
  // Every line but that of an empty container takes at least one item, so there can't be more
  // lines than items.
  lines_ = pass_.arena.make<FlexLine>(std::max<size_t>(wraps() ? items_.size() : 1, 1));
  size_t line_count = 0;
  // The first pass runs even without items, so later steps can count on at least one line.
  for (std::span<FlexItem> rest = items_; line_count == 0 || !rest.empty(); ++line_count) {
    Length used = 0;
    size_t count = 0;
    for (const FlexItem& item : rest) {
      used += item.outer_main_size(axes_.main);
      // The first item is taken even if it is too wide; otherwise the loop would never advance.
      // Items of 60, 30 and 50 in a room of 100 give lines of 60 + 30 and 50.
      if (count > 0 && !fits(used, room)) break;
      ++count;
    }
    lines_[line_count].items = rest.first(count);
    rest = rest.subspan(count);
  }
  lines_ = lines_.first(line_count);
}

void Flex::resolve_flexible_sizes() {
  const Axis main = axes_.main;
  Length content = 0;
  for (FlexLine& line : lines_) {
    // If the inner main size is absent, the items just keep their clamped bases, and the widest
    // line then determines the container's size.
    FlexItemsToFill(line.items, main, inner_[main], pass_.arena);
    Length used = 0;
    for (const FlexItem& item : line.items) used += item.outer_main_size(main);
    content = std::max(content, used);
  }
  const Length edges = box_.padding_border.sum(main);
  Length free_size = content + edges;
  if (lines_.size() > 1) free_size = std::fmax(free_size, available_inner_[main]);
  size_[main] = box_.limits.clamp(main, or_else(request_.size[main], free_size));
  inner_size_[main] = size_[main] - edges;
}

// The sources in order: the stretched size if it is known already, the specified one, then the
// aspect ratio applied to the flexed main size. If all are absent the child finds its own size.
// Needs resolve_flexible_sizes to have run.
Length Flex::cross_size_before_lines(const FlexItem& item) const {
  const Axis cross = axes_.cross;
  Length size = item.specified_cross;
  if (item.stretches && !waits_for_line(item)) size = inner_[cross] - item.margin.sum(cross);
  if (!present(size)) size = item.node->style().by_ratio(cross, item.main_size);
  return item.limits.clamp(cross, size);
}

void Flex::find_cross_sizes() {
  // In a final layout, items that don't wait for their line are laid out for good here. Baseline
  // items get a full layout even when only sizes are asked for, because natural_cross_size needs
  // their baselines.
  const bool is_final = request_.kind == RequestKind::Position;
  for (FlexItem& item : items_) {
    const Length cross_room = available_inner_[axes_.cross] - item.margin.sum(axes_.cross);
    // Only a final layout knows baselines.
    const bool places = item.on_baseline || (is_final && !waits_for_line(item));
    // The parent's main size is settled by now, but its cross size follows from these very
    // results, so the available room stands in for it.
    const Request request{
        .size = SizeAt(axes_.main, item.main_size, cross_size_before_lines(item)),
        .available = SizeAt(axes_.main, kAbsent, cross_room),
        .parent_inner = SizeAt(axes_.main, inner_size_[axes_.main], available_inner_[axes_.cross]),
        .kind = places ? RequestKind::Position : RequestKind::Size};
    item.set_result(Compute(pass_, *item.node, request));
  }
}

Length Flex::natural_cross_size(const FlexLine& line) const {
  const Axis cross = axes_.cross;
  const auto baseline = [&](const FlexItem& item) {
    const Edges& margin = item.margin;
    return (wrap_reversed_ ? margin.end(cross) : margin.start(cross)) + item.first_baseline[cross];
  };
  Length line_baseline = 0;
  for (const FlexItem& item : line.items)
    if (item.on_baseline) line_baseline = std::max(line_baseline, baseline(item));
  Length size = 0;
  for (const FlexItem& item : line.items) {
    // Items move along the cross axis until their baselines meet, which can make a line larger
    // than its largest item. Heights of 30 and 20 with baselines at 10 and 16 shift the first by
    // 6, and the line becomes 36.
    const Length shift = item.on_baseline ? line_baseline - baseline(item) : 0;
    size = std::max(size, shift + item.outer_cross_size(cross));
  }
  return size;
}

void Flex::size_lines() {
  const Axis cross = axes_.cross;
  const Length edges = box_.padding_border.sum(cross);
  // Limits apply to the border box, so the edges are added before clamping and taken off after.
  // With a maximum of 100 and edges of 20, an inner size of 95 becomes 80.
  const auto inner_in_limits = [&](Length inner) {
    return box_.limits.clamp(cross, inner + edges) - edges;
  };
  const AlignContent align = style().align_content;
  // A line that fills the container leaves nothing for align-content to distribute; its items are
  // then aligned within the whole content box.
  const bool line_fills_container =
      lines_.size() == 1 && present(inner_[cross]) &&
      (!wraps() || stretches_lines() || align == AlignContent::SpaceAround ||
       align == AlignContent::SpaceEvenly);

  Length used = 0;
  for (FlexLine& line : lines_) {
    line.cross_size =
        line_fills_container ? inner_in_limits(inner_[cross]) : natural_cross_size(line);
    // Lets a single line follow the container's minimum even if its cross size is free. With a
    // minimum of 100 and no edges, a centred item of 40 gets a line of 100 and an offset of 30.
    if (!wraps()) line.cross_size = inner_in_limits(line.cross_size);
    used += line.cross_size;
  }
  // If the cross size is free, -edges stands for an empty border box, so that only a minimum can
  // yield spare space. A minimum of 200 with edges of 20 leaves 180 inside; two lines of 50 then
  // have 80 to spare and become 90 each.
  const Length spare = inner_in_limits(or_else(inner_[cross], -edges)) - used;
  if (stretches_lines() && spare > 0) {
    for (FlexLine& line : lines_) line.cross_size += spare / Length(lines_.size());
    used += spare;
  }
  size_[cross] = box_.limits.clamp(cross, or_else(request_.size[cross], used + edges));
  inner_size_[cross] = size_[cross] - edges;
}

// Sets no baselines; place_items starts from this result and adds them.
Result Flex::size_result() const {
  Result result;
  result.size = size_;
  result.margin = box_.margin.absent_as_zero();
  return result;
}

// --- Final positions ---

void Flex::stretch_items() {
  const Axis cross = axes_.cross;
  for (const FlexLine& line : lines_) {
    for (FlexItem& item : line.items) {
      // The others already got their final layout in find_cross_sizes.
      if (!waits_for_line(item)) continue;
      // Uses the line's size after size_lines has shared out the spare space. The new item size
      // must be in place before share_cross_space computes what is left around it.
      const Length cross_size = item.limits.clamp(cross, line.cross_size - item.margin.sum(cross));
      const Request request{.size = SizeAt(axes_.main, item.main_size, cross_size),
                            .parent_inner = inner_size_,
                            .kind = RequestKind::Position};
      item.set_result(Compute(pass_, *item.node, request));
    }
  }
}

// Free space goes to auto margins first, then where justify-content wants it.
void Flex::share_main_space() {
  const Axis main = axes_.main;
  for (const FlexLine& line : lines_) {
    // An empty container still has one line, but there is no first item and no count to divide by.
    if (line.items.empty()) continue;
    Length free = inner_size_[main];
    int auto_margins = 0;
    for (const FlexItem& item : line.items) {
      free -= item.outer_main_size(main);
      auto_margins += !present(item.margin.start(main)) + !present(item.margin.end(main));
    }
    // With 60 to spare, a lone item with two auto margins gets 30 on both sides and ends up
    // centred. Once margins have taken the space, justify-content has nothing left, so the line is
    // done.
    if (free > 0 && auto_margins > 0) {
      for (FlexItem& item : line.items) {
        Edges& margin = item.margin;
        margin.start(main) = or_else(margin.start(main), free / Length(auto_margins));
        margin.end(main) = or_else(margin.end(main), free / Length(auto_margins));
      }
      continue;
    }
    const Spacing spacing = JustifyContentSpacing(style().justify_content, axes_.main_reversed,
                                                  free, line.items.size());
    for (FlexItem& item : line.items)
      item.main_offset = &item == &line.items.front() ? spacing.first : spacing.between;
  }
}

void Flex::share_cross_space() {
  Length baseline = 0;  // shared by all lines
  for (const FlexLine& line : lines_) {
    for (FlexItem& item : line.items) {
      const Length free = line.cross_size - item.outer_cross_size(axes_.cross);
      // Picks the sides as wrap-reverse sees them. If both margins are auto, writing half of the
      // space to the start is enough, because place_items reads only that side.
      Length& start = cross_start(item.margin);
      Length& end = cross_end(item.margin);
      if (item.on_baseline)
        baseline = std::max(baseline, start + item.first_baseline[axes_.cross]);
      else if (!present(start))
        start = present(end) ? free : free / 2;
      else if (!present(end))
        end = free;
      else
        item.cross_offset = AlignSelfOffset(item.align, free);
    }
  }
  // A second pass, since the common baseline is known only after all items were seen. The margin
  // is subtracted because place_items adds it again.
  for (FlexItem& item : items_) {
    if (item.on_baseline)
      item.cross_offset = baseline - item.first_baseline[axes_.cross] - cross_start(item.margin);
  }
}

Result Flex::place_items() {
  const Axis main = axes_.main, cross = axes_.cross;
  Result result = size_result();
  // Without items the baselines lie at the far edges of the box.
  result.first_baseline = result.last_baseline = {size_.width, size_.height};

  Length free = inner_size_[cross];
  for (const FlexLine& line : lines_) free -= line.cross_size;
  // Lines that overflow the container begin at its start side, even when they should be centred or
  // at the end.
  const Spacing spacing =
      AlignContentSpacing(style().align_content, std::max(free, Length(0)), lines_.size());

  // A copy, because cross_start wants edges that it may hand out for writing.
  Edges edges = box_.padding_border;
  Length line_position = cross_start(edges) + spacing.first;
  bool is_first = true;
  for (const FlexLine& line : lines_) {
    Length position = main_start(edges);
    for (FlexItem& item : line.items) {
      const Size size = item.size;
      position += item.main_offset;
      Length along = position + main_start(item.margin);
      Length across = line_position + item.cross_offset + or_zero(cross_start(item.margin));
      // Positions are counted from the start side and mirrored at the end. In a reversed row 200
      // wide, an item of 50 that is 10 from the start gets its left edge at 200 - 10 - 50 = 140.
      if (axes_.main_reversed) along = size_[main] - along - size[main];
      if (wrap_reversed_) across = size_[cross] - across - size[cross];
      const Point origin = PointAt(main, along, across);
      SetOrigin(*item.node, origin);
      // The start margin went into the item's own position only, so both margins are added here to
      // get past the item.
      position += size[main] + item.margin.sum(main);

      const auto baseline = [&](Point ascent) {
        return Point{origin.x + ascent.x, origin.y + ascent.y};
      };
      if (is_first) result.first_baseline = baseline(item.first_baseline);
      // Overwritten by each item, so the last one placed stays. First and last follow the sorted
      // order, not the document.
      result.last_baseline = baseline(item.last_baseline);
      is_first = false;
    }
    line_position += line.cross_size + spacing.between;
  }
  return result;
}

}  // namespace

// --- What positioned children need as well ---

FlexAxes::FlexAxes(const Node& container) {
  const FlexDirection direction = container.style().flex->flex_direction;
  const bool row = direction == FlexDirection::Row || direction == FlexDirection::RowReverse;
  main = row ? Axis::X : Axis::Y;
  cross = across(main);
  main_reversed =
      direction == FlexDirection::RowReverse || direction == FlexDirection::ColumnReverse;
}

AlignSelf ResolvedAlignSelf(const Node& child, AlignItems of_container) {
  // An item's own alignment wins; auto takes the container's value, translated case by case into
  // the other enum.
  const AlignSelf own = child.style().flex->align_self;
  if (own != AlignSelf::Auto) return own;
  switch (of_container) {
    case AlignItems::Stretch:
      return AlignSelf::Stretch;
    case AlignItems::Normal:
      return AlignSelf::Normal;
    case AlignItems::Center:
      return AlignSelf::Center;
    case AlignItems::Start:
      return AlignSelf::Start;
    case AlignItems::End:
      return AlignSelf::End;
    case AlignItems::FlexStart:
      return AlignSelf::FlexStart;
    case AlignItems::FlexEnd:
      return AlignSelf::FlexEnd;
    case AlignItems::SelfStart:
      return AlignSelf::SelfStart;
    case AlignItems::SelfEnd:
      return AlignSelf::SelfEnd;
    case AlignItems::Baseline:
      return AlignSelf::Baseline;
  }
  return AlignSelf::Stretch;
}

bool IsStretch(AlignSelf align) {
  return align == AlignSelf::Stretch || align == AlignSelf::Normal;
}

// The offset from the start side of the line. Negative space is passed on, so a centred item that
// is 20 too large starts 10 before its line. Baseline falls under the default, as
// share_cross_space handles it separately.
Length AlignSelfOffset(AlignSelf align, Length free) {
  switch (align) {
    case AlignSelf::Center:
      return free / 2;
    case AlignSelf::End:
    case AlignSelf::SelfEnd:
    case AlignSelf::FlexEnd:
      return free;
    default:
      return 0;
  }
}

// For one item, space-around and space-evenly both come to half of the free space, and
// space-between to none.
Length JustifySingleItem(const Node& container, Length free) {
  return JustifyContentSpacing(container.style().flex->justify_content,
                               FlexAxes(container).main_reversed, free, 1)
      .first;
}

Result LayoutFlex(Pass& pass, Node& node, const Request& request, const Box& box) {
  // Declared before the Flex object, so that it is destroyed after it: the item and line lists
  // live in this arena.
  const Arena::Scope scope(pass.arena);
  Flex flex(pass, node, request, box);
  flex.collect_items();
  flex.break_lines();
  flex.resolve_flexible_sizes();
  flex.find_cross_sizes();
  flex.size_lines();
  // A request for the size alone ends here, before any item of this container is given an origin.
  if (request.kind == RequestKind::Size) return flex.size_result();

  flex.stretch_items();
  flex.share_main_space();
  flex.share_cross_space();
  const Result result = flex.place_items();
  // Comes last because these children are placed against the finished size of the container.
  PlaceSpecialChildren(pass, {node, result, box}, node, {});
  return result;
}

}  // namespace bo::layout
