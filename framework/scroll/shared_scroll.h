#pragma once

#include "framework/scroll/scroll_content.h"
#include "framework/scroll/scroll_partner.h"

namespace framework {

// A scroll view's movement on its main way, as it shares that with the container to which scripts
// have tied it: what fingers, wheel and glides move is divided here. Without a container it all
// remains for the content.
class SharedScroll {
 public:
  explicit SharedScroll(ScrollContent& content) : content_(content) {}

  // Null: nobody shares this way.
  ScrollPartner* PartnerOf(const Axis& axis) const;
  // Moves the container by its part of the step and answers that.
  double Share(const Axis& axis, double step, bool by_finger);
  // In each frame, before the content moves.
  void ShareGlide(TimePoint now);
  // A finger or a glide has let go with this speed. True: the container goes on by itself, and the
  // content stays.
  bool Release(const Axis& axis, double speed);

 private:
  ScrollContent& content_;
  double pulled_ = 0;  // how far a finger has pulled the container past its end
};

}  // namespace framework
