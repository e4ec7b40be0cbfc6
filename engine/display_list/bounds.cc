/*
 * Works out which rectangle a drawing covers, without touching a pixel. BoundsWalker keeps a stack
 * of matrix and clip, maps shapes through the top of it and gathers them in drawn_, in the
 * coordinates of the first operation. A layer starts drawn_ afresh; its restore applies the
 * layer's filter and joins the result to what the parent had before. LimitLayers runs the same
 * walk and then writes the content of layers back into their operations.
 */
#include "engine/display_list/bounds.h"

namespace engine {
namespace {

Rect GlyphBounds(const GlyphRun& run) {
  // Inside out, so that the first glyph sets all four edges. An empty run would keep the
  // infinities, but DisplayListBuilder::DrawGlyphs records none.
  Rect origins{INFINITY, INFINITY, -INFINITY, -INFINITY};
  for (const GlyphRun::Glyph& glyph : run.glyphs) {
    origins = {std::min(origins.left, glyph.position.x), std::min(origins.top, glyph.position.y),
               std::max(origins.right, glyph.position.x),
               std::max(origins.bottom, glyph.position.y)};
  }
  // No glyph reaches further than this from its origin, save for a few ligatures of whole phrases.
  return origins.Outset(3 * run.font_size, 3 * run.font_size);
}

// Whether a layer does nothing where it is empty.
bool EndsWithItsContent(const op::SaveLayer& layer) {
  if (layer.backdrop) return false;
  if (layer.paint.color_filter && !KeepsTransparent(*layer.paint.color_filter)) return false;
  // These modes change the picture even where the layer is transparent: kSrc, for one, replaces
  // what is there with nothing. Such a layer acts on its whole clip and must not be cut down to
  // its content.
  switch (layer.paint.blend_mode) {
    case DlBlendMode::kClear:
    case DlBlendMode::kSrc:
    case DlBlendMode::kSrcIn:
    case DlBlendMode::kDstIn:
    case DlBlendMode::kSrcOut:
    case DlBlendMode::kDstATop:
    case DlBlendMode::kModulate:
      return false;
    default:
      break;
  }
  const ImageFilter* filter = layer.paint.image_filter.get();
  return !filter || std::none_of(filter->steps.begin(), filter->steps.end(), [](const auto& step) {
    const auto* color = std::get_if<ColorFilter>(&step);
    return color && !KeepsTransparent(*color);
  });
}

// Follows the operations as the painter will, with bounds in place of pixels.
class BoundsWalker {
 public:
  // What a layer holds, in the coordinates in which it was opened.
  struct LayerContent {
    const op::SaveLayer* layer;
    Rect bounds;
  };

  Rect Walk(std::span<const DlOperation> operations) {
    for (const DlOperation& operation : operations) {
      // After a restore too many the first state is gone, and Take would read the back of an empty
      // vector.
      if (states_.empty()) break;
      std::visit([this](const auto& what) { Take(what); }, operation);
    }
    while (states_.size() > 1) Take(op::Restore());
    return drawn_;
  }
  const std::vector<LayerContent>& layers() const { return layers_; }

 private:
  struct State {
    Matrix matrix;
    Rect clip = Rect::Largest();
    const op::SaveLayer* layer = nullptr;
    Rect drawn_before;  // by the layer's parent
  };

  PlaneMatrix Plane() const { return PlaneMatrix::Of(states_.back().matrix); }
  void Clip(const Rect& local) {
    states_.back().clip = states_.back().clip.Intersect(Plane().MapBounds(local));
  }
  void Add(const Rect& local) {
    drawn_ = drawn_.Join(Plane().MapBounds(local).Intersect(states_.back().clip));
  }

  void Take(const op::Save&) {
    states_.push_back(states_.back());
    states_.back().layer = nullptr;
  }
  void Take(const op::SaveLayer& layer) {
    states_.push_back(states_.back());
    states_.back().layer = &layer;
    // Sets the parent's rectangle aside, so that drawn_ holds this layer alone until its Restore
    // joins the two.
    states_.back().drawn_before = std::exchange(drawn_, {});
    if (layer.backdrop) drawn_ = states_.back().clip;
    // A filter may bring in what was drawn outside the clip.
    if (layer.paint.image_filter) states_.back().clip = Rect::Largest();
  }
  void Take(const op::Restore&) {
    const State state = std::move(states_.back());
    states_.pop_back();
    if (!state.layer || states_.empty()) return;
    // With the layer's state popped, the top is again the matrix under which the layer was opened,
    // and its bounds and filter are measured in those coordinates.
    const PlaneMatrix plane = PlaneMatrix::Of(states_.back().matrix);
    if (const auto inverse = plane.Inverse()) {
      const Rect content = inverse->MapBounds(drawn_);
      if (EndsWithItsContent(*state.layer)) layers_.push_back({state.layer, content});
      if (const ImageFilter* filter = state.layer->paint.image_filter.get()) {
        drawn_ = plane.MapBounds(FilteredBounds(*filter, content)).Intersect(states_.back().clip);
      }
    }
    if (!EndsWithItsContent(*state.layer)) drawn_ = states_.back().clip;
    drawn_ = drawn_.Join(state.drawn_before);
  }
  void Take(const op::Transform& transform) { states_.back().matrix.Multiply(transform.matrix); }
  void Take(const op::ClipRect& clip) {
    // A difference only takes away, so the clip left as it was still covers what gets drawn.
    if (clip.clip_op == DlClipOp::kIntersect) Clip(clip.rect);
  }
  void Take(const op::ClipPath& clip) { Clip(clip.path.Bounds()); }

