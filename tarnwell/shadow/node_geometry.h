#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "tarnwell/base/geometry.h"
#include "tarnwell/widgets/geometry_listener.h"
#include "tarnwell/widgets/widget_maker.h"

namespace tarnwell {

class ShadowNode;
enum class ImageByteFormat : uint8_t;

// What scripts ask of one node's box, which only the UI thread knows. The callbacks never leave the
// thread of the scripts: the UI thread gets the number of a request, and answers with it. None is
// called any more when the node has gone.
class NodeGeometry final : public GeometryListener {
 public:
  explicit NodeGeometry(ShadowNode& node) : node_(node) {}

  // Once, after the next layout; waits for widgets if there are none.
  void SetOnLayoutFinished(std::function<void(Rect in_window, Rect in_parent)> callback);
  void OnLatestLayoutMetricsAvailable(std::function<void(const LayoutMetrics&)> callback);
  // As it is now; without widgets all zeros, at once.
  void GetBoundingClientRect(std::function<void(Rect)> callback);
  // The callback comes after each layout that changes the box.
  void SetOnLayoutCallback(std::function<void(Rect)> callback);
  // An empty listener ends it.
  void SetIntersectionListener(EdgeInsets margins, std::vector<float> thresholds,
                               std::function<void(const IntersectionReport&)> listener);
  // Only of a node that was marked as repaint boundary. Nothing comes if no picture can be taken.
  void TakeSnapshotPrivate(ImageByteFormat format,
                           std::function<void(std::vector<uint8_t>)> callback);

  // --- For its node ---

  void AddStep(WidgetSteps& steps);
  // The widgets that were asked have gone: the next ones answer after their layout.
  void AskAgain();

  // --- GeometryListener ---

  void DidAnswer(uint32_t request, GeometryAnswer answer) override;
  void DidLayOut(const Rect& box) override;
  void DidPlaceRow(const Rect& box) override;
  void DidIntersect(const IntersectionReport& report) override;

 private:
  using Callback = std::function<void(GeometryAnswer&)>;
  uint32_t Add(Callback callback);
  void AskAfterLayout(Callback callback);

  ShadowNode& node_;
  uint32_t last_request_ = 0;
  std::map<uint32_t, Callback> callbacks_;
  std::vector<uint32_t> waiting_for_widgets_;

  // Standing ones.
  std::function<void(Rect)> on_layout_;
  std::optional<Rect> row_box_;  // The last one that it was told.
  std::function<void(const IntersectionReport&)> on_intersection_;
  EdgeInsets intersection_margins_;
  std::vector<float> intersection_thresholds_;
};

}  // namespace tarnwell
