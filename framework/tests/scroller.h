// A scroll view as the renderer makes one, with whatever a test puts into it.
#pragma once

#include "framework/tests/host.h"

namespace host {

inline constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF,
                          kWhite = 0xFFFFFFFF;

// A scroll view of 300 x 400 that fills its page, with whatever is put into it.
class Scroller : public Element {
 public:
  Scroller(Window& window, ScrollViewProps props) : Element(window), props_(std::move(props)) {
    told.clear();
    reports.clear();
    Width(300).Height(400);
  }
  // Of all headers: the element in it, and whether it sticks.
  static inline std::vector<std::pair<const void*, bool>> told;
  struct Reported {
    const void* view;
    char what;  // (s)tart, (m)oved, (e)nd
    double offset, delta;
  };
  static inline std::vector<Reported> reports;

  const Held& view() const { return parts_[kContent]; }

  Element& Row(float height, uint32_t color) {
    elements_.push_back(std::make_unique<Element>(window));
    Element& row = *elements_.back();
    row.Color(color).Width(300).Height(height).Mount();
    return row;
  }
  void Add(Dart_Handle object) { rows_.emplace_back(object); }
  void AddRows(int count) {
    for (int i = 0; i < count; ++i) Add(Row(50, i % 2 ? kRed : kBlue).object);
  }
  // A header of 30 points, and the element in it.
  std::pair<Dart_Handle, Element*> Header(float offset_top = 0, EdgeInsets padding = {}) {
    Element& content = Row(30, kGreen);
    return {window.Call<Slot::kMountStickyHeaderRenderObject>(
                &content, padding, offset_top,
                [](Peer header, bool sticks) {
                  told.push_back({header, sticks});
                },
                content.object),
            &content};
  }
  // With five rows of 50.
  Element* AddSection(bool pushes_header, EdgeInsets padding = {}) {
    const auto [header, content] = Header();
    std::vector<Dart_Handle> rows{header};
    for (int i = 0; i < 5; ++i) rows.push_back(Row(50, i % 2 ? kRed : kBlue).object);
    sections.emplace_back(window.Call<Slot::kMountStickySectionRenderObject>(pushes_header, padding,
                                                                             window.List(rows)));
    Add(sections.back());
    return content;
  }

  std::vector<Held> sections;

 private:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    std::vector<Dart_Handle> rows;
    for (const Held& row : rows_) rows.push_back(row);
    const ScrollViewHandlers handlers{
        .scroll_start = Report<'s'>, .scroll = Report<'m'>, .scroll_end = Report<'e'>};
    return window.Call<Slot::kMountScrollView>(this, props_, GestureRecognizers(), Dart_Null(),
                                               handlers, window.List(rows));
  }

  template <char what>
  static void Report(Peer view, const ScrollReport& report) {
    reports.push_back({view, what, report.scroll_top, report.delta_y});
  }

  const ScrollViewProps props_;
  std::vector<std::unique_ptr<Element>> elements_;
  std::vector<Held> rows_;
};

}  // namespace host
