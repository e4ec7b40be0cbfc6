/*
 * Builds paths for boxes with round corners, also where the radii are too large for the rectangle
 * that an inset has left. Outline takes a shape as it is if its corners fit and else cuts it out
 * corner by corner. Between puts two shapes into one path that is filled only where they don't
 * overlap.
 */
#include "framework/box/box_shape.h"

namespace framework {

namespace {

constexpr int kEvenOdd = 1, kIntersection = 1;

bool CornersFit(const ui::RRect& shape) {
  // Radii that were scaled to fit may add up to a hair more than the side, and shouldn't need the
  // path operations for that.
  constexpr float kRounding = 1e-3f;
  const auto& [top_left, top_right, bottom_right, bottom_left] = shape.radii;
  return std::max(top_left.x + top_right.x, bottom_left.x + bottom_right.x) <=
             shape.rect.Width() + kRounding &&
         std::max(top_left.y + bottom_left.y, top_right.y + bottom_right.y) <=
             shape.rect.Height() + kRounding;
}

ui::Ref<ui::Path> NewPath() {
  const auto path = ui::Make<ui::Path>();
  ui::Path_Create(path);
  return path;
}

// The rectangle with one corner of the shape, large enough for it.
ui::RRect WithCorner(const ui::RRect& shape, size_t corner) {
  const engine::Point radius = shape.radii[corner];
  const engine::Rect& box = shape.rect;
  ui::RRect result{box, {}};
  result.radii[corner] = radius;
  const bool is_left = corner == ui::RRect::kTopLeft || corner == ui::RRect::kBottomLeft;
  const bool is_top = corner == ui::RRect::kTopLeft || corner == ui::RRect::kTopRight;
  // The sides opposite the corner move away until the whole curve has room. With a rectangle from
  // 60 to 100 and a top right radius of 50, the left side goes to 50.
  if (is_left) {
    result.rect.right = std::max(box.right, box.left + radius.x);
  } else {
    result.rect.left = std::min(box.left, box.right - radius.x);
  }
  if (is_top) {
    result.rect.bottom = std::max(box.bottom, box.top + radius.y);
  } else {
    result.rect.top = std::min(box.top, box.bottom - radius.y);
  }
  return result;
}

}  // namespace

ui::Ref<ui::Path> Outline(const ui::RRect& shape) {
  ui::Ref<ui::Path> outline = NewPath();
  if (CornersFit(shape)) {
    ui::Path_addRRect(outline, shape);
    return outline;
  }
  ui::Path_addRRect(outline, {shape.rect, {}});
  for (size_t corner = 0; corner < shape.radii.size(); ++corner) {
    const auto round = NewPath(), cut = NewPath();
    ui::Path_addRRect(round, WithCorner(shape, corner));
    ui::Path_op(cut, outline, round, kIntersection);
    outline = cut;
  }
  return outline;
}

ui::Ref<ui::Path> Between(const ui::RRect& outer, const ui::RRect& inner) {
  const auto path = NewPath();
  ui::Path_setFillType(path, kEvenOdd);
  // Unlike the inner shape this one doesn't go through Outline, so its radii have to fit.
  ui::Path_addRRect(path, outer);
  ui::Path_addPath(path, Outline(inner), {0, 0});
  return path;
}

}  // namespace framework
