#pragma once

#include <array>
#include <cstdint>
#include <memory>

// The easing curves of transitions and animations.
namespace tarnwell::gfx {

// A curve from (0, 0) to (1, 1) with the control points (x1, y1) and (x2, y2).
class CubicBezier {
 public:
  CubicBezier(double x1, double y1, double x2, double y2);

  // y at x. Outside 0 to 1 the curve goes on as a straight line.
  double Solve(double x, double epsilon = kEpsilon) const;
  // dy/dx; outside 0 to 1 that of the nearer end.
  double Slope(double x) const;

  // The parameter t of the curve at x, for x from 0 to 1.
  double SolveCurveX(double x, double epsilon) const;

  // What y reaches for x from 0 to 1; never less than from 0 to 1.
  double range_min() const { return range_min_; }
  double range_max() const { return range_max_; }

 private:
  static constexpr double kEpsilon = 1e-7;
  static constexpr int kSplineSamples = 11;

  void InitGradients(double x1, double y1, double x2, double y2);
  void InitRange(double y1, double y2);
  void InitSplineSamples();

  double SampleCurveX(double t) const { return ((ax_ * t + bx_) * t + cx_) * t; }
  double SampleCurveY(double t) const { return ((ay_ * t + by_) * t + cy_) * t; }
  double SampleCurveDerivativeX(double t) const { return (3 * ax_ * t + 2 * bx_) * t + cx_; }
  double SampleCurveDerivativeY(double t) const { return (3 * ay_ * t + 2 * by_) * t + cy_; }

  double ax_, bx_, cx_;
  double ay_, by_, cy_;
  double start_gradient_, end_gradient_;
  double range_min_ = 0, range_max_ = 1;
  std::array<double, kSplineSamples>
      spline_samples_;  // x at evenly spread t, to start solving from.
};

class TimingFunction {
 public:
  enum class Type : int32_t { CubicBezier = 1, Steps = 2 };
  // At a jump: the value before it or the one after it.
  enum class LimitDirection : int32_t { Left = 0, Right = 1 };

  virtual ~TimingFunction() = default;
  virtual Type GetType() const = 0;
  virtual double GetValue(double x) const = 0;
  virtual double Velocity(double x) const = 0;
  virtual std::unique_ptr<TimingFunction> Clone() const = 0;
};

class CubicBezierTimingFunction final : public TimingFunction {
 public:
  enum class EaseType : int32_t { Ease = 0, EaseIn = 1, EaseOut = 2, EaseInOut = 3, Custom = 4 };

  // One of the named curves.
  explicit CubicBezierTimingFunction(EaseType preset);
  CubicBezierTimingFunction(double x1, double y1, double x2, double y2)
      : bezier_(x1, y1, x2, y2), ease_type_(EaseType::Custom) {}

  Type GetType() const override { return Type::CubicBezier; }
  double GetValue(double x) const override { return bezier_.Solve(x); }
  double Velocity(double x) const override { return bezier_.Slope(x); }
  std::unique_ptr<TimingFunction> Clone() const override;

  const CubicBezier& bezier() const { return bezier_; }
  EaseType ease_type() const { return ease_type_; }

 private:
  const CubicBezier bezier_;
  const EaseType ease_type_;
};

class StepsTimingFunction final : public TimingFunction {
 public:
  enum class StepPosition : int32_t {
    Start = 0,
    End = 1,
    JumpBoth = 2,
    JumpEnd = 3,
    JumpNone = 4,
    JumpStart = 5,
  };

  StepsTimingFunction(int32_t steps, StepPosition step_position)
      : steps_(steps), step_position_(step_position) {}

  Type GetType() const override { return Type::Steps; }
  double GetValue(double x) const override { return GetValue(x, LimitDirection::Right); }
  double GetValue(double x, LimitDirection direction) const;
  double Velocity(double) const override { return 0; }
  std::unique_ptr<TimingFunction> Clone() const override;

  int32_t steps() const { return steps_; }
  StepPosition step_position() const { return step_position_; }

 private:
  const int32_t steps_;
  const StepPosition step_position_;
};

}  // namespace tarnwell::gfx
