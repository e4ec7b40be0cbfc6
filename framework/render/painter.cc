/*
 * Builds scenes from recorded pictures and kept engine layers, and reuses both as long as nothing
 * in them has changed. Paint skips a child that is out of sight, hands one that keeps a layer to
 * AddLayer, and paints others into the current layer through PaintAll, which calls the object's
 * own Paint and so comes back to Draw and to its children. The marks on the objects decide what is
 * recorded or composed anew, and they are cleared before the work begins.
 */
#include "framework/render/painter.h"

#include <cmath>

#include "framework/handle_scope.h"
#include "framework/log.h"
#include "framework/render/mapping.h"
#include "framework/render/walk.h"
#include "framework/window.h"

namespace framework {

namespace {

// Bounds of the canvas in Record, far wider than a box, because a drawing may go beyond its own,
// as a shadow does.
constexpr double kEndless = 1e6;

// What fails stays empty until it is drawn anew.
vm::Value RecordSafely(const Drawing& drawing, Size size) {
  try {
    return Painter::Record(drawing, size).value();
  } catch (const std::exception& error) {
    LogFailure(std::string("An object can't be painted: ") + error.what());
    return Painter::Record(nullptr, size).value();
  }
}

// Whether there are enough objects in it.
bool IsLarge(const RenderObject& object) {
  constexpr int kMany = 30;
  int count = 0;
  for (const RenderObject* at = &object; at; at = NextBelow(object, at)) {
    // The object itself counts, so 30 are not yet large and 31 are. Stopping there keeps the walk
    // short for a long page.
    if (++count > kMany) return true;
  }
  return false;
}

}  // namespace

Point PutOnPixels(Point& place, double ratio) {
  // At ratio 2 a place of 10.3 is 20.6 pixels, which become 21: the place is now 10.5 and the
  // answer is -0.2.
  const Point before = place;
  place = {WholePixels(place.x * ratio) / ratio, WholePixels(place.y * ratio) / ratio};
  return {before.x - place.x, before.y - place.y};
}

Point PutOnPixels(TransformationMatrix& matrix, double ratio) {
  double* const way = matrix.m[3];
  TransformationMatrix move;
  move.Translate3d(way[0], way[1], way[2]);
  // A matrix that also scales or turns stays as it is, and there is no rest to report.
  if (matrix != move) return {};
  Point place{way[0], way[1]};
  const Point rest = PutOnPixels(place, ratio);
  way[0] = place.x;
  way[1] = place.y;
  return rest;
}

void Painter::Draw(RenderObject& object, const Drawing& drawing, bool also_hidden) {
  // Pictures are told apart by the order of the Draw calls within one Paint. The number is taken
  // before the check for hidden objects, so that a skipped picture keeps its slot and later ones
  // don't shift.
  const size_t index = next_picture_++;
  auto& pictures = object.painted().pictures;
  if (pictures.size() <= index) pictures.resize(index + 1);
  // Looked up afresh at each use: a reference held while the drawing runs would dangle if the
  // vector grew.
  const auto shown = [&]() -> auto& { return pictures[index]; };
  if (renews_) shown().picture = {};
  if (!also_hidden && !object.IsVisible()) return;

  const double ratio = object.window().pixel_ratio();
  const double left = WholePixels(origin_.x * ratio), top = WholePixels(origin_.y * ratio);
  // Both edges are rounded, not the length. At ratio 1 a box from 0.4 with a width of 10.2 ends at
  // 10.6, so it covers pixels 0 to 11, and a neighbour that begins at 10.6 starts at 11.
  const int width = WholePixels((origin_.x + object.size().width) * ratio) - left;
  const int height = WholePixels((origin_.y + object.size().height) * ratio) - top;

  const HandleScope scope;
  // A box that moves but covers as many pixels as before keeps its picture.
  if (shown().picture.IsNull() || shown().width != width || shown().height != height) {
    const vm::Value picture = RecordSafely(
        drawing, {static_cast<float>(width / ratio), static_cast<float>(height / ratio)});
    shown() = {picture, width, height};
  }
  ui::SceneBuilder_addPicture(scene_, {left / ratio, top / ratio}, shown().picture);
}

ui::Ref<ui::Picture> Painter::Record(const Drawing& drawing, Size size) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {-kEndless, -kEndless, kEndless, kEndless});
  if (drawing) drawing(canvas, size);
  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture;
}

void Painter::DrawOnce(ui::Ref<ui::SceneBuilder> scene, const Drawing& drawing, Size size) {
  ui::SceneBuilder_addPicture(scene, {0, 0}, RecordSafely(drawing, size));
}

bool Painter::Sees(const engine::Rect& part) const {
  constexpr float kRounding = 1;  // to whole pixels
  // Emptiness is tested first, for an empty part that is grown on each side would count as seen.
  return !part.IsEmpty() &&
         !part.Shift(ToFloats(origin_)).Outset(kRounding, kRounding).Intersect(seen_).IsEmpty();
}

