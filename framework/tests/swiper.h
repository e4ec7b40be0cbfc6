// A swiper as the renderer makes one.
#pragma once

#include "framework/tests/host.h"

namespace host::swiper {

using Changes = std::vector<std::pair<uint32_t, uint8_t>>;  // page and source
// One call of the scroll handler. In a finger's turn, state 0 comes once and state 2 comes once,
// as the last report.
struct Scrolled {
  double offset;
  uint8_t state;
};
// The handlers are lambdas without captures and can't reach their Swiper, so what they hear goes
// into these globals, which all swipers share.
inline Changes changes;
inline std::vector<Scrolled> reports;
inline std::function<void(double offset)> on_scroll;  // what a script does when it hears of one

inline constexpr uint32_t kColors[] = {0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFF00, 0xFF00FFFF};

inline std::vector<uint32_t> Colors(int count) {
  std::vector<uint32_t> colors;
  // Colours repeat from the sixth on: item 5 has that of item 0.
  for (int i = 0; i < count; ++i) colors.push_back(kColors[i % 5]);
  return colors;
}

// A swiper of 200 x 100 that fills its page, with an item for each colour.
class Swiper : public Element {
 public:
  // Starts the shared records afresh, so a test must set `on_scroll` after it has made its swiper,
  // and a second swiper wipes what the first one has told.
  Swiper(Window& window, const std::vector<uint32_t>& colors, SwiperProps props)
      : Element(window), props_(std::move(props)) {
    changes.clear();
    reports.clear();
    on_scroll = nullptr;
    Width(200).Height(100);
    for (const uint32_t color : colors) items.push_back(NewItem(color));
  }
  // Sized relative to its page, so it follows margins. It comes back unmounted: who adds it later
  // must mount it before using its object.
  std::unique_ptr<Element> NewItem(uint32_t color) {
    auto item = std::make_unique<Element>(window);
    item->Color(color);
    BONodeStyleSetHeightPercentage(item->node, 1);
    BONodeStyleSetWidthPercentage(item->node, 1);
    return item;
  }
  const Held& swiper() const { return parts_[kContent]; }

  std::vector<std::unique_ptr<Element>> items;

 private:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    const SwiperHandlers handlers{.page_changed =
                                      [](Peer, uint32_t page, uint8_t source) {
                                        changes.push_back({page, source});
                                      },
                                  .scroll =
                                      [](Peer, double offset, uint8_t state) {
                                        reports.push_back({offset, state});
                                        // Called after the report is stored, so a script finds its
                                        // own report at the end of the list.
                                        if (on_scroll) on_scroll(offset);
                                      }};
    return window.Call<Slot::kMountSwiperRenderObject>(this, props_, GestureRecognizers(), handlers,
                                                       window.MountAll(items));
  }

  const SwiperProps props_;
};

}  // namespace host::swiper
