/*
 * Checks that an Answer and its copies call their function exactly once between them, with the
 * first value given or else with 0 when the last of them goes.
 */
#include "tarnwell/base/answer.h"

#include <gtest/gtest.h>

#include <vector>

namespace tarnwell::base {
namespace {

TEST(AnswerTest, ComesOnceWhetherUsedTwiceOrNever) {
  std::vector<int> heard;
  const auto hear = [&](int value) { heard.push_back(value); };

  {
    const Answer<int> answer(hear);
    const Answer<int> copy = answer;
    copy(7);
    answer(8);
  }
  EXPECT_EQ(heard, std::vector<int>{7});

  heard.clear();
  { const Answer<int> unused = Answer<int>(hear); }
  EXPECT_EQ(heard, std::vector<int>{0});
}

TEST(AnswerTest, LetsGoOfWhatTheFunctionHoldsWhenItIsAnswered) {
  auto held = std::make_shared<int>();
  const Answer<int> answer([held](int) {});
  answer(1);
  // The answer still exists here, so its function must already have been destroyed.
  EXPECT_EQ(held.use_count(), 1);
}

}  // namespace
}  // namespace tarnwell::base