void Painter::Paint(RenderObject& child, Point place) {
  const Window::Deeper deeper(child.window());
  if (!deeper || !Sees(child.Reach().Shift(ToFloats(place)))) return;
  const Point origin{origin_.x + place.x, origin_.y + place.y};
  // This child's content begins in a layer of its own, so nothing of this painter's state goes
  // along.
  if (child.KeepsLayer()) return AddLayer(scene_, seen_, child, origin);
  Painter painter(scene_, seen_, origin);
  painter.is_in_kept_ = is_in_kept_;
  // What lies still beside a change is put together once; nothing in it by itself, for that would
  // make layers as deep as the tree.
  if (is_in_kept_ || child.content_changed_ || !IsLarge(child)) return painter.PaintAll(child);
  const HandleScope scope;
  RenderObject::Painted& painted = child.painted();
  // The pictures in the kept layer were rounded from the origin it was built at, and that origin
  // is part of their offsets. At another one it would show them in the wrong place.
  if (painted.kept.Shows(seen_) && painted.kept_at.x == origin.x && painted.kept_at.y == origin.y) {
    return ui::SceneBuilder_addRetained(scene_, painted.kept.layer);
  }
  const auto kept = ui::Make<ui::EngineLayer>();
  ui::SceneBuilder_pushOffset(scene_, kept, {0, 0});
  painter.is_in_kept_ = true;
  painter.PaintAll(child);
  // Stored after PaintAll, which empties it for an object that keeps no layer by itself, as this
  // one.
  painted.kept = {kept.value(), seen_};
  painted.kept_at = origin;
  ui::SceneBuilder_pop(scene_);
}

// Marks that are set from here on count for the next frame.
void Painter::PaintAll(RenderObject& object) {
  // Draw reads this copy, so one mark renews all pictures that the object draws. A Painter serves
  // a single PaintAll, since the count of pictures isn't set back.
  renews_ = object.picture_changed_;
  object.picture_changed_ = false;
  // Who keeps a layer loses this mark only when the layer is made anew: a snapshot doesn't do that.
  // Others are painted in turn as a part of their page, in flight and for snapshots: what was kept
  // for one of these would miss a change that another one has shown.
  if (!object.KeepsLayer()) {
    object.content_changed_ = false;
    if (object.painted_) object.painted_->content = object.painted_->kept = {};
  }
  object.Paint(*this);
}

vm::Value Painter::MakeScene(const RenderObject& object,
                             const std::function<void(ui::Ref<ui::SceneBuilder>)>& add) {
  const double ratio = object.window().pixel_ratio();
  TransformationMatrix points;
  // At ratio 2, 10 points become 20 pixels. What `add` pushes it must pop itself, for only this
  // transform is popped below.
  points.Scale3d(ratio, ratio, 1);
  const auto builder = ui::Make<ui::SceneBuilder>();
  ui::SceneBuilder_Create(builder);
  ui::SceneBuilder_pushTransformHandle(builder, ui::Make<ui::EngineLayer>(), points);
  add(builder);
  ui::SceneBuilder_pop(builder);
  const auto scene = ui::Make<ui::Scene>();
  ui::SceneBuilder_build(builder, object.window().application(), scene);
  return scene.value();
}

void Painter::AddLayer(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen,
                       RenderObject& object, Point place) {
  const HandleScope scope;
  const auto& [ratio, window, insets] = object.window().metrics();
  Point pixel = place;
  const Point rest = PutOnPixels(pixel, ratio), before = object.rest();
  // The content was rounded with the old rest as its origin. At ratio 2 a move from 10 to 20.5
  // leaves the rest at 0 and the content can stay; a move to 10.3 makes it -0.2, and the edges
  // have to be rounded anew.
  if (IsMoreThanRounding({rest.x - before.x, rest.y - before.y})) {
    object.painted().rest = rest;
    object.content_changed_ = true;
  }
  ui::SceneBuilder_pushOffset(scene, ui::Make<ui::EngineLayer>(), pixel);
  const int pushed = object.PushLayer(scene);
  // First into the coordinates of the moved layer, then back through what the object does to its
  // content.
  engine::Rect part = object.SeenInside(seen.Shift(ToFloats({-pixel.x, -pixel.y})));
  RenderObject::Painted& painted = object.painted();
  if (!object.content_changed_ && painted.content.Shows(part)) {
    ui::SceneBuilder_addRetained(scene, painted.content.layer);
  } else {
    // What moves will move on: the next frames find more of it on each side.
    if (!object.content_changed_) part = part.Outset(window.width / 2, window.height / 2);
    const auto content = ui::Make<ui::EngineLayer>();
    ui::SceneBuilder_pushOffset(scene, content, {0, 0});
    // Cleared before the content is composed, so that a change made meanwhile stays marked for the
    // next frame.
    object.content_changed_ = false;
    object.AddLayers(scene, part);
    // The widened part is what later frames are compared with: in a window 400 wide it has 200
    // more on the left and on the right.
    painted.content = {content.value(), part};
    ui::SceneBuilder_pop(scene);
  }
  for (int i = 0; i < pushed; ++i) ui::SceneBuilder_pop(scene);
  // Added after the object's own layers are popped, so their effects don't apply to it, but its
  // place does.
  object.AddInFront(scene);
  ui::SceneBuilder_pop(scene);
}

}  // namespace framework
