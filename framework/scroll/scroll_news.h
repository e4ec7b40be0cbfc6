#pragma once

#include "framework/scroll/scroll_content.h"

namespace framework {

// What scripts hear of a scroll view's movement: its start and end, each once, each new place, and
// which end of the content comes near.
class ScrollNews {
 public:
  ScrollNews(Peer peer, const ScrollContent& content, const ScrollViewHandlers& handlers)
      : peer_(peer), content_(content), handlers_(handlers) {}

  // In the layout, which has moved the view by `shift` so that what one sees stays. Nobody has
  // scrolled by that, nor come nearer to an end.
  void Follow(double shift);

  // In each frame. The first new place begins a movement, which goes on until its end is told.
  void TellPlace();
  bool is_moving() const { return is_moving_; }
  void TellEnd();

 private:
  struct Distances {
    double start = 0, end = 0;
  };

  Point Place() const { return {content_.x.offset(), content_.y.offset()}; }
  Distances ToEnds() const;
  void TellEnds();
  void Tell(OnScroll handler) const;

  const Peer peer_;
  const ScrollContent& content_;
  const ScrollViewHandlers& handlers_;
  Point place_;        // as last told
  Distances to_ends_;  // the same
  bool is_moving_ = false;
};

}  // namespace framework
