#include "framework/scroll/axis.h"

#include <algorithm>
#include <chrono>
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
    const Spring* spring = movement_ ? std::get_if<Spring>(&movement_->way) : nullptr;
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
  movement_.reset();
  grip_ = Unpull(offset_) + place;
}

double Axis::Under(double place) const { return grip_ ? Pull(*grip_ - place) : offset_; }

void Axis::GlideBy(double speed, double kept) { movement_ = {Glide{offset_, speed, kept}}; }

void Axis::SpringTo(double to) {
  const Spring* spring = movement_ ? std::get_if<Spring>(&movement_->way) : nullptr;
  movement_ = {Spring{offset_, to, spring ? spring->SpeedAt(movement_->passed) : 0}};
}

void Axis::EaseTo(double to, double seconds, std::string_view easing) {
  const double limited = std::min(seconds > 0 ? seconds : kAnimation, kLongestAnimation);
  movement_ = {Ease{offset_, to, limited, EasingOf(easing)}};
}

void Axis::Redirect(double to) {
  if (Ease* ease = movement_ ? std::get_if<Ease>(&movement_->way) : nullptr) ease->wanted = to;
}

double Axis::Ease::At(double t) const {
  return Done(t) ? to : std::lerp(from, to, easing->GetValue(t / seconds));
}

bool Axis::IsGliding() const {
  if (!movement_) return false;
  const Glide* glide = std::get_if<Glide>(&movement_->way);
  return glide ? std::abs(glide->SpeedAt(movement_->passed)) > kCreep
               : !std::holds_alternative<Ease>(movement_->way);
}

Axis::Glided Axis::GlideAt(tarnwell::base::TimePoint now) const {
  const Glide* glide = movement_ ? std::get_if<Glide>(&movement_->way) : nullptr;
  if (!glide || !movement_->start) return {};
  const double passed = std::chrono::duration<double>(now - *movement_->start).count();
  return {glide->At(passed) - offset_, glide->SpeedAt(passed)};
}

double Axis::At(tarnwell::base::TimePoint now) {
  if (!movement_) return offset_;
  if (!movement_->start) movement_->start = now;
  if (Ease* ease = std::get_if<Ease>(&movement_->way)) ease->to = Limit(ease->wanted);
  const double passed = std::chrono::duration<double>(now - *movement_->start).count();
  movement_->passed = passed;
  const double place = std::visit([&](const auto& way) { return way.At(passed); }, movement_->way);
  const bool is_over =
      std::visit([&](const auto& way) { return way.Done(passed); }, movement_->way);

  const Glide* glide = std::get_if<Glide>(&movement_->way);
  const double end = Limit(place);
  if (glide && place != end) {  // goes on past it with its speed, and comes back
    const double speed = glide->SpeedAt(passed);
    movement_.reset();
    if (place < end ? pulls_at_first_ : pulls_at_last_) {
      movement_ = {Spring{end, end, speed}, now};
    }
    return end;
  }
  if (is_over) movement_.reset();
  return place;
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
  if (!movement_) return;
  if (Glide* glide = std::get_if<Glide>(&movement_->way)) glide->from += way;
  if (Spring* spring = std::get_if<Spring>(&movement_->way)) spring->from += way, spring->to += way;
  if (Ease* ease = std::get_if<Ease>(&movement_->way)) ease->from += way, ease->wanted += way;
}

}  // namespace framework
