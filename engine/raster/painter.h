#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engine/display_list/display_list.h"
#include "engine/raster/pixel_view.h"
#include "engine/raster/shapes.h"
#include "engine/raster/sources.h"

namespace engine {

// Draws display lists into pixels. DrawToBitmap in raster.h is the way in for everyone else; this
// is for one piece of a picture that cairo can hold.
class Painter {
 public:
  // The bounds of `target` say which part of `picture` it is. No edge may be longer than
  // kLongestPart. The list has to live as long as this.
  Painter(const PixelView& target, const IRect& picture, const DisplayList& list);

  // See DrawingInTurns::Continue.
  bool Continue(const std::function<bool()>& is_over);

  // Leaves room for what filters need to see beyond it.
  static constexpr int kLongestPart = 16384;

 private:
  // Pixels that are being drawn into: the target, and above it one for each open layer.
  struct SavedLayer {
    std::shared_ptr<Bitmap> bitmap;
    PixelView view;
    int64_t pixels_in_use = 0;  // by this layer and those around it
    CairoSurface surface;
    Cairo cairo;
    // From the whole transform to the pixels of this layer. Only layers seen in perspective have
    // coordinates of their own, the others share the picture's.
    PlaneMatrix from_total;
    Rect picture;  // all of it, however little is drawn

    // What happens when it ends.
    DlPaint paint;
    PlaneMatrix filter_scale;         // for the lengths in the paint's filter
    std::optional<PlaneMatrix> warp;  // to the pixels of the layer below
    IRect parent_clip;
  };
  struct State {
    Matrix total;
    // From the coordinates of the drawing to the layer's pixels. After a transform it may be
    // anything; SettleTransform makes it fit for cairo.
    PlaneMatrix plane;
    bool settled = true;
    IRect clip;
    // Nothing can be seen until this state is restored.
    bool hidden = false;
    size_t layer_count;  // when the state was saved
  };
  struct ListPlace {
    const DisplayList* list;
    size_t next = 0;
  };

  cairo_t* cairo() const { return layers_.back().cairo.get(); }
  State& state() { return states_.back(); }

  void Save();
  void Restore();
  void SaveLayer(const std::optional<Rect>& bounds, const DlPaint& paint,
                 const ImageFilter* backdrop);
  std::shared_ptr<Bitmap> CopyOfSeen(const IRect& part) const;
  void BeginLayer(SavedLayer layer, const IRect& bounds);
  void EndLayer();
  void SettleTransform();
  void BeginPerspective();

  void Take(const op::Save&) { Save(); }
  void Take(const op::SaveLayer& layer) {
    SaveLayer(layer.bounds, layer.paint, layer.backdrop.get());
  }
  void Take(const op::Restore&) { Restore(); }
  void Take(const op::Transform& transform);
  void Take(const op::ClipRect& clip);
  void Take(const op::ClipPath& clip);
  void Take(const op::DrawPaint& draw);
  void Take(const op::DrawRect& draw);
  void Take(const op::DrawRRect& draw);
  void Take(const op::DrawPath& draw);
  void Take(const op::DrawImage& draw);
  void Take(const op::DrawGlyphs& draw);
  void Take(const op::DrawList& draw);

  // Whether nothing in `bounds` lies in the part that is drawn.
  bool IsOutside(const Rect& bounds);
  template <typename Operation>
  bool DrawnThroughFilter(const Operation& draw);
  void Clip(const Path& path, bool anti_alias);
  void DrawShape(const Shape& shape, const DlPaint& paint, const PlacedImage* image = nullptr);
  // Blends the source onto the current layer: as far as `mask` covers it, or all of `region`.
  void Blend(const Source& source, const IRect& region, DlBlendMode mode, const Mask* mask);

  std::vector<SavedLayer> layers_;
  std::vector<State> states_;
  std::vector<ListPlace> lists_;
};

}  // namespace engine
