#pragma once

#include <algorithm>
#include <cmath>
#include <functional>

#include "framework/render/render_object.h"

namespace framework {

// Draws a box from (0, 0), in whole pixels. The lengths are points.
using Drawing = std::function<void(ui::Ref<ui::Canvas> canvas, Size size)>;

// A length in pixels, to the next whole one. What lies half a pixel in front of 0 begins at 0.
inline double WholePixels(double length) { return std::floor(length + 0.5); }
// Moves a place to the next whole pixel, and answers how far behind that it was.
Point PutOnPixels(Point& place, double ratio);
// The same for a matrix that does nothing but move: between pixels, boxes that touch have soft
// edges, and a line shows.
Point PutOnPixels(TransformationMatrix& matrix, double ratio);
// Whether a way is longer than one that rounding alone has made.
inline bool IsMoreThanRounding(Point way) {
  constexpr double kNoise = 1e-3;
  return std::max(std::abs(way.x), std::abs(way.y)) > kNoise;
}

// Puts one layer together, as far as it is seen. Within the layer each edge of a box is rounded to
// pixels by itself, so that neighbours touch and no image is soft.
//
//   void RenderBox::Paint(Painter& painter) {
//     painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) { … });
//     RenderObject::Paint(painter);  // the children
//   }
class Painter {
 public:
  Painter(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen, Point origin = {})
      : scene_(scene), seen_(seen), origin_(origin) {}

  // A picture; the function is only called to record it anew. Nothing for what is hidden, unless
  // it works on visible things inside as well.
  void Draw(RenderObject& object, const Drawing& drawing, bool also_hidden = false);
  static ui::Ref<ui::Picture> Record(const Drawing& drawing, Size size);
  // A picture that nobody keeps.
  static void DrawOnce(ui::Ref<ui::SceneBuilder> scene, const Drawing& drawing, Size size);
  // A child, or the layer that it keeps. Nothing, if it is out of sight.
  void Paint(RenderObject& child, Point place);
  // Whether this part of the object that is being painted is in sight.
  bool Sees(const engine::Rect& part) const;

  // An object whose content is this layer.
  void PaintAll(RenderObject& object);
  // A finished scene of what `add` puts into it, in points.
  static vm::Value MakeScene(const RenderObject& object,
                             const std::function<void(ui::Ref<ui::SceneBuilder>)>& add);
  // A layer with its place, in a scene of which this part is seen: what the object does to its
  // content, then the content. Its edges lie on the pixels on which they would lie without a layer.
  static void AddLayer(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen,
                       RenderObject& object, Point place);
  // It will be made anew when it is needed, from the pictures.
  static void DropLayer(RenderObject& object) {
    if (object.painted_) object.painted_->content = {};
  }

 private:
  ui::Ref<ui::SceneBuilder> scene_;
  const engine::Rect seen_;  // of the layer
  Point origin_;             // of the object that is being painted, in the layer
  size_t next_picture_ = 0;  // of this object
  bool renews_ = false;      // its pictures
  bool is_in_kept_ = false;  // it lies in something that is kept as a whole
};

}  // namespace framework
