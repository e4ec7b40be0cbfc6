/*
 * Paints the decoration of a box behind its child: outer shadows, colour, images and gradient,
 * inset shadows and at last the border. Paint draws this, then the children, then the mask if
 * there is one; images and mask are drawn by handlers that get the canvas. The helpers at the top
 * derive a slightly different outline for each part, so that soft edges don't coincide. Setters
 * store a value and ask for a repaint, and the slots at the end connect them to their callers.
 */
#include "framework/box/decorated_box.h"

#include <algorithm>
#include <array>
#include <utility>

#include "framework/box/border_painter.h"
#include "framework/render/painter.h"
#include "framework/render/rects.h"
#include "framework/window.h"

namespace framework {

namespace {

// Beyond the reach of any blur.
float ReachOf(const BoxShadow& shadow) {
  // Sigma is half the blur, so three times the blur is six sigma. Absolute values make the reach
  // good for every side: blur 10, spread 4 and offset 2, 3 give 30 + 4 + 2 + 3 + 1 = 40.
  return static_cast<float>(3 * shadow.blur + std::abs(shadow.spread) + std::abs(shadow.offset.x) +
                            std::abs(shadow.offset.y) + 1);
}

ui::Paint PaintOf(const BoxShadow& shadow) {
  ui::Paint paint{.color = shadow.color.argb()};
  // Without a blur the mask blur keeps its default, and the edge is as sharp as the shape's own.
  if (shadow.blur > 0) paint.mask_blur.sigma = static_cast<float>(shadow.blur / 2);
  return paint;
}

EdgeInsets AllAround(double width) {
  const auto inset = static_cast<float>(width);
  return {inset, inset, inset, inset};
}

// The hole stays free, even if one can see through the box.
void PaintOutside(ui::Ref<ui::Canvas> canvas, const BoxShadow& shadow, const ui::RRect& box,
                  const ui::RRect& hole) {
  ui::Canvas_save(canvas);
  // The clip has to come before the translation: the hole stays with the box while the shadow
  // moves.
  ui::Canvas_clipPath(canvas, Between(FarAround(box, ReachOf(shadow)), hole), true);
  ui::Canvas_translate(canvas, shadow.offset.x, shadow.offset.y);
  // A negative inset grows the shape: spread 4 turns a box of 100 by 50 into 108 by 58. A negative
  // spread makes it smaller.
  ui::Canvas_drawRRect(canvas, Inset(box, AllAround(-shadow.spread)), PaintOf(shadow));
  ui::Canvas_restore(canvas);
}

void PaintInside(ui::Ref<ui::Canvas> canvas, const BoxShadow& shadow, const ui::RRect& box,
                 const ui::RRect& clip) {
  ui::Canvas_save(canvas);
  ui::Canvas_clipPath(canvas, Outline(clip), true);
  ui::Canvas_translate(canvas, shadow.offset.x, shadow.offset.y);
  // An inset shadow is cast by a frame around this hole. The frame must be wide enough to cover
  // the box even after the translation: with an offset of 10 to the right and nothing else, it
  // starts at -11, moves to -1 and darkens the strip from 0 to 10.
  const ui::RRect hole = Inset(box, AllAround(shadow.spread));
  ui::Canvas_drawPath(canvas, Between(FarAround(box, ReachOf(shadow)), hole), PaintOf(shadow));
  ui::Canvas_restore(canvas);
}

// Round images end a little below the border: with its soft edge on theirs, what lies behind both
// would show through.
ui::RRect ClipOfImages(const ui::RRect& box, EdgeInsets widths, double pixel_ratio) {
  // The widths came by value, so the caller's stay as they are. Each gives up one device pixel,
  // but at most half of itself: at a pixel ratio of 2, a width of 4 becomes 3.5, one of 0.5
  // becomes 0.25, and 0 stays 0.
  for (float* width : {&widths.left, &widths.top, &widths.right, &widths.bottom}) {
    *width -= std::min(*width / 2, static_cast<float>(1 / pixel_ratio));
  }
  return Inset(box, widths);
}

// Colour reaches to the border's outer edge. Under a border that hides that one it ends half way,
// for with both soft edges in one place it would show as a thin line around the border.
ui::RRect ShapeOfColor(const ui::RRect& box, const Border& border, const EdgeInsets& widths) {
  // One side that is missing, translucent or not solid is enough for the colour to fill the whole
  // box.
  if (!HidesEdge(border)) return box;
  return Inset(box, {widths.left / 2, widths.top / 2, widths.right / 2, widths.bottom / 2});
}

// What lies behind the box would show between it and its shadow, too, so that goes on under the
// edge of a box that hides it.
ui::RRect HoleOfShadows(const ui::RRect& box, const Border& border, Color color,
                        const ui::RRect& shape_of_color, double pixel_ratio) {
  // Shadows go on to the middle of a hiding border, or one device pixel under an opaque colour. In
  // all other cases they end at the box itself, or they would be seen through it.
  if (HidesEdge(border)) return shape_of_color;
  return color.alpha() == 255 ? Inset(box, AllAround(1 / pixel_ratio)) : box;
}

bool IsSeen(const Border& border) {
  // The line's colour doesn't matter here: a transparent border still takes up its width and moves
  // the images inwards.
  return std::ranges::any_of(
      std::array{&border.left, &border.top, &border.right, &border.bottom},
      [](const BorderLine* line) { return line->style != EBorderStyle::kNone && line->width; });
}

bool IsRound(const CornerRadii& radii) {
  return std::ranges::any_of(
      std::array{&radii.top_left, &radii.top_right, &radii.bottom_left, &radii.bottom_right},
      [](const RadiusPair* radius) {
        // Points count on their own, since Resolve adds them to a percentage: 0 percent and 8
        // points are a radius of 8.
        return radius->x.value || radius->x.points || radius->y.value || radius->y.points;
      });
}

}  // namespace

RenderDecoratedBox::RenderDecoratedBox(Peer peer, const BoxDecoration& decoration,
                                       const Gradient* gradient, const ListOf<BoxShadow>& shadows,
                                       const DecoratedBoxHandlers& handlers, RenderObject* child)
    : peer_(peer),
      handlers_(handlers),
      gradient_(gradient),
      shadows_(shadows),
      color_(decoration.background),
      top_layer_(decoration.top_layer),
      has_mask_(decoration.has_mask_image),
      may_have_image_(!decoration.image.source.empty()) {
  // A box with neither gets no frame of its own, and frame() answers with the default.
  if (IsSeen(decoration.border) || IsRound(decoration.radii)) {
    own_frame() = {decoration.border, decoration.radii};
  }
  AdoptChild(child);
}

void RenderDecoratedBox::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  // The gradient may be null and is passed on as it is.
  visitor.Visit(gradient_);
  for (const BoxShadow* shadow : shadows_) visitor.Visit(shadow);
}

