/*
 * Adds up what the fingers on one view or handler do, and turns the sums into drags for takers and
 * events for scripts. Add starts the measuring, and Follow asks the scripts, lets Shift change the
 * sums and notes a moment for the speed. Recognizes, ToDrag and EventOf then read those sums.
 * Lengths are kept in the window's directions, and ToDrag alone turns them into the owner's.
 */
#include "framework/input/contestant.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <numbers>

#include "framework/input/pointers.h"
#include "framework/window.h"

namespace framework {

namespace {

using namespace std::chrono_literals;

using enum GestureType;

// Points.
constexpr double kPanSlop = 2 * kTapSlop;  // who knows only one axis has been quicker
constexpr double kLeastSpan = 10;          // fingers can't be nearer to each other

constexpr auto kSpeedTime = 100ms;  // the speed is that of the last moments
constexpr auto kRestTime = 50ms;    // a finger that has rested throws nothing
constexpr auto kSameMoment = 2ms;   // moves that come that close together had to wait for the host

Point Difference(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
double Length(Point way) { return std::hypot(way.x, way.y); }
// Spans below kLeastSpan count as 10, so nothing is divided by zero and fingers that almost touch
// don't make the scale leap. From 4 to 30 is a growth of 3, not 7.5.
double Growth(double before, double now) {
  return std::max(std::abs(now), kLeastSpan) / std::max(std::abs(before), kLeastSpan);
}

template <typename Fingers>
Point CentreOf(const Fingers& fingers) {
  const auto count = static_cast<double>(fingers.size());
  Point centre{};
  for (const auto& finger : fingers) {
    centre.x += finger.place.x / count;
    centre.y += finger.place.y / count;
  }
  return centre;
}

RuntimeHandle* Runtime() { return Window::Current().runtime(); }

}  // namespace

bool Contestant::HasStrayed() const { return Length(way_) > kTapSlop; }

bool Contestant::GoesAcross() const {
  const double right = std::abs(way_.x), down = std::abs(way_.y);
  // An exact diagonal isn't across for either direction. Pans, scales and takers never go across.
  return (Is(kVerticalDrag) && right > down) || (Is(kHorizontalDrag) && down > right);
}

bool Contestant::Recognizes(TimePoint time) const {
  if (taker) return taker->Wants(ToDrag(time));
  switch (handlers[0].type) {
    case kPan:
      return Length(way_) > kPanSlop;
    case kScale:
      return Length(way_) > kPanSlop || std::abs(stretched_) > kTapSlop;
    case kVerticalDrag:
      return std::abs(way_.y) > kTapSlop;
    case kHorizontalDrag:
      return std::abs(way_.x) > kTapSlop;
    case kLongPress:
      return has_rested;
    // Taps win when the fingers lift, through Contest::Tap, and not by a move.
    default:
      return false;
  }
}

bool Contestant::GoesWith(const Contestant& other) const {
  const auto names = [](const GestureHandler& handler, const GestureHandler& named) {
    return std::ranges::find(handler.simultaneous, named.tag) != handler.simultaneous.end();
  };
  return std::ranges::any_of(handlers, [&](const GestureHandler& own) {
    return std::ranges::any_of(other.handlers, [&](const GestureHandler& theirs) {
      return names(own, theirs) || names(theirs, own);
    });
  });
}

void Contestant::Add(int32_t finger, Point place, TimePoint time) {
  // The second touch of a double tap comes here with no fingers left, so its way is measured
  // afresh. A further finger beside others leaves start_ and way_ alone, and so nothing jumps.
  if (fingers_.empty()) {
    start_ = centre_ = place;
    way_ = told_ = {};
    last_ = {{time, way_}};
    right_ = owner->WayFromWindow({1, 0});
    down_ = owner->WayFromWindow({0, 1});
  }
  fingers_.push_back({finger, place, place});
}

bool Contestant::Follow(int32_t id, Point place, TimePoint time) {
  const auto finger = std::ranges::find(fingers_, id, &Finger::id);
  if (finger == fingers_.end()) return false;
  if (!RespondsTo(*finger, place, time)) {
    // The place is brought up to date though the move doesn't count, so the next move is measured
    // from here. With a single moment left in last_, the speed is zero.
    finger->place = place;
    last_ = {{time, way_}};  // It rests.
    return false;
  }
  Shift(*finger, place);
  // Moves less than 2 ms apart share one moment, for a way divided by almost no time would give a
  // huge speed. Older moments are then dropped, but two are kept, so that slow moves have a speed
  // too.
  if (time - last_.back().time < kSameMoment) {
    last_.back().way = way_;
  } else {
    last_.push_back({time, way_});
  }
  while (time - last_.front().time > kSpeedTime && last_.size() > 2) last_.pop_front();
  return true;
}

bool Contestant::RespondsTo(const Finger& finger, Point place, TimePoint time) const {
  if (handlers.empty()) return true;
  // Local coordinates are those of the nearest element upwards, the owner included, that has a
  // target, or of the root if none has.
  const RenderObject* element = owner;
  while (element->parent() && !element->target()) element = element->parent();
  const Point own = element->FromWindow(place), move = Difference(place, finger.place);
  NativeOriginalPointerEvent event{};
  event.identifier = finger.id;
  event.type = "touchmove";
  event.delta_x = move.x, event.delta_y = move.y;
  event.local_x = own.x, event.local_y = own.y;
  event.client_x = place.x, event.client_y = place.y;
  event.time_stamp = time.nanoseconds() / 1'000'000;
  return std::ranges::all_of(handlers, [&](const GestureHandler& handler) {
    return vm::CallHandler(ShouldGestureResponse, Runtime(), handler.id, event);
  });
}

void Contestant::Lift(int32_t id, Point place) {
  const auto finger = std::ranges::find(fingers_, id, &Finger::id);
  if (finger == fingers_.end()) return;
  // The last bit of way counts without asking the scripts. It isn't noted in last_, so it doesn't
  // change the speed.
  if (stage != Stage::kOut) Shift(*finger, place);
  // Taken before the finger is erased, so that EventOf still has a place when none is left.
  centre_ = CentreOf(fingers_);
  fingers_.erase(finger);
}

void Contestant::Shift(Finger& finger, Point place) {
  const Point move = Difference(place, finger.place);
  const Point before = Span();
  finger.place = place;
  finger.counted = {finger.counted.x + move.x, finger.counted.y + move.y};
  const Point now = Span();
  const auto count = static_cast<double>(fingers_.size());
  // Each finger moves the centre by its share: if one of two goes 10 points, the way grows by 5.
  // Adding up moves, not comparing centres, keeps the way steady when fingers come and go.
  way_ = {way_.x + move.x / count, way_.y + move.y / count};
  if (count < 2) return;
  stretched_ += Length(now) - Length(before);
  scale_ *= Growth(Length(before), Length(now));
  horizontal_scale_ *= Growth(before.x, now.x);
  vertical_scale_ *= Growth(before.y, now.y);
  // The remainder takes the short way round: from 170 to -170 degrees is a turn of 20, not of
  // -340.
  rotation_ += std::remainder(std::atan2(now.y, now.x) - std::atan2(before.y, before.x),
                              2 * std::numbers::pi);
}

Point Contestant::Span() const {
  return fingers_.size() < 2 ? Point{} : Difference(fingers_[1].counted, fingers_[0].counted);
}

Point Contestant::Velocity(TimePoint time) const {
  const double passed =
      std::chrono::duration<double>(last_.back().time - last_.front().time).count();
  // A single moment has no duration to divide by. Otherwise the result is in points per second: 30
  // points in 60 ms make 500.
  if (!(passed > 0) || time - last_.back().time > kRestTime) return {};
  const Point way = Difference(last_.back().way, last_.front().way);
  return {way.x / passed, way.y / passed};
}

Drag Contestant::ToDrag(TimePoint time) const {
  const auto own = [this](Point way) {
    return Point{right_.x * way.x + down_.x * way.y, right_.y * way.x + down_.y * way.y};
  };
  const Point way = own(way_);
  return {.start = own(start_),
          .place = own(place()),
          .velocity = own(Velocity(time)),
          .horizontal = std::abs(way.x) > std::abs(way.y),
          .start_in_window = start_,
          .place_in_window = place(),
          .is_mouse = is_mouse,
          .has_rested = has_rested};
}

GestureEvent Contestant::EventOf(GestureType type, State state, TimePoint time) const {
  const Point place = fingers_.empty() ? centre_ : CentreOf(fingers_);
  // News is the way since the last Tell, so what was gone before the gesture was recognized isn't
  // lost. If that happens at 20 points, the script hears 20, and at 26 it hears 6. A long press
  // gets the whole way each time.
  const Point velocity = Velocity(time), news = Difference(way_, told_);
  GestureEvent event{static_cast<int32_t>(state), static_cast<int32_t>(fingers_.size()), {}};
  const auto set = [&](std::initializer_list<double> values) {
    std::ranges::copy(values, event.values);
  };
  switch (type) {
    case kLongPress:
      set({place.x, place.y, velocity.x, velocity.y, way_.x, way_.y});
      break;
    case kPan:
      set({place.x, place.y, velocity.x, velocity.y, news.x, news.y});
      break;
    case kVerticalDrag:
      set({place.x, place.y, velocity.x, velocity.y, 0, news.y});
      break;
    case kHorizontalDrag:
      set({place.x, place.y, velocity.x, velocity.y, news.x, 0});
      break;
    // Here the news comes before the velocity, unlike in the other events.
    case kScale:
      set({place.x, place.y, news.x, news.y, velocity.x, velocity.y, scale_, horizontal_scale_,
           vertical_scale_, rotation_});
      break;
    default:
      set({place.x, place.y});
  }
  return event;
}

void Contestant::Tell(State state, TimePoint time) {
  for (const GestureHandler& handler : handlers) {
    vm::CallHandler(HandleGestureEvent, Runtime(), handler.id, handler.type,
                    EventOf(handler.type, state, time));
  }
  // Set after the loop, so that all handlers hear the same news.
  told_ = way_;
}

void Contestant::Progress(State state, TimePoint time) {
  if (taker) taker->Move(ToDrag(time));
  Tell(state, time);
}

}  // namespace framework
