/*
 * Draws display lists into pixel memory, one piece at a time, so that no surface grows too big for
 * cairo and a long drawing can pause. DrawingInTurns is at the centre: it cuts the target into
 * pieces and runs a Painter over one after the other, remembering the piece and its painter when
 * time runs out. Its callers differ in how they limit it: SurfaceContext::Draw gives up at a
 * deadline, while DrawInTurns keeps posting tasks until the drawing function reports that it is
 * done.
 */
#include "engine/raster/raster.h"

#include <chrono>

#include "engine/display_list/bounds.h"
#include "engine/raster/painter.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/time_point.h"

namespace engine {

using tarnwell::base::TimePoint;

namespace {

// How far filters look at the picture behind them. A part of a picture needs as much beyond its
// edges.
int BackdropReach(const DisplayList& list) {
  // A sum rather than a maximum, because a later filter can look at pixels that an earlier one
  // already spread: reaches of 30 and 20 need 50.
  float reach = 0;
  std::vector<std::pair<const DisplayList*, Matrix>> lists = {{&list, Matrix()}};
  while (!lists.empty()) {
    // Taken by value, since pop_back destroys the entry.
    const auto [current, matrix] = lists.back();
    lists.pop_back();
    std::vector<Matrix> states = {matrix};
    for (const DlOperation& operation : current->operations()) {
      if (const auto* transform = std::get_if<op::Transform>(&operation)) {
        states.back().Multiply(transform->matrix);
      } else if (std::holds_alternative<op::Save>(operation)) {
        states.push_back(states.back());
      } else if (std::holds_alternative<op::Restore>(operation)) {
        states.pop_back();
      } else if (const auto* nested = std::get_if<op::DrawList>(&operation)) {
        lists.push_back({nested->list.get(), states.back()});
      } else if (const auto* layer = std::get_if<op::SaveLayer>(&operation)) {
        // Pushed even for a layer without a backdrop, because its Restore pops a state too.
        states.push_back(states.back());
        if (!layer->backdrop) continue;
        // Filtering almost a point shows the reach alone. If it grows by 30 on each side, the
        // spread is about 60 wide and half of that is 30; under a scale of 2 it becomes 60.
        const Rect point{0, 0, 1e-3f, 1e-3f};
        const Rect spread =
            PlaneMatrix::Of(states.back()).MapBounds(FilteredBounds(*layer->backdrop, point));
        const float radius = std::max(spread.Width(), spread.Height()) / 2;
        // Written so that NaN, which comes of a layer infinitely far off, adds nothing.
        if (radius > 0) reach += radius;
      }
    }
  }
  // Keeps a widened piece within kLongestEdge: 16384 + 2 * 4096 = 24576. It also makes an infinite
  // reach fit an int.
  constexpr float kFarthest = 4096;
  return static_cast<int>(std::ceil(std::min(reach, kFarthest)));
}

// Cairo can hold each of them.
std::vector<IRect> PiecesOf(const IRect& all) {
  constexpr int kStep = Painter::kLongestPart;
  std::vector<IRect> pieces;
  for (int top = all.top; top < all.bottom; top += kStep) {
    // A width of 40000 gives columns from 0, 16384 and 32768, the last cut to 7232. An empty
    // rectangle gives no pieces.
    for (int left = all.left; left < all.right; left += kStep) {
      pieces.push_back(IRect{left, top, left + kStep, top + kStep}.Intersect(all));
    }
  }
  return pieces;
}

}  // namespace

// A whole picture in one piece has nothing beyond its edges, so the list isn't searched. reach_
// reads pieces_, which therefore has to be declared before it.
DrawingInTurns::DrawingInTurns(const PixelView& target, const IRect& picture,
                               const DisplayList& list)
    : target_(target),
      picture_(picture),
      list_(list),
      pieces_(PiecesOf(target.bounds)),
      reach_(target.bounds == picture && pieces_.size() == 1 ? 0 : BackdropReach(list)) {}

DrawingInTurns::~DrawingInTurns() = default;

bool DrawingInTurns::Continue(const std::function<bool()>& is_over) {
  for (; next_ < pieces_.size(); ++next_) {
    if (!painter_) BeginPiece();
    // Leaves next_ and painter_ as they are, so the next call goes on within the same piece.
    if (!painter_->Continue(is_over)) return false;
    painter_ = nullptr;
    // Only the piece itself goes back; the margin around it served the filters.
    if (surroundings_) Copy(seen_, target_.Part(pieces_[next_]));
  }
  return true;
}

// A piece is drawn with as much around it as its filters look at.
void DrawingInTurns::BeginPiece() {
  const PixelView piece = target_.Part(pieces_[next_]);
  seen_ = piece;
  if (reach_ > 0) {
    const IRect wider = piece.bounds.Outset(reach_, reach_).Intersect(picture_);
    surroundings_ = Bitmap::Allocate(wider.Width(), wider.Height());
    // Without memory the piece is drawn straight into the target, with nothing around it for
    // filters to see.
    if (surroundings_) {
      seen_ = PixelView::Of(*surroundings_, wider.left, wider.top);
      // The whole piece is copied back at the end, so what the target already held must come
      // along.
      Copy(piece, seen_.Part(piece.bounds));
    }
  }
  painter_ = std::make_unique<Painter>(seen_, picture_, list_);
}

void DrawInto(const PixelView& target, const IRect& picture, const DisplayList& list) {
  DrawingInTurns(target, picture, list).Continue({});
}

std::shared_ptr<Bitmap> DrawToBitmap(const DisplayList& list, int width, int height) {
  auto bitmap = Bitmap::Allocate(width, height);
  if (bitmap) DrawInto(PixelView::Of(*bitmap), {0, 0, width, height}, list);
  return bitmap;
}

void DrawInTurns(const tarnwell::base::RefPtr<tarnwell::base::TaskRunner>& raster,
                 std::function<bool(const std::function<bool()>& is_over)> draw) {
  // A new task for each turn lets others run in between. The turn ends only when `draw` asks
  // is_over and returns, and `draw` has to remember how far it got.
  raster->PostTask([raster, draw = std::move(draw)] {
    constexpr std::chrono::milliseconds kTurn{8};  // Half a tick of the screen.
    const TimePoint end = TimePoint::Now() + kTurn;
    if (!draw([end] { return TimePoint::Now() > end; })) DrawInTurns(raster, draw);
  });
}

std::shared_ptr<Bitmap> SurfaceContext::Draw(const DisplayList& list, const IRect& part,
                                             const IRect& picture) {
  if (!MakeCurrent() || part.IsEmpty() || part.Width() > largest_target_ ||
      part.Height() > largest_target_) {
    return nullptr;
  }
  auto bitmap = Bitmap::Allocate(part.Width(), part.Height());
  if (!bitmap) return nullptr;
  const TimePoint end = TimePoint::Now() + std::chrono::seconds(5);
  // Stopping early leaves a partly drawn bitmap, which is dropped. Only running out of time is
  // logged, not being abandoned.
  const bool is_whole =
      DrawingInTurns(PixelView::Of(*bitmap, part.left, part.top), picture, list)
          .Continue([this, end] { return is_abandoned_ || TimePoint::Now() > end; });
  if (is_whole) return bitmap;
  if (!is_abandoned_) TARNWELL_LOG(kError) << "A picture took more than 5 seconds to draw.";
  return nullptr;
}

}  // namespace engine
