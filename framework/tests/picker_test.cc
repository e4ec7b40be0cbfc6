// Columns of rows: where they come to rest, and what scripts hear.
#include "framework/tests/column.h"

namespace host {
namespace {

// Shared by all tests here, and Fixture itself does not empty it: a test that ends without Told()
// may leave its entries to the next one.
std::vector<std::string>& told = Column::told;

struct Fixture {
  explicit Fixture(int rows, PickerColumnProps props = {.indicator_height = 50})
      : column(window, rows, std::move(props)) {
    window.Show(column);
    window.Settle();
  }
  // Fewer steps make the same way faster. Unlike the wait in Settle, nothing runs after the finger
  // has left, so a test can look at the column before it comes to rest.
  void Drag(double way, int steps = 10, bool rests = true) {
    window.Point(ui::PointerPhase::kDown, 50, 125);
    for (int i = 1; i <= steps; ++i) {
      window.Frame();
      window.Pass(std::chrono::milliseconds(5));
      window.Point(ui::PointerPhase::kMove, 50, 125 + way * i / steps);
    }
    if (rests) window.Pass(std::chrono::milliseconds(100));
    window.Point(ui::PointerPhase::kUp, 50, 125 + way);
  }
  std::vector<std::string> Told() { return std::exchange(told, {}); }
  // The one that stands exactly in the middle.
  int Picked() {
    // The low byte of a color tells the row: 60 / 20 - 1 = 2. The row must fill 100 to 149 and end
    // there on both sides; a column between two rows gives -1.
    const auto bitmap = window.Draw();
    const uint32_t color = bitmap->At(50, 125);
    const bool is_exact = bitmap->At(50, 100) == color && bitmap->At(50, 149) == color &&
                          bitmap->At(50, 99) != color && bitmap->At(50, 150) != color;
    return is_exact ? static_cast<int>((color & 0xFF) / 20) - 1 : -1;
  }

  Window window{1, 1, 100, 250};
  Column column;
};

using Texts = std::vector<std::string>;

TEST(PickerTest, RestsOnARow) {
  Fixture fixture(10);
  EXPECT_EQ(0, fixture.Picked());
  fixture.Drag(-60);
  fixture.window.Settle();
  EXPECT_EQ((Texts{"start", "1", "end"}), fixture.Told());
  EXPECT_EQ(1, fixture.Picked());

  fixture.Drag(-90, 3, false);
  int heard_after = 500;
  // Two entries are there once the row is told but not yet the end, and the minimum keeps the
  // first such frame. The drag alone leads from 50 to 140, nearest to row 3, so a later row was
  // reached by gliding.
  for (int i = 0; i < 500 && fixture.window.Frame(); ++i) {
    if (told.size() == 2) heard_after = std::min(heard_after, i);
  }
  EXPECT_LT(heard_after, 130);
  const int row = fixture.Picked();
  EXPECT_GT(row, 3);
  EXPECT_EQ((Texts{"start", std::to_string(row), "end"}), fixture.Told());

  fixture.window.Call<Slot::kUpdatePickerColumnCurrent>(fixture.column.column(), 3);
  fixture.window.Settle();
  EXPECT_EQ(3, fixture.Picked());
  EXPECT_EQ(Texts(), fixture.Told());

  fixture.window.Call<Slot::kUpdatePickerColumnImmediateChange>(fixture.column.column(), true);
  // From row 3 the drag leads to 150 + 60 = 210. Row 4 at 200 is told before the column settles on
  // it.
  fixture.Drag(-60);
  EXPECT_EQ((Texts{"start", "4"}), fixture.Told());
  EXPECT_NE(4, fixture.Picked());
  fixture.window.Settle();
  EXPECT_EQ((Texts{"end"}), fixture.Told());
  EXPECT_EQ(4, fixture.Picked());
}

TEST(PickerTest, ComesBackFromItsEnds) {
  Fixture fixture(10);
  // Pulled past its start the column springs back to the row it had, so no row is told.
  fixture.Drag(100);
  EXPECT_NE(0, fixture.Picked());
  fixture.window.Settle();
  EXPECT_EQ(0, fixture.Picked());
  EXPECT_EQ((Texts{"start", "end"}), fixture.Told());
}

TEST(PickerTest, WaitsForTheRowThatAScriptWants) {
  // Row 2 does not exist yet, so the column stands at the last one, row 1. The wish is kept and
  // met when a third row is appended, and scripts hear nothing of it.
  Fixture fixture(
      2, {.current = 2, .indicator_height = 50, .indicator_background = Color(0xFFFF0000)});
  EXPECT_EQ(1, fixture.Picked());
  Element third(fixture.window);
  third.Color(Column::ColorOf(2)).Width(100).Height(50).Mount();
  fixture.window.Call<Slot::kPickerViewColumnAppendChild>(fixture.column.column(), third.object);
  fixture.window.Settle();
  EXPECT_EQ(2, fixture.Picked());
  // Where no row is the indicator is seen.
  fixture.window.Call<Slot::kPickerViewColumnUpdateChildren>(fixture.column.column(),
                                                             fixture.window.List({}));
  fixture.window.Settle();
  EXPECT_EQ(0xFFFF0000, fixture.window.At(50, 125));
  EXPECT_EQ(Texts(), fixture.Told());
}

}  // namespace
}  // namespace host
