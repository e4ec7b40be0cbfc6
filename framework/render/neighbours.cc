/*
 * Keeps an object's children in paint order beside their cached reach, shifted by each child's
 * place into the parent's coordinates. The cached entries serve both the joined reach and the
 * choice of what a painter sees.
 */
#include "framework/render/neighbours.h"

#include <utility>

#include "framework/render/mapping.h"
#include "framework/render/painter.h"

namespace framework {

void Neighbours::Put(const Children& from_back_to_front) {
  all_.clear();
  for (RenderObject* child : from_back_to_front) {
    child->index_ = static_cast<uint32_t>(all_.size());
    all_.push_back({child});
  }
}

// Some children may lie elsewhere, and have no place here.
void Neighbours::ForgetReachOf(const RenderObject& child) {
  // The index may be left over from another list, so the object in that slot is compared as well.
  if (child.index_ < all_.size() && all_[child.index_].object == &child) {
    all_[child.index_].knows_reach = false;
  }
}

const engine::Rect& Neighbours::ReachOf(Neighbour& neighbour) {
  // The mark is set before the child is asked.
  if (!std::exchange(neighbour.knows_reach, true)) {
    neighbour.reach = neighbour.object->Reach().Shift(ToFloats(neighbour.object->place()));
  }
  return neighbour.reach;
}

engine::Rect Neighbours::Reach() {
  engine::Rect reach;
  for (Neighbour& neighbour : all_) reach = reach.Join(ReachOf(neighbour));
  return reach;
}

Children Neighbours::SeenBy(const Painter& painter) {
  Children seen;
  for (Neighbour& neighbour : all_) {
    if (painter.Sees(ReachOf(neighbour))) seen.push_back(neighbour.object);
  }
  return seen;
}

}  // namespace framework
