#include "tarnwell/shadow/node_geometry.h"

#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// --- Requests ---

uint32_t NodeGeometry::Add(Callback callback) {
  callbacks_.emplace(++last_request_, std::move(callback));
  return last_request_;
}

void NodeGeometry::AskAfterLayout(Callback callback) {
  if (!node_.HasLayoutNode()) {
    GeometryAnswer nothing;
    return callback(nothing);
  }
  const uint32_t request = Add(std::move(callback));
  if (!node_.IsInflated()) return waiting_for_widgets_.push_back(request);
  node_.CallWidgets(
      [request](WidgetManager& chain) { chain.layout_node()->EnqueueLayoutFinished(request); });
}

void NodeGeometry::SetOnLayoutFinished(std::function<void(Rect, Rect)> callback) {
  AskAfterLayout([callback = std::move(callback)](GeometryAnswer& answer) {
    callback(answer.in_window, answer.in_parent);
  });
}

void NodeGeometry::OnLatestLayoutMetricsAvailable(
    std::function<void(const LayoutMetrics&)> callback) {
  AskAfterLayout(
      [callback = std::move(callback)](GeometryAnswer& answer) { callback(answer.metrics); });
}

void NodeGeometry::GetBoundingClientRect(std::function<void(Rect)> callback) {
  if (!node_.IsInflated() || !node_.HasLayoutNode()) return callback({});
  const uint32_t request =
      Add([callback = std::move(callback)](GeometryAnswer& answer) { callback(answer.in_window); });
  node_.CallWidgets([request](WidgetManager& chain) { chain.layout_node()->AnswerNow(request); });
}

void NodeGeometry::SetOnLayoutCallback(std::function<void(Rect)> callback) {
  on_layout_ = std::move(callback);
  row_box_.reset();
  node_.CallWidgets([reports = bool(on_layout_)](WidgetManager& chain) {
    if (chain.layout_node()) chain.layout_node()->SetReportsLayout(reports);
  });
}

void NodeGeometry::SetIntersectionListener(
    EdgeInsets margins, std::vector<float> thresholds,
    std::function<void(const IntersectionReport&)> listener) {
  on_intersection_ = std::move(listener);
  intersection_margins_ = margins;
  intersection_thresholds_ = thresholds;
  node_.CallWidgets([margins, thresholds = std::move(thresholds),
                     has_listener = bool(on_intersection_)](WidgetManager& chain) {
    if (chain.layout_node()) {
      chain.layout_node()->SetIntersectionListener(margins, thresholds, has_listener);
    }
  });
}

void NodeGeometry::TakeSnapshotPrivate(ImageByteFormat format,
                                       std::function<void(std::vector<uint8_t>)> callback) {
  if (!node_.HasFlag(ShadowNodeFlags::kRepaintBoundary)) {
    TARNWELL_LOG(kError) << "[Tarnwell.Critical] takeSnapshotPrivate can only be used in "
                            "repaintBoundary";
    return;
  }
  if (!node_.IsInflated() || !node_.HasLayoutNode()) return;
  const uint32_t request = Add([callback = std::move(callback)](GeometryAnswer& answer) {
    if (!answer.snapshot.empty()) callback(std::move(answer.snapshot));
  });
  node_.CallWidgets([request, format](WidgetManager& chain) {
    chain.layout_node()->TakeSnapshot(request, format);
  });
}

// --- Widgets come and go ---

void NodeGeometry::AddStep(WidgetSteps& steps) {
  std::vector<uint32_t> requests = std::exchange(waiting_for_widgets_, {});
  if (!node_.HasLayoutNode()) {
    if (requests.empty()) return;
    // It has become a part of a text, which has no box. Callbacks may edit the tree: not now.
    return node_.tree()->AddRenderCompletionTask(
        [self = base::RefPtr(&node_), requests = std::move(requests)] {
          for (const uint32_t request : requests) self->geometry().DidAnswer(request, {});
        });
  }
  steps.push_back([requests = std::move(requests), reports_layout = bool(on_layout_),
                   has_listener = bool(on_intersection_), margins = intersection_margins_,
                   thresholds = intersection_thresholds_](WidgetManager& chain) {
    YogaNode& node = *chain.layout_node();
    for (const uint32_t request : requests) node.EnqueueLayoutFinished(request);
    if (reports_layout) node.SetReportsLayout(true);
    if (has_listener) node.SetIntersectionListener(margins, thresholds, true);
  });
}

void NodeGeometry::AskAgain() {
  // New numbers, for an answer of the old widgets may still be on its way.
  for (auto& [request, callback] : std::exchange(callbacks_, {})) {
    waiting_for_widgets_.push_back(Add(std::move(callback)));
  }
}

// --- Answers: any of them may ask again, or end what it answers ---

void NodeGeometry::DidAnswer(uint32_t request, GeometryAnswer answer) {
  if (auto callback = callbacks_.extract(request)) callback.mapped()(answer);
}

void NodeGeometry::DidLayOut(const Rect& box) {
  row_box_ = box;
  if (const auto on_layout = on_layout_) on_layout(box);
}

void NodeGeometry::DidPlaceRow(const Rect& box) {
  if (row_box_ != box) DidLayOut(box);
}

void NodeGeometry::DidIntersect(const IntersectionReport& report) {
  if (const auto on_intersection = on_intersection_) on_intersection(report);
}

}  // namespace tarnwell
