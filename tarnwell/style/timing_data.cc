/*
 * Makes the timing functions of animations and transitions and compares them by value. A function
 * without a curve is the linear one; the others wrap a curve of the gfx library.
 */
#include "tarnwell/style/timing_data.h"

#include <algorithm>

namespace tarnwell {

using base::MakeRefCounted;

TimingFunction::Ptr TimingFunction::Linear() {
  // Created once and never destroyed, so it can still be used while the process shuts down.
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

bool TimingFunction::operator==(const TimingFunction& other) const {
  if (this == &other) return true;
  if (!curve_ || !other.curve_ || curve_->GetType() != other.curve_->GetType()) {
    // Reached when a curve is missing or the types differ: equal only if both are linear.
    return !curve_ && !other.curve_;
  }
  if (curve_->GetType() == gfx::TimingFunction::Type::Steps) {
    auto& a = static_cast<const gfx::StepsTimingFunction&>(*curve_);
    auto& b = static_cast<const gfx::StepsTimingFunction&>(*other.curve_);
    return a.steps() == b.steps() && a.step_position() == b.step_position();
  }
  // Whatever isn't a steps function is taken for a Bézier curve here, so a further type needs a
  // branch before this cast.
  auto& a = static_cast<const gfx::CubicBezierTimingFunction&>(*curve_);
  auto& b = static_cast<const gfx::CubicBezierTimingFunction&>(*other.curve_);
  return a.ease_type() == b.ease_type() && points_ == other.points_;
}

bool TimingFunctions::operator==(const TimingFunctions& other) const {
  // Compares the functions and not their pointers. Lists of different lengths are unequal.
  return std::ranges::equal(*this, other, [](const auto& a, const auto& b) { return *a == *b; });
}

const base::AtomString& CSSAnimationData::InitialName() {
  static const base::AtomString& none = *new base::AtomString(base::AtomString::FromUtf8("none"));
  return none;
}

}  // namespace tarnwell