  void Take(const op::DrawPaint&) { drawn_ = drawn_.Join(states_.back().clip); }
  void Take(const op::DrawRect& draw) { Add(PaintedBounds(draw.paint, draw.rect)); }
  void Take(const op::DrawRRect& draw) { Add(PaintedBounds(draw.paint, draw.rrect.rect)); }
  void Take(const op::DrawPath& draw) { Add(PaintedBounds(draw.paint, draw.path.Bounds())); }
  void Take(const op::DrawImage& draw) { Add(PaintedBounds(draw.paint, draw.destination)); }
  void Take(const op::DrawGlyphs& draw) { Add(DrawnBounds(draw)); }
  void Take(const op::DrawList& draw) { Add(draw.list->bounds()); }

  std::vector<State> states_{State()};
  Rect drawn_;
  std::vector<LayerContent> layers_;
};

}  // namespace

// A transparent pixel is zero in every channel, so a table makes of its alpha just the added
// constant, and zero or less leaves it transparent. Other kinds of filter count as changing it,
// which errs towards larger bounds.
bool KeepsTransparent(const ColorFilter& filter) {
  constexpr int kAddedAlpha = 19;
  const auto* table = std::get_if<ColorFilter::Table>(&filter.kind);
  return table && table->rows[kAddedAlpha] <= 0;
}

// A sigma of 2.5 gives 8 + 2 = 10.
float BlurReach(float sigma) { return sigma > 0 ? std::ceil(3 * sigma) + 2 : 0; }

Rect FilteredBounds(const ImageFilter& filter, const Rect& drawn) {
  struct Growth {
    Rect bounds;
    void operator()(const ImageFilter::Blur& blur) {
      bounds = bounds.Outset(BlurReach(blur.sigma_x), BlurReach(blur.sigma_y));
    }
    void operator()(const ImageFilter::Dilate& dilate) {
      bounds = bounds.Outset(std::max(dilate.radius_x, 0.0f), std::max(dilate.radius_y, 0.0f));
    }
    void operator()(const ImageFilter::Erode&) {}
    void operator()(const ImageFilter::Transform& transform) {
      bounds = PlaneMatrix::Of(transform.matrix).MapBounds(bounds);
    }
    void operator()(const ColorFilter&) {}
  };
  Growth growth{drawn};
  // The steps build on each other in order: 0 to 100 blurred with sigma 2 becomes -8 to 108 and,
  // scaled by 2 after that, -16 to 216. Scaling first would give -8 to 208.
  for (const ImageFilter::Step& step : filter.steps) std::visit(growth, step);
  return growth.bounds;
}

Rect PaintedBounds(const DlPaint& paint, const Rect& shape) {
  float reach = BlurReach(paint.mask_blur.sigma);
  if (paint.style == DlDrawStyle::kStroke) {
    // A thin line is a pixel wide at any scale; a unit more covers it but for extreme scales.
    const float miter = paint.stroke_join == DlStrokeJoin::kMiter ? paint.stroke_miter : 1;
    // A miter reaches up to stroke_miter times half the width, and the 1.5 makes room for the
    // corner of a square cap, at about 1.42 times. Width 4 with miter 4 gives 4 * 4 / 2 + 1 = 9.
    reach += std::max(paint.stroke_width, 1.0f) * std::max(miter, 1.5f) / 2 + 1;
  }
  // Sorted first, as growing a rectangle with swapped edges would shrink it.
  const Rect painted = reach > 0 ? shape.Sorted().Outset(reach, reach) : shape.Sorted();
  return paint.image_filter ? FilteredBounds(*paint.image_filter, painted) : painted;
}

Rect DrawnBounds(const op::DrawGlyphs& draw) {
  return PaintedBounds(draw.paint, GlyphBounds(*draw.run).Shift(draw.origin));
}

Rect DrawnBounds(std::span<const DlOperation> operations) {
  return BoundsWalker().Walk(operations);
}

Rect LimitLayers(std::span<DlOperation> operations) {
  BoundsWalker walker;
  const Rect drawn = walker.Walk(operations);
  for (const auto& [layer, content] : walker.layers()) {
    // They lie in `operations`, which the walker only reads.
    auto& bounds = const_cast<op::SaveLayer*>(layer)->bounds;
    // The layer pointers hold only while the operations stay where they are. Bounds that the
    // caller gave are narrowed here, not replaced.
    bounds = bounds ? bounds->Intersect(content) : content;
  }
  return drawn;
}

}  // namespace engine
