/*
 * Keeps a place for each index up to a count, and has a script build the item when the layout asks
 * for that row. MakeRow calls the build handler; the item arrives as a child, perhaps later. Sync
 * files the children by their index in items_, where RowAt finds them. asked_for_ and disposed_
 * outlast the layouts: they keep an index from being requested twice, until DropRows gives it back
 * to the script.
 */
#include <algorithm>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "framework/log.h"
#include "framework/scroll/section.h"

// Lists whose rows scripts build when they are near the window.
namespace framework {

namespace {

constexpr int32_t kMostRows = 1'000'000;

using Style = RenderSection::Style;

class RenderItem final : public RenderObject {
 public:
  RenderItem(int32_t index, const Children& children) : index_(index) { SetChildren(children); }
  int32_t index() const { return index_; }
  void SetIndex(int32_t index) {
    // items_ still has the item under its old index until the layout, when Sync reads index()
    // again.
    index_ = index;
    MarkNeedsLayout();
  }

 private:
  int32_t index_;
};

class RenderBuilder final : public RenderSection {
 public:
  RenderBuilder(Peer peer, const Style& style, int32_t count, const BuilderHandlers& handlers,
                const Children& children)
      : RenderSection(style), peer_(peer), handlers_(handlers) {
    SetCount(count);
    SetChildren(children);
  }

  void Visit(vm::Visitor& visitor) const override {
    RenderSection::Visit(visitor);
    for (const auto& [index, item] : items_) visitor.Visit(item);
  }

  void SetCount(int32_t count) {
    if (count > kMostRows)
      LogFailure("A list has more than a million rows; the others are left out");
    // -3 becomes 0 and 1,500,000 becomes 1,000,000, so the count can be cast to size_t, and each
    // index below it fits an int32_t.
    count_ = std::clamp(count, 0, kMostRows);
    MarkNeedsLayout();
  }
  // A dynamic one measures its rows in any case.
  void SetDynamic(bool is_dynamic) { is_dynamic_ = is_dynamic; }
  void SetFixedLength(double length) {
    // -1 stands for no fixed length. That is the result for a length of 0 or less, and for a
    // dynamic list whatever the length.
    fixed_length_ = length > 0 && !is_dynamic_ ? static_cast<float>(length) : -1;
    MarkNeedsLayout();
  }

 private:
  // Items stand at their index; of two the later one.
  void Sync(Rows& rows) override {
    rows.Resize(static_cast<size_t>(count_));
    // Built anew from the children each time, so an item that has left or changed its index leaves
    // no old entry behind.
    items_.clear();
    for (RenderObject* child = first_child(); child; child = child->next_sibling()) {
      if (auto* item = dynamic_cast<RenderItem*>(child)) items_[item->index()] = item;
    }
    // With a fixed length all rows are measured here, before any item exists. At -1 the loop
    // doesn't begin.
    for (size_t i = 0; fixed_length_ >= 0 && i < rows.size(); ++i) rows.Measure(i, fixed_length_);
  }
  RenderObject* MakeRow(size_t index) override {
    const auto number = static_cast<int32_t>(index);
    // The item of one that was disposed of may still be there, for scripts take their time.
    if (asked_for_.insert(number).second && handlers_.build_child &&
        (disposed_.erase(number) > 0 || !items_.contains(number))) {
      vm::CallHandler(handlers_.build_child, peer_, number);
    }
    // items_ is filled only in Sync, so an item that the handler has just mounted is found from
    // the next layout on. Until then IsAwaited() is true for it.
    return RowAt(index);
  }
  RenderObject* RowAt(size_t index) const override {
    const auto item = items_.find(static_cast<int32_t>(index));
    return item == items_.end() ? nullptr : item->second;
  }
  bool IsAwaited(size_t index) const override {
    return asked_for_.contains(static_cast<int32_t>(index)) && !RowAt(index);
  }
  std::vector<size_t> MadeRows() const override {
    std::vector<size_t> rows;
    for (const auto& [index, item] : items_) {
      // Items may lie outside the list, for instance after the count has shrunk. The result has
      // the order of the hash map, not that of the rows.
      if (index >= 0 && index < count_) rows.push_back(static_cast<size_t>(index));
    }
    return rows;
  }
  float fixed_length() const override { return fixed_length_; }
  void DropRows(size_t first, size_t last) override {
    // Without this handler the indices stay in asked_for_, and MakeRow doesn't request them again.
    if (!handlers_.dispose_child) return;
    // Collected before the loop that erases, since erasing while iterating over the set would
    // invalidate the iterator. `last` is exclusive: with 3 to 9 asked for, first 5 and last 8, the
    // indices 3, 4, 8 and 9 go. Sorting lets the script hear of them in ascending order.
    std::vector<int32_t> dropped;
    for (const int32_t index : asked_for_) {
      if (static_cast<size_t>(index) < first || static_cast<size_t>(index) >= last) {
        dropped.push_back(index);
      }
    }
    std::ranges::sort(dropped);
    for (const int32_t index : dropped) {
      asked_for_.erase(index);
      disposed_.insert(index);
      vm::CallHandler(handlers_.dispose_child, peer_, index);
    }
  }

