#include "engine/raster/raster.h"

#include "engine/display_list/bounds.h"
#include "engine/raster/painter.h"

namespace engine {
namespace {

// How far filters look at the picture behind them. A part of a picture needs as much beyond its
// edges.
int BackdropReach(const DisplayList& list) {
  float reach = 0;
  std::vector<std::pair<const DisplayList*, Matrix>> lists = {{&list, Matrix()}};
  while (!lists.empty()) {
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
        states.push_back(states.back());
        if (!layer->backdrop) continue;
        const Rect point{0, 0, 1e-3f, 1e-3f};
        const Rect spread =
            PlaneMatrix::Of(states.back()).MapBounds(FilteredBounds(*layer->backdrop, point));
        const float radius = std::max(spread.Width(), spread.Height()) / 2;
        // Written so that NaN, which comes of a layer infinitely far off, adds nothing.
        if (radius > 0) reach += radius;
      }
    }
  }
  constexpr float kFarthest = 4096;
  return static_cast<int>(std::ceil(std::min(reach, kFarthest)));
}

}  // namespace

void DrawInto(const PixelView& target, const IRect& picture, const DisplayList& list,
              const std::function<bool()>& is_over) {
  const int reach = target.bounds == picture && target.bounds.Width() <= Painter::kLongestPart &&
                            target.bounds.Height() <= Painter::kLongestPart
                        ? 0
                        : BackdropReach(list);
  const IRect& all = target.bounds;
  constexpr int kStep = Painter::kLongestPart;
  for (int top = all.top; top < all.bottom; top += kStep) {
    for (int left = all.left; left < all.right; left += kStep) {
      const PixelView part =
          target.Part(IRect{left, top, left + kStep, top + kStep}.Intersect(all));
      if (reach == 0) {
        Painter(part, picture).Draw(list, is_over);
        continue;
      }
      const IRect wider = part.bounds.Outset(reach, reach).Intersect(picture);
      const auto bitmap = Bitmap::Allocate(wider.Width(), wider.Height());
      if (!bitmap) return;
      const PixelView surroundings = PixelView::Of(*bitmap, wider.left, wider.top);
      Copy(part, surroundings.Part(part.bounds));
      Painter(surroundings, picture).Draw(list, is_over);
      Copy(surroundings, part);
    }
  }
}

std::shared_ptr<Bitmap> DrawToBitmap(const DisplayList& list, int width, int height,
                                     const std::function<bool()>& is_over) {
  auto bitmap = Bitmap::Allocate(width, height);
  if (bitmap) DrawInto(PixelView::Of(*bitmap), {0, 0, width, height}, list, is_over);
  return bitmap;
}

std::shared_ptr<Bitmap> SurfaceContext::Draw(const DisplayList& list, const IRect& part,
                                             const IRect& picture) {
  if (!MakeCurrent() || part.IsEmpty() || part.Width() > largest_target_ ||
      part.Height() > largest_target_) {
    return nullptr;
  }
  auto bitmap = Bitmap::Allocate(part.Width(), part.Height());
  if (bitmap) DrawInto(PixelView::Of(*bitmap, part.left, part.top), picture, list);
  return bitmap;
}

}  // namespace engine
