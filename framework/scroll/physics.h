#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>

#include "tarnwell/base/time_point.h"
#include "tarnwell/common/timing_function.h"

// How things move that a finger has let go of, for whatever moves in the framework. Points and
// seconds.
namespace framework {

constexpr float kKeptSpeed = 0.998f;     // of a glide, each millisecond
constexpr float kKeptSpeedFast = 0.99f;  // with a fast deceleration
constexpr float kPull = 0.55f;           // of the finger's way, at first, past an end
constexpr float kSpring = 14;            // 1/s, critically damped: back from 100 points in 0.53 s
constexpr float kLeastGlide = 50;        // a slower finger leaves the content where it is
constexpr float kFastestGlide = 8000;
constexpr double kAtRest = 0.5;  // points: what is nearer to its end goes there

// How far content follows a finger that has gone `way` past an end, in a view of this length. Never
// as far as the view is long.
inline float Pulled(float way, float length) {
  return length > 0 ? length * (1 - 1 / (kPull * way / length + 1)) : 0;
}
// The inverse: a finger that catches pulled content goes on from there.
inline float WayOf(float pulled, float length) {
  if (!(length > 0)) return 0;
  const float share = std::clamp(pulled / length, 0.0f, 0.999f);
  return length / kPull * (1 / (1 - share) - 1);
}

// Content that goes on with the finger's speed and slows down.
struct Glide {
  double from = 0, speed = 0, kept = kKeptSpeed;

  double At(double t) const {
    return t < Duration() ? from + speed / Slowing() * (1 - std::exp(-Slowing() * t)) : End();
  }
  double SpeedAt(double t) const { return t < Duration() ? speed * std::exp(-Slowing() * t) : 0; }
  double End() const { return from + speed / Slowing(); }
  bool Done(double t) const { return t >= Duration(); }
  double Duration() const {
    const double way = std::abs(speed) / Slowing();
    return way > kAtRest ? std::log(way / kAtRest) / Slowing() : 0;
  }
  // The glide of this length that begins with the speed it needs.
  static Glide To(double from, double to, double kept = kKeptSpeed) {
    Glide glide{from, 0, kept};
    glide.speed = (to - from) * glide.Slowing();
    return glide;
  }

 private:
  double Slowing() const { return -1000 * std::log(kept); }
};

// Content that returns to `to`, at first with a speed of its own.
struct Spring {
  double from = 0, to = 0, speed = 0, rate = kSpring;

  double At(double t) const {
    return Done(t) ? to : to + (from - to + Pace() * t) * std::exp(-rate * t);
  }
  double SpeedAt(double t) const {
    return Done(t) ? 0 : (Pace() - rate * (from - to + Pace() * t)) * std::exp(-rate * t);
  }
  bool Done(double t) const {
    const double fading = std::exp(-rate * t);
    const double distance = from - to + Pace() * t;
    return std::abs(distance * fading) < kAtRest &&
           std::abs((Pace() - rate * distance) * fading) < rate * kAtRest;
  }
  // One that never goes past its end, whatever speed the finger has given it.
  static Spring Within(double from, double to, double speed) {
    const double way = to - from, most = kSpring * std::abs(way);
    return {from, to, speed * way > 0 ? std::clamp(speed, -most, most) : 0};
  }

 private:
  double Pace() const { return speed + rate * (from - to); }
};

// What a script asks for: there after this time.
struct Ease {
  double from = 0, to = 0, seconds = 0;
  std::unique_ptr<const tarnwell::gfx::TimingFunction> easing{};

  double At(double t) const {
    return Done(t) ? to : std::lerp(from, to, easing->GetValue(t / seconds));
  }
  double SpeedAt(double) const { return 0; }  // nobody goes on with it
  bool Done(double t) const { return t >= seconds; }
};

// Something on its way in one of these manners. Its time begins with the first frame.
//
//   movement_ = Movement(Spring{.from = place, .to = rest});
//   bool Animate(TimePoint now) override {
//     if (!movement_.IsOver()) MoveTo(movement_.At(now));
//     return !movement_.IsOver();
//   }
class Movement {
 public:
  using TimePoint = tarnwell::base::TimePoint;

  Movement() = default;  // none
  template <typename Way>
  explicit Movement(Way way) : way_(std::move(way)), is_over_(false) {}

  // It has arrived in the last frame, or there is none.
  bool IsOver() const { return is_over_; }
  double At(TimePoint now) {
    if (!start_) start_ = now;
    seconds_ = SecondsAt(now);
    is_over_ = std::visit([this](const auto& way) { return way.Done(seconds_); }, way_);
    return std::visit([this](const auto& way) { return way.At(seconds_); }, way_);
  }
  // Since its first frame.
  double SecondsAt(TimePoint now) const {
    return start_ ? std::chrono::duration<double>(now - *start_).count() : 0;
  }
  // The speed of the last frame.
  double speed() const {
    return std::visit([this](const auto& way) { return way.SpeedAt(seconds_); }, way_);
  }

  // Null if it goes on in another manner, or not at all.
  template <typename Way>
  Way* As() {
    return is_over_ ? nullptr : std::get_if<Way>(&way_);
  }
  template <typename Way>
  const Way* As() const {
    return is_over_ ? nullptr : std::get_if<Way>(&way_);
  }

 private:
  std::variant<Glide, Spring, Ease> way_;
  bool is_over_ = true;
  std::optional<TimePoint> start_;
  double seconds_ = 0;
};

// "linear", "ease", "ease-in", "ease-out", "ease-in-out" or "cubic-bezier(a,b,c,d)" with a and c
// from 0 to 1. Anything else is "ease".
std::unique_ptr<tarnwell::gfx::TimingFunction> EasingOf(std::string_view text);

}  // namespace framework
