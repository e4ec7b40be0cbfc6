/*
 * Draws a display list through cairo, one operation at a time, and can be stopped between them.
 * Continue walks a stack of lists, hands each operation to its Take and goes on from the same
 * place when called again. Save and Restore push and pop states; SaveLayer and BeginPerspective
 * open layers, which the matching Restore filters and blends onto the layer below. Shapes come to
 * DrawShape, which paints them directly or through a mask. A state in which nothing can show is
 * marked hidden, and its drawing is skipped until it is restored.
 */
#include "engine/raster/painter.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "engine/display_list/bounds.h"
#include "engine/raster/blend.h"
#include "engine/raster/filters.h"
#include "engine/raster/fonts.h"
#include "engine/raster/resample.h"
#include "engine/raster/soft_masks.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

// Layers that lie in each other are all held until the innermost is drawn. These are 512 MB.
constexpr int64_t kMostPixelsAroundLayer = 128 << 20;

Rect WithFiniteEdges(const Rect& rect) {
  // One infinite edge or NaN spoils the whole sum, so one test does for all four.
  const bool finite = std::isfinite(rect.left + rect.top + rect.right + rect.bottom);
  return finite ? rect : rect.Intersect(Rect::Largest());
}

// Products of turns and their opposites leave traces that are no perspective.
PlaneMatrix WithoutNoise(PlaneMatrix plane) {
  constexpr double kNoise = 1e-9;
  // Only a trace in both g and h, measured against i, is dropped; a NaN fails the comparison and
  // leaves the matrix as it is.
  if (plane.IsAffine() || !(std::abs(plane.g) < kNoise * std::abs(plane.i)) ||
      !(std::abs(plane.h) < kNoise * std::abs(plane.i))) {
    return plane;
  }
  return plane.WithoutPerspective();
}

IRect ClipBounds(cairo_t* cairo) {
  double left, top, right, bottom;
  cairo_clip_extents(cairo, &left, &top, &right, &bottom);
  return RoundOut({static_cast<float>(left), static_cast<float>(top), static_cast<float>(right),
                   static_cast<float>(bottom)});
}

// Cairo cuts upright shapes into rectangles and softens each. Where two of them meet within a
// pixel, a seam would show; a slanting line without an area keeps the shape whole.
void KeepWhole(cairo_t* cairo, const Path& path, const PlaneMatrix& to_picture) {
  constexpr size_t kRectangle = 5;  // points
  const auto lies_on_pixels = [&](Point point) {
    const float y = to_picture.Map(point).y;
    return std::abs(y - std::round(y)) < 1e-3f;
  };
  const auto& points = path.points();
  if (points.size() <= kRectangle || std::ranges::all_of(points, lies_on_pixels)) return;
  cairo_close_path(cairo);
  // Closing returns to the start of the last outline. From there a line goes one pixel down and
  // right and back, enclosing nothing.
  cairo_rel_line_to(cairo, 1, 1);
  cairo_close_path(cairo);
}

// Zero, negative and NaN all mean no blur. A sigma of 4 under a stretch of 2 gives 8, one of 200
// gives 300 rather than 400.
float SigmaInPixels(float sigma, float stretch) {
  return sigma > 0 ? std::min(sigma * stretch, kLargestSigma) : 0;
}

float RadiusInPixels(float radius, float stretch) {
  return radius > 0 ? std::min(radius * stretch, kLargestRadius) : 0;
}

