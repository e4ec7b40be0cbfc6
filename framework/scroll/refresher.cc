/*
 * Steers what opens above the scrolled content by a status, from which Room() derives how far the
 * axis may go before offset 0. Openings and closings go through Change(), which sets status and
 * room and starts the movement. Tell() is the step for each frame: it lets Next() advance the
 * status, then reports the pulled distance and the change of status to the handlers. status_ may
 * run ahead of told_status_; Next() is asked only once the two agree.
 */
#include "framework/scroll/refresher.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

namespace framework {

namespace {

constexpr float kDotRadius = 3, kDotDistance = 14;
constexpr uint32_t kDim = 0x33000000, kLit = 0x99000000;
constexpr std::chrono::milliseconds kDotTime(200);

}  // namespace

// ---- What opens and closes ------------------------------------------------------------------

// Content that is scrolled down stays where it is: the room opens and closes out of sight.
void Refresher::Change(Status status, int32_t duration_ms, Utf8 easing) {
  // The order matters: Room() reads the new status, and First() is the right target only once that
  // room is set.
  status_ = status;
  axis_.SetRoom(Room());
  if (axis_.IsHeld() || axis_.offset() > 0) return;
  if (duration_ms <= 0 && easing.empty()) {
    axis_.SpringTo(axis_.First());
  } else {
    axis_.EaseTo(axis_.First(), duration_ms / 1000.0, easing);
  }
}

void Refresher::Refresh(bool open, int32_t duration_ms, Utf8 easing) {
  if (open) {
    if (!IsEnabled() || status_ == kRefreshing || IsTwoLevel()) return;
    Change(kRefreshing, duration_ms, easing);
  } else if (status_ == kRefreshing) {
    Change(kClosing, duration_ms, easing);
  }
}

void Refresher::ShowTwoLevel(bool open, int32_t duration_ms, Utf8 easing) {
  if (open) {
    // A running refresh doesn't prevent this: its status is replaced, and a later Refresh(false)
    // finds nothing to close.
    if (!IsEnabled() || !props_.two_level_enabled || IsTwoLevel()) return;
    Change(kOpeningTwoLevel, duration_ms, easing);
  } else if (IsTwoLevel()) {
    Change(kClosingTwoLevel, duration_ms, easing);
  }
}

double Refresher::Room() const {
  if (IsTwoLevel()) return axis_.view();
  const float threshold = props_.refresher_threshold;
  return status_ == kRefreshing && std::isfinite(threshold) ? std::max(threshold, 0.f) : 0;
}

void Refresher::Resized() {
  if (axis_.First() == -Room()) return;
  // Read before SetRoom() changes First(). If the threshold goes from 50 to 80, content that rests
  // at -50 is put at -80.
  const bool was_open = axis_.offset() == axis_.First();
  axis_.SetRoom(Room());
  if (was_open && !axis_.IsMoving()) axis_.MoveTo(axis_.First());
}

Refresher::Status Refresher::WhenLetGo() const {
  if (!IsEnabled()) return kClosed;
  // Asked first, since a long pull reaches both thresholds: with 50 and 150, a pull of 160 opens
  // the second level and one of 60 refreshes.
  if (props_.two_level_enabled && Pulled() >= props_.two_level_threshold) return kWillShowTwoLevel;
  // Without the test for more than 0, a threshold of 0 would refresh content that isn't pulled at
  // all.
  return Pulled() > 0 && Pulled() >= props_.refresher_threshold ? kWillRefresh : kClosed;
}

bool Refresher::LetGo() {
  if (IsTwoLevel()) {
    if (!(axis_.offset() < 0)) return false;
    // In a view of 800 the open level begins at -800. Let go at -600, the content is 200 up, which
    // closes the level if the threshold is 150.
    const double up = axis_.offset() - axis_.First();
    if (props_.enable_scroll_when_two_level && up > props_.two_level_close_threshold) {
      Change(kClosingTwoLevel);
    } else {
      axis_.SpringTo(axis_.First());
    }
    return true;
  }
  if (status_ == kRefreshing || status_ == kClosing || status_ == kClosingTwoLevel) return false;
  const Status wanted = WhenLetGo();
  if (wanted == kWillRefresh) Refresh(true, 0, "");
  if (wanted == kWillShowTwoLevel) ShowTwoLevel(true, 0, "");
  return wanted != kClosed;
}

bool Refresher::IsLocked() const {
  return IsTwoLevel() && !props_.enable_scroll_when_two_level && axis_.offset() < 0;
}

// ---- What is told ---------------------------------------------------------------------------

Refresher::Status Refresher::Next() {
  const bool rests = !axis_.IsHeld() && !axis_.IsMoving();
  switch (status_) {
    case kRefreshing:
      return status_;
    case kClosing:
    case kClosingTwoLevel:
      // A finger that has caught it on its way may pull anew.
      return Pulled() > 0 && !(axis_.IsHeld() && Pulled() > told_pulled_) ? status_ : kClosed;
    case kOpeningTwoLevel:
      return rests ? kTwoLevel : status_;
    case kTwoLevel:
      if (!props_.pinned_when_open_two_level) {
        Change(kClosingTwoLevel);
      } else if (rests && axis_.offset() < 0 && axis_.offset() != axis_.First()) {
        axis_.SpringTo(axis_.First());  // a glide or wheel has left it half open
      }
      return status_;
    default:
      // Only fingers pull, and glides if they may: those have let go as soon as they are there.
      if (!axis_.IsHeld() && !props_.enable_ballistic_refresh) return kClosed;
      // A glide past the threshold gets kWillRefresh from WhenLetGo() first, and that is told; in
      // a later frame LetGo() turns it into kRefreshing.
      if (!axis_.IsHeld() && status_ != kClosed && LetGo()) return status_;
      return WhenLetGo();
  }
}

// Each status is told before the next one begins.
bool Refresher::Tell() {
  // A status set since the last call, as by Refresh(), is told as it is. To advance it here could
  // skip it.
  if (status_ == told_status_) status_ = Next();
  const double pulled = Pulled();
  is_pulled_ |=
      status_ != kClosed || (IsEnabled() && (axis_.IsHeld() || props_.enable_ballistic_refresh));
  const auto tell = [&](OnPeerDouble handler) {
    if (handler) vm::CallHandler(handler, peer_, pulled);
  };
  if (std::exchange(told_pulled_, pulled) != pulled && is_pulled_)
    tell(handlers_.refresher_pulling);
  // Reset only after the call above, so that the return to 0 is still told.
  if (pulled == 0) is_pulled_ = false;

  // Noted before the handlers run: should one of them change status_, the checks below keep to the
  // copy, and the change is left for the next call.
  const Status status = status_, before = std::exchange(told_status_, status);
  if (status == before) return false;
  if (handlers_.refresher_status_change) {
    vm::CallHandler(handlers_.refresher_status_change, peer_, static_cast<int32_t>(status), pulled);
  }
  if (before == kClosed && (status == kWillRefresh || status == kWillShowTwoLevel)) {
    tell(handlers_.refresher_will_refresh);
  }
  if (status == kRefreshing) tell(handlers_.refresher_refresh);
  if (status == kClosing) tell(handlers_.refresher_restore);
  return true;
}

// ---- How it looks ---------------------------------------------------------------------------

void Refresher::LightDots() {
  const bool are_lit =
      content_.view.attached() && IsRefreshing() && !content_.header && Pulled() > 0;
  if (are_lit && lit_dot_ >= 0 && !next_dot_.Rings()) return;
  // From -1 the first dot lights at once, and after dot 2 comes dot 0 again.
  const int lit = are_lit ? (lit_dot_ + 1) % 3 : -1;
  if (std::exchange(lit_dot_, lit) != lit) content_.view.MarkNeedsPaint();
  if (are_lit) next_dot_.Set(content_.view, kDotTime);
}

void Refresher::Draw(ui::Ref<ui::Canvas> canvas, Size view) const {
  if (props_.refresher_background.alpha()) {
    ui::Canvas_drawRect(canvas, {0, -view.height, view.width, 0},
                        {.color = props_.refresher_background.argb()});
  }
  if (content_.header || props_.refresher_default_style == RefresherDots::kNone) return;
  // A colour without alpha, which kLit or kDim adds below: white and dim make 0x33FFFFFF.
  const uint32_t shade = props_.refresher_default_style == RefresherDots::kWhite ? 0xFFFFFF : 0;
  for (int dot = 0; dot < 3; ++dot) {
    const double x = view.width / 2 + kDotDistance * static_cast<float>(dot - 1);
    ui::Canvas_drawCircle(canvas, {x, -props_.refresher_threshold / 2}, kDotRadius,
                          {.color = shade | (dot == lit_dot_ ? kLit : kDim)});
  }
}

}  // namespace framework
