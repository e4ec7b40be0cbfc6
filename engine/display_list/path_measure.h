#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/display_list/path.h"

namespace engine {

// The contours of a path as ways to walk along: how long they are, where a distance leads, and the
// piece between two distances. Contours without any length are left out.
class PathMeasure {
 public:
  struct Place {
    Point position;
    Point tangent;  // of length 1
  };

  class Contour {
   public:
    float length() const { return samples_.back().distance; }
    bool is_closed() const { return is_closed_; }
    // Distances are clamped to the contour; there is no place at NaN.
    std::optional<Place> At(float distance) const;
    // Appends the piece between two distances to `path`, without a new contour if `extend`.
    void AppendSegment(float from, float to, bool extend, Path& path) const;

   private:
    friend class PathMeasure;
    // A line is a cubic with its inner points on the line.
    struct Curve {
      Point from, control1, control2, to;
      bool is_line;
    };
    // How far along the contour the point at `t` of a curve lies.
    struct Sample {
      float distance;
      uint32_t curve;
      float t;
    };
    struct Spot {
      uint32_t curve;
      float t;
    };
    void AddLine(Point from, Point to);
    void AddCubic(Point from, Point control1, Point control2, Point to);
    Spot Find(float distance) const;

    std::vector<Curve> curves_;
    std::vector<Sample> samples_;
    bool is_closed_ = false;
  };

  // `force_closed` measures an open contour as if it were closed by a line.
  explicit PathMeasure(const Path& path, bool force_closed = false);

  const std::vector<Contour>& contours() const { return contours_; }

 private:
  std::vector<Contour> contours_;
};

}  // namespace engine
