// Built twice: with 32-bit lengths, as the engine uses them, and with 64-bit ones.

#include "layout/geometry.h"

#include <gtest/gtest.h>

#include "layout/style.h"

namespace bo::layout {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Each row gives what resolve() and resolve_margin() must return; they differ only for an
// undefined length, which is absent as a size but 0 as a margin. The calc function adds its handle
// to the base, so handle 7 gives 207 on a base of 200, and 7 on an absent base, which therefore
// has to reach it as 0. Results that are infinite count as absent.
TEST(Geometry, LengthsResolveAgainstTheirBase) {
  const BOResolveCalcFunc calc = [](int32_t handle, float base) { return base + float(handle); };
  const BOResolveCalcFunc endless = [](int32_t, float) { return kInfinity; };
  struct {
    DefLength length;
    Length base;
    BOResolveCalcFunc calc;
    Length size;
    Length margin;
  } const cases[] = {
      {DefLength::Undefined(), 200, calc, kAbsent, 0},
      {DefLength::Auto(), 200, calc, kAbsent, kAbsent},
      {DefLength::Points(5), 200, calc, 5, 5},
      {DefLength::Points(kInfinity), 200, calc, kAbsent, kAbsent},
      {DefLength::Points(-std::numeric_limits<float>::max()), 200, calc, kAbsent, kAbsent},
      {DefLength::Percent(0.5f), 200, calc, 100, 100},
      {DefLength::Percent(0.5f), kAbsent, calc, kAbsent, kAbsent},
      {DefLength::Custom(7), 200, calc, 207, 207},
      {DefLength::Custom(7), kAbsent, calc, 7, 7},
      {DefLength::Custom(7), 200, nullptr, 0, 0},
      {DefLength::Custom(7), 200, endless, kAbsent, kAbsent},
  };
  for (const auto& one : cases) {
    EXPECT_TRUE(same(one.length.resolve(one.base, one.calc), one.size)) << &one - cases;
    EXPECT_TRUE(same(one.length.resolve_margin(one.base, one.calc), one.margin)) << &one - cases;
  }
}

TEST(Geometry, MinimumWinsOverMaximum) {
  // The minimum is 100 by 0, the maximum 50 wide with no height. So 80 is cut to 50 and then
  // raised to 100, while the height stays 80.
  const Limits limits{{100, 0}, {50, kAbsent}};
  EXPECT_EQ(limits.clamp(Axis::X, 80), 100);
  EXPECT_EQ(limits.clamp(Axis::Y, 80), 80);
  EXPECT_FALSE(present(limits.clamp(Axis::X, kAbsent)));
}

}  // namespace
}  // namespace bo::layout