// The pixels that a filter has to see to get those in `wanted` right.
IRect NeededBy(const ImageFilter& filter, const IRect& wanted, const PlaneMatrix& scale) {
  const Point stretch = scale.Stretch();
  Rect needed = wanted.ToRect();
  // From the last step to the first: what a step has to deliver is what the one after it reads.
  // With a blur before a dilation, the radius widens the region first and the blur then widens the
  // result.
  for (auto step = filter.steps.rbegin(); step != filter.steps.rend(); ++step) {
    if (const auto* blur = std::get_if<ImageFilter::Blur>(&*step)) {
      needed = needed.Outset(BlurReach(SigmaInPixels(blur->sigma_x, stretch.x)),
                             BlurReach(SigmaInPixels(blur->sigma_y, stretch.y)));
    } else if (const auto* dilate = std::get_if<ImageFilter::Dilate>(&*step)) {
      needed = needed.Outset(RadiusInPixels(dilate->radius_x, stretch.x),
                             RadiusInPixels(dilate->radius_y, stretch.y));
    } else if (const auto* erode = std::get_if<ImageFilter::Erode>(&*step)) {
      needed = needed.Outset(RadiusInPixels(erode->radius_x, stretch.x),
                             RadiusInPixels(erode->radius_y, stretch.y));
    } else if (const auto* transform = std::get_if<ImageFilter::Transform>(&*step)) {
      const auto back = PlaneMatrix::Of(transform->matrix).Inverse();
      const auto unscaled = scale.Inverse();
      if (back && unscaled) {
        // Read from the right: pixels to the filter's units, back through the transform, and to
        // pixels again. Joined, not replaced, as the same view holds both what goes in and what
        // comes out.
        needed = needed.Join((scale * *back * *unscaled).MapBounds(needed));
      }
    }
  }
  constexpr int kFarthest = 2048;
  return RoundOut(needed).Intersect(wanted.Outset(kFarthest, kFarthest));
}

void Apply(const ImageFilter& filter, const PixelView& view, const PlaneMatrix& scale) {
  const Point stretch = scale.Stretch();
  struct Step {
    const PixelView& view;
    const PlaneMatrix& scale;
    const Point stretch;

    void operator()(const ImageFilter::Blur& blur) const {
      Blur(view, SigmaInPixels(blur.sigma_x, stretch.x), SigmaInPixels(blur.sigma_y, stretch.y),
           blur.tile_mode);
    }
    void operator()(const ImageFilter::Dilate& dilate) const {
      Dilate(view, RadiusInPixels(dilate.radius_x, stretch.x),
             RadiusInPixels(dilate.radius_y, stretch.y));
    }
    void operator()(const ImageFilter::Erode& erode) const {
      Erode(view, RadiusInPixels(erode.radius_x, stretch.x),
            RadiusInPixels(erode.radius_y, stretch.y));
    }
    void operator()(const ImageFilter::Transform& transform) const {
      const auto unscaled = scale.Inverse();
      const auto copy = Bitmap::Allocate(view.bounds.Width(), view.bounds.Height());
      if (!unscaled || !copy) return;
      const PixelView old = PixelView::Of(*copy, view.bounds.left, view.bounds.top);
      Copy(view, old);
      // The transform is in the filter's units: a shift by 10 at a scale of 2 moves pixels by 20.
      // Resample asks the other way round, from a pixel to its source, hence the inverse.
      const auto back = (scale * PlaneMatrix::Of(transform.matrix) * *unscaled).Inverse();
      // Flattened to nothing, it shows nothing.
      const PlaneMatrix nowhere{0, 0, 0, 0, 0, 0, 0, 0, -1};
      Resample(old,
               {.to_source = back.value_or(nowhere),
                .smooth = transform.quality != ImageQuality::kNearest},
               view);
    }
    void operator()(const ColorFilter& color) const { ApplyColorFilter(view, color); }
  };
  for (const ImageFilter::Step& step : filter.steps) {
    std::visit(Step{view, scale, stretch}, step);
  }
}

Mask CoverOf(const Shape& shape, const IRect& region) {
  Mask mask = Mask::Allocate(region);
  if (!mask.values) return mask;
  const CairoSurface surface = SurfaceOf(mask);
  const Cairo cairo(cairo_create(surface.get()));
  shape.draw(cairo.get());
  return mask;
}

