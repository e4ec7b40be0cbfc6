#include "framework/render/intersections.h"

#include <algorithm>
#include <utility>

#include "framework/handle_scope.h"
#include "framework/pages/page_stack.h"
#include "framework/render/layout_node.h"
#include "framework/scroll/scroll_view.h"
#include "framework/window.h"

namespace framework {

namespace {

// Boxes that only touch do so as well: then the result has no width or height.
bool Intersect(Rect& rect, const Rect& other) {
  const float left = std::max(rect.x, other.x), top = std::max(rect.y, other.y);
  const float right = std::min(rect.x + rect.width, other.x + other.width);
  const float bottom = std::min(rect.y + rect.height, other.y + other.height);
  if (!(left <= right && top <= bottom)) return false;
  rect = {left, top, right - left, bottom - top};
  return true;
}

// Rows that a list has taken out in this frame are detached with the next one.
bool IsInWindow(const RenderLayoutNode& node) {
  const RenderObject* top = &node;
  while (top->parent()) top = top->parent();
  return node.attached() && top == &Window::Current().pages();
}

Rect Widen(const Rect& rect, const EdgeInsets& margin) {
  return {rect.x - margin.left, rect.y - margin.top, rect.width + margin.left + margin.right,
          rect.height + margin.top + margin.bottom};
}

// Far down in a list places are rounded, each time a little differently while it moves.
float Share(float seen, float whole) {
  constexpr float kRounding = 0.1f;
  return whole - seen < kRounding ? 1 : seen / whole;
}

IntersectionReport Measure(const RenderLayoutNode& node, Size window, const EdgeInsets& margin) {
  IntersectionReport report{};
  const Rect root = Widen({0, 0, window.width, window.height}, margin);
  report.root_bounds = root;
  if (!IsInWindow(node) || node.IsGone()) return report;
  const Rect box{0, 0, node.size().width, node.size().height};
  report.bounding_client_rect = node.InWindow(box);

  Rect seen = box;
  bool touches = true, scrolls = false;
  const RenderObject* object = &node;
  for (; touches && object->parent(); object = object->parent()) {
    touches = !object->parent()->IsGone();
    seen = object->InParent(seen);
    // Whoever reaches out wants to know what will soon be scrolled to. So the margins count beyond
    // the view that does it, and whatever cuts that off, as a swiper does that has lists as pages.
    scrolls |= dynamic_cast<const RenderScrollView*>(object->parent()) != nullptr;
    Rect clip;
    if (!object->parent()->ClipsTo(clip)) continue;
    touches = touches && Intersect(seen, scrolls ? Widen(clip, margin) : clip);
  }
  if (!touches || !Intersect(seen, root)) return report;
  const Rect& whole = report.bounding_client_rect;
  report.intersection_rect = seen;
  report.is_intersecting = true;
  const bool has_area = whole.width > 0 && whole.height > 0;
  report.ratio = has_area ? Share(seen.width, whole.width) * Share(seen.height, whole.height) : 1;
  return report;
}

}  // namespace

Observation::Observation(const IntersectionOptions& options)
    : thresholds(options.thresholds.begin(), options.thresholds.end()),
      margin(options.root_margin) {
  if (thresholds.empty()) thresholds.push_back(0);
  std::ranges::sort(thresholds);
}

void Intersections::Visit(vm::Visitor& visitor) const {
  for (const RenderLayoutNode* node : nodes_) visitor.Visit(node);
}

void Intersections::Add(RenderLayoutNode& node) {
  if (std::ranges::find(nodes_, &node) == nodes_.end()) nodes_.push_back(&node);
}

void Intersections::Report(Size window) {
  const HandleScope scope;
  // Those that have left for good are told once more, and then forgotten.
  std::vector<RenderLayoutNode*> nodes = nodes_;
  std::erase_if(nodes_, [](const RenderLayoutNode* node) {
    return !node->attached() || !node->observation();
  });
  for (const RenderLayoutNode* node : nodes) vm::HandleOf(node->heap_object());
  for (RenderLayoutNode* node : nodes) {
    Observation* observation = node->observation();
    if (!observation) continue;
    IntersectionReport report = Measure(*node, window, observation->margin);
    const size_t passed = report.is_intersecting
                              ? std::ranges::upper_bound(observation->thresholds, report.ratio) -
                                    observation->thresholds.begin()
                              : 0;
    // Who asks for a half isn't told that less than that is seen, as of a page next to this one.
    report.is_intersecting = passed > 0;
    const bool is_first = !std::exchange(observation->was_told, true);
    if (std::exchange(observation->passed, passed) != passed || is_first) {
      vm::CallHandler(YogaTriggerIntersection, node->peer(), report);
    }
  }
}

}  // namespace framework