  const Peer peer_;
  const BuilderHandlers handlers_;
  int32_t count_ = 0;
  float fixed_length_ = -1;
  bool is_dynamic_ = false;
  std::unordered_map<int32_t, RenderItem*> items_;  // as of the last layout
  std::unordered_set<int32_t> asked_for_, disposed_;
};

template <Slot slot>
void DeclareItem(Slots& slots) {
  slots.On<slot, [](int32_t index, Children children) {
    return std::make_unique<RenderItem>(index, children);
  }>();
}

}  // namespace

void DeclareListBuilders(Slots& slots) {
  slots.On<Slot::kMountListBuilder, [](Peer peer, const ListBuilderProps& list,
                                       const BuilderHandlers& handlers, Children items) {
    auto builder = std::make_unique<RenderBuilder>(
        peer, Style{.padding = list.padding, .background = list.background}, list.child_count,
        handlers, items);
    // Has to come before SetFixedLength, which reads the flag: a dynamic list with a height of 40
    // gets -1.
    builder->SetDynamic(list.dynamic);
    builder->SetFixedLength(list.child_height);
    return builder;
  }>();
  slots.On<Slot::kUpdateListBuilderChildCount, &RenderBuilder::SetCount>();
  slots.On<Slot::kUpdateListBuilderChildHeight, &RenderBuilder::SetFixedLength>();
  DeclareStyle<Slot::kUpdateListBuilderPadding, &Style::padding>(slots);
  DeclareStyle<Slot::kUpdateListBuilderBackgroundColor, &Style::background>(slots);
  DeclareItem<Slot::kMountListBuilderItem>(slots);
  slots.On<Slot::kUpdateListBuilderItemIndex, &RenderItem::SetIndex>();

  slots.On<Slot::kMountGridBuilder, [](Peer peer, const GridProps& grid,
                                       const BuilderHandlers& handlers, Children items) {
    // Grids have no slot for a fixed length, so theirs stays at -1.
    return std::make_unique<RenderBuilder>(peer, StyleOf(grid), grid.child_count, handlers, items);
  }>();
  slots.On<Slot::kUpdateGridBuilderChildCount, &RenderBuilder::SetCount>();
  DeclareStyle<Slot::kUpdateGridBuilderCrossAxisCount, &Style::columns>(slots);
  DeclareStyle<Slot::kUpdateGridBuilderMainAxisSpacing, &Style::gap>(slots);
  DeclareStyle<Slot::kUpdateGridBuilderCrossAxisSpacing, &Style::cross_gap>(slots);
  DeclareStyle<Slot::kUpdateGridBuilderMaxCrossAxisExtent, &Style::widest>(slots);
  DeclareStyle<Slot::kUpdateGridBuilderPadding, &Style::padding>(slots);
  DeclareStyle<Slot::kUpdateGridBuilderBackgroundColor, &Style::background>(slots);
  DeclareItem<Slot::kMountGridBuilderItem>(slots);
  slots.On<Slot::kUpdateGridBuilderItemIndex, &RenderItem::SetIndex>();
}

}  // namespace framework
