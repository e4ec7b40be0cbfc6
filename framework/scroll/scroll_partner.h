#pragma once

namespace framework {

// A container that moves together with a scroll view in it: a sheet that grows before its list
// scrolls, a scroll view whose header goes first, a page. The scroll view shares each step of its
// movement with it. All in points; > 0: towards the end, as content goes under a finger that moves
// up.
class ScrollPartner {
 public:
  // A finger is on the scroll view, which takes the drags of both.
  virtual void LeaveDrags() {}
  virtual bool CanMove(double way) const = 0;
  // What it couldn't use comes back.
  virtual double MoveBy(double way) = 0;
  // A finger has gone this far beyond what both can move. False: the content itself is pulled past
  // its end.
  virtual bool Pull(double /*way*/) { return false; }
  // Finger or glide has let go with this speed. True: it goes on by itself, the content stays.
  virtual bool Release(double speed) = 0;

 protected:
  ~ScrollPartner() = default;
};

}  // namespace framework