template <typename... Kinds>
bool IsOneOf(const DlOperation& operation) {
  return (std::holds_alternative<Kinds>(operation) || ...);
}

}  // namespace

Painter::Painter(const PixelView& target, const IRect& picture, const DisplayList& list) {
  SavedLayer base;
  base.view = target;
  // The whole picture, of which the target may be a part; BeginPerspective measures by it.
  base.picture = picture.ToRect();
  base.surface = SurfaceOf(target);
  base.cairo.reset(cairo_create(base.surface.get()));
  layers_.push_back(std::move(base));
  states_.push_back({.total = {}, .plane = {}, .clip = target.bounds, .layer_count = 1});
  // Matches the Restore that Continue makes when the outermost list has ended. It needs the base
  // layer and state in place.
  Save();
  lists_.push_back({&list});
}

bool Painter::Continue(const std::function<bool()>& is_over) {
  while (!lists_.empty()) {
    ListPlace& place = lists_.back();
    if (place.next == place.list->operations().size()) {
      // Each list was entered with a Save or SaveLayer of its own, which ends with it. `place` is
      // gone after this.
      lists_.pop_back();
      Restore();
      continue;
    }
    const DlOperation& operation = place.list->operations()[place.next];
    // These take less time than the question, and a page has far more of them than of the others.
    // But the end of a layer filters and blends all of it.
    const bool ends_layer = layers_.size() > state().layer_count;
    const bool is_quick = IsOneOf<op::Save, op::Transform, op::DrawList>(operation) ||
                          (std::holds_alternative<op::Restore>(operation) && !ends_layer);
    if (!is_quick && is_over && is_over()) return false;
    // Only now, as an interrupted operation has to come round again; and before SettleTransform,
    // since BeginPerspective takes the operation at hand to be the one before `next`.
    ++place.next;
    // A Save or Restore has to run even when hidden, or the stacks would lose step. SaveLayer
    // pushes a state for the same reason, and opens no layer. Transforms are only gathered until
    // another operation needs them.
    if (!IsOneOf<op::Save, op::Restore>(operation)) {
      if (!std::holds_alternative<op::Transform>(operation)) SettleTransform();
      if (state().hidden && !std::holds_alternative<op::SaveLayer>(operation)) continue;
    }
    // An image may be a drawing itself, which goes on in the next turn.
    const auto* draw = std::get_if<op::DrawImage>(&operation);
    if (draw && !draw->image->Prepare(is_over)) {
      // The image gets its turn again in the next call. The transform stays settled, so a layer
      // for perspective isn't opened twice.
      --place.next;
      return false;
    }
    std::visit([this](const auto& what) { Take(what); }, operation);
  }
  return true;
}

// ---- States and layers

void Painter::Save() {
  cairo_save(cairo());
  states_.push_back(states_.back());
  // Layers opened from here on belong to this state, and its Restore ends those above this count.
  state().layer_count = layers_.size();
}

void Painter::Restore() {
  const size_t layer_count = state().layer_count;
  states_.pop_back();
  while (layers_.size() > layer_count) EndLayer();
  // Only after the layers, which are blended through the clip that this takes away. By now cairo()
  // is again the one that Save saved.
  cairo_restore(cairo());
}

