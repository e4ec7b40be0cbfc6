// Fields in focus: what they cost at rest, their clipboard, and how pages make room for a keyboard.
#include <thread>

#include "engine/ui/include/ui_library.h"
#include "framework/tests/host.h"

namespace host {
namespace {

using Texts = std::vector<std::string>;
Texts told;

class Field : public Element {
 public:
  Field(Window& window, InputProps props) : Element(window), props_(std::move(props)) {
    told.clear();
    // In this font and size a Latin letter is 10 points wide; lines are 30 high.
    props_.text.font_size = 20;
    props_.text.height = 1.5;
    props_.text.font_families = {"Noto Sans Mono CJK SC"};
    Width(200).Height(30);
  }
  const Held& input() const { return parts_[kContent]; }
  int Top() { return static_cast<int>(window.Call<Slot::kGetBoundingClientRect>(object).top); }

 private:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    const InputHandlers handlers{
        .input = [](Peer, Utf8 text, uint32_t, uint32_t) { told.emplace_back(text); },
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
            [](Peer, double padding) {
              told.push_back("padding " + std::to_string(static_cast<int>(padding)));
            }};
    return window.Call<Slot::kMountInputRenderObject>(this, props_, window.List({}), handlers);
  }

  InputProps props_;
};

struct Fixture {
  explicit Fixture(InputProps props = {}, float top = 0)
      : root(window), space(window), field(window, std::move(props)) {
    root.Width(375).Height(667);
    root.Append(space.Height(top).Width(10));
    root.Append(field);
    window.Show(root);
    window.Settle();
    window.Call<Slot::kFocusInputRenderObject>(field.input());
    window.Settle();
  }
  void Press(int key, int modifiers = 0) {
    const ui::KeyData data{key, 0, 1, modifiers};
    window.Send("flutter/keyevent", {reinterpret_cast<const char*>(&data), sizeof(data)});
  }
  Texts Told() { return std::exchange(told, {}); }

  Window window{1, 2, 375, 667};
  Element root, space;
  Field field;
};

TEST(InputTest, ACursorThatBlinksPaintsNothing) {
  Fixture fixture;
  Window& window = fixture.window;
  const int before = window.frames_drawn;
  const base::TimePoint start = base::TimePoint::Now();
  std::vector<bool> lit;
  // Its clock must not run ahead of that of the machine.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  for (int i = 0; i < 125; ++i) {
    const int drawn = window.frames_drawn;
    std::this_thread::sleep_for(std::chrono::milliseconds(16));
    window.Frame();
    if (window.frames_drawn == drawn) continue;
    for (const engine::IRect& part : window.changed_parts()) {
      EXPECT_LE(part.right, 8);
      EXPECT_LE(part.bottom, 62);
    }
    lit.push_back(window.At(1, 30) == 0xFF000000);
  }
  EXPECT_GE(window.frames_drawn - before, 3);
  // A busy machine takes longer.
  const auto half_seconds = (base::TimePoint::Now() - start) / std::chrono::milliseconds(500);
  EXPECT_LE(window.frames_drawn - before, half_seconds + 2);
  for (size_t i = 1; i < lit.size(); ++i) EXPECT_NE(lit[i - 1], lit[i]) << i;
}

TEST(InputTest, PagesMakeRoomForTheKeyboard) {
  for (const bool adjusts : {true, false}) {
    Fixture fixture({.adjust_position = adjusts, .cursor_spacing = 10}, 570);
    EXPECT_EQ(570, fixture.field.Top());
    const auto show = [&](double height) {
      fixture.window.Call<Slot::kKeyboardStatusChanged>(0, height);
      for (int i = 0; i < 30; ++i) fixture.window.Frame();
    };
    show(600);
    EXPECT_EQ((Texts{"height 300", "padding 243"}), fixture.Told());
    EXPECT_EQ(adjusts ? 327 : 570, fixture.field.Top());
    show(0);
    EXPECT_EQ((Texts{"height 0", "padding 0"}), fixture.Told());
    EXPECT_EQ(570, fixture.field.Top());
  }
}

TEST(InputTest, AFieldThatIsTakenOutLetsThePageDown) {
  Fixture fixture({.adjust_position = true}, 570);
  const auto top = [&] {
    for (int i = 0; i < 30; ++i) fixture.window.Frame();
    return fixture.window.Call<Slot::kGetBoundingClientRect>(fixture.space.object).top;
  };
  fixture.window.Call<Slot::kKeyboardStatusChanged>(0, 600);
  EXPECT_LT(top(), 0);
  fixture.root.Remove(fixture.field);
  EXPECT_EQ(0, top());
}

TEST(InputTest, APageOnTopTakesTheFocus) {
  Fixture fixture;
  Element next(fixture.window);
  next.Width(375).Height(667);
  fixture.window.Show(next, RouteType::kNavigateTo, 2);
  fixture.window.Settle();
  EXPECT_EQ((Texts{"blur"}), fixture.Told());
  fixture.window.Send("flutter/textinput", "a");
  EXPECT_EQ(Texts(), fixture.Told());
}

TEST(InputTest, ComposesText) {
  Fixture fixture({.value = "a"});
  fixture.window.Send("tarnwell/composing", "ni");
  fixture.window.Send("tarnwell/composing", "nih");
  fixture.window.Send("flutter/textinput", "你");
  EXPECT_EQ((Texts{"start ni", "update ni", "ani", "update nih", "anih", "end 你", "a你"}),
            fixture.Told());
}

TEST(InputTest, AnOlderClipboardIsNotPasted) {
  constexpr int kControl = 2;
  Fixture fixture({.value = "ab"});
  fixture.Press('A', kControl);
  fixture.Press('X', kControl);
  // Read before the copy has arrived there.
  fixture.Press('V', kControl);
  fixture.window.Send("flutter/textinput", "old");
  EXPECT_EQ((Texts{"", "ab"}), fixture.Told());
  EXPECT_EQ((std::vector<std::pair<std::string, std::string>>{{"tarnwell/clipboard", "ab"}}),
            fixture.window.messages);
  fixture.window.Send("tarnwell/clipboard", "");
  fixture.Press('V', kControl);
  fixture.window.Send("flutter/textinput", "c\r\nd");
  EXPECT_EQ((Texts{"abc d"}), fixture.Told());
}

}  // namespace
}  // namespace host
