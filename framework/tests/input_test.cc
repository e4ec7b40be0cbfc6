// Fields in focus: what they cost at rest, their clipboard, and how pages make room for a keyboard.
#include <ctime>

#include "framework/tests/field.h"

namespace host {
namespace {

// Drives text fields through a hosted window as a user and the platform would: pointer events, key
// and text messages, keyboard heights, and the passing of frames. Results are read back in two
// ways, from the reports that fields append to the shared list `told` and from the pixels of the
// drawn frame. Most tests build a `Fixture`, which lays out one page, focuses its field and
// empties the list; those that build their own windows must empty it themselves. The clock moves
// only when a test passes time or frames, so blinking, coasting and repeated taps depend on no
// real delay.
Texts& told = Field::told;

// Goes into the modifiers of `Press`, not in as a key. Letter keys are given as capitals, such as
// 'A'.
constexpr int kControl = 2;
constexpr int kBackspace = 259, kRight = 262, kLeft = 263, kDown = 264, kHome = 268, kEnd = 269;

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
    // Drops the report of the focus just given, so that a test sees only what it causes itself.
    told.clear();
  }
  // What the field holds when somebody types there.
  std::string TypeAt(double x, double y, const char* letter) {
    // Keeps this tap apart from an earlier one; two in quick succession would select a word, and
    // the letter would replace it.
    window.Pass(std::chrono::seconds(1));
    window.Point(ui::PointerPhase::kDown, x, y);
    window.Point(ui::PointerPhase::kUp, x, y);
    window.Send("flutter/textinput", letter);
    // The list isn't emptied here. If the letter brings no report, this is the last older one.
    return told.empty() ? "" : told.back();
  }
  void Press(int key, int modifiers = 0) {
    const ui::KeyData data{key, 0, 1, modifiers};
    window.Send("flutter/keyevent", {reinterpret_cast<const char*>(&data), sizeof(data)});
  }
  // Takes the reports out, so each expectation covers only what came since the one before.
  Texts Told() { return std::exchange(told, {}); }

  // Declared first because the elements are built with it, and so also destroyed after them. With
  // two pixels to a point, the page is 750 pixels wide.
  Window window{1, 2, 375, 667};
  Element root, space;
  Field field;
};

TEST(InputTest, ACursorThatBlinksPaintsNothing) {
  Fixture fixture;
  Window& window = fixture.window;
  const int before = window.frames_drawn;
  std::vector<bool> lit;
  // 125 frames of 16 ms are two seconds. Four of them draw, one for each half second.
  for (int i = 0; i < 125; ++i) {
    const int drawn = window.frames_drawn;
    window.Frame();
    if (window.frames_drawn == drawn) continue;
    for (const engine::IRect& part : window.changed_parts()) {
      // In pixels: the redrawn part may reach 4 points to the right and 31 down, little more than
      // the cursor itself.
      EXPECT_LE(part.right, 8);
      EXPECT_LE(part.bottom, 62);
    }
    lit.push_back(window.At(1, 30) == 0xFF000000);
  }
  EXPECT_EQ(window.frames_drawn - before, 4);  // in two seconds
  // Each drawn frame must turn the cursor on or off; two alike in a row would mean one was drawn
  // for nothing.
  for (size_t i = 1; i < lit.size(); ++i) EXPECT_NE(lit[i - 1], lit[i]) << i;
}

TEST(InputTest, PagesMakeRoomForTheKeyboard) {
  for (const bool adjusts : {true, false}) {
    Fixture fixture({.adjust_position = adjusts, .cursor_spacing = 10}, 570);
    EXPECT_EQ(570, fixture.field.Top());
    const auto show = [&](double height) {
      // The height is in pixels, so 600 is reported as 300 points.
      fixture.window.Call<Slot::kKeyboardStatusChanged>(0, height);
      for (int i = 0; i < 30; ++i) fixture.window.Frame();
    };
    show(600);
    // The field ends at 600 and wants 10 points below it, but the keyboard leaves only 367 of the
    // page's 667: 610 - 367 = 243. The padding is reported in both cases; only with
    // `adjust_position` does the page move, from 570 to 327.
    EXPECT_EQ((Texts{"height 300", "padding 243"}), fixture.Told());
    EXPECT_EQ(adjusts ? 327 : 570, fixture.field.Top());
    show(0);
    EXPECT_EQ((Texts{"height 0", "padding 0"}), fixture.Told());
    EXPECT_EQ(570, fixture.field.Top());
  }
}