void Painter::SaveLayer(const std::optional<Rect>& bounds, const DlPaint& paint,
                        const ImageFilter* backdrop) {
  Save();
  if (state().hidden) return;
  const PlaneMatrix plane = state().plane;
  IRect region = state().clip;
  Rect content = bounds ? WithFiniteEdges(*bounds) : Rect::Largest();
  if (const ImageFilter* filter = paint.image_filter.get()) {
    // Filters work in place: there has to be room for what comes in and what comes out.
    region = NeededBy(*filter, region, plane);
    content = content.Join(FilteredBounds(*filter, content));
  }
  region = region.Intersect(RoundOut(plane.MapBounds(content)));

  const IRect seen =
      backdrop ? NeededBy(*backdrop, region, plane).Intersect(layers_.back().view.bounds) : IRect();
  // Taken before BeginLayer, after which the top layer is the new one.
  const auto behind = backdrop ? CopyOfSeen(seen) : nullptr;

  SavedLayer layer;
  layer.from_total = layers_.back().from_total;
  layer.picture = layers_.back().picture;
  layer.paint = paint;
  // Kept for EndLayer, which runs when the state with this plane is gone.
  layer.filter_scale = plane;
  BeginLayer(std::move(layer), region);
  if (!behind || state().hidden) return;
  const PixelView picture = PixelView::Of(*behind, seen.left, seen.top);
  Apply(*backdrop, picture, plane);
  const IRect shown = region.Intersect(seen);
  if (!shown.IsEmpty()) Copy(picture, layers_.back().view.Part(shown));
  // The pixels were written without cairo, which has to be told.
  cairo_surface_mark_dirty(layers_.back().surface.get());
}

// A layer in perspective holds only what is drawn in it. What lies behind shines through.
std::shared_ptr<Bitmap> Painter::CopyOfSeen(const IRect& part) const {
  const auto copy = Bitmap::Allocate(part.Width(), part.Height());
  if (!copy) return nullptr;
  const PixelView picture = PixelView::Of(*copy, part.left, part.top);
  Copy(layers_.back().view, picture);
  PlaneMatrix to_layer;
  // Stops at the first layer that isn't warped; the base has no warp, so there is one.
  for (auto layer = layers_.rbegin(); layer->warp; ++layer) {
    to_layer = *layer->warp * to_layer;
    const auto below = Bitmap::Allocate(part.Width(), part.Height());
    if (!below) return nullptr;
    const PixelView warped = PixelView::Of(*below, part.left, part.top);
    Resample(std::next(layer)->view, {.to_source = to_layer}, warped);
    const CairoPattern source(cairo_pattern_create_for_surface(SurfaceOf(warped).get()));
    // This lays each deeper layer beneath what has been gathered.
    BlendOnto(picture, source.get(), DlBlendMode::kDstOver);
  }
  return copy;
}

void Painter::BeginLayer(SavedLayer layer, const IRect& bounds) {
  // The clip is about to become the layer's own bounds, in the layer's coordinates; EndLayer needs
  // the one of the layer below.
  layer.parent_clip = state().clip;
  if (!bounds.IsEmpty() && bounds.Width() <= kLongestEdge && bounds.Height() <= kLongestEdge) {
    const int64_t pixels_around = layers_.back().pixels_in_use;
    layer.pixels_in_use = pixels_around + int64_t{bounds.Width()} * bounds.Height();
    // Only what lies around counts, not the layer itself, so the one that goes over the limit
    // still shows and those within it don't.
    if (pixels_around <= kMostPixelsAroundLayer) {
      layer.bitmap = Bitmap::Allocate(bounds.Width(), bounds.Height());
    } else if (static std::atomic_flag is_told; !is_told.test_and_set()) {  // Frames follow fast.
      TARNWELL_LOG(kError) << "Boxes with opacity or filters that lie this deep in each other "
                              "aren't shown: they take too much memory.";
    }
  }
  // The drawing would otherwise land in the layer below, without this one's opacity, filter or
  // warp. Hidden, it is skipped, and Restore finds no layer to end.
  if (!layer.bitmap) {
    state().hidden = true;
    return;
  }
  layer.view = PixelView::Of(*layer.bitmap, bounds.left, bounds.top);
  layer.surface = SurfaceOf(layer.view);
  layer.cairo.reset(cairo_create(layer.surface.get()));
  layers_.push_back(std::move(layer));
  state().clip = bounds;
}

