/*
 * Checks cubic easing curves and step functions against known numbers. The first test goes through
 * the timing functions and their clones, with outputs given to six decimals. The next three use
 * CubicBezier directly: its straight lines beyond the ends, the range of y and the solver at a
 * very small tolerance. The last one takes both limits of step functions, at jumps and between
 * them.
 */
#include "tarnwell/common/timing_function.h"

#include <gtest/gtest.h>

#include <limits>
#include <memory>
#include <string>

namespace tarnwell::gfx {
namespace {

using EaseType = CubicBezierTimingFunction::EaseType;
using StepPosition = StepsTimingFunction::StepPosition;

// The values that a browser shows.
TEST(CubicBezierTimingFunction, AgreesWithBrowsers) {
  // Matched by position with `outputs` below, so the two arrays must keep one length and order.
  const double inputs[] = {0.1, 0.25, 0.5, 0.75, 0.9};
  const struct {
    const char* name;
    CubicBezierTimingFunction function;
    double outputs[5];
  } cases[] = {
      {"ease",
       CubicBezierTimingFunction(EaseType::Ease),
       {0.094796, 0.408511, 0.802403, 0.960459, 0.994316}},
      {"ease-in-out",
       CubicBezierTimingFunction(EaseType::EaseInOut),
       {0.019722, 0.129162, 0.5, 0.870838, 0.980278}},
      {"overshooting",
       CubicBezierTimingFunction(.5, -.5, .5, 1.5),
       {-0.070756, -0.038215, 0.5, 1.038215, 1.070756}},
      {"linear", CubicBezierTimingFunction(0, 0, 1, 1), {0.1, 0.25, 0.5, 0.75, 0.9}},
  };
  for (const auto& c : cases) {
    for (int i = 0; i < 5; ++i) {
      EXPECT_NEAR(c.function.GetValue(inputs[i]), c.outputs[i], 1e-6) << c.name << " " << inputs[i];
      EXPECT_NEAR(c.function.Clone()->GetValue(inputs[i]), c.outputs[i], 1e-6);
    }
    EXPECT_NEAR(c.function.GetValue(0), 0, 1e-7) << c.name;
    EXPECT_NEAR(c.function.GetValue(1), 1, 1e-7) << c.name;
  }
}

TEST(CubicBezier, GoesOnStraightOutside) {
  const CubicBezier ease(0.25, 0.1, 0.25, 1);
  // The first control point gives a slope of 0.1 / 0.25 = 0.4, so -0.5 leads to -0.2. The second
  // is level with the end, so y stays at 1 beyond it.
  EXPECT_DOUBLE_EQ(ease.Solve(-0.5), -0.2);
  EXPECT_DOUBLE_EQ(ease.Solve(1.5), 1);
  const CubicBezier linear(0, 0, 1, 1);
  EXPECT_DOUBLE_EQ(linear.Solve(1.5), 1.5);
  // Both derivatives vanish at 0 and 1, as the control points lie on the ends; the slope then
  // comes from the stored gradients.
  for (double x : {0.0, 0.3, 1.0, 2.0}) EXPECT_NEAR(linear.Slope(x), 1, 1e-6);
}

TEST(CubicBezier, KnowsItsRange) {
  const CubicBezier overshooting(0.5, -0.5, 0.5, 1.5);
  double lowest = 0, highest = 1;
  // y is level at its turning points, so steps of 1e-4 come near enough for the tolerance below.
  for (double x = 0; x <= 1; x += 1e-4) {
    lowest = std::min(lowest, overshooting.Solve(x));
    highest = std::max(highest, overshooting.Solve(x));
  }
  EXPECT_NEAR(overshooting.range_min(), lowest, 1e-6);
  EXPECT_NEAR(overshooting.range_max(), highest, 1e-6);
  EXPECT_EQ(CubicBezier(0.5, 0, 0.5, 1).range_min(), 0);
  EXPECT_EQ(CubicBezier(0.5, 0, 0.5, 1).range_max(), 1);
}

// Also where no number is near enough to the wanted x.
TEST(CubicBezier, SolvesToTheLastBit) {
  for (const CubicBezier& curve :
       {CubicBezier(1, 0, 0, 1), CubicBezier(0, 0, 0, 0), CubicBezier(0.25, 0.1, 0.25, 1)}) {
    for (double x = 0; x <= 1; x += 1.0 / 997) {
      // The first curve is flat at t = 0.5 and the second at t = 0. With so small a tolerance the
      // bisection has to end by itself.
      const double t = curve.SolveCurveX(x, std::numeric_limits<double>::epsilon());
      EXPECT_GE(t, 0);
      EXPECT_LE(t, 1);
    }
  }
}

TEST(StepsTimingFunction, Jumps) {
  // With 4 steps and End, x = 0.5 is a jump, as 4 * 0.5 = 2: the right value is 2 / 4 and the left
  // one 1 / 4.
  const struct {
    int steps;
    StepPosition position;
    double x, right, left;
  } cases[] = {
      {4, StepPosition::End, 0, 0, 0},
      {4, StepPosition::End, 0.499, 0.25, 0.25},
      {4, StepPosition::End, 0.5, 0.5, 0.25},
      {4, StepPosition::End, 0.75, 0.75, 0.5},
      {4, StepPosition::End, 1, 1, 0.75},
      {4, StepPosition::End, 1.5, 1.5, 1.25},
      {4, StepPosition::End, -0.1, -0.25, -0.25},
      {4, StepPosition::Start, -0.1, 0, 0},
      {4, StepPosition::Start, 0, 0.25, 0},
      {4, StepPosition::JumpStart, 0, 0.25, 0},
      {4, StepPosition::JumpEnd, 0.5, 0.5, 0.25},
      {3, StepPosition::JumpBoth, 0, 0.25, 0},
      {3, StepPosition::JumpBoth, 1, 1, 0.75},
      {3, StepPosition::JumpNone, 0.5, 0.5, 0.5},
      {2, StepPosition::JumpNone, 0.5, 1, 0},
      {1, StepPosition::JumpNone, 0.5, 0, 0},
      {0, StepPosition::End, 0.5, 0, 0},
      {std::numeric_limits<int>::max(), StepPosition::JumpBoth, 1, 1, 1},
  };
  for (const auto& c : cases) {
    const StepsTimingFunction function(c.steps, c.position);
    const std::string name = std::to_string(c.steps) + " steps, position " +
                             std::to_string(static_cast<int>(c.position)) + " at " +
                             std::to_string(c.x);
    EXPECT_DOUBLE_EQ(function.GetValue(c.x), c.right) << name;
    // With the largest int the left value is 2147483647 / 2147483648, about 4.7e-10 below the 1 in
    // the table.
    EXPECT_NEAR(function.GetValue(c.x, TimingFunction::LimitDirection::Left), c.left, 1e-9) << name;
  }
}

}  // namespace
}  // namespace tarnwell::gfx
