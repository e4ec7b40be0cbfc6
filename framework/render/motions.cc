#include "framework/render/motions.h"

#include <algorithm>
#include <cmath>

#include "framework/render/layout_node.h"
#include "framework/render/mapping.h"
#include "framework/render/walk.h"

namespace framework {

namespace {

// Unlike IsDisplayed: not on covered pages, nor on those that have gone while their scripts go on.
bool IsPainted(const RenderObject& object) {
  if (!object.attached()) return false;
  const RenderObject* above = &object;
  while (above && !above->IsGone()) above = above->parent();
  return !above;
}

// Whether one box ends where the other begins, to a point: they lie neither apart nor over each
// other.
bool AreEdgeToEdge(const engine::Rect& a, const engine::Rect& b) {
  const float across = std::min(a.right, b.right) - std::max(a.left, b.left);
  const float down = std::min(a.bottom, b.bottom) - std::max(a.top, b.top);
  return std::abs(std::min(across, down)) < 1;
}

bool HoldsGlass(const RenderObject& object) {
  for (const RenderObject* inner = &object; inner; inner = NextBelow(object, inner)) {
    if (inner->ShowsGround()) return true;
  }
  return false;
}

}  // namespace

void Motions::Visit(vm::Visitor& visitor) const {
  for (const RenderLayoutNode* node : nodes_) visitor.Visit(node);
}

// Two that touch while they move keep to whole pixels: with a soft edge of each, the ground would
// shine through between them. So do all when many move, for each has to be put together by itself.
void Motions::ChooseWhoGlides(Size window) {
  for (RenderLayoutNode* node : nodes_) {
    node->motion()->glides = false;
    if (node->has_new_content()) node->motion()->holds_glass.reset();
  }
  struct Seen {
    RenderLayoutNode* node;
    engine::Rect box;
  };
  std::vector<Seen> seen;
  for (RenderLayoutNode* node : nodes_) {
    if (!IsPainted(*node)) continue;
    const Size size = node->size();
    const engine::Rect box = ToEdges(node->InWindow({0, 0, size.width, size.height}));
    if (box.Intersect({0, 0, window.width, window.height}).IsEmpty()) continue;
    constexpr size_t kMost = 20;
    if (seen.size() == kMost) return;
    seen.push_back({node, box});
  }
  for (const auto& [node, box] : seen) {
    const auto touches = [&](const Seen& other) {
      return other.node != node && AreEdgeToEdge(box, other.box);
    };
    if (std::ranges::any_of(seen, touches)) continue;
    std::optional<bool>& holds_glass = node->motion()->holds_glass;
    if (!holds_glass) holds_glass = HoldsGlass(*node);
    node->motion()->glides = !*holds_glass;
  }
}

}  // namespace framework