void Painter::EndLayer() {
  SavedLayer layer = std::move(layers_.back());
  // Popped first, so that Blend at the end draws into the layer below.
  layers_.pop_back();
  layer.cairo.reset();
  cairo_surface_flush(layer.surface.get());

  // The order counts: filter, then alpha, then colour filter, and the blend mode last.
  if (layer.paint.image_filter) {
    Apply(*layer.paint.image_filter, layer.view, layer.filter_scale);
  }
  const uint32_t alpha = layer.paint.color >> 24;
  if (alpha < 255) Fade(layer.view, alpha);
  if (layer.paint.color_filter) ApplyColorFilter(layer.view, *layer.paint.color_filter);

  IRect region = layer.view.bounds;
  if (layer.warp) {
    region = RoundOut(layer.warp->MapBounds(region.ToRect()));
  }
  region = region.Intersect(layer.parent_clip);
  if (region.IsEmpty()) return;
  Source source;
  if (layer.warp) {
    const auto warped = Bitmap::Allocate(region.Width(), region.Height());
    const auto to_layer = layer.warp->Inverse();
    if (!warped || !to_layer) return;
    const PixelView view = PixelView::Of(*warped, region.left, region.top);
    Resample(layer.view, {.to_source = *to_layer}, view);
    source.pattern.reset(cairo_pattern_create_for_surface(SurfaceOf(view).get()));
    source.pixels.push_back(warped);
  } else {
    source.pattern.reset(cairo_pattern_create_for_surface(layer.surface.get()));
  }
  cairo_pattern_set_filter(source.pattern.get(), CAIRO_FILTER_NEAREST);
  Blend(source, region, layer.paint.blend_mode, nullptr);
}

// What follows is painted flat, at about the size at which it will be seen, and then warped.
void Painter::BeginPerspective() {
  // No Save goes with this layer: it belongs to the state at hand, and that state's Restore ends
  // it.
  const PlaneMatrix perspective = state().plane;
  const auto inverse = perspective.Inverse();
  const auto from_total = PlaneMatrix::Of(state().total).Inverse();
  const auto& operations = lists_.back().list->operations();
  const Rect drawn = DrawnBounds(std::span(operations).subspan(lists_.back().next - 1));
  Rect seen = drawn;
  if (inverse) seen = seen.Intersect(inverse->MapBounds(state().clip.ToRect()));
  if (!inverse || !from_total || seen.IsEmpty()) {
    state().hidden = true;
    return;
  }
  // The same scale for each part of a picture, or their edges wouldn't match.
  const Rect in_picture = drawn.Intersect(inverse->MapBounds(layers_.back().picture));
  const Rect& measured = in_picture.IsEmpty() ? seen : in_picture;
  Point scale;
  // Perspective stretches each place differently, so the greatest stretch among the centre and
  // corners decides. Half a unit to both sides makes one unit, whose length in pixels is the
  // scale.
  for (const Point place :
       {measured.Center(), Point{measured.left, measured.top}, Point{measured.right, measured.top},
        Point{measured.right, measured.bottom}, Point{measured.left, measured.bottom}}) {
    const auto stretch = [&](Point step) {
      const Point moved = perspective.Map(place + step) - perspective.Map(place - step);
      return std::hypot(moved.x, moved.y);
    };
    scale = {std::max(scale.x, stretch({0.5f, 0})), std::max(scale.y, stretch({0, 0.5f}))};
  }
  constexpr float kLongestFlatEdge = 4096, kLargestScale = 4;
  // A drawing 2048 units wide that is stretched 3 times gets min(3, 4, 4096 / 2048) = 2, and so is
  // 4096 pixels wide.
  scale.x = std::min({scale.x, kLargestScale, kLongestFlatEdge / measured.Width()});
  scale.y = std::min({scale.y, kLargestScale, kLongestFlatEdge / measured.Height()});
  const PlaneMatrix flat = PlaneMatrix::Scale(scale.x, scale.y);
  const auto unscaled = flat.Inverse();
  if (!unscaled) {
    state().hidden = true;
    return;
  }
  SavedLayer layer;
  // Takes back the transform up to now and puts the flat scale in its place. Take(op::Transform)
  // multiplies this with the new total, so only what is transformed from here on is left.
  layer.from_total = flat * *from_total;
  // From the flat pixels back to the drawing, then into perspective on the layer below.
  layer.warp = perspective * *unscaled;
  layer.picture = flat.MapBounds(measured);
  BeginLayer(std::move(layer), RoundOut(flat.MapBounds(seen)).Outset(1, 1));
  state().plane = flat;
}

