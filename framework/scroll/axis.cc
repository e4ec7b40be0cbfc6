#include "framework/scroll/axis.h"

#include <algorithm>
#include <cmath>

namespace framework {

namespace {
constexpr double kAnimation = 0.3, kLongestAnimation = 5;  // seconds
constexpr double kCreep = 30;                              // half a point in a frame
}  // namespace

// ---- The range ------------------------------------------------------------------------------

double Axis::Limit(double offset) const {
  return std::clamp(std::isnan(offset) ? 0 : offset, First(), Last());
}

// What changes the range changes how far a pulled finger is from its end, but not where the content
// is.
template <typename Change>
void Axis::KeepGrip(Change change) {
  const double before = Unpull(offset_);
  change();
  if (grip_) *grip_ += Unpull(offset_) - before;
}

void Axis::SetLengths(double content, double view, double shift) {
  if (content == content_ && view == view_ && shift == 0) return;
  const double pulled = offset_ - Limit(offset_);
  KeepGrip([&] {
    content_ = content;
    view_ = view;
    const double offset = Limit(offset_ - pulled + shift) + pulled;
    // What comes back does so to where the end is now, also from a glide that has just reached it.
    const Spring* const spring = movement_.As<Spring>();
    const bool returns = pulled != 0 || (spring && spring->to == offset_);
    MoveMovement(returns ? offset - offset_ : shift);
    offset_ = offset;
  });
}

void Axis::SetRoom(double room) {
  KeepGrip([&] { room_ = room; });
}

void Axis::SetPulls(bool at_first, bool at_last) {
  KeepGrip([&] { pulls_at_first_ = at_first, pulls_at_last_ = at_last; });
}

double Axis::Pull(double offset) const {
  const double end = Limit(offset), way = offset - end;
  if (way == 0 || !(way < 0 ? pulls_at_first_ : pulls_at_last_)) return end;
  const float pulled = Pulled(static_cast<float>(std::abs(way)), static_cast<float>(view_));
  return end + std::copysign(pulled, way);
}

double Axis::Unpull(double offset) const {
  const double end = Limit(offset), pulled = offset - end;
  if (pulled == 0) return end;
  const float way = WayOf(static_cast<float>(std::abs(pulled)), static_cast<float>(view_));
  return end + std::copysign(way, pulled);
}

// ---- What moves it --------------------------------------------------------------------------

void Axis::Hold(double place) {
  Stop();
  grip_ = Unpull(offset_) + place;
}

double Axis::Under(double place) const { return grip_ ? Pull(*grip_ - place) : offset_; }

void Axis::GlideBy(double speed, double kept) { movement_ = Movement(Glide{offset_, speed, kept}); }

void Axis::SpringTo(double to) {
  const double speed = movement_.As<Spring>() ? movement_.speed() : 0;
  movement_ = Movement(Spring{offset_, to, speed});
}

void Axis::EaseTo(double to, double seconds, std::string_view easing) {
  const double limited = std::min(seconds > 0 ? seconds : kAnimation, kLongestAnimation);
  wanted_ = to;
  movement_ = Movement(Ease{offset_, to, limited, EasingOf(easing)});
}

void Axis::Redirect(double to) { wanted_ = to; }

bool Axis::IsGliding() const {
  return movement_.As<Spring>() || (movement_.As<Glide>() && std::abs(movement_.speed()) > kCreep);
}

Axis::Glided Axis::GlideAt(tarnwell::base::TimePoint now) const {
  const Glide* const glide = movement_.As<Glide>();
  if (!glide) return {};
  const double passed = movement_.SecondsAt(now);
  return {glide->At(passed) - offset_, glide->SpeedAt(passed)};
}

double Axis::At(tarnwell::base::TimePoint now) {
  if (!IsMoving()) return offset_;
  if (Ease* const ease = movement_.As<Ease>()) ease->to = Limit(wanted_);
  const bool glides = movement_.As<Glide>();
  const double place = movement_.At(now), end = Limit(place);
  if (!glides || place == end) return place;
  // It goes on past the end with its speed, and comes back.
  const double speed = movement_.speed();
  Stop();
  if (place < end ? pulls_at_first_ : pulls_at_last_) {
    movement_ = Movement(Spring{end, end, speed});
    movement_.At(now);
  }
  return end;
}

// ---- Where it is ----------------------------------------------------------------------------

void Axis::MoveTo(double offset, bool by_finger) {
  if (by_finger) {
    offset_ = offset;
  } else {
    KeepGrip([&] { offset_ = offset; });
  }
}

void Axis::Slip(double way) {
  if (grip_) *grip_ -= way;
  MoveMovement(-way);
}

void Axis::MoveMovement(double way) {
  if (Glide* const glide = movement_.As<Glide>()) glide->from += way;
  if (Spring* const spring = movement_.As<Spring>()) spring->from += way, spring->to += way;
  if (Ease* const ease = movement_.As<Ease>()) {
    ease->from += way;
    // On the way up it is rows in between that turn out to be longer or shorter than expected.
    if (wanted_ > offset_) wanted_ += way;
  }
}

}  // namespace framework
