/*
 * Draws thin bars over a scroll view and fades them by a clock. Show() makes them opaque and
 * cancels any fading, FadeLater() sets an alarm, and Animate() lowers the opacity from the frame
 * in which that rings.
 */
#include "framework/scroll/scroll_bar.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace framework {

namespace {

constexpr std::chrono::milliseconds kStays(600);
constexpr double kFades = 0.2;  // seconds
constexpr double kWidth = 3, kFromEdge = 2, kLeastLength = 24;
constexpr float kDark = 0.35f;  // black

// From the view's edge to the bar's ends.
std::pair<double, double> Ends(const Axis& axis) {
  // Needs content longer than 0, which Draw() checks. View 400, content 1000 and offset 300 give a
  // scale of 0.396 and a bar from 120.8 to 279.2.
  const double room = axis.view() - 2 * kFromEdge, scale = room / axis.content();
  const double first = std::max(axis.offset(), 0.0) * scale;
  const double last = std::min(axis.offset() + axis.view(), axis.content()) * scale;
  // Content pulled past an end shortens the bar, down to kLeastLength. The inner min keeps the
  // clamp's lower bound from exceeding its upper one in a tiny view.
  const double length = std::clamp(last - first, std::min(kLeastLength, room), room);
  const double start = kFromEdge + std::clamp(first, 0.0, room - length);
  return {start, start + length};
}

}  // namespace

void ScrollBar::Show() {
  opacity_ = 1;
  fades_.Stop();
  fades_since_.reset();
}

void ScrollBar::FadeLater(RenderObject& view) { fades_.Set(view, kStays); }

bool ScrollBar::Animate(TimePoint now) {
  if (fades_.Rings()) fades_since_ = now;
  if (!fades_since_ || !IsSeen()) return false;
  const double fading = std::chrono::duration<double>(now - *fades_since_).count();
  // Half is left after 0.1 seconds. The call that reaches 0 still returns true, so that the empty
  // state gets drawn.
  opacity_ = static_cast<float>(std::max(0.0, 1 - fading / kFades));
  return true;
}

void ScrollBar::Draw(ui::Ref<ui::Canvas> canvas, const Axis& x, const Axis& y) const {
  const auto draw = [&](ui::Rect bar) {
    const auto alpha = static_cast<uint32_t>(kDark * opacity_ * 255 + 0.5f);
    ui::Canvas_drawRect(canvas, bar, {.color = alpha << 24});
  };
  const auto is_long = [](const Axis& axis) { return axis.Last() > 0 && axis.view() > 0; };
  if (is_long(y)) {
    const auto [top, bottom] = Ends(y);
    const double right = x.view() - kFromEdge;
    draw({right - kWidth, top, right, bottom});
  }
  if (is_long(x)) {
    const auto [left, right] = Ends(x);
    const double bottom = y.view() - kFromEdge;
    draw({left, bottom - kWidth, right, bottom});
  }
}

}  // namespace framework
