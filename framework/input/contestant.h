#pragma once

#include <deque>
#include <vector>

#include "framework/input/gestures.h"
#include "framework/render/alarm.h"

namespace framework {

struct Drag;

// One who may want what the fingers on it do: a view that they move, or a single handler of a
// detector. It lives from its first finger to its last one; double taps and who waits for them live
// a little longer.
class Contestant {
 public:
  // Without a taker it has one handler, which says what it is to recognize.
  Contestant(RenderObject& owner, DragTaker* taker, std::vector<GestureHandler> handlers)
      : owner(&owner), taker(taker), handlers(std::move(handlers)) {}

  enum class Stage : uint8_t {
    kWaits,  // until its gesture is recognized
    kHeld,   // a tap that may yet turn out to be the first half of a double tap
    kWon,
    kOut,
  };
  enum class State : int32_t { kBegan, kRecognized, kMoved, kEnded, kCancelled };

  RenderObject* const owner;
  DragTaker* const taker;
  const std::vector<GestureHandler> handlers;
  Stage stage = Stage::kWaits;
  bool may_tap = true;
  bool is_mouse = false;
  bool may_rest = false;         // a long press would mean something here
  bool has_rested = false;       // for the time of one, before it moved
  int taps = 0;                  // of a double tap
  TimePoint last_tap;            // as the events have it
  TimePoint pressed_at;          // as the events have it
  Alarm time_is_up;              // for a long press, and for the second tap
  std::vector<int64_t> touches;  // that ever were on it

  bool IsTouched() const { return !fingers_.empty(); }
  bool Is(GestureType type) const { return !taker && handlers[0].type == type; }
  // Whether its fingers have gone too far for a tap.
  bool HasStrayed() const;
  // Whether its gesture has one direction, and its fingers go more in the other one.
  bool GoesAcross() const;
  // Whether what its fingers have done is its gesture.
  bool Recognizes(TimePoint time) const;
  bool IsBetweenTaps() const { return stage == Stage::kWaits && taps > 0 && !IsTouched(); }
  // Both may have their gestures at the same time.
  bool GoesWith(const Contestant& other) const;

  void Add(int32_t finger, Point place, TimePoint time);
  // False if a script doesn't let the move count: then nothing has moved here.
  bool Follow(int32_t finger, Point place, TimePoint time);
  void Lift(int32_t finger, Point place);

  Point place() const { return {start_.x + way_.x, start_.y + way_.y}; }
  Drag ToDrag(TimePoint time) const;
  void Tell(State state, TimePoint time);
  // It has won: the taker is moved, and scripts hear of it.
  void Progress(State state, TimePoint time);

 private:
  struct Finger {
    int32_t id;
    Point place;
    Point counted;  // where it would be with only the moves that count
  };
  struct Moment {
    TimePoint time;
    Point way;
  };

  bool RespondsTo(const Finger& finger, Point place, TimePoint time) const;
  void Shift(Finger& finger, Point place);
  Point Span() const;  // from the first finger to the second
  Point Velocity(TimePoint time) const;
  GestureEvent EventOf(GestureType type, State state, TimePoint time) const;

  std::vector<Finger> fingers_;
  Point centre_;              // of the fingers, the last time there were any
  Point start_, way_, told_;  // the centre's way, and how much of it scripts have heard of
  Point right_, down_;        // a step in the window, in the directions of the owner
  std::deque<Moment> last_;   // of the way, for its speed
  // What two fingers have done.
  double stretched_ = 0;  // points
  double scale_ = 1, horizontal_scale_ = 1, vertical_scale_ = 1, rotation_ = 0;
};

}  // namespace framework
