/*
 * Records drawing calls as a flat list of operations and freezes them into a DisplayList. The
 * builder also follows matrix and clip on a stack, in step with the recorded saves, to answer
 * questions about the clip; the operations themselves hold just their arguments. Shapes such as
 * circles, arcs and lines end up as paths. Build closes the open saves and passes the operations
 * to the DisplayList, which works out its bounds and trims its layers once, as it is made.
 */
#include "engine/display_list/display_list.h"

#include "engine/display_list/bounds.h"
#include "engine/display_list/release_in_turn.h"

namespace engine {

// LimitLayers reads and changes operations_, so that member has to be declared, and thus
// initialised, ahead of bounds_.
DisplayList::DisplayList(std::vector<DlOperation> operations)
    : operations_(std::move(operations)),
      bounds_(LimitLayers(operations_)),
      byte_size_(sizeof(DisplayList)) {
  byte_size_ += operations_.size() * sizeof(DlOperation);
  for (const DlOperation& operation : operations_) {
    if (const auto* draw = std::get_if<op::DrawPath>(&operation))
      byte_size_ += draw->path.ByteSize();
    if (const auto* clip = std::get_if<op::ClipPath>(&operation))
      byte_size_ += clip->path.ByteSize();
  }
}

// Takes the nested lists out of the operations before those are destroyed. Left in, a list whose
// last reference is here would be destroyed from within this destructor, and a deep chain of lists
// could use up the stack.
DisplayList::~DisplayList() {
  std::vector<std::shared_ptr<const DisplayList>> lists;
  for (DlOperation& operation : operations_) {
    if (auto* draw = std::get_if<op::DrawList>(&operation)) lists.push_back(std::move(draw->list));
  }
  if (!lists.empty()) ReleaseInTurn(std::move(lists));
}

DisplayListBuilder::DisplayListBuilder(const Rect& bounds)
    : bounds_(bounds), states_{{Matrix(), bounds}} {}

void DisplayListBuilder::Save() {
  states_.push_back(states_.back());
  operations_.emplace_back(op::Save{});
}

void DisplayListBuilder::SaveLayer(const std::optional<Rect>& bounds, const DlPaint& paint,
                                   std::shared_ptr<const ImageFilter> backdrop) {
  states_.push_back(states_.back());
  // A filter may bring in what was drawn outside the clip.
  if (paint.image_filter) states_.back().clip = Rect::Largest();
  operations_.emplace_back(op::SaveLayer{bounds, paint, std::move(backdrop)});
}

void DisplayListBuilder::Restore() {
  // The first state stays, since the other methods read states_.back(). Nothing is recorded
  // either, which keeps saves and restores balanced.
  if (states_.size() == 1) return;
  states_.pop_back();
  operations_.emplace_back(op::Restore{});
}

// A count below 1 is taken as 1. As Restore leaves the last state in place, the loop would
// otherwise never end.
void DisplayListBuilder::RestoreToCount(int count) {
  while (SaveCount() > std::max(count, 1)) Restore();
}

// A quarter turn takes (1, 0) to (0, 1), which is clockwise with y pointing down.
void DisplayListBuilder::Rotate(double radians) {
  const double sine = std::sin(radians), cosine = std::cos(radians);
  Transform(Matrix::Affine(cosine, sine, -sine, cosine, 0, 0));
}

void DisplayListBuilder::Transform(const Matrix& matrix) {
  states_.back().matrix.Multiply(matrix);
  operations_.emplace_back(op::Transform{matrix});
}

void DisplayListBuilder::ClipRect(const Rect& edges, DlClipOp clip_op, bool anti_alias) {
  State& state = states_.back();
  const Rect rect = edges.Sorted();
  // What a difference leaves is in general no rectangle, so the tracked clip stays as it is and
  // may be larger than the real one.
  if (clip_op == DlClipOp::kIntersect) {
    state.clip = state.clip.Intersect(PlaneMatrix::Of(state.matrix).MapBounds(rect));
  }
  operations_.emplace_back(op::ClipRect{rect, clip_op, anti_alias});
}

void DisplayListBuilder::ClipRRect(const RRect& rrect, bool anti_alias) {
  ClipPath(Path::FromRRect(rrect), anti_alias);
}

void DisplayListBuilder::ClipPath(const Path& path, bool anti_alias) {
  State& state = states_.back();
  state.clip = state.clip.Intersect(PlaneMatrix::Of(state.matrix).MapBounds(path.Bounds()));
  operations_.emplace_back(op::ClipPath{path, anti_alias});
}

// A matrix without an inverse, such as a scale by 0, flattens what is drawn, and the answer is an
// empty rectangle.
Rect DisplayListBuilder::LocalClipBounds() const {
  const auto inverse = PlaneMatrix::Of(states_.back().matrix).Inverse();
  return inverse ? inverse->MapBounds(states_.back().clip) : Rect{};
}

void DisplayListBuilder::DrawColor(uint32_t color, DlBlendMode mode) {
  DrawPaint({.color = color, .blend_mode = mode});
}

void DisplayListBuilder::DrawPaint(const DlPaint& paint) {
  operations_.emplace_back(op::DrawPaint{paint});
}

void DisplayListBuilder::DrawRect(const Rect& rect, const DlPaint& paint) {
  operations_.emplace_back(op::DrawRect{rect.Sorted(), paint});
}

void DisplayListBuilder::DrawRRect(const RRect& rrect, const DlPaint& paint) {
  operations_.emplace_back(op::DrawRRect{rrect.Fitted(), paint});
}

void DisplayListBuilder::DrawDRRect(const RRect& outer, const RRect& inner, const DlPaint& paint) {
  Path path = Path::FromRRect(outer);
  path.AddRRect(inner);
  // Points inside the inner shape lie within both outlines, which even-odd counts as outside,
  // whichever way the outlines run.
  path.set_fill_type(FillType::kEvenOdd);
  DrawPath(path, paint);
}

void DisplayListBuilder::DrawOval(const Rect& bounds, const DlPaint& paint) {
  DrawPath(Path::FromOval(bounds.Sorted()), paint);
}

void DisplayListBuilder::DrawCircle(Point center, float radius, const DlPaint& paint) {
  // Written this way round, the test turns away NaN along with zero and negative radii.
  if (!(radius > 0)) return;
  DrawOval(Rect{center.x, center.y, center.x, center.y}.Outset(radius, radius), paint);
}

void DisplayListBuilder::DrawArc(const Rect& oval, float start_angle, float sweep_angle,
                                 bool use_center, const DlPaint& paint) {
  Path path;
  if (use_center) path.MoveTo(oval.Center());
  // A slice starts at the centre, and a line joins that to the arc. A plain arc begins a contour
  // of its own and stays open.
  path.ArcTo(oval, start_angle, sweep_angle, !use_center);
  if (use_center) path.Close();
  DrawPath(path, paint);
}

void DisplayListBuilder::DrawPath(const Path& path, const DlPaint& paint) {
  operations_.emplace_back(op::DrawPath{path, paint});
}

void DisplayListBuilder::DrawLine(Point from, Point to, const DlPaint& paint) {
  DrawPoints(PointMode::kLines, std::array{from, to}, paint);
}

void DisplayListBuilder::DrawPoints(PointMode mode, std::span<const Point> points,
                                    const DlPaint& paint) {
  Path path;
  DlPaint outline = paint;
  outline.style = DlDrawStyle::kStroke;
  switch (mode) {
    case PointMode::kPoints:
      if (paint.stroke_cap == DlStrokeCap::kRound) {
        // A line without length is nothing but its two caps.
        for (const Point point : points) {
          path.MoveTo(point);
          path.LineTo(point);
        }
        break;
      }
      // With other caps a point is a filled square, its side the stroke width, or 1 where that is
      // 0: (5, 5) with width 4 covers 3 to 7 both ways.
      for (const Point point : points) {
        const float half = paint.stroke_width > 0 ? paint.stroke_width / 2 : 0.5f;
        path.AddRect(Rect{point.x, point.y, point.x, point.y}.Outset(half, half));
      }
      outline.style = DlDrawStyle::kFill;
      return DrawPath(path, outline);
    case PointMode::kLines:
      // Points go in pairs, and an odd one at the end is dropped: five give two lines. Adding to n
      // also copes with an empty span, where size() - 1 would wrap around.
      for (size_t n = 0; n + 1 < points.size(); n += 2) {
        path.MoveTo(points[n]);
        path.LineTo(points[n + 1]);
      }
      break;
    case PointMode::kPolygon:
      path.AddPolygon(points, false);
      break;
  }
  DrawPath(path, outline);
}

void DisplayListBuilder::DrawImage(std::shared_ptr<const DlImage> image, Point at,
                                   ImageQuality quality, const DlPaint& paint) {
  if (!image) return;
  const Rect whole{0, 0, static_cast<float>(image->width()), static_cast<float>(image->height())};
  DrawImageRect(std::move(image), whole, whole.Shift(at), quality, paint);
}

void DisplayListBuilder::DrawImageRect(std::shared_ptr<const DlImage> image, const Rect& source,
                                       const Rect& destination, ImageQuality quality,
                                       const DlPaint& paint) {
  if (!image) return;
  operations_.emplace_back(op::DrawImage{std::move(image), source, destination, quality, paint});
}

void DisplayListBuilder::DrawGlyphs(std::shared_ptr<const GlyphRun> run, Point origin,
                                    const DlPaint& paint) {
  // GlyphBounds needs at least one glyph to arrive at finite edges.
  if (!run || !run->typeface || run->glyphs.empty()) return;
  operations_.emplace_back(op::DrawGlyphs{std::move(run), origin, paint});
}

void DisplayListBuilder::DrawDisplayList(std::shared_ptr<const DisplayList> list, float opacity) {
  // NaN fails this comparison too, so such a list is not recorded.
  if (!list || list->IsEmpty() || !(opacity > 0)) return;
  operations_.emplace_back(op::DrawList{std::move(list), std::min(opacity, 1.0f)});
}

std::shared_ptr<const DisplayList> DisplayListBuilder::Build() {
  RestoreToCount(1);
  // The list takes the operations. The assignment after it resets the states and the attributes
  // that were set last, so only bounds_ carries over.
  auto list = std::make_shared<const DisplayList>(std::exchange(operations_, {}));
  *this = DisplayListBuilder(bounds_);
  return list;
}

}  // namespace engine
