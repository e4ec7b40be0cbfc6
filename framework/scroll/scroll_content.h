#pragma once

#include "framework/render/render_object.h"
#include "framework/scroll/axis.h"

namespace framework {

// What a scroll view shows: rows, one behind the other, and how far they have been moved. The view
// and its helpers share it.
class ScrollContent {
 public:
  ScrollContent(RenderObject& view, const ScrollViewProps& props) : view(view), props(props) {}

  bool IsHorizontal() const { return props.scroll_x && !props.scroll_y; }
  // The way on which the rows lie.
  Axis& main() { return IsHorizontal() ? x : y; }
  const Axis& main() const { return IsHorizontal() ? x : y; }
  bool ScrollsAlong(const Axis& axis) const {
    return &axis == &x ? props.scroll_x : props.scroll_y;
  }
  // The first row of a reversed view lies at its far edge, and content moves the other way. Offsets
  // and movements know nothing of that: what fingers do is turned round here.
  double Turned(double way, const Axis& axis) const {
    return props.reverse && &axis == &main() ? -way : way;
  }
  void Stop();

  // Objects in it, at any depth.
  bool Holds(const RenderObject& object) const;
  Point PlaceOf(const RenderObject& object) const;
  // On the main way.
  double StartOf(const RenderObject& object) const { return StartAt(PlaceOf(object), object); }
  double StartAt(Point place, const RenderObject& object) const;  // where it lies at this one
  double LengthOf(const RenderObject& object) const {
    return IsHorizontal() ? object.size().width : object.size().height;
  }
  bool Shows(const RenderObject& object) const;  // all of it
  double length() const { return IsHorizontal() ? size.width : size.height; }

  RenderObject& view;
  const ScrollViewProps& props;
  RenderObject* header = nullptr;  // of the refresher: a child of the view, but no row
  Size size;
  Axis x, y;
  bool is_drag = false;  // a finger has begun what moves it
};

}  // namespace framework
