#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/time_point.h"

namespace tarnwell {

class Animator;

// From progress to value, both from 0 to 1.
struct Curve {
  virtual ~Curve() = default;
  virtual float Transform(float progress) const = 0;
};
struct LinearCurve : Curve {
  float Transform(float progress) const override { return progress; }
};

// Tells its listeners a value in each frame, until its time is over; the last value is 1. Ends with
// its object. UI thread.
class WidgetAnimation {
 public:
  WidgetAnimation(std::weak_ptr<Animator> animator, base::TimeDelta duration,
                  std::unique_ptr<const Curve> curve);
  ~WidgetAnimation();

  void AddListener(std::function<void(float value)> listener);
  void Start();

 private:
  struct State;  // Frames hold it weakly.
  const std::shared_ptr<State> state_;
};

}  // namespace tarnwell
