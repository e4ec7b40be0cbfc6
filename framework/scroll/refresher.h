#pragma once

#include "framework/render/alarm.h"
#include "framework/scroll/scroll_content.h"

namespace framework {

// What opens above the content of a scroll view when it is pulled down there: room for a header as
// long as something is refreshed, or a second level as long as the view. Both are room in the
// content's range, so a finger scrolls into them.
class Refresher {
 public:
  Refresher(Peer peer, ScrollContent& content, const ScrollViewHandlers& handlers)
      : peer_(peer),
        content_(content),
        props_(content.props),
        handlers_(handlers),
        axis_(content.y) {}

  bool IsEnabled() const {
    return props_.refresher_enabled && !(props_.scroll_x && !props_.scroll_y);
  }
  // Duration 0 and no easing: by a spring.
  void Refresh(bool open, int32_t duration_ms, Utf8 easing);
  void ShowTwoLevel(bool open, int32_t duration_ms, Utf8 easing);

  // The view or the threshold has another length.
  void Resized();
  // The finger has; true: the content goes where it belongs by itself.
  bool LetGo();
  // The second level is open, and scripts want it to stay.
  bool IsLocked() const;

  // In each frame in which something has moved. True: the next one has more.
  bool Tell();
  // The dots, one after the other, as long as one sees them.
  void LightDots();

  bool IsRefreshing() const { return status_ == kRefreshing; }
  // Behind the content, whose first row begins at y = 0.
  void Draw(ui::Ref<ui::Canvas> canvas, Size view) const;

 private:
  using Status = RefresherStatus;
  using enum RefresherStatus;

  double Pulled() const { return axis_.offset() < 0 ? -axis_.offset() : 0; }
  bool IsTwoLevel() const { return status_ == kOpeningTwoLevel || status_ == kTwoLevel; }
  Status WhenLetGo() const;
  Status Next();
  double Room() const;  // that the status needs
  void Change(Status status, int32_t duration_ms = 0, Utf8 easing = "");

  const Peer peer_;
  ScrollContent& content_;
  const ScrollViewProps& props_;
  const ScrollViewHandlers& handlers_;
  Axis& axis_;

  Status status_ = kClosed, told_status_ = kClosed;
  double told_pulled_ = 0;
  bool is_pulled_ = false;  // and not just the end of a glide
  int lit_dot_ = -1;        // of three, where there is no header
  Alarm next_dot_;
};

}  // namespace framework
