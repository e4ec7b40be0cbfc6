#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "tarnwell/base/geometry.h"

namespace tarnwell {

struct IntersectionReport;
enum class ImageByteFormat : uint8_t;

using IntersectionListener = std::function<void(const IntersectionReport&)>;

// Width, height, the margins, paddings and offsets; left, top, right and bottom of each.
using LayoutMetrics = std::array<float, 14>;

// The callbacks of one node that wait for what only the UI thread knows. They never leave the
// thread of the scripts: the UI thread gets the number of the request, and answers with it.
class NodeGeometry {
 public:
  struct Answer {
    Rect in_window{};
    Rect in_parent{};
    LayoutMetrics metrics{};
    std::vector<uint8_t> snapshot{};
  };
  using Callback = std::function<void(Answer&)>;

  uint32_t Add(Callback callback);
  void DidAnswer(uint32_t request, Answer answer);
  // The widgets that were asked have gone: the next ones answer after their layout.
  void AskAgain();

  // Standing ones.
  std::function<void(Rect)> on_layout;
  IntersectionListener on_intersection;
  EdgeInsets intersection_margins;
  std::vector<float> intersection_thresholds;

  // Requests for the next layout that came before the widgets.
  std::vector<uint32_t> waiting_for_widgets;

 private:
  uint32_t last_request_ = 0;
  std::map<uint32_t, Callback> callbacks_;
};

}  // namespace tarnwell
