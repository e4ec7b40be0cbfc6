/*
 * Compares the axes' offsets with the place last told and reports the difference to the handlers.
 * TellPlace() opens a movement, TellEnd() closes it, and Follow() shifts the remembered place
 * along with the layout.
 */
#include "framework/scroll/scroll_news.h"

#include <algorithm>
#include <utility>

namespace framework {

void ScrollNews::Follow(double shift) {
  double& along = content_.IsHorizontal() ? place_.x : place_.y;
  along += shift;
  // If the shift explains the whole difference, the distances are taken anew, so that a changed
  // length isn't told as coming near an end.
  if (!is_moving_ && content_.main().offset() == along) to_ends_ = ToEnds();
}

void ScrollNews::TellPlace() {
  const Point place = Place();
  if (place.x == place_.x && place.y == place_.y) return;
  if (!std::exchange(is_moving_, true)) Tell(handlers_.scroll_start);
  Tell(handlers_.scroll);
  // Only now, since Tell() computes the deltas from the old place.
  place_ = place;
  TellEnds();
}

void ScrollNews::TellEnd() {
  is_moving_ = false;
  Tell(handlers_.scroll_end);
}

void ScrollNews::Tell(OnScroll handler) const {
  if (!handler) return;
  const Point place = Place();
  vm::CallHandler(handler, peer_,
                  ScrollReport{.scroll_top = place.y,
                               .scroll_left = place.x,
                               .scroll_width = content_.size.width,
                               .scroll_height = content_.size.height,
                               .delta_x = content_.Turned(place_.x - place.x, content_.x),
                               .delta_y = content_.Turned(place_.y - place.y, content_.y),
                               .is_drag = content_.is_drag});
}

// Content that is pulled past one end is no further from the other.
ScrollNews::Distances ScrollNews::ToEnds() const {
  const double offset = std::clamp(content_.main().offset(), 0.0, content_.main().Last());
  return {offset, content_.main().Last() - offset};
}

// Each once, when it comes near.
void ScrollNews::TellEnds() {
  const Distances now = ToEnds(), before = std::exchange(to_ends_, now);
  const auto tell = [&](OnPeer handler, double from, double to, double threshold) {
    // Only the step across the threshold counts: with 50, going from 60 to 45 is told, from 45 to
    // 30 isn't. Moving beyond 50 again rearms it.
    if (handler && from > threshold && to <= threshold) vm::CallHandler(handler, peer_);
  };
  tell(handlers_.to_upper, before.start, now.start, content_.props.upper_threshold);
  tell(handlers_.to_lower, before.end, now.end, content_.props.lower_threshold);
}

}  // namespace framework