void RenderDecoratedBox::Attached() {
  // Each handler is optional. What create_painter sets up on attaching has its counterpart in
  // disposed on detaching.
  if (handlers_.create_painter) vm::CallHandler(handlers_.create_painter, peer_);
}
void RenderDecoratedBox::Detached() {
  if (handlers_.disposed) vm::CallHandler(handlers_.disposed, peer_);
}

// Readers share one default among all boxes without a frame, so it is handed out as const. Whoever
// wants to change something has to go through own_frame, which makes the frame first.
const RenderDecoratedBox::Frame& RenderDecoratedBox::frame() const {
  static const Frame kNone;
  return frame_ ? *frame_ : kNone;
}
RenderDecoratedBox::Frame& RenderDecoratedBox::own_frame() {
  if (!frame_) frame_ = std::make_unique<Frame>();
  return *frame_;
}

// ---- Painting -------------------------------------------------------------------------------

// The mask shall cut the box alone, not what lies behind it. Beyond the box nothing is covered by
// it.
int RenderDecoratedBox::PushLayer(ui::Ref<ui::SceneBuilder> scene) const {
  if (!has_mask_) return 0;
  ui::SceneBuilder_pushClipRRect(scene, ui::Make<ui::EngineLayer>(),
                                 BorderBox(PixelSize(), frame().radii), true);
  // With kDst the empty shader changes nothing. The layer is there to gather the box and its
  // children, so that the mask painted last works on them alone.
  ui::SceneBuilder_pushShaderMask(scene, ui::Make<ui::EngineLayer>(), vm::Value(), {0, 0, 0, 0},
                                  engine::DlBlendMode::kDst);
  // The result has to match the number of layers pushed above.
  return 2;
}

