/*
 * Keeps the rows in a plain vector and gives the framework a Dart list with one entry for each of
 * them, null until the row is mounted. Inserting, removing or mounting a row changes the Dart list
 * as well and then has the children refreshed, so that an index means the same row on either side.
 * The Dart list is made when the view is mounted: before that a test fills in the rows directly,
 * after it InsertRow, RemoveRow and Mount keep the two in step.
 */
#pragma once

#include "framework/tests/host.h"

namespace host {

// A "list" scroll view of 300 x 400 whose rows are made when the framework asks for them.
class LateList : public Element {
 public:
  struct Row {
    float length = 50;
    uint32_t color = 0xFFFF0000;
    bool is_hidden = false;
    std::unique_ptr<Element> element{};  // null: not mounted
  };

  explicit LateList(Window& window, size_t count = 0, ScrollViewProps props = {})
      : Element(window) {
    // These three replace what the caller has passed; the other props, such as scroll_anchoring,
    // stay as given.
    props.type = ScrollViewType::kList;
    props.scroll_y = true;
    props.min_drag_distance = 0;
    scroll_ = props;
    rows.resize(count);
    Width(300).Height(400);
  }

  std::vector<Row> rows;
  std::vector<std::unique_ptr<Element>> left;  // The framework keeps them until it is told.
  std::vector<int32_t> asked_for;
  int moves = 0;       // reports
  double moved = 0;    // as they say
  double whole = NAN;  // its length, if scripts know it

  void InsertRow(size_t index, float length, uint32_t color) {
    rows.insert(rows.begin() + static_cast<std::ptrdiff_t>(index), {length, color});
    // Null says that the row isn't mounted yet, so its element is made later, in MountRow.
    Dart_GrowableListInsert(list_, static_cast<intptr_t>(index), Dart_Null(), false);
    window.Call<Slot::kScrollViewRefreshLazyChildren>(content());
  }
  void RemoveRow(size_t index) {
    // Moved out first, as erasing the row would destroy its element at once. A row that was never
    // mounted leaves a null here.
    left.push_back(std::move(rows[index].element));
    rows.erase(rows.begin() + static_cast<std::ptrdiff_t>(index));
    Dart_GrowableListRemoveAt(list_, static_cast<intptr_t>(index));
    window.Call<Slot::kScrollViewRefreshLazyChildren>(content());
  }
  // In idle time, before anybody asks for it.
  void Mount(size_t index) {
    Dart_GrowableListSetAt(list_, static_cast<intptr_t>(index),
                           MountRow(static_cast<int32_t>(index)), false);
    window.Call<Slot::kScrollViewRefreshLazyChildren>(content());
  }
  void Resize(size_t index, float length) {
    // A row that isn't mounted gets this length later, when MountRow reads it.
    rows[index].length = length;
    if (rows[index].element) rows[index].element->Height(length);
  }
  DOMScrollPosition Position() {
    return window.Call<Slot::kScrollViewGetScrollPosition>(content());
  }
  // Where it begins in the view.
  double TopOf(const Row& row) {
    // The row must be mounted.
    return window.Call<Slot::kGetBoundingClientRect>(row.element->object).top;
  }

  Dart_Handle MountRow(int32_t index) override {
    asked_for.push_back(index);
    Row& row = rows[static_cast<size_t>(index)];
    row.element = std::make_unique<Element>(window);
    row.element->layout.display_none = row.is_hidden;
    row.element->Width(300).Height(row.length).Color(row.color).Mount();
    return row.element->object;
  }

 private:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    const Dart_Handle list = window.List(std::vector<Dart_Handle>(rows.size(), Dart_Null()));
    list_ = Dart_NewPersistentHandle(list);
    const ScrollViewHandlers handlers{
        .compute_content_size = [](Peer list, int32_t,
                                   int32_t) { return static_cast<LateList*>(list)->whole; },
        .scroll =
            [](Peer list, const ScrollReport& report) {
              // Both add up until a test sets them back, so they can span several frames.
              ++static_cast<LateList*>(list)->moves;
              static_cast<LateList*>(list)->moved += report.delta_y;
            }};
    return window.Call<Slot::kMountScrollView>(this, *scroll_, GestureRecognizers(), Dart_Null(),
                                               handlers, list);
  }

  Dart_PersistentHandle list_ = nullptr;  // goes with the window
};

}  // namespace host
