#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/common/timing_function.h"

// What the transition and animation properties of an element say, one list for each property. The
// lists may differ in length: a shorter one starts over. None of them is empty.
namespace tarnwell {

enum class CSSPropertyID : uint8_t;

// The easing of an animation or a transition. Immutable and shared.
class TimingFunction : public base::RefCountedThreadSafe<TimingFunction> {
 public:
  using Ptr = base::RefPtr<const TimingFunction>;
  using EaseType = gfx::CubicBezierTimingFunction::EaseType;
  using StepPosition = gfx::StepsTimingFunction::StepPosition;

  static Ptr Linear();
  static Ptr Ease(EaseType preset);
  static Ptr CubicBezier(double x1, double y1, double x2, double y2);
  static Ptr Steps(int32_t count, StepPosition position);

  struct ControlPoints {
    double x1, y1, x2, y2;
    bool operator==(const ControlPoints&) const = default;
  };
  // Use the functions above.
  explicit TimingFunction(std::unique_ptr<const gfx::TimingFunction> curve,
                          ControlPoints points = {})
      : curve_(std::move(curve)), points_(points) {}

  // Null for linear.
  const gfx::TimingFunction* curve() const { return curve_.get(); }

  // The progress that is shown at `x`. At a jump `limit` says on which side of it.
  using LimitDirection = gfx::TimingFunction::LimitDirection;
  double Evaluate(double x, LimitDirection limit = LimitDirection::Right) const;
  // Widens the bounds of `x` to those of what Evaluate gives between them.
  void Range(double* min, double* max) const;
  // As it stands in a stylesheet.
  std::string ToString() const;

  // Presets equal themselves alone, not the curve with the same points.
  bool operator==(const TimingFunction& other) const;

 private:
  const std::unique_ptr<const gfx::TimingFunction> curve_;
  const ControlPoints points_;  // Of a custom curve.
};

// Compares the functions, not where they lie.
struct TimingFunctions : std::vector<TimingFunction::Ptr> {
  using vector::vector;
  TimingFunctions(std::vector<TimingFunction::Ptr> functions) : vector(std::move(functions)) {}
  bool operator==(const TimingFunctions& other) const;
};

struct CSSTimingData {
  std::vector<double> delays{0};                    // Seconds; may be negative.
  std::vector<std::optional<double>> durations{0};  // Seconds; nothing for "auto".
  TimingFunctions timing_functions{TimingFunction::Ease(TimingFunction::EaseType::Ease)};

  bool operator==(const CSSTimingData&) const = default;
};

struct CSSTransitionData : CSSTimingData {
  // Shorthands stand for their longhands, kAll for every property that can be animated; kInvalid
  // names none.
  std::vector<CSSPropertyID> properties{CSSPropertyID(1)};

  bool operator==(const CSSTransitionData&) const = default;
};

enum class AnimationDirection : int32_t { kNormal, kReverse, kAlternate, kAlternateReverse };
enum class AnimationFillMode : int32_t { kNone, kForwards, kBackwards, kBoth };
enum class EAnimPlayState : uint8_t { kRunning, kPaused };
enum class CompositeOperation : int32_t { kReplace, kAdd, kAccumulate };

struct CSSAnimationData : CSSTimingData {
  // Names no animation.
  static const base::AtomString& InitialName();

  std::vector<base::AtomString> names{InitialName()};
  std::vector<double> iteration_counts{1};  // May be infinite.
  std::vector<AnimationDirection> directions{AnimationDirection::kNormal};
  std::vector<AnimationFillMode> fill_modes{AnimationFillMode::kNone};
  std::vector<EAnimPlayState> play_states{EAnimPlayState::kRunning};
  std::vector<CompositeOperation> compositions{CompositeOperation::kReplace};

  bool operator==(const CSSAnimationData&) const = default;
};

// A record that most elements don't have: absent, it reads as one with the defaults alone. Copies
// share it until one of them is written.
template <typename T>
class LazyRecord {
 public:
  bool exists() const { return bool(record_); }

  const T* operator->() const { return record_ ? &record_->data : &Defaults(); }
  T* operator->() {
    if (!record_) {
      record_ = base::MakeRefCounted<Record>(Defaults());
    } else if (!record_->HasOneRef()) {
      record_ = base::MakeRefCounted<Record>(record_->data);
    }
    return &record_->data;
  }

  bool operator==(const LazyRecord& other) const {
    return record_ == other.record_ || *operator->() == *other.operator->();
  }

 private:
  struct Record : base::RefCountedThreadSafe<Record> {
    explicit Record(const T& data) : data(data) {}
    T data;
  };

  static const T& Defaults() {
    static const T& defaults = *new T();
    return defaults;
  }

  base::RefPtr<Record> record_;
};

}  // namespace tarnwell
