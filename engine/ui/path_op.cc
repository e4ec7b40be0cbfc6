#include "engine/ui/path_op.h"

#include <algorithm>
#include <boost/polygon/polygon.hpp>
#include <cmath>
#include <vector>

namespace engine {
namespace {

namespace polygon = boost::polygon;
using namespace polygon::operators;
using Area = polygon::polygon_set_data<int>;
using GridPoint = polygon::point_data<int>;
using Contour = std::vector<GridPoint>;

// Areas are reckoned with on a grid, on which crossings are exact.
constexpr float kCellsPerPixel = 256;
constexpr float kFurthest = 1 << 21;  // beyond it the library loses its way
constexpr float kTolerance = 0.05f;

GridPoint ToGrid(Point point) {
  const auto cell = [](float value) {
    return static_cast<int>(std::lround(std::clamp(value, -kFurthest, kFurthest) * kCellsPerPixel));
  };
  return {cell(point.x), cell(point.y)};
}
Point FromGrid(const GridPoint& point) {
  return {point.x() / kCellsPerPixel, point.y() / kCellsPerPixel};
}

std::vector<Contour> Flatten(const Path& path) {
  std::vector<Contour> contours;
  const Point* next = path.points().data();
  Point at;
  for (const Path::Verb verb : path.verbs()) {
    const auto line_to = [&](Point to) { contours.back().push_back(ToGrid(to)); };
    if (verb == Path::Verb::kMove) {
      contours.emplace_back();
      line_to(next[0]);
    } else if (verb == Path::Verb::kLine) {
      line_to(next[0]);
    } else if (verb == Path::Verb::kCubic) {
      FlattenCubic(at, next[0], next[1], next[2], kTolerance, line_to);
    }
    next += Path::PointCount(verb);
    if (verb != Path::Verb::kClose) at = next[-1];
  }
  return contours;
}

// What lies in an odd number of the areas. By halves, so that each takes part a few times only.
Area OddPart(std::span<Area> areas) {
  if (areas.size() <= 1) return areas.empty() ? Area() : std::move(areas[0]);
  Area result = OddPart(areas.first(areas.size() / 2));
  return result ^= OddPart(areas.subspan(areas.size() / 2));
}

Area AreaOf(const Path& path) {
  const std::vector<Contour> contours = Flatten(path);
  if (path.fill_type() == FillType::kEvenOdd) {
    // A point lies in an odd number of these triangles if it lies in the contour by that rule.
    std::vector<Area> triangles;
    for (const Contour& contour : contours) {
      for (size_t i = 2; i < contour.size(); ++i) {
        polygon::polygon_data<int> triangle;
        const GridPoint corners[] = {contour[0], contour[i - 1], contour[i]};
        triangle.set(std::begin(corners), std::end(corners));
        triangles.emplace_back().insert(triangle);
      }
    }
    return OddPart(triangles);
  }
  // The library knows areas that are wound around one way more often than the other.
  Area one_way, other_way;
  for (const Contour& contour : contours) {
    one_way.insert_vertex_sequence(contour.begin(), contour.end(), polygon::COUNTERCLOCKWISE,
                                   false);
    other_way.insert_vertex_sequence(contour.begin(), contour.end(), polygon::CLOCKWISE, false);
  }
  return one_way |= other_way;
}

void Append(Path& path, const auto& contour) {
  std::vector<Point> points;
  for (const GridPoint& point : contour) points.push_back(FromGrid(point));
  path.AddPolygon(points, true);
}

}  // namespace

std::optional<Path> Combine(const Path& first, const Path& second, PathOperation operation) {
  if (!first.IsFinite() || !second.IsFinite()) return std::nullopt;
  if (operation == PathOperation::kReverseDifference) {
    return Combine(second, first, PathOperation::kDifference);
  }
  Area area = AreaOf(first);
  const Area other = AreaOf(second);
  switch (operation) {
    case PathOperation::kDifference:
    case PathOperation::kReverseDifference:
      area -= other;
      break;
    case PathOperation::kIntersect:
      area &= other;
      break;
    case PathOperation::kUnion:
      area |= other;
      break;
    case PathOperation::kXor:
      area ^= other;
      break;
  }
  std::vector<polygon::polygon_with_holes_data<int>> pieces;
  area.get(pieces);
  Path result;
  result.set_fill_type(FillType::kEvenOdd);
  for (const auto& piece : pieces) {
    Append(result, piece);
    for (auto hole = piece.begin_holes(); hole != piece.end_holes(); ++hole) Append(result, *hole);
  }
  return result;
}

}  // namespace engine