engine::Rect RenderDecoratedBox::FindReach() {
  float beyond = 0;
  for (const BoxShadow* shadow : shadows_) {
    // The farthest shadow decides, not the sum, as each one starts from the box. Inset shadows
    // never leave it.
    if (!shadow->is_inset) beyond = std::max(beyond, ReachOf(*shadow));
  }
  const engine::Rect box{0, 0, size().width, size().height};
  return RenderObject::FindReach().Join(box.Outset(beyond, beyond));
}

void RenderDecoratedBox::Paint(Painter& painter) {
  // While its mask isn't ready, the box draws neither itself nor its children, which would appear
  // uncut.
  const bool shows = !has_mask_ || mask_is_ready_;
  if (shows) {
    if (!DrawsNothing()) {
      painter.Draw(*this,
                   [this](ui::Ref<ui::Canvas> canvas, Size size) { PaintBehind(canvas, size); });
    }
    RenderObject::Paint(painter);
  }
  // The mask comes after the children, so that it cuts them as well. Its handler is also called
  // while the mask isn't ready, then with true as the last argument.
  if (!has_mask_ || !handlers_.paint_mask) return;
  const auto paint_mask = [this, shows](ui::Ref<ui::Canvas> canvas, Size size) {
    vm::CallHandler(handlers_.paint_mask, peer_, vm::HandleOf(canvas.value()),
                    ToNative(Rect{0, 0, size.width, size.height}), !shows);
  };
  painter.Draw(*this, paint_mask, /*also_hidden=*/true);
}

// Most boxes are there for their place alone.
bool RenderDecoratedBox::DrawsNothing() const {
  // An image counts as soon as there may be one, for only the handler knows. A needless yes costs
  // one call, but a wrong no would lose the image.
  return !color_.alpha() && !gradient_ && shadows_.empty() && !may_have_image_ &&
         !IsSeen(frame().border);
}

// Images lie within the border. Whatever is painted here also needs a word in DrawsNothing: a box
// that has nothing else wouldn't be asked to paint it.
void RenderDecoratedBox::PaintBehind(ui::Ref<ui::Canvas> canvas, Size size) const {
  const auto& [border, radii] = frame();
  const ui::RRect box = BorderBox(size, radii);
  const double pixel_ratio = window().pixel_ratio();
  const EdgeInsets widths = BorderWidths();
  // For a solid opaque border of 4 at a pixel ratio of 2, the padding box lies 4 further in than
  // the box, the clip of images 3.5, and the colour and the hole of the shadows 2.
  const ui::RRect padding_box = Inset(box, widths);
  const ui::RRect clip = ClipOfImages(box, widths, pixel_ratio);
  const ui::RRect shape_of_color = ShapeOfColor(box, border, widths);
  const ui::RRect hole = HoleOfShadows(box, border, color_, shape_of_color, pixel_ratio);

  for (const BoxShadow* shadow : shadows_) {
    if (!shadow->is_inset) PaintOutside(canvas, *shadow, box, hole);
  }
  const int grounds = (color_.alpha() > 0) + (gradient_ != nullptr) + may_have_image_;
  // Equal rectangles mean that the border has no width and so can't cover the edges of the
  // grounds.
  if (HasRadii(box) && grounds > 1 && box.rect == padding_box.rect) {
    // Each with a soft edge of its own, the lower one would show around the one that covers it.
    ui::Canvas_save(canvas);
    ui::Canvas_clipPath(canvas, Outline(box), true);
    // The grounds are put together in this layer first, so the soft edge of the clip is applied
    // once to the result and not to each of them.
    ui::Canvas_saveLayer(canvas, RectOf(box), {});
    // Square corners here, since the clip above already rounds them.
    const ui::RRect uncut{box.rect, {}};
    PaintGround(canvas, uncut, uncut, uncut);
    // The first restore lays the layer down through the clip, the second one drops the clip.
    ui::Canvas_restore(canvas);
    ui::Canvas_restore(canvas);
  } else {
    PaintGround(canvas, shape_of_color, padding_box, clip);
  }
  // Through the border one would see where they go on under it.
  const ui::RRect& clip_of_shadows = HidesEdge(border) ? clip : padding_box;
  // These lie on top of the grounds. The shadow is always measured from the padding box, even
  // where the clip lets it go on under the border.
  for (const BoxShadow* shadow : shadows_) {
    if (shadow->is_inset) PaintInside(canvas, *shadow, padding_box, clip_of_shadows);
  }
  // The border has to come last, as it covers the edges that colour, images and inset shadows have
  // under it.
  PaintBorder(canvas, border, box, widths);
}

