#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <variant>
#include <vector>

#include "engine/display_list/dl_image.h"
#include "engine/display_list/dl_paint.h"
#include "engine/display_list/geometry.h"
#include "engine/display_list/glyph_run.h"
#include "engine/display_list/path.h"

namespace engine {

class DisplayList;

enum class DlClipOp : uint8_t { kDifference, kIntersect };

// The kinds of operation that a display list is made of. Save, SaveLayer and Restore are balanced.
namespace op {

struct Save {};
// What follows is drawn into a layer of its own, which the matching Restore lays onto the picture
// with the paint's alpha, blend mode and filters.
struct SaveLayer {
  std::optional<Rect> bounds;  // where the layer is known to end
  DlPaint paint;
  // The layer starts as the picture behind it, changed by this filter.
  std::shared_ptr<const ImageFilter> backdrop;
};
struct Restore {};

struct Transform {
  Matrix matrix;
};
struct ClipRect {
  Rect rect;
  DlClipOp clip_op;
  bool anti_alias;
};
struct ClipPath {
  Path path;
  bool anti_alias;
};

struct DrawPaint {
  DlPaint paint;
};
struct DrawRect {
  Rect rect;
  DlPaint paint;
};
struct DrawRRect {
  RRect rrect;
  DlPaint paint;
};
struct DrawPath {
  Path path;
  DlPaint paint;
};
struct DrawImage {
  std::shared_ptr<const DlImage> image;
  Rect source;
  Rect destination;
  ImageQuality quality;
  DlPaint paint;
};
struct DrawGlyphs {
  std::shared_ptr<const GlyphRun> run;
  Point origin;
  DlPaint paint;
};
struct DrawList {
  std::shared_ptr<const DisplayList> list;
  float opacity;
};

}  // namespace op

using DlOperation = std::variant<op::Save, op::SaveLayer, op::Restore, op::Transform, op::ClipRect,
                                 op::ClipPath, op::DrawPaint, op::DrawRect, op::DrawRRect,
                                 op::DrawPath, op::DrawImage, op::DrawGlyphs, op::DrawList>;

// A recorded drawing. It never changes, so it can be drawn on any thread, any number of times.
class DisplayList {
 public:
  explicit DisplayList(std::vector<DlOperation> operations);
  ~DisplayList();
  DisplayList(const DisplayList&) = delete;
  DisplayList& operator=(const DisplayList&) = delete;

  const std::vector<DlOperation>& operations() const { return operations_; }
  bool IsEmpty() const { return operations_.empty(); }
  // Around everything that is drawn.
  const Rect& bounds() const { return bounds_; }
  // Memory of the recording, without images, fonts and the lists it draws.
  size_t ByteSize() const { return byte_size_; }

 private:
  std::vector<DlOperation> operations_;
  Rect bounds_;
  size_t byte_size_;
};

// Records a display list. Each Draw… takes a paint of its own; those without one draw with the
// colour, blend mode and style that were set last.
class DisplayListBuilder {
 public:
  // What lies outside `bounds` need not be recorded, and clip bounds never reach beyond them.
  explicit DisplayListBuilder(const Rect& bounds = Rect::Largest());

  // The attributes of the Draw… without a paint.
  // Their edges are hard, for they serve to put pieces side by side, and between soft ones a seam
  // would show.
  void SetColor(uint32_t color) { current_.color = color; }
  void SetBlendMode(DlBlendMode mode) { current_.blend_mode = mode; }

  void Save();
  void SaveLayer(const std::optional<Rect>& bounds, const DlPaint& paint,
                 std::shared_ptr<const ImageFilter> backdrop = nullptr);
  // Without a matching save it does nothing.
  void Restore();
  // Restores until `count` is what SaveCount() returns.
  void RestoreToCount(int count);
  int SaveCount() const { return static_cast<int>(states_.size()); }

  void Translate(double x, double y) { Transform(Matrix::Affine(1, 0, 0, 1, x, y)); }
  void Scale(double x, double y) { Transform(Matrix::Affine(x, 0, 0, y, 0, 0)); }
  void Rotate(double radians);
  void Skew(double x, double y) { Transform(Matrix::Affine(1, y, x, 1, 0, 0)); }
  void Transform(const Matrix& matrix);
  const Matrix& GetTransform() const { return states_.back().matrix; }

  void ClipRect(const Rect& rect, DlClipOp clip_op = DlClipOp::kIntersect, bool anti_alias = true);
  void ClipRRect(const RRect& rrect, bool anti_alias = true);
  void ClipPath(const Path& path, bool anti_alias = true);
  // A rectangle around the clip, in the coordinates of the picture and in the current ones.
  Rect DestinationClipBounds() const { return states_.back().clip; }
  Rect LocalClipBounds() const;

  void DrawColor(uint32_t color, DlBlendMode mode);
  void DrawPaint(const DlPaint& paint);
  void DrawRect(const Rect& rect, const DlPaint& paint);
  void DrawRect(const Rect& rect) { DrawRect(rect, current_); }
  void DrawRRect(const RRect& rrect, const DlPaint& paint);
  // What lies between the two.
  void DrawDRRect(const RRect& outer, const RRect& inner, const DlPaint& paint);
  void DrawOval(const Rect& bounds, const DlPaint& paint);
  void DrawCircle(Point center, float radius, const DlPaint& paint);
  // `use_center` makes it a slice.
  void DrawArc(const Rect& oval, float start_angle, float sweep_angle, bool use_center,
               const DlPaint& paint);
  void DrawPath(const Path& path, const DlPaint& paint);
  void DrawLine(Point from, Point to, const DlPaint& paint);
  enum class PointMode { kPoints, kLines, kPolygon };
  void DrawPoints(PointMode mode, std::span<const Point> points, const DlPaint& paint);

  // A null image draws nothing.
  void DrawImage(std::shared_ptr<const DlImage> image, Point at, ImageQuality quality,
                 const DlPaint& paint);
  void DrawImageRect(std::shared_ptr<const DlImage> image, const Rect& source,
                     const Rect& destination, ImageQuality quality, const DlPaint& paint);
  // An image has colours of its own: of what was set only the blend mode counts. The alpha of a
  // colour that was left behind by the drawing before would fade it for no reason.
  void DrawImageRect(std::shared_ptr<const DlImage> image, const Rect& source,
                     const Rect& destination, ImageQuality quality) {
    DrawImageRect(std::move(image), source, destination, quality,
                  {.blend_mode = current_.blend_mode, .anti_alias = current_.anti_alias});
  }
  void DrawGlyphs(std::shared_ptr<const GlyphRun> run, Point origin, const DlPaint& paint);
  void DrawDisplayList(std::shared_ptr<const DisplayList> list, float opacity = 1);

  // Ends the recording, with a restore for every open save. The builder starts anew.
  std::shared_ptr<const DisplayList> Build();

 private:
  struct State {
    Matrix matrix;
    Rect clip;
  };

  Rect bounds_;
  std::vector<State> states_;
  std::vector<DlOperation> operations_;
  DlPaint current_{.anti_alias = false};
};

}  // namespace engine
