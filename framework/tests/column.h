#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "framework/tests/host.h"

namespace host {

// Rows to pick from, each of its own colour, in 100 by 250 points.
class Column : public Element {
 public:
  static inline std::vector<std::string> told;

  Column(Window& window, int count, PickerColumnProps props)
      : Element(window), props_(std::move(props)) {
    told.clear();
    Width(100).Height(250);
    for (int i = 0; i < count; ++i) {
      rows.push_back(std::make_unique<Element>(window));
      rows.back()->Color(ColorOf(i));
      BONodeStyleSetHeightPercentage(rows.back()->node, 1);
      BONodeStyleSetWidthPercentage(rows.back()->node, 1);
    }
  }
  static uint32_t ColorOf(int row) { return 0xFF000000 + static_cast<uint32_t>(row + 1) * 20; }
  const Held& column() const { return parts_[kContent]; }

  std::vector<std::unique_ptr<Element>> rows;

 private:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    const PickerHandlers handlers{
        .change = [](Peer, int32_t row) { told.push_back(std::to_string(row)); },
        .start = [](Peer) { told.push_back("start"); },
        .end = [](Peer) { told.push_back("end"); }};
    return window.Call<Slot::kMountPickerViewColumn>(this, props_, handlers, window.MountAll(rows));
  }

  const PickerColumnProps props_;
};

}  // namespace host
