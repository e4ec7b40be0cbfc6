/*
 * Checks a list that makes its rows on demand, first in fixed cases and then with random steps.
 * The fixed cases look at which rows are asked for and where they end up. For the random ones
 * Model scrolls, inserts, removes and resizes, and looks after its frames for holes and for rows
 * that didn't move as reported. Its Rest gives the final rows and a picture, and Compare builds a
 * new list from these rows, which must look the same. A row is known by its colour throughout,
 * since its index changes.
 */
#include <numeric>
#include <random>

#include "framework/tests/late_list.h"

namespace host {
namespace {

using Phase = ui::PointerPhase;

// Both ends are included: Numbers(0, 10) has 11 entries.
std::vector<int32_t> Numbers(int32_t first, int32_t last) {
  std::vector<int32_t> numbers(static_cast<size_t>(last - first + 1));
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

TEST(ListTest, OnlyNearRowsAreAskedFor) {
  Window window(1, 1, 300, 400);
  LateList list(window, 10'000);
  window.Show(list);
  window.Settle();
  // Eight rows of 50 fill the 400 points; three more are made below them.
  EXPECT_EQ(Numbers(0, 10), list.asked_for);
  EXPECT_EQ(500'000, list.Position().scroll_height);
  list.asked_for.clear();
  window.Call<Slot::kScrollViewScrollTo>(list.content(), ScrollToOptions{.offset = 250'000});
  window.Settle();
  // Offset 250'000 is the top of row 5'000. Rows 5'000 to 5'007 fill the view, with three more on
  // either side; the rows that were jumped over aren't asked for.
  EXPECT_EQ(Numbers(4'997, 5'010), list.asked_for);
}

TEST(ListTest, RowsWithoutHeightComeABitAtATime) {
  Window window(1, 1, 300, 400);
  LateList list(window, 1'000);
  // Rows without height never fill the view, so all 1'000 are wanted. They must be spread over
  // frames, with 300 at most in each.
  for (LateList::Row& row : list.rows) row.length = 0;
  window.Show(list);
  size_t before = 0;
  while (window.Frame()) {
    EXPECT_LE(list.asked_for.size() - before, 300u);
    before = list.asked_for.size();
  }
  EXPECT_EQ(Numbers(0, 999), list.asked_for);
}

TEST(ListTest, WhatAFilterLeavesOfMountedRowsIsSeenAtOnce) {
  Window window(1, 1, 300, 400);
  LateList list(window, 1'000);
  for (LateList::Row& row : list.rows) row.is_hidden = true;
  list.rows.back() = {.color = 0xFF0000FF};
  window.Show(list);
  // Mounted here and not on request. As the 999 rows before it are hidden, the last one must be at
  // the top after a single frame.
  for (size_t i = 0; i < list.rows.size(); ++i) list.Mount(i);
  window.Frame();
  EXPECT_EQ(0xFF0000FF, window.At(10, 10));
}

TEST(ListTest, WithoutAnchoringNewRowsMoveTheOthers) {
  for (const bool anchoring : {true, false}) {
    Window window(1, 1, 300, 400);
    LateList list(window, 100, {.scroll_anchoring = anchoring});
    window.Show(list);
    window.Call<Slot::kScrollViewScrollTo>(list.content(), ScrollToOptions{.offset = 1'000});
    window.Settle();
    list.InsertRow(0, 50, 0xFF0000FF);
    window.Settle();
    // Row 20 was at the top and is number 21 after the insertion. With anchoring it stays at 0;
    // without, the offset stays at 1'000 and the row goes down by 50.
    EXPECT_EQ(anchoring ? 0 : 50, list.TopOf(list.rows[21]));
  }
}

TEST(ListTest, ScriptsMayKnowTheWholeLength) {
  Window window(1, 1, 300, 400);
  LateList list(window, 100);
  list.whole = 8'000;
  window.Show(list);
  window.Settle();
  EXPECT_EQ(8'000, list.Position().scroll_height);
}

// Ten points of this row are hidden.
std::shared_ptr<engine::Bitmap> DrawFrom(Window& window, LateList& list, size_t row) {
  window.Call<Slot::kScrollViewSetShowScrollbar>(list.content(), false);
  window.Call<Slot::kScrollViewScrollIntoView>(list.content(), list.rows[row].element->object,
                                               ScrollIntoViewOptions{.offset = 10});
  window.Settle();
  return window.Draw();
}

// A list, and what happens to it. Colours tell the rows apart.
class Model {
 public:
  explicit Model(uint32_t seed) : random_(seed) {
    for (int i = 0; i < 1'000; ++i) list_.rows.push_back({Length(), Colour()});
    window_.Show(list_);
    window_.Settle();
  }

  void Step() {
    switch (Pick(8)) {
      case 0:
        Throw(Pick(61) - 30);
        break;
      case 1:
        window_.Call<Slot::kScrollViewScrollTo>(
            list_.content(), ScrollToOptions{.offset = static_cast<float>(Pick(70'000))});
        // These frames go round the checks in Frame(), since rows seen before a jump can't be
        // compared with those after it. Then the state to compare with is taken anew.
        for (int i = 0; i < 2; ++i) window_.Frame();
        seen_ = SeenRows();
        list_.moved = 0;
        break;
      case 2:
        list_.InsertRow(Near(), Length(), Colour());
        break;
      case 3:
        if (list_.rows.size() > 900) list_.RemoveRow(Near());
        break;
      case 4:
        list_.Resize(Near(), Length());
        break;
      default:
        break;
    }
    Frame();
  }

  // What is left at the end.
  struct State {
    std::vector<std::pair<float, uint32_t>> rows;
    size_t first_seen;
    std::shared_ptr<engine::Bitmap> drawn;
  };
  State Rest() {
    window_.Settle(400);
    State state;
    for (const LateList::Row& row : list_.rows) state.rows.emplace_back(row.length, row.color);
    // This may be a row just above the view, as SeenRows reaches 100 points up; DrawFrom scrolls
    // to it.
    state.first_seen = SeenRows().front().index;
    state.drawn = DrawFrom(window_, list_, state.first_seen);
    return state;
  }

 private:
  struct Seen {
    size_t index;
    uint32_t color;
    double top, bottom;
  };

  int Pick(int count) { return static_cast<int>(random_() % static_cast<uint32_t>(count)); }
  float Length() { return static_cast<float>(20 + Pick(101)); }
  // None twice, and never white.
  uint32_t Colour() {
    // The factor is odd, so the low 21 bits repeat only after 2^21 colours. Each channel takes
    // seven of them and stays at 0x7F or below: the first colour is 0xFF093025.
    const uint32_t bits = ++colours_ * 612'361;
    return 0xFF000000 | (bits & 0x7F) << 16 | (bits >> 7 & 0x7F) << 8 | (bits >> 14 & 0x7F);
  }

  // And a few above, which may come into sight.
  std::vector<Seen> SeenRows() {
    std::vector<Seen> seen;
    for (size_t i = 0; i < list_.rows.size(); ++i) {
      const LateList::Row& row = list_.rows[i];
      if (!row.element) continue;
      const double top = list_.TopOf(row);
      if (top < 400 && top + row.length > -100) {
        seen.push_back({i, row.color, top, top + row.length});
      }
    }
    return seen;
  }
  // Around what one sees, and now and then anywhere.
  size_t Near() {
    const int size = static_cast<int>(list_.rows.size());
    const int index = seen_.empty() || Pick(4) == 0 ? Pick(size) : static_cast<int>(seen_[0].index);
    // The shift runs from -10 to 19, so rows above the first seen one are picked as well as those
    // after it.
    return static_cast<size_t>(std::clamp(index + Pick(30) - 10, 0, size - 1));
  }

  void Throw(int step) {
    window_.Point(Phase::kDown, 150, 200);
    for (int i = 1; i <= 5; ++i) {
      Frame();
      window_.Point(Phase::kMove, 150, 200 + step * i);
    }
    window_.Point(Phase::kUp, 150, 200 + step * 5);
  }

  // Rows move by as much as is told, and there is no hole between them.
  void Frame() {
    const bool was_at_end = is_at_end_;  // which may have told one thing and done another
    window_.Frame();
    const DOMScrollPosition position = list_.Position();
    offset_ = position.scroll_top;
    const double last = position.scroll_height - 400;
    is_at_end_ = offset_ <= 0 || offset_ >= last;
    // Both are taken over before the returns below, so that the next frame is compared with this
    // one even if this one isn't checked.
    const std::vector<Seen> seen = std::exchange(seen_, SeenRows());
    const double moved = std::exchange(list_.moved, 0);
    if (offset_ < 0 || offset_ > last) return;
    const auto drawn = window_.Draw();
    // No row is white, so a white point is a gap between rows or a row that wasn't made in time.
    for (int y = 0; y < 400; y += 10) {
      ASSERT_NE(0xFFFFFFFF, drawn->At(100, y)) << y << " at " << offset_;
    }
    if (was_at_end || is_at_end_) return;
    for (const Seen& row : seen) {
      // Found by colour, as inserted and removed rows shift the index.
      const auto now = std::ranges::find(list_.rows, row.color, &LateList::Row::color);
      if (now == list_.rows.end()) continue;
      // One that gets so short that it isn't seen any more doesn't count.
      if (std::min(row.bottom, row.top + now->length) + moved <= 0) continue;
      // The first row that counts settles it. With nothing moved, a row from -50 to 10 that is cut
      // to a length of 30 would end at -20, and is passed over above.
      ASSERT_NEAR(row.top + moved, list_.TopOf(*now), 0.1) << "at " << offset_;
      return;
    }
  }

  std::mt19937 random_;
  uint32_t colours_ = 0;
  Window window_{1, 1, 300, 400};
  LateList list_{window_};
  std::vector<Seen> seen_;
  double offset_ = 0;
  bool is_at_end_ = true;
};

// Equal to a list that is built as this one is at its end.
void Compare(const Model::State& state) {
  Window window(1, 1, 300, 400);
  LateList fresh(window);
  for (const auto& [length, color] : state.rows) fresh.rows.push_back({length, color});
  window.Show(fresh);
  window.Settle();
  // DrawFrom needs the row's element, and a row far down may not have been asked for yet.
  fresh.Mount(state.first_seen);
  const auto drawn = DrawFrom(window, fresh, state.first_seen);
  for (int y = 0; y < 400; ++y) ASSERT_EQ(drawn->At(100, y), state.drawn->At(100, y)) << y;
}

TEST(ListTest, RandomStepsLeaveItWhole) {
  // Fewer when each of them costs a collection.
  const bool is_slow = std::getenv("VM_TEST_FLAGS");
  const int last = Rounds(is_slow ? 1 : 3);
  // An ASSERT leaves just the function it is in, so the callers have to look for a failure
  // themselves.
  for (int seed = 1; seed <= last && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Model::State state;
    {
      // The block ends this model and its window before Compare makes another; the state holds
      // plain values and a shared picture, which outlive them.
      Model model(static_cast<uint32_t>(seed));
      for (int i = 0; i < (is_slow ? 20 : 400) && !HasFatalFailure(); ++i) model.Step();
      if (!HasFatalFailure()) state = model.Rest();
    }
    if (!HasFatalFailure()) Compare(state);
  }
}

}  // namespace
}  // namespace host