void Painter::Take(const op::Transform& transform) {
  state().total.Multiply(transform.matrix);
  // Made anew from the whole total: a plane has no depth, and a turn out of it may be undone by a
  // later one.
  state().plane = WithoutNoise(layers_.back().from_total * PlaneMatrix::Of(state().total));
  state().settled = false;
}

// Waits for the first drawing, for one transform may make up for another.
void Painter::SettleTransform() {
  if (state().settled) return;
  state().settled = true;
  if (!state().plane.Inverse()) {
    // Never shown to cairo: an error there would stay, and blank the rest of the picture. It's
    // usual, too: many animations begin at scale 0.
    state().hidden = true;
  } else if (!state().plane.IsAffine()) {
    BeginPerspective();
  }
}

// ---- Clips

void Painter::Clip(const Path& path, bool anti_alias) {
  cairo_set_antialias(cairo(), anti_alias ? CAIRO_ANTIALIAS_DEFAULT : CAIRO_ANTIALIAS_NONE);
  AppendPath(cairo(), path, state().plane);
  if (anti_alias) KeepWhole(cairo(), path, state().plane);
  cairo_clip(cairo());
  state().clip = ClipBounds(cairo()).Intersect(state().clip);
  if (state().clip.IsEmpty()) state().hidden = true;
}

void Painter::Take(const op::ClipRect& clip) {
  const Rect rect = WithFiniteEdges(clip.rect);
  Path path = Path::FromRect(rect);
  if (clip.clip_op == DlClipOp::kDifference) {
    // The hole in a rectangle around everything.
    const auto to_drawing = state().plane.Inverse();
    // There is an inverse, or SettleTransform would have hidden this state. Joined with the
    // rectangle, the outline holds all of the hole; a part sticking out would be filled by
    // even-odd, not cut.
    path.AddRect(to_drawing->MapBounds(state().clip.Outset(1, 1).ToRect()).Join(rect));
    path.set_fill_type(FillType::kEvenOdd);
  }
  Clip(path, clip.anti_alias);
}

void Painter::Take(const op::ClipPath& clip) {
  // A path with infinite points or NaN becomes an empty clip, which hides everything up to the
  // Restore.
  Clip(clip.path.IsFinite() ? clip.path : Path(), clip.anti_alias);
}

// ---- Drawing

void Painter::Blend(const Source& source, const IRect& region, DlBlendMode mode, const Mask* mask) {
  const auto lay = [&](cairo_pattern_t* pattern, cairo_operator_t how) {
    cairo_set_operator(cairo(), how);
    cairo_set_source(cairo(), pattern);
    if (mask) {
      cairo_mask_surface(cairo(), SurfaceOf(*mask).get(), 0, 0);
    } else {
      cairo_rectangle(cairo(), region.left, region.top, region.Width(), region.Height());
      cairo_fill(cairo());
    }
  };
  if (BlendsWithinShape(mode)) return lay(source.pattern.get(), ToCairo(mode));

  // Blended all over on a copy, of which the shape then takes its part.
  const auto copy = Bitmap::Allocate(region.Width(), region.Height());
  if (!copy) return;
  const PixelView blended = PixelView::Of(*copy, region.left, region.top);
  // Cairo may still hold back drawing that the copy has to show.
  cairo_surface_flush(layers_.back().surface.get());
  Copy(layers_.back().view, blended);
  BlendOnto(blended, source.pattern.get(), mode);
  const CairoPattern result(cairo_pattern_create_for_surface(SurfaceOf(blended).get()));
  cairo_pattern_set_filter(result.get(), CAIRO_FILTER_NEAREST);
  // Through a mask, this operator mixes by coverage: at a quarter, a quarter of the blended colour
  // and three quarters of the old one. The old colour is already in the blended one, so blending
  // it again would count it twice.
  lay(result.get(), CAIRO_OPERATOR_SOURCE);
}

