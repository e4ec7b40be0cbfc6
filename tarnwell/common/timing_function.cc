/*
 * Evaluates easing curves and step functions. A CubicBezier gives x and y as polynomials of a
 * parameter t, so Solve first searches the t that belongs to x and then computes y from it. The
 * constructor prepares the coefficients, end gradients, range and sample points that this search
 * and the other methods read. Step functions need no such state and compute their value directly.
 */
#include "tarnwell/common/timing_function.h"

#include <algorithm>
#include <cmath>

namespace tarnwell::gfx {

// The coefficients come first, since the range and the samples are computed from them. For (0.25,
// 0.1, 0.25, 1), x is t^3 - 0.75 t^2 + 0.75 t; the coefficients add up to 1, so the curve ends at
// 1.
CubicBezier::CubicBezier(double x1, double y1, double x2, double y2) {
  cx_ = 3 * x1;
  bx_ = 3 * (x2 - x1) - cx_;
  ax_ = 1 - cx_ - bx_;
  cy_ = 3 * y1;
  by_ = 3 * (y2 - y1) - cy_;
  ay_ = 1 - cy_ - by_;
  InitGradients(x1, y1, x2, y2);
  InitRange(y1, y2);
  InitSplineSamples();
}

// Towards the nearest control point that isn't the end point itself.
void CubicBezier::InitGradients(double x1, double y1, double x2, double y2) {
  if (x1 > 0) {
    start_gradient_ = y1 / x1;
  } else if (y1 == 0 && x2 > 0) {
    start_gradient_ = y2 / x2;
  } else {
    start_gradient_ = y1 == 0 && y2 == 0 ? 1 : 0;
  }

  if (x2 < 1) {
    end_gradient_ = (y2 - 1) / (x2 - 1);
  } else if (y2 == 1 && x1 < 1) {
    end_gradient_ = (y1 - 1) / (x1 - 1);
  } else {
    end_gradient_ = y2 == 1 && y1 == 1 ? 1 : 0;
  }
}

// Widens the range by the turning points of y.
void CubicBezier::InitRange(double y1, double y2) {
  // A curve stays between its control points, so with both inside 0 to 1 there is no overshoot to
  // look for.
  if (0 <= y1 && y1 < 1 && 0 <= y2 && y2 <= 1) return;

  const double a = 3 * ay_;
  const double b = 2 * by_;
  const double c = cy_;
  // Ignores turning points outside the curve. With y1 = -0.5 and y2 = 1.5 they lie at t = 0.113
  // and 0.887, and the range becomes about -0.081 to 1.081.
  auto include = [this](double t) {
    if (!(t > 0 && t < 1)) return;
    range_min_ = std::min(range_min_, SampleCurveY(t));
    range_max_ = std::max(range_max_, SampleCurveY(t));
  };
  if (std::abs(a) >= kEpsilon) {
    const double discriminant = b * b - 4 * a * c;
    if (discriminant < 0) return;
    const double root = std::sqrt(discriminant);
    include((-b - root) / (2 * a));
    include((-b + root) / (2 * a));
  } else if (std::abs(b) >= kEpsilon) {
    include(-c / b);
  }
}

void CubicBezier::InitSplineSamples() {
  for (int i = 0; i < kSplineSamples - 1; ++i) spline_samples_[i] = SampleCurveX(i * 0.1);
  spline_samples_.back() = ax_ + bx_ + cx_;
}

double CubicBezier::SolveCurveX(double x, double epsilon) const {
  // Start from the samples around x.
  double low = 0;
  double high = 0;
  double t = x;
  for (int i = 1; i < kSplineSamples; ++i) {
    if (x <= spline_samples_[i]) {
      high = 0.1 * i;
      low = high - 0.1;
      // Guesses t as if x rose evenly between two samples. For the curve above and x = 0.5 the
      // samples are 0.396 and 0.5005, so t starts at about 0.6995.
      t = low + (high - low) * (x - spline_samples_[i - 1]) /
                    (spline_samples_[i] - spline_samples_[i - 1]);
      break;
    }
  }

  // Newton's method is fast where the curve isn't flat.
  const double newton_epsilon = std::min(kEpsilon, epsilon);
  double error = 0;
  for (int i = 0; i < 4; ++i) {
    error = SampleCurveX(t) - x;
    if (std::abs(error) < newton_epsilon) return t;
    const double slope = SampleCurveDerivativeX(t);
    // Dividing by a slope near zero would throw t far away, so the bisection takes over.
    if (std::abs(slope) < kEpsilon) break;
    t -= error / slope;
  }
  if (std::abs(error) < epsilon) return t;

  // Bisection always gets there, down to neighbouring numbers.
  while (low < high) {
    const double curve_x = SampleCurveX(t);
    if (std::abs(curve_x - x) < epsilon) return t;
    (x > curve_x ? low : high) = t;
    const double middle = (low + high) * 0.5;
    // No number is left between the bounds; without this exit a tiny epsilon could keep the loop
    // running.
    if (middle == t) break;
    t = middle;
  }
  return t;
}

double CubicBezier::Solve(double x, double epsilon) const {
  if (x < 0) return start_gradient_ * x;
  if (x > 1) return 1 + (x - 1) * end_gradient_;
  return SampleCurveY(SolveCurveX(x, epsilon));
}

double CubicBezier::Slope(double x) const {
  const double t = SolveCurveX(std::clamp(x, 0.0, 1.0), kEpsilon);
  const double dx = SampleCurveDerivativeX(t);
  const double dy = SampleCurveDerivativeY(t);
  // A control point that lies on its end point says nothing about the direction there.
  if (dx == 0 && dy == 0) return x < 0.5 ? start_gradient_ : end_gradient_;
  return dy / dx;
}

namespace {

CubicBezier PresetCurve(CubicBezierTimingFunction::EaseType preset) {
  using EaseType = CubicBezierTimingFunction::EaseType;
  switch (preset) {
    case EaseType::EaseIn:
      return {0.42, 0, 1, 1};
    case EaseType::EaseOut:
      return {0, 0, 0.58, 1};
    case EaseType::EaseInOut:
      return {0.42, 0, 0.58, 1};
    default:
      return {0.25, 0.1, 0.25, 1};
  }
}

}  // namespace

CubicBezierTimingFunction::CubicBezierTimingFunction(EaseType preset)
    : bezier_(PresetCurve(preset)), ease_type_(preset) {}

std::unique_ptr<TimingFunction> CubicBezierTimingFunction::Clone() const {
  return std::make_unique<CubicBezierTimingFunction>(*this);
}

double StepsTimingFunction::GetValue(double x, LimitDirection direction) const {
  // Stylesheets can ask for no steps, or for one without a jump: that is taken as one jump.
  const double steps = std::max(steps_, 1);
  double start_offset = 1;
  double jumps = steps;
  switch (step_position_) {
    case StepPosition::End:
    case StepPosition::JumpEnd:
      start_offset = 0;
      break;
    case StepPosition::JumpNone:
      start_offset = 0;
      jumps = std::max(steps - 1, 1.0);
      break;
    case StepPosition::JumpBoth:
      jumps = steps + 1;
      break;
    default:
      break;
  }

  double current = std::floor(steps * x + start_offset);
  if (direction == LimitDirection::Left && steps * x == std::floor(steps * x)) --current;
  // The limits hold on their own side only, so inputs beyond 0 to 1 go on stepping: 4 steps with
  // End give 1.5 at x = 1.5. At x = 0 they keep the left value from falling to -1 / 4.
  if (x >= 0) current = std::max(0.0, current);
  if (x <= 1) current = std::min(jumps, current);
  return current / jumps;
}

std::unique_ptr<TimingFunction> StepsTimingFunction::Clone() const {
  return std::make_unique<StepsTimingFunction>(*this);
}

}  // namespace tarnwell::gfx
