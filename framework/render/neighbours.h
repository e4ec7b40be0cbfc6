#pragma once

#include <algorithm>
#include <vector>

#include "framework/render/render_object.h"

namespace framework {

// The children of one object in the order in which they are painted, side by side with their
// reach: a long page is looked through in each frame in which something in it moves. Who has one
// clears it when other children come, and passes on what ForgetReachOf is told.
class Neighbours {
 public:
  bool IsEmpty() const { return all_.empty(); }
  void Put(const Children& from_back_to_front);
  void Clear() { all_.clear(); }

  void ForgetReachOf(const RenderObject& child);
  engine::Rect Reach();
  Children SeenBy(const Painter& painter);
  // From front to back, until one is hit.
  template <typename IsHit>
  bool HasHit(const IsHit& is_hit) const {
    return std::any_of(all_.rbegin(), all_.rend(),
                       [&](const Neighbour& neighbour) { return is_hit(neighbour.object); });
  }

 private:
  struct Neighbour {
    RenderObject* object;
    engine::Rect reach{};
    bool knows_reach = false;
  };

  static const engine::Rect& ReachOf(Neighbour& neighbour);

  std::vector<Neighbour> all_;
};

}  // namespace framework
