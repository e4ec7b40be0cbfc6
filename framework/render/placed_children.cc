/*
 * Composes, hit-tests and locates children by the list that FindPlaces gives, which is asked for
 * anew each time. Composing goes through the list from back to front, while touches and geometry
 * search it from the front. The object's own pictures are painted before or after all the
 * children, as PaintsBehind says. CutChildren adds a clip to its box and takes touches in the
 * gaps.
 */
#include "framework/render/placed_children.h"

#include <algorithm>
#include <cmath>

#include "framework/box/box_shape.h"
#include "framework/render/mapping.h"
#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

void PlacedChildren::AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen) {
  if (PaintsBehind()) Painter(scene, seen).PaintAll(*this);
  const std::vector<ChildPlace> places = Places();
  DropFarLayers(places);
  // The children's handlers may take one of them out.
  for (const ChildPlace& place : places) {
    RenderObject& child = *place.child;
    if (!place.is_near || child.parent() != this || child.IsGone() || !(place.opacity > 0))
      continue;
    // Counts the transform, which is pushed last in any case; clip and opacity add to it, and all
    // are popped together.
    int pushed = 1;
    if (place.clip) {
      ui::SceneBuilder_pushClipRRect(scene, ui::Make<ui::EngineLayer>(), *place.clip, true);
      ++pushed;
    }
    if (place.opacity < 1) {
      // An opacity of 0.5 gives 127.5, which is rounded to 128.
      const auto alpha = std::lround(place.opacity * 255);
      ui::SceneBuilder_pushOpacity(scene, ui::Make<ui::EngineLayer>(), alpha, {0, 0});
      ++pushed;
    }
    // By whole pixels: else the edges between neighbours in a row would come and go on the way.
    TransformationMatrix movement = place.matrix;
    // The part within the row is taken out before rounding and given to the child's layer below.
    // With a matrix that moves by 103.4, of which 100 are in the row, 3.4 is left and becomes 3 at
    // ratio 1. Neighbours share this 3, so their distance stays the same.
    movement.Translate3d(-place.in_row.x, -place.in_row.y, 0);
    PutOnPixels(movement, window().pixel_ratio());
    ui::SceneBuilder_pushTransformHandle(scene, ui::Make<ui::EngineLayer>(), movement);
    Painter::AddLayer(scene, SeenThrough(movement, seen), child,
                      {place.in_row.x + child.place().x, place.in_row.y + child.place().y});
    for (; pushed > 0; --pushed) ui::SceneBuilder_pop(scene);
  }
  if (!PaintsBehind()) Painter(scene, seen).PaintAll(*this);
}

void PlacedChildren::DropFarLayers(const std::vector<ChildPlace>& places) {
  Children near;  // few of thousands
  for (const ChildPlace& place : places) {
    if (place.is_near) near.push_back(place.child);
  }
  for (const ChildPlace& place : places) {
    // A child may have a far place and a near one; the near one still needs the layer.
    if (!place.is_near && !std::ranges::count(near, place.child)) Painter::DropLayer(*place.child);
  }
}

bool PlacedChildren::HitTest(HitPath& path, Point point) const {
  const std::vector<ChildPlace> places = Places();
  return std::any_of(places.rbegin(), places.rend(), [&](const ChildPlace& place) {
    // The clip is in this object's coordinates, so it is tested before the point is mapped into
    // the child.
    if (!place.is_near || (place.clip && !Holds(*place.clip, point))) return false;
    TransformationMatrix matrix = place.matrix;
    place.child->ToParent(matrix);
    return HitTestAt(path, *place.child, matrix, point);
  });
}

void PlacedChildren::PlaceChild(TransformationMatrix& matrix, const RenderObject& child) const {
  const std::vector<ChildPlace> places = Places();
  const auto place = std::find_if(places.rbegin(), places.rend(),
                                  [&](const ChildPlace& place) { return place.child == &child; });
  // A child without a place leaves the matrix as it was.
  if (place != places.rend()) matrix.Multiply(place->matrix);
}

int CutChildren::PushLayer(ui::Ref<ui::SceneBuilder> scene) const {
  // Rounded like the box's pictures, so that the clip ends on the same pixel as they do.
  const Size box = PixelSize();
  ui::SceneBuilder_pushClipRect(scene, ui::Make<ui::EngineLayer>(), {0, 0, box.width, box.height},
                                true);
  return 1;
}

bool CutChildren::ClipsTo(Rect& clip) const {
  clip = {0, 0, size().width, size().height};
  return true;
}

bool CutChildren::HitTest(HitPath& path, Point point) const {
  if (!Contains(point)) return false;
  const bool hits = PlacedChildren::HitTest(path, point);
  // Added after the children and whether or not one was hit, so a drag that begins in a gap still
  // finds this object.
  path.Add(*this, point);
  return hits;  // Between its children the element's own shape counts.
}

}  // namespace framework
