/*
 * Builds the easing functions of CSS, works out their values, bounds and text, and compares them.
 * A null curve stands for linear, and the methods deal with it before they cast. A curve that is
 * neither null nor steps is taken for a cubic Bézier and cast without a check, so another kind of
 * curve would need its own branch in Range, ToString and operator==.
 */
#include "tarnwell/css/timing_data.h"

#include <algorithm>
#include <limits>

namespace tarnwell {

using base::MakeRefCounted;

TimingFunction::Ptr TimingFunction::Linear() {
  // Made once and never freed, so callers share one object and no destructor runs at exit.
  static const Ptr& linear = *new Ptr(MakeRefCounted<TimingFunction>(nullptr));
  return linear;
}

TimingFunction::Ptr TimingFunction::Ease(EaseType preset) {
  return MakeRefCounted<TimingFunction>(std::make_unique<gfx::CubicBezierTimingFunction>(preset));
}

TimingFunction::Ptr TimingFunction::CubicBezier(double x1, double y1, double x2, double y2) {
  return MakeRefCounted<TimingFunction>(
      std::make_unique<gfx::CubicBezierTimingFunction>(x1, y1, x2, y2),
      ControlPoints{x1, y1, x2, y2});
}

TimingFunction::Ptr TimingFunction::Steps(int32_t count, StepPosition position) {
  return MakeRefCounted<TimingFunction>(
      std::make_unique<gfx::StepsTimingFunction>(count, position));
}

namespace {

const gfx::StepsTimingFunction* AsSteps(const gfx::TimingFunction* curve) {
  return curve && curve->GetType() == gfx::TimingFunction::Type::Steps
             ? static_cast<const gfx::StepsTimingFunction*>(curve)
             : nullptr;
}

}  // namespace

double TimingFunction::Evaluate(double x, LimitDirection limit) const {
  // Steps alone take the limit, as the other curves have no jumps. Linear gives back x itself, 0.3
  // for 0.3.
  if (auto* steps = AsSteps(curve_.get())) return steps->GetValue(x, limit);
  return curve_ ? curve_->GetValue(x) : x;
}

void TimingFunction::Range(double* min, double* max) const {
  if (!curve_) return;
  if (AsSteps(curve_.get())) {
    *min = 0;
    *max = 1;
    return;
  }
  const auto& bezier = static_cast<const gfx::CubicBezierTimingFunction&>(*curve_).bezier();
  constexpr double kEpsilon = std::numeric_limits<double>::epsilon();
  // The result takes in 0 to 1 whatever comes in: bounds of 0.2 and 0.4 still give at least 0 and
  // 1, and more where the curve overshoots.
  const double start = bezier.Solve(*min, kEpsilon), end = bezier.Solve(*max, kEpsilon);
  *min = std::min({start, end, 0.0, bezier.range_min()});
  *max = std::max({start, end, 1.0, bezier.range_max()});
}

std::string TimingFunction::ToString() const {
  if (!curve_) return "linear";
  if (auto* steps = AsSteps(curve_.get())) {
    // Indexed by the enumerator's number, so the order must stay that of StepPosition. Four steps
    // give "steps(4, start)" at 0 and "steps(4)" at 1 or 3.
    constexpr const char* kPositions[] = {", start",     "", ", jump-both", "", ", jump-none",
                                          ", jump-start"};
    return "steps(" + std::to_string(steps->steps()) +
           kPositions[static_cast<int>(steps->step_position())] + ")";
  }
  const auto type = static_cast<const gfx::CubicBezierTimingFunction&>(*curve_).ease_type();
  if (type != EaseType::Custom) {
    constexpr const char* kPresets[] = {"ease", "ease-in", "ease-out", "ease-in-out"};
    return kPresets[static_cast<int>(type)];
  }
  // std::to_string writes six decimals, so 0.25 comes out as 0.250000.
  return "cubic-bezier(" + std::to_string(points_.x1) + ", " + std::to_string(points_.y1) + ", " +
         std::to_string(points_.x2) + ", " + std::to_string(points_.y2) + ")";
}

bool TimingFunction::operator==(const TimingFunction& other) const {
  if (this == &other) return true;
  // With one side null or the types unlike, only two linear functions are equal.
  if (!curve_ || !other.curve_ || curve_->GetType() != other.curve_->GetType()) {
    return !curve_ && !other.curve_;
  }
  if (curve_->GetType() == gfx::TimingFunction::Type::Steps) {
    auto& a = static_cast<const gfx::StepsTimingFunction&>(*curve_);
    auto& b = static_cast<const gfx::StepsTimingFunction&>(*other.curve_);
    return a.steps() == b.steps() && a.step_position() == b.step_position();
  }
  auto& a = static_cast<const gfx::CubicBezierTimingFunction&>(*curve_);
  auto& b = static_cast<const gfx::CubicBezierTimingFunction&>(*other.curve_);
  // Presets leave points_ at zero, so their type decides; custom curves share a type, so their
  // numbers do.
  return a.ease_type() == b.ease_type() && points_ == other.points_;
}

bool TimingFunctions::operator==(const TimingFunctions& other) const {
  // Lists of different lengths are unequal. The pointers are followed, so none may be null.
  return std::ranges::equal(*this, other, [](const auto& a, const auto& b) { return *a == *b; });
}

const base::AtomString& CSSAnimationData::InitialName() {
  static const base::AtomString& none = *new base::AtomString(base::AtomString::FromUtf8("none"));
  return none;
}

}  // namespace tarnwell
