#pragma once

#include "engine/ui/include/ui_library.h"
#include "framework/slots.h"
#include "tarnwell/base/transformation_matrix.h"

// Where things lie before and after a matrix.
namespace framework {

using ui::Point;

// Where a point of the parent lies in a child; false if the matrix flattens the plane to a line.
bool MapBack(const TransformationMatrix& matrix, Point& point);
// The smallest upright rectangle around a mapped one.
Rect BoundsOf(const TransformationMatrix& matrix, const Rect& rect);

// The same for what may have no end. Everything, if the matrix has a perspective.
engine::Rect Through(const TransformationMatrix& matrix, const engine::Rect& part);
// And back: what has to be drawn by who is seen in this part through the matrix.
engine::Rect SeenThrough(const TransformationMatrix& matrix, const engine::Rect& seen);

inline engine::Point ToFloats(Point point) {
  return {static_cast<float>(point.x), static_cast<float>(point.y)};
}

inline engine::Rect ToEdges(const Rect& rect) {
  return engine::Rect::FromSize(rect.x, rect.y, rect.width, rect.height);
}

}  // namespace framework
