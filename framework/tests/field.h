#pragma once

#include <string>
#include <utility>
#include <vector>

#include "engine/ui/include/ui_library.h"
#include "framework/tests/host.h"

namespace host {

using Texts = std::vector<std::string>;

// A field of 200 by 30 points.
class Field : public Element {
 public:
  static inline Texts told;  // by all of them

  Field(Window& window, InputProps props) : Element(window), props_(std::move(props)) {
    told.clear();
    // In this font and size a Latin letter is 10 points wide; lines are 30 high.
    props_.text.font_size = 20;
    props_.text.height = 1.5;
    props_.text.font_families = {"Noto Sans Mono CJK SC"};
    Width(200).Height(30);
  }
  const Held& input() const { return parts_[kContent]; }
  std::function<void()> on_next_padding = [] {};
  int Top() { return static_cast<int>(window.Call<Slot::kGetBoundingClientRect>(object).top); }

 private:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    const InputHandlers handlers{
        .input = [](Peer, Utf8 text, uint32_t, uint32_t) { told.emplace_back(text); },
        .focus = [](Peer, Utf8 text, uint32_t) { told.push_back("focus " + std::string(text)); },
        .blur = [](Peer, Utf8, Utf8, Utf8) { told.push_back("blur"); },
        .composition_start = [](Peer, Utf8 text) { told.push_back("start " + std::string(text)); },
        .composition_end = [](Peer, Utf8 text) { told.push_back("end " + std::string(text)); },
        .composition_update = [](Peer,
                                 Utf8 text) { told.push_back("update " + std::string(text)); },
        .keyboard_height_change =
            [](Peer, uint32_t height, uint32_t) {
              told.push_back("height " + std::to_string(height));
            },
        .page_bottom_padding_change =
            [](Peer peer, double padding) {
              told.push_back("padding " + std::to_string(static_cast<int>(padding)));
              std::exchange(static_cast<Field*>(peer)->on_next_padding, [] {})();
            }};
    return window.Call<Slot::kMountInputRenderObject>(this, props_, window.List({}), handlers);
  }

  InputProps props_;
};

}  // namespace host
