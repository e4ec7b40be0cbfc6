#include "framework/scroll/shared_scroll.h"

#include <cmath>
#include <utility>

namespace framework {

ScrollPartner* SharedScroll::PartnerOf(const Axis& axis) const {
  const AssociativeContainer kind = content_.props.associative_container;
  if (kind == AssociativeContainer::kNone || &axis != &content_.main()) return nullptr;
  for (RenderObject* object = content_.view.parent(); object; object = object->parent()) {
    if (ScrollPartner* const partner = object->scroll_partner(kind)) return partner;
  }
  return nullptr;
}

// Towards the container's end it goes first, then the content; back it is the other way round. What
// both can't use pulls the container past its end, or else the content.
double SharedScroll::Share(const Axis& axis, double step, bool by_finger) {
  ScrollPartner* const partner = step != 0 ? PartnerOf(axis) : nullptr;
  if (!partner) return 0;
  double rest = step, shared = 0;
  const auto turned = [&](double way) { return content_.Turned(way, axis); };
  const auto pull = [&](double way) {
    if (!partner->Pull(turned(pulled_ + way))) return;
    pulled_ += way;
    shared += way;
    rest -= way;
  };
  const auto keep = [&](double most) {
    if (most * rest > 0) rest -= std::abs(most) < std::abs(rest) ? most : rest;
  };
  const auto give = [&] {
    const double left = turned(partner->MoveBy(turned(rest)));
    shared += rest - left;
    rest = left;
  };
  if (pulled_ * step < 0) pull(std::abs(pulled_) < std::abs(step) ? -pulled_ : step);
  keep(axis.WayBack());
  const double own = (step < 0 ? axis.First() : axis.Last()) - axis.Limit(axis.offset());
  if (turned(step) > 0) {
    give();
    keep(own);
  } else {
    keep(own);
    give();
  }
  if (by_finger && rest != 0) pull(rest);
  return shared;
}

void SharedScroll::ShareGlide(TimePoint now) {
  Axis& axis = content_.main();
  const auto [way, speed] = axis.GlideAt(now);
  if (way == 0) return;
  const double shared = Share(axis, way, false), to = axis.offset() + way - shared;
  axis.Slip(shared);
  // Where neither can go on, the container bounces, if it does.
  if (axis.Limit(to) != to && Release(axis, content_.Turned(speed, axis))) axis.Stop();
}

bool SharedScroll::Release(const Axis& axis, double speed) {
  ScrollPartner* const partner = PartnerOf(axis);
  if (!partner) return false;
  if (std::exchange(pulled_, 0) != 0) speed = 0;
  const double own = content_.Turned(speed, axis);
  // Whoever would move next in that direction is asked.
  const bool content_goes = axis.Limit(axis.offset() + own) != axis.offset();
  return !(content_goes && (speed < 0 || !partner->CanMove(speed))) && partner->Release(speed);
}

}  // namespace framework
