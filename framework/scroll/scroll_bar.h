#pragma once

#include "engine/ui/include/ui_library.h"
#include "framework/scroll/axis.h"
#include "tarnwell/base/geometry.h"

namespace framework {

// Shows which part of the content one sees as long as that moves, and fades then.
class ScrollBar {
 public:
  using TimePoint = tarnwell::base::TimePoint;

  // In each frame. True: the next one looks different.
  bool Animate(bool moves, TimePoint now);
  // How long it stays after the last movement.
  static constexpr std::chrono::milliseconds kStays{600};

  bool IsSeen() const { return opacity_ > 0; }
  // Over the view, one for each way that has more than it shows.
  void Draw(ui::Ref<ui::Canvas> canvas, const Axis& x, const Axis& y) const;

 private:
  TimePoint moved_;
  float opacity_ = 0;
};

}  // namespace framework
