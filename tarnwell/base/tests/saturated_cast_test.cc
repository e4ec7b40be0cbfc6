/*
 * Runs a table of doubles through casts to three integer types: fractions are cut toward zero, NaN
 * gives 0, and a value out of range gives the nearest limit.
 */
#include "tarnwell/base/saturated_cast.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>

namespace tarnwell::base {
namespace {

TEST(SaturatedCast, TakesAnyNumber) {
  // 0x1p63 is one more than INT64_MAX, which itself has no exact double.
  const struct {
    double value;
    int32_t as_int32;
    uint8_t as_uint8;
    int64_t as_int64;
  } cases[] = {
      {1.9, 1, 1, 1},
      {-1.9, -1, 0, -1},
      {300, 300, 255, 300},
      {NAN, 0, 0, 0},
      {INFINITY, INT32_MAX, 255, INT64_MAX},
      {-1e300, INT32_MIN, 0, INT64_MIN},
      {0x1p63, INT32_MAX, 255, INT64_MAX},
      {2147483647.5, INT32_MAX, 255, 2147483647},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(SaturatedCast<int32_t>(c.value), c.as_int32) << c.value;
    EXPECT_EQ(SaturatedCast<uint8_t>(c.value), c.as_uint8) << c.value;
    EXPECT_EQ(SaturatedCast<int64_t>(c.value), c.as_int64) << c.value;
  }
}

}  // namespace
}  // namespace tarnwell::base
