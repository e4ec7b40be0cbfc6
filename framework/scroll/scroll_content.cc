/*
 * Finds where objects at any depth lie in the content, by walking up their parents to the view,
 * and stops the movement on both axes.
 */
#include "framework/scroll/scroll_content.h"

#include "framework/scroll/scroll_view.h"

namespace framework {

void ScrollContent::Stop() {
  if (!x.IsMoving() && !y.IsMoving()) return;
  x.Stop();
  y.Stop();
  view.StartAnimating();  // tells the end
}

bool ScrollContent::Holds(const RenderObject& object) const {
  const RenderObject* around = &object;
  while (around && around != &view) around = around->parent();
  return around;
}

Point ScrollContent::PlaceOf(const RenderObject& object) const {
  Point place;
  for (const RenderObject* part = &object; part && part != &view; part = part->parent()) {
    // An inner scroll view shifts what lies in it, but not itself, so the object asked for is left
    // out.
    const auto* inner = part == &object ? nullptr : dynamic_cast<const RenderScrollView*>(part);
    if (inner) place = inner->PlaceInWindow(place, object.size());
    place = {place.x + part->place().x, place.y + part->place().y};
  }
  return place;
}

double ScrollContent::StartAt(Point place, const RenderObject& object) const {
  const double along = IsHorizontal() ? place.x : place.y;
  if (!props.reverse) return along;
  // In a length of 1000, an object of 50 at 100 starts at 850.
  return length() - along - LengthOf(object);
}

bool ScrollContent::Shows(const RenderObject& object) const {
  const double start = StartOf(object), seen = main().offset();
  // An object longer than the view fails one of the two tests at any offset.
  return start >= seen && start + LengthOf(object) - main().view() <= seen;
}

}  // namespace framework
