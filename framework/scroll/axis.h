#pragma once

#include <cmath>
#include <optional>
#include <string_view>

#include "framework/scroll/physics.h"

namespace framework {

// One of the two ways that content can move behind its window: where it is, how far it can go, and
// what moves it. The range begins at 0, or above it when something is open there. It knows no
// render objects; who asks for its place in each frame moves the content there.
class Axis {
 public:
  // --- The range ---

  // What is seen has moved by `shift`, for there is more or less content before it: finger and
  // movement go on as if nothing had happened. Content that has become shorter is at its new end at
  // once.
  void SetLengths(double content, double view, double shift = 0);
  // The range begins this much above 0. The content stays where it is, even if that is outside now.
  void SetRoom(double room);
  // Whether it can be pulled past its ends.
  void SetPulls(bool at_first, bool at_last);
  bool Pulls(bool at_first) const { return at_first ? pulls_at_first_ : pulls_at_last_; }

  double content() const { return content_; }
  double view() const { return view_; }
  double First() const { return 0 - room_; }  // never -0
  double Last() const { return content_ > view_ ? content_ - view_ : 0; }
  double Limit(double offset) const;
  bool IsOutside() const { return Limit(offset_) != offset_; }

  // --- What moves it ---

  // A finger at this place has it from now on, also where it was caught past its end.
  void Hold(double place);
  bool IsHeld() const { return grip_.has_value(); }
  void LetGo() { grip_.reset(); }
  double Under(double place) const;  // the offset that follows the finger there
  // How far the content would have to go to follow the finger there, as if there were no end.
  double WayTo(double place) const { return grip_ ? *grip_ - place - Unpull(offset_) : 0; }
  // How far a finger has to bring it back that has pulled it past an end.
  double WayBack() const { return Limit(offset_) - Unpull(offset_); }

  void GlideBy(double speed, double kept);
  // The content keeps the speed that another spring has given it.
  void SpringTo(double to);
  void EaseTo(double to, double seconds, std::string_view easing);
  // The place to which a script moves it has another one by now.
  void Redirect(double to);
  // That place, also beyond the range; NaN: no script moves it.
  double Goal() const { return movement_.As<Ease>() ? wanted_ : NAN; }
  void Stop() { movement_ = Movement(); }
  bool IsMoving() const { return !movement_.IsOver(); }
  // Whether the content moves by itself, without a script. What only creeps looks at rest.
  bool IsGliding() const;
  struct Glided {
    double way = 0, speed = 0;
  };
  // How far a glide goes in this frame, as if there were no end.
  Glided GlideAt(tarnwell::base::TimePoint now) const;
  // Where the movement has it in this frame. One that has come to its end is over then.
  double At(tarnwell::base::TimePoint now);

  // --- Where it is ---

  double offset() const { return offset_; }
  // A finger that has it goes on from there, unless it was the one that has moved it.
  void MoveTo(double offset, bool by_finger = false);
  // The finger or the movement has gone this much of its way elsewhere.
  void Slip(double way);

 private:
  // How far content follows a finger past an end: ever less.
  double Pull(double offset) const;
  double Unpull(double offset) const;
  template <typename Change>
  void KeepGrip(Change change);
  void MoveMovement(double way);

  double offset_ = 0;
  double content_ = 0, view_ = 0, room_ = 0;
  bool pulls_at_first_ = true, pulls_at_last_ = true;
  std::optional<double> grip_;  // the finger's place would have the content at 0
  Movement movement_;
  double wanted_ = 0;  // by a script that moves it there, also beyond the range
};

}  // namespace framework