// Colour, images and gradient, whose order the style tells.
void RenderDecoratedBox::PaintGround(ui::Ref<ui::Canvas> canvas, const ui::RRect& shape_of_color,
                                     const ui::RRect& padding_box, const ui::RRect& clip) const {
  if (color_.alpha()) {
    const ui::Paint fill{.color = color_.argb()};
    if (HasRadii(shape_of_color)) {
      ui::Canvas_drawRRect(canvas, shape_of_color, fill);
    } else {
      ui::Canvas_drawRect(canvas, RectOf(shape_of_color), fill);
    }
  }
  // Just one of the two calls for images runs: this one puts them under the gradient, the one at
  // the end over it.
  if (top_layer_ != TopLayer::kImage) PaintImage(canvas, padding_box, clip);
  if (gradient_) {
    ui::Canvas_save(canvas);
    if (HasRadii(clip)) ui::Canvas_clipPath(canvas, Outline(clip), true);
    // The gradient is laid out over the padding box, though the clip may be a little larger. The
    // clip only cuts round corners.
    gradient_->Paint(canvas, RectOf(padding_box));
    ui::Canvas_restore(canvas);
  }
  if (top_layer_ == TopLayer::kImage) PaintImage(canvas, padding_box, clip);
}

void RenderDecoratedBox::PaintImage(ui::Ref<ui::Canvas> canvas, const ui::RRect& padding_box,
                                    const ui::RRect& clip) const {
  if (!handlers_.paint) return;
  // An empty value tells the handler that there are no round corners to clip to.
  const vm::Value clip_path = HasRadii(clip) ? Outline(clip).value() : vm::Value();
  vm::CallHandler(handlers_.paint, peer_, vm::HandleOf(canvas.value()),
                  ToNative(RectOf(padding_box)), vm::HandleOf(clip_path));
}

// ---- Changes --------------------------------------------------------------------------------

EdgeInsets RenderDecoratedBox::BorderWidths() const {
  // Worked out on every call, so a new border or pixel ratio needs no update here. The member
  // hides the function of the same name, hence the namespace.
  return framework::BorderWidths(frame().border, window().pixel_ratio());
}

bool RenderDecoratedBox::Covers(Point point) const {
  // The border belongs to the box, but shadows and the cut-off parts of round corners don't.
  return Holds(BorderBox(size(), frame().radii), point);
}