void Painter::DrawShape(const Shape& shape, const DlPaint& paint, const PlacedImage* image) {
  if (paint.blend_mode == DlBlendMode::kDst || !shape.draw) return;
  const PlaneMatrix plane = state().plane;
  const Point stretch = plane.Stretch();
  const Point sigma{SigmaInPixels(paint.mask_blur.sigma, stretch.x),
                    SigmaInPixels(paint.mask_blur.sigma, stretch.y)};
  const IRect reach{0, 0, static_cast<int>(BlurReach(sigma.x)),
                    static_cast<int>(BlurReach(sigma.y))};
  const IRect painted = RoundOut(shape.bounds).Outset(reach.right, reach.bottom);
  const IRect region = painted.Intersect(state().clip);
  if (region.IsEmpty()) return;

  const auto source = [&] {
    return image ? SourceOf(paint, *image, plane, region) : SourceOf(paint, plane, region);
  };
  if (sigma.x > 0) {
    // The mask reaches beyond the region, as the blur brings cover in from there, but not beyond
    // what the shape can paint.
    Mask mask = CoverOf(shape, region.Outset(reach.right, reach.bottom).Intersect(painted));
    if (!mask.values) return;
    thread_local SoftMasks soft_masks;
    soft_masks.Soften(mask, paint.mask_blur.part, sigma);
    const Source colors = source();
    if (colors.pattern) Blend(colors, region, paint.blend_mode, &mask);
  } else if (!BlendsWithinShape(paint.blend_mode)) {
    const Mask mask = CoverOf(shape, region);
    const Source colors = source();
    if (mask.values && colors.pattern) Blend(colors, region, paint.blend_mode, &mask);
  } else if (const Source colors = source(); colors.pattern) {
    cairo_set_operator(cairo(), ToCairo(paint.blend_mode));
    cairo_set_source(cairo(), colors.pattern.get());
    shape.draw(cairo());
  }
}

// A filter works on a picture, so what is drawn becomes one first.
template <typename Operation>
bool Painter::DrawnThroughFilter(const Operation& draw) {
  if (!draw.paint.image_filter) return false;
  // The blend mode and filter move to the layer. Colour, alpha and the rest stay with the drawing,
  // and so come before the filter.
  const DlPaint layer{.blend_mode = draw.paint.blend_mode, .image_filter = draw.paint.image_filter};
  Operation plain = draw;
  plain.paint.blend_mode = DlBlendMode::kSrcOver;
  plain.paint.image_filter = nullptr;
  const DlOperation content = plain;
  SaveLayer(DrawnBounds({&content, 1}), layer, nullptr);
  // The filter is gone from the copy, so this draws it instead of coming back here.
  if (!state().hidden) Take(plain);
  Restore();
  return true;
}

bool Painter::IsOutside(const Rect& bounds) {
  const Rect seen = state().plane.MapBounds(bounds).Outset(1, 1);
  return RoundOut(seen).Intersect(state().clip).IsEmpty();
}

void Painter::Take(const op::DrawPaint& draw) {
  if (DrawnThroughFilter(draw)) return;
  DlPaint paint = draw.paint;
  paint.mask_blur = {};
  DrawShape({state().clip.ToRect(), [](cairo_t* cairo) { cairo_paint(cairo); }}, paint);
}

void Painter::Take(const op::DrawRect& draw) {
  if (DrawnThroughFilter(draw)) return;
  const Path path = Path::FromRect(WithFiniteEdges(draw.rect));
  DrawShape(ShapeOf(path, state().plane, draw.paint), draw.paint);
}

