/*
 * Turns the framework's calls on opaque peers into calls on the layout node or lazy container
 * behind them, with doubles narrowed to floats on the way.
 */
#include "tarnwell/renderer/exports.h"
#include "tarnwell/widgets/lazy_container.h"
#include "tarnwell/widgets/yoga_node.h"

// The framework's calls about layout and children that are mounted late.
namespace tarnwell {

namespace {

// The cast checks nothing: the peer has to be a YogaNode, or the call lands in an object of
// another type.
YogaNode& NodeOf(Peer peer) { return *static_cast<YogaNode*>(peer); }

// Shared by list, grid and scroll view, whose peers must all derive from
// LazyMountableContainerWidget. The index goes on unchecked.
ObjectOrNull MountChild(Peer container, int32_t index) {
  return static_cast<LazyMountableContainerWidget*>(container)->MountChildAt(index);
}

}  // namespace

void YogaCalculateLayout(Peer layout_node, double width, double height) {
  NodeOf(layout_node).CalculateLayout(static_cast<float>(width), static_cast<float>(height));
}

void YogaMarkDescendantsDirty(Peer layout_node) { NodeOf(layout_node).MarkDescendantsDirty(); }

void YogaTriggerIntersection(Peer layout_node, const IntersectionReport& report) {
  NodeOf(layout_node).TriggerIntersection(report);
}

void OnLayoutFinished(Peer layout_node, double x, double y, double width, double height) {
  NodeOf(layout_node)
      .FlushLayoutFinishedQueue({static_cast<float>(x), static_cast<float>(y),
                                 static_cast<float>(width), static_cast<float>(height)});
}

ObjectOrNull ListViewMountChild(Peer container, int32_t index) {
  return MountChild(container, index);
}
ObjectOrNull GridViewMountChild(Peer container, int32_t index) {
  return MountChild(container, index);
}
ObjectOrNull ScrollViewMountChild(Peer container, int32_t index) {
  return MountChild(container, index);
}

}  // namespace tarnwell