void RenderDecoratedBox::SetColor(Color color) {
  color_ = color;
  MarkNeedsPaint();
}
void RenderDecoratedBox::SetBorder(const Border& border) {
  own_frame().border = border;
  MarkNeedsPaint();
}
void RenderDecoratedBox::SetRadius(Corner corner, Amount x, Amount y) {
  CornerRadii& radii = own_frame().radii;
  // This order has to follow Corner, counted from kTopLeft. It differs from the radii of an RRect,
  // where bottom right comes before bottom left.
  RadiusPair* const pairs[] = {&radii.top_left, &radii.top_right, &radii.bottom_left,
                               &radii.bottom_right};
  const int index = static_cast<int>(corner) - static_cast<int>(Corner::kTopLeft);
  // Any other value changes no radius and asks for no repaint.
  if (index < 0 || index >= 4) return;
  *pairs[index] = {x, y};
  MarkNeedsPaint();
}
void RenderDecoratedBox::SetShadows(const ListOf<BoxShadow>& shadows) {
  shadows_ = shadows;
  MarkNeedsPaint();
}
void RenderDecoratedBox::SetTopLayer(TopLayer layer) {
  top_layer_ = layer;
  MarkNeedsPaint();
}
void RenderDecoratedBox::SetGradient(const Gradient* gradient) {
  gradient_ = gradient;
  MarkNeedsPaint();
}
void RenderDecoratedBox::SetHasMask(bool has_mask) {
  // Only a real change asks for a repaint. Whether the mask is ready is kept apart, in
  // mask_is_ready_.
  if (std::exchange(has_mask_, has_mask) != has_mask) MarkNeedsPaint();
}
void RenderDecoratedBox::SetMaskReady(bool ready) {
  mask_is_ready_ = ready;
  MarkNeedsPaint();
}

void RenderDecoratedBox::ImageChanged() {
  // The box may have been mounted without an image source. Without the flag DrawsNothing could
  // skip the very paint that is to show the image.
  may_have_image_ = true;
  MarkNeedsPaint();
}

void DeclareDecoratedBox(Slots& slots) {
  slots.On<Slot::kCreateBoxShadow,
           [](Color color, bool inset, double dx, double dy, double blur, double spread) {
             return std::make_unique<BoxShadow>(color, inset, dx, dy, blur, spread);
           }>();
  slots.On<Slot::kMountDecoratedBox, [](Peer peer, const BoxDecoration& decoration,
                                        Gradient* gradient, ListOf<BoxShadow> shadows,
                                        const DecoratedBoxHandlers& handlers, RenderObject* child) {
    return std::make_unique<RenderDecoratedBox>(peer, decoration, gradient, shadows, handlers,
                                                child);
  }>();
  slots.On<Slot::kUpdateMaskImage, &RenderDecoratedBox::SetHasMask>();
  slots.On<Slot::kSetMaskImageReady, &RenderDecoratedBox::SetMaskReady>();
  slots.On<Slot::kUpdateBorder, &RenderDecoratedBox::SetBorder>();
  slots.On<Slot::kUpdateBackgroundColor, &RenderDecoratedBox::SetColor>();
  slots.On<Slot::kUpdateBorderRadius, &RenderDecoratedBox::SetRadius>();
  slots.On<Slot::kUpdateBoxShadows, &RenderDecoratedBox::SetShadows>();
  slots.On<Slot::kUpdateBackgroundImageLayerMode, &RenderDecoratedBox::SetTopLayer>();
  // This slot takes a reference and so can't pass null, which is why clearing has a slot of its
  // own.
  slots.On<Slot::kUpdateBackgroundGradient,
           [](RenderDecoratedBox& box, Gradient& gradient) { box.SetGradient(&gradient); }>();
  slots.On<Slot::kMarkRenderObjectNeedsPaint, [](RenderObject& object) {
    // The slot serves any render object, but only a decorated box has to note that an image may
    // have come. ImageChanged asks for the repaint itself.
    auto* box = dynamic_cast<RenderDecoratedBox*>(&object);
    box ? box->ImageChanged() : object.MarkNeedsPaint();
  }>();
  slots.On<Slot::kClearBackgroundGradient,
           [](RenderDecoratedBox& box) { box.SetGradient(nullptr); }>();
}

}  // namespace framework