void Painter::Take(const op::DrawRRect& draw) {
  if (DrawnThroughFilter(draw)) return;
  const Path path = Path::FromRRect(draw.rrect);
  DrawShape(ShapeOf(path, state().plane, draw.paint), draw.paint);
}

void Painter::Take(const op::DrawPath& draw) {
  if (DrawnThroughFilter(draw)) return;
  DrawShape(ShapeOf(draw.path, state().plane, draw.paint), draw.paint);
}

void Painter::Take(const op::DrawImage& draw) {
  if (DrawnThroughFilter(draw)) return;
  PlacedImage image{draw.image.get(), draw.source, draw.destination, draw.quality};
  if (image.source.IsEmpty() || image.destination.IsEmpty()) return;
  // Where the source reaches beyond the image, nothing is drawn.
  const Rect whole{0, 0, static_cast<float>(draw.image->width()),
                   static_cast<float>(draw.image->height())};
  const Rect part = draw.source.Intersect(whole);
  if (part.IsEmpty()) return;
  if (part != draw.source) {
    // With an image 100 wide, a source from 50 to 150 and a destination from 0 to 200, the scale
    // is 2. The part ends at 100, so the destination ends at 200 + (100 - 150) * 2 = 100 and its
    // right half stays empty.
    const float x = draw.destination.Width() / draw.source.Width();
    const float y = draw.destination.Height() / draw.source.Height();
    image.source = part;
    image.destination = {draw.destination.left + (part.left - draw.source.left) * x,
                         draw.destination.top + (part.top - draw.source.top) * y,
                         draw.destination.right + (part.right - draw.source.right) * x,
                         draw.destination.bottom + (part.bottom - draw.source.bottom) * y};
  }
  DlPaint paint = draw.paint;
  paint.style = DlDrawStyle::kFill;
  const Path path = Path::FromRect(image.destination);
  DrawShape(ShapeOf(path, state().plane, paint), paint, &image);
}

void Painter::Take(const op::DrawGlyphs& draw) {
  if (DrawnThroughFilter(draw) || IsOutside(DrawnBounds(draw))) return;
  ScaledFont font = OpenScaledFont(*draw.run, state().plane);
  if (!font.font) return;
  if (font.has_colors && (draw.paint.color >> 24) < 255) {
    // Glyphs with colours of their own don't heed the paint's alpha.
    op::DrawGlyphs opaque = draw;
    // The layer fades by the paint's alpha when it ends. At 255 the inner call takes the plain
    // way, so this goes one deep.
    opaque.paint.color |= 0xFF000000;
    opaque.paint.blend_mode = DlBlendMode::kSrcOver;
    SaveLayer(std::nullopt, {.color = draw.paint.color, .blend_mode = draw.paint.blend_mode},
              nullptr);
    if (!state().hidden) Take(opaque);
    return Restore();
  }
  DrawShape(ShapeOf(*draw.run, draw.origin, font, state().plane, draw.paint), draw.paint);
}

void Painter::Take(const op::DrawList& draw) {
  // Bounds hold as long as depth within the list doesn't move anything here.
  const auto& depth = state().total.m[2];
  // Stays empty where depth counts: the list is then neither skipped as outside nor its layer cut
  // to size.
  std::optional<Rect> bounds;
  if (depth[0] == 0 && depth[1] == 0 && depth[3] == 0) {
    bounds = draw.list->bounds();
    if (IsOutside(*bounds)) return;
  }
  if (draw.opacity < 1) {
    const auto alpha = static_cast<uint32_t>(draw.opacity * 255 + 0.5f);
    SaveLayer(bounds, {.color = alpha << 24}, nullptr);
  } else {
    Save();
  }
  // Only entered here. Continue goes through it, so that it can stop in the middle, and its end
  // brings the Restore for the Save or SaveLayer above.
  lists_.push_back({draw.list.get()});
}

}  // namespace engine
