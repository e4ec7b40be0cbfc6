#pragma once

#include <algorithm>
#include <array>

#include "engine/ui/include/ui_library.h"
#include "tarnwell/renderer/ffi_types.h"

// The outlines of boxes with round corners.
namespace framework {

using tarnwell::Amount, tarnwell::Border, tarnwell::BorderLine, tarnwell::CornerRadii;
using tarnwell::EdgeInsets, tarnwell::Size;

inline float Resolve(Amount amount, float whole) {
  return static_cast<float>(amount.percent ? amount.value * whole + amount.points : amount.value);
}

inline bool HasRadii(const ui::RRect& shape) {
  return std::ranges::any_of(shape.radii, [](auto radius) { return radius.x > 0 && radius.y > 0; });
}

// The border box. Radii that don't fit shrink together.
inline ui::RRect BorderBox(Size size, const CornerRadii& radii) {
  constexpr float kMost = 1e9f;  // They are added up.
  const auto corner = [&](const tarnwell::RadiusPair& pair) -> engine::Point {
    return {std::min(kMost, std::max(0.f, Resolve(pair.x, size.width))),
            std::min(kMost, std::max(0.f, Resolve(pair.y, size.height)))};
  };
  ui::RRect shape{{0, 0, size.width, size.height},
                  {corner(radii.top_left), corner(radii.top_right), corner(radii.bottom_right),
                   corner(radii.bottom_left)}};
  auto& [top_left, top_right, bottom_right, bottom_left] = shape.radii;
  float factor = 1;
  const auto fit = [&](float room, float needed) {
    if (needed > room) factor = std::min(factor, room / needed);
  };
  fit(size.width, top_left.x + top_right.x);
  fit(size.width, bottom_left.x + bottom_right.x);
  fit(size.height, top_left.y + bottom_left.y);
  fit(size.height, top_right.y + bottom_right.y);
  for (auto& radius : shape.radii) radius = radius * factor;
  return shape;
}

// The outline so much further in, or further out where an inset is negative. Sharp corners stay
// sharp.
inline ui::RRect Inset(const ui::RRect& shape, const EdgeInsets& insets) {
  const auto shrink = [](engine::Point radius, float x, float y) -> engine::Point {
    if (!(radius.x > 0 && radius.y > 0)) return {0, 0};
    return {std::max(0.f, radius.x - x), std::max(0.f, radius.y - y)};
  };
  const auto& [top_left, top_right, bottom_right, bottom_left] = shape.radii;
  ui::RRect inner{
      {shape.rect.left + insets.left, shape.rect.top + insets.top, shape.rect.right - insets.right,
       shape.rect.bottom - insets.bottom},
      {shrink(top_left, insets.left, insets.top), shrink(top_right, insets.right, insets.top),
       shrink(bottom_right, insets.right, insets.bottom),
       shrink(bottom_left, insets.left, insets.bottom)}};
  inner.rect.right = std::max(inner.rect.left, inner.rect.right);
  inner.rect.bottom = std::max(inner.rect.top, inner.rect.bottom);
  return inner;
}

// Whether the point lies within, also in the corners.
inline bool Holds(const ui::RRect& shape, ui::Point point) {
  const engine::Rect& box = shape.rect;
  const engine::Point at{static_cast<float>(point.x), static_cast<float>(point.y)};
  if (!box.Contains(at)) return false;
  const auto is_cut = [](engine::Point radius, float x, float y) {
    if (!(x < radius.x && y < radius.y)) return false;
    const float across = 1 - x / radius.x, down = 1 - y / radius.y;
    return across * across + down * down > 1;
  };
  const auto& [top_left, top_right, bottom_right, bottom_left] = shape.radii;
  return !is_cut(top_left, at.x - box.left, at.y - box.top) &&
         !is_cut(top_right, box.right - at.x, at.y - box.top) &&
         !is_cut(bottom_right, box.right - at.x, box.bottom - at.y) &&
         !is_cut(bottom_left, at.x - box.left, box.bottom - at.y);
}

inline ui::Rect RectOf(const ui::RRect& shape) {
  return {shape.rect.left, shape.rect.top, shape.rect.right, shape.rect.bottom};
}

// The curve of a large corner may go on beyond an edge that was moved inwards. It is cut off there,
// where a plain rectangle with round corners would get smaller ones.
ui::Ref<ui::Path> Outline(const ui::RRect& shape);
// Everything around the shape, or between two: what lies in both counts as outside.
ui::Ref<ui::Path> Between(const ui::RRect& outer, const ui::RRect& inner);
inline ui::RRect FarAround(const ui::RRect& shape, float distance) {
  ui::RRect result{shape.rect, {}};
  result.rect = result.rect.Outset(distance, distance);
  return result;
}

}  // namespace framework
