#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "tarnwell/base/geometry.h"

namespace tarnwell {

struct IntersectionReport;

// Width, height, the margins, paddings and offsets; left, top, right and bottom of each.
using LayoutMetrics = std::array<float, 14>;

struct GeometryAnswer {
  Rect in_window{};
  Rect in_parent{};
  LayoutMetrics metrics{};
  std::vector<uint8_t> snapshot{};
};

// Whom a layout node tells of its box: its node in the document, on the thread of the scripts.
class GeometryListener {
 public:
  virtual void DidAnswer(uint32_t request, GeometryAnswer answer) = 0;
  virtual void DidLayOut(const Rect& box) = 0;
  // Of a scroll view, which has laid out what is near: the box may be the same as before.
  virtual void DidPlaceRow(const Rect& box) = 0;
  virtual void DidIntersect(const IntersectionReport& report) = 0;

 protected:
  ~GeometryListener() = default;
};

}  // namespace tarnwell