TEST(InputTest, WhoHearsOfTheRoomMayTakeTheFocus) {
  Fixture fixture({.adjust_position = true}, 570);
  fixture.window.Call<Slot::kKeyboardStatusChanged>(0, 600);
  // The keyboard's own reports go before the hook is set, so that the hook meets the padding
  // caused by the new height.
  fixture.Told();
  fixture.field.on_next_padding = [&] {
    fixture.window.Call<Slot::kBlurInputRenderObject>(fixture.field.input());
  };
  // In 50 points instead of 30, the centred line ends 10 lower, at 610, which makes the padding
  // 243.
  fixture.field.Height(50);  // Its line gets lower, which it sees in the frame after the next.
  fixture.window.Frame();
  fixture.window.Pass(std::chrono::milliseconds(500));  // The cursor is about to blink.
  fixture.window.Settle();
  // The blur happens inside the report of the padding, so the field must cope with losing the
  // focus halfway through. The room is given back once, and nothing follows the blur.
  EXPECT_EQ((Texts{"padding 243", "padding 0", "blur"}), fixture.Told());
}

TEST(InputTest, AFieldThatIsTakenOutLetsThePageDown) {
  Fixture fixture({.adjust_position = true}, 570);
  const auto top = [&] {
    for (int i = 0; i < 30; ++i) fixture.window.Frame();
    // The space above the field is measured, as it stays on the page when the field is removed. It
    // lies at 0 while the page is at rest.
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
  // The field below has lost the focus, so the letter must not reach it.
  EXPECT_EQ(Texts(), fixture.Told());
}

TEST(InputTest, TheLastWishForTheFocusWaitsForItsPage) {
  Window window(1, 1, 375, 667);
  Element root(window), above(window);
  Field a(window, {.focus = true, .value = "a"}), b(window, {.focus = true, .value = "b"});
  Field c(window, {.focus = true, .value = "c"});
  for (Element* page : {&root, &above}) page->Width(375).Height(667);
  root.Append(a);
  root.Append(b);
  above.Append(c);
  window.Show(root);
  window.Show(above, RouteType::kNavigateTo, 2);
  window.Settle();
  // Both pages are shown before the first frame, and three fields ask for the focus. Only the one
  // on the upper page gets it; a and b report nothing, not even a focus lost again.
  EXPECT_EQ((Texts{"focus c"}), std::exchange(told, {}));
  window.Call<Slot::kPopPages>(1, true, 3u);
  window.Settle();
  // Of the two wishes on the page below, the later one counts.
  EXPECT_EQ((Texts{"blur", "focus b"}), told);
}

// A key that is held comes again before a long text is laid out, for which all windows wait.
TEST(InputTest, KeysBetweenTwoFramesCostNoLayoutEach) {
  Fixture fixture({.is_multi_line = true, .max_length = -1, .value = std::string(100'000, 'a')});
  const auto time_of = [&](int keys) {
    const std::clock_t start = std::clock();  // Of the processor, whatever else runs there.
    for (int i = 0; i < keys; ++i) fixture.window.Send("flutter/textinput", "b");
    fixture.window.Settle();
    return std::clock() - start;
  };
  const std::clock_t one = time_of(1);
  // With a layout for each key, a hundred keys would take about a hundred times as long as one.
  // The bound of 20 leaves room for the keys' own cost and for noise.
  EXPECT_LT(time_of(100), 20 * one);
}

// Each line holds its own number, so the text around a typed letter tells which line was hit.
// There is no line break at the end.
constexpr const char* kTenLines = "0\n1\n2\n3\n4\n5\n6\n7\n8\n9";

TEST(InputTest, ManyLinesFollowWheelAndFinger) {
  Fixture fixture({.is_multi_line = true, .value = kTenLines});
  Window& window = fixture.window;
  fixture.Press(kHome, kControl);
  // 60 points are two lines, so the line with the 2 is now on top.
  window.Wheel(50, 15, 60);
  window.Settle();
  // The cursor has left with its line.
  EXPECT_EQ(0xFFFFFFFF, window.At(1, 30));
  EXPECT_EQ("0\n1\nx2", fixture.TypeAt(1, 15, "x").substr(0, 6));

  window.Point(ui::PointerPhase::kDown, 50, 25);
  for (int i = 1; i <= 5; ++i) {
    window.Frame();
    window.Point(ui::PointerPhase::kMove, 50, 25 - 4 * i);
  }
  window.Point(ui::PointerPhase::kUp, 50, 5);
  window.Settle(500);
  // The finger alone would have reached the next line.
  const size_t place = fixture.TypeAt(1, 15, "y").find('y');
  EXPECT_GT(place, 8u);
  // Also fails if no y was typed, since `find` then gives npos.
  EXPECT_LT(place, 20u);
}

TEST(InputTest, TheEndOfAWrappedLineIsOnThatLine) {
  // Twenty letters fit into a line.
  Fixture fixture({.is_multi_line = true, .value = std::string(50, 'a')});
  fixture.Press(kHome, kControl);
  fixture.Press(kEnd);
  fixture.Press(kDown);
  fixture.Press(kHome);
  fixture.window.Send("flutter/textinput", "x");
  // End stops at index 20, which is both the end of the first line and the start of the second.
  // Taken as the first, Down leads to 40 and Home back to 20. Taken as the second, Down and Home
  // would end at 40.
  EXPECT_EQ((Texts{std::string(20, 'a') + "x" + std::string(30, 'a')}), fixture.Told());
}

TEST(InputTest, LeftAndRightAreWhereOneSeesThem) {
  Fixture fixture({.value = "אבג"});
  fixture.Press(kLeft);  // it is at the left end
  fixture.Press(kRight);
  fixture.window.Send("flutter/textinput", "ד");
  // The text runs from right to left, so its end is on the left and the first key can't move
  // further. The second steps right over the last letter, to index 2.
  EXPECT_EQ((Texts{"אבדג"}), fixture.Told());
}

TEST(InputTest, ArrowsReachEachPlaceAmongLettersOfBothDirections) {
  const Texts letters{"a", "b", " ", "א", "ב", " ", "c"};
  const auto with_dot_at = [&](size_t place) {
    std::string text;
    for (size_t i = 0; i <= letters.size(); ++i) {
      if (i == place) text += ".";
      if (i < letters.size()) text += letters[i];
    }
    return text;
  };
  // A place past the last one gives the text without a dot.
  Fixture fixture({.value = with_dot_at(letters.size() + 1)});
  for (size_t steps = 0; steps <= letters.size(); ++steps) {
    const struct {
      int start, arrow;
      // Seven letters have eight places. Two steps from Home must give place 2, two steps left
      // from End place 5; an arrow that stuck or skipped where the direction changes would shift
      // the dot.
      size_t place;
    } ways[] = {{kHome, kRight, steps}, {kEnd, kLeft, letters.size() - steps}};
    for (const auto& [start, arrow, place] : ways) {
      fixture.Press(start);
      for (size_t i = 0; i < steps; ++i) fixture.Press(arrow);
      fixture.window.Send("flutter/textinput", ".");
      EXPECT_EQ(Texts{with_dot_at(place)}, fixture.Told());
      // Restores the text for the next way; the report of it is dropped.
      fixture.Press(kBackspace);
      fixture.Told();
    }
  }
}

TEST(InputTest, AFingerThatHasBegunToSelectGoesOn) {
  Fixture fixture({.is_multi_line = true, .value = kTenLines + std::string("abcdef")});
  Window& window = fixture.window;
  window.Point(ui::PointerPhase::kDown, 29, 15);
  window.Point(ui::PointerPhase::kMove, 51, 15);
  // Far below the field and back: having begun sideways as a selection, the movement must not turn
  // into scrolling. The last line is "9abcdef", and 29 to 51 covers its c and d.
  window.Point(ui::PointerPhase::kMove, 51, 75);
  window.Point(ui::PointerPhase::kMove, 51, 15);
  window.Point(ui::PointerPhase::kUp, 51, 15);
  window.Send("flutter/textinput", "x");
  EXPECT_EQ((Texts{kTenLines + std::string("abxef")}), fixture.Told());
}

// Held beyond an edge, the finger takes more and more.
TEST(InputTest, AMouseSelectsFromLineToLineAndBeyondTheEdge) {
  const struct {
    const char* what;
    InputProps props;
    std::vector<ui::Point> way;
    const char* left;
  } cases[] = {
      {"straight down",
       {.is_multi_line = true, .value = kTenLines},
       {{1, 15}, {1, 75}},
       "x2\n3\n4\n5\n6\n7\n8\n9"},
      {"below", {.is_multi_line = true, .value = kTenLines}, {{11, 45}, {11, 91}}, "0\n1x"},
      {"to the right", {.value = std::string(60, 'a')}, {{21, 45}, {150, 45}, {201, 45}}, "aax"},
  };
  for (const auto& [what, props, way, left] : cases) {
    Fixture fixture(props);
    Window& window = fixture.window;
    fixture.field.Height(90);
    // The cursor starts at the end of the text, so the view must first be brought back to the
    // beginning.
    fixture.Press(kHome, kControl);
    window.Settle();
    window.Point(ui::PointerPhase::kHover, way[0].x, way[0].y);
    window.Point(ui::PointerPhase::kDown, way[0].x, way[0].y);
    for (const ui::Point place : way) window.Point(ui::PointerPhase::kMove, place.x, place.y);
    // Four seconds without another event: one point beyond the edge, at 91 or 201, the selection
    // has to grow by itself up to the end of the text.
    for (int i = 0; i < 250; ++i) window.Frame();
    window.Point(ui::PointerPhase::kUp, way.back().x, way.back().y);
    window.Send("flutter/textinput", "x");
    EXPECT_EQ(Texts{left}, fixture.Told()) << what;
  }
}

// The cursor was at the end before, out of sight.
TEST(InputTest, ATapThatGivesTheFocusMovesNoText) {
  const std::string text(50, 'a');  // Twenty letters fit into the field.
  Fixture fixture({.value = text});
  // Below the field, so this tap takes the focus away.
  fixture.TypeAt(1, 60, "");
  fixture.window.Settle();
  // Had the focus brought the old cursor at 50 back into view, the same tap would have landed
  // about 30 letters further on.
  EXPECT_EQ("a1" + text.substr(1), fixture.TypeAt(11, 15, "1"));
  fixture.window.Settle();
  EXPECT_EQ("2a1" + text.substr(1), fixture.TypeAt(1, 15, "2"));
}

TEST(InputTest, TwoTapsSelectAWordIfBothAreOnTheField) {
  Fixture fixture({.value = "one two"});
  const auto tap = [&](double y) {
    fixture.window.Point(ui::PointerPhase::kDown, 10, y);
    fixture.window.Point(ui::PointerPhase::kUp, 10, y);
  };
  tap(60);
  tap(15);
  fixture.window.Send("flutter/textinput", "x");
  tap(15);
  tap(15);
  fixture.window.Send("flutter/textinput", "y");
  // The first two taps are just as close in time, but one was off the field, so x only goes in
  // after the o. The typing also starts the count anew: the next two taps take the word, not the
  // line.
  EXPECT_EQ((Texts{"blur", "focus one two", "oxne two", "y two"}), fixture.Told());
}

TEST(InputTest, ThreeTapsSelectALine) {
  Fixture fixture({.is_multi_line = true, .value = "one two\nthree four\nfive"});
  fixture.field.Height(90);
  fixture.window.Settle();
  for (int i = 0; i < 3; ++i) {
    fixture.window.Point(ui::PointerPhase::kDown, 10, 45);
    fixture.window.Point(ui::PointerPhase::kUp, 10, 45);
  }
  fixture.window.Send("flutter/textinput", "x");
  // The line goes without its break, so three lines remain.
  EXPECT_EQ((Texts{"one two\nx\nfive"}), fixture.Told());
}

// As with the second click on a row that opens a page.
TEST(InputTest, ATapThatMeetsAPageOnItsWayLeavesTheFocus) {
  // Outside the field, where a tap on a resting page would take its focus away.
  const auto finger = [](Window& window, ui::PointerPhase phase) { window.Point(phase, 10, 300); };
  for (const int down_at : {0, 1}) {  // before the page comes; while it does
    for (const int up_at : {1, 2}) {  // while it does; when it's there
      Window window(1, 1, 375, 667);
      Element first(window), second(window);
      Field field(window, {.focus = true});
      for (Element* page : {&first, &second}) page->Width(375).Height(667);
      second.Append(field);
      window.Show(first);
      window.Settle();
      for (int stage = 0; stage <= 2; ++stage) {
        if (stage == 1) {
          window.Show(second, RouteType::kNavigateTo, 2);
          // 80 ms, so that the new page is still on its way.
          for (int i = 0; i < 5; ++i) window.Frame();
        }
        if (stage == 2) window.Settle();
        if (stage == down_at) finger(window, ui::PointerPhase::kDown);
        if (stage == up_at) finger(window, ui::PointerPhase::kUp);
      }
      // The field is empty, hence nothing after "focus ". A "blur" here would mean that the tap
      // had counted.
      EXPECT_EQ((Texts{"focus "}), std::exchange(told, {})) << down_at << up_at;
    }
  }
}

// The last point of the cursor in the first line; no letter is as high.
int CursorOf(Fixture& fixture) {
  for (int i = 0; i < 200; ++i) {  // It may be dark just now.
    fixture.window.Settle();
    const auto bitmap = fixture.window.Draw();
    for (int x = 749; x >= 0; --x) {
      if (bitmap->At(x, 2) == 0xFF000000) return x / 2;
    }
    fixture.window.Pass(std::chrono::milliseconds(20));
  }
  return -1;
}

TEST(InputTest, TheCursorFollowsWhatIsShown) {
  Fixture fixture({.value = "iiii"});
  // Four letters take 40 points and the cursor the next two, 40 and 41. With 5 more for each
  // letter it stands at 60 and 61.
  EXPECT_EQ(41, CursorOf(fixture));
  fixture.window.Call<Slot::kUpdateInputLetterSpacing>(fixture.field.input(), 5.0);
  EXPECT_EQ(61, CursorOf(fixture));
}

TEST(InputTest, TheCursorIsAsHighAsLetters) {
  Fixture fixture;
  fixture.field.Height(100);
  fixture.window.Call<Slot::kUpdateInputLineHeight>(fixture.field.input(), 5.0);
  fixture.window.Settle();
  const auto bitmap = fixture.window.Draw();
  std::vector<int> rows;  // pixels, two for a point
  for (int y = 0; y < 200; ++y) {
    if (bitmap->At(1, y) == 0xFF000000) rows.push_back(y);
  }
  // 56 rows from 72 to 127 leave no gap: 28 points, centred in the field's 100 whatever the line
  // height. It must stop here on failure, as `front` and `back` need a row.
  ASSERT_EQ(56u, rows.size());
  EXPECT_EQ(72, rows.front());
  EXPECT_EQ(127, rows.back());
}

TEST(InputTest, SpacesDontTakeTheCursorOutOfTheField) {
  for (const bool is_multi_line : {false, true}) {
    Fixture fixture({.is_multi_line = is_multi_line, .value = "iiii" + std::string(25, ' ')});
    // The 29 characters would put the cursor at 290, so it is held at the last point of the field.
    EXPECT_EQ(199, CursorOf(fixture));
  }
}

TEST(InputTest, ComposesText) {
  Fixture fixture({.value = "a"});
  fixture.window.Send("tarnwell/composing", "ni");
  fixture.window.Send("tarnwell/composing", "nih");
  fixture.window.Send("flutter/textinput", "你");
  EXPECT_EQ((Texts{"start ni", "update ni", "ani", "update nih", "anih", "end 你", "a你"}),
            fixture.Told());
  // A key ends it, and then it has to fit.
  fixture.window.Call<Slot::kUpdateInputMaxLength>(fixture.field.input(), 3);
  fixture.window.Send("tarnwell/composing", "hao");
  fixture.Press(kHome);
  // While it is being composed, the text may exceed the limit, with five characters against three.
  // The key that ends it cuts it to what fits, so only the h stays.
  EXPECT_EQ((Texts{"start hao", "update hao", "a你hao", "end h", "a你h"}), fixture.Told());
}

TEST(InputTest, AnOlderClipboardIsNotPasted) {
  Fixture fixture({.value = "ab"});
  fixture.Press('A', kControl);
  fixture.Press('X', kControl);
  // Read before the copy has arrived there.
  fixture.Press('V', kControl);
  fixture.window.Send("tarnwell/paste", "old");
  // The empty text is from the cut. The paste then gives the field's own copy, not the older text
  // that the host answers with.
  EXPECT_EQ((Texts{"", "ab"}), fixture.Told());
  EXPECT_EQ((std::vector<std::pair<std::string, std::string>>{{"tarnwell/clipboard", "ab"}}),
            fixture.window.messages);
  // The host confirms that the copy has arrived; from now on its answers count.
  fixture.window.Send("tarnwell/clipboard", "");
  fixture.Press('V', kControl);
  fixture.window.Send("tarnwell/paste", "c\r\nd");
  // A field of one line turns the break, both characters of it, into a single space.
  EXPECT_EQ((Texts{"abc d"}), fixture.Told());
}

}  // namespace
}  // namespace host
