#pragma once

#include "engine/ui/include/ui_library.h"
#include "framework/render/alarm.h"
#include "framework/scroll/axis.h"

namespace framework {

// Shows which part of the content one sees as long as that moves, and fades a while later.
class ScrollBar {
 public:
  // The content moves, or has come to rest in this view.
  void Show();
  void FadeLater(RenderObject& view);
  // In each frame. True: the next one looks different.
  bool Animate(TimePoint now);

  bool IsSeen() const { return opacity_ > 0; }
  // Over the view, one for each way that has more than it shows.
  void Draw(ui::Ref<ui::Canvas> canvas, const Axis& x, const Axis& y) const;

 private:
  float opacity_ = 0;
  Alarm fades_;
  std::optional<TimePoint> fades_since_;
};

}  // namespace framework
