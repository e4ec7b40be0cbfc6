/*
 * Draws one image layer into a box in two steps. PrepareImageLayer works out the tile and asks the
 * painter for pixels of its size; DrawImageLayer works out the tile again, from the painter's
 * config and the box, and paints it. Where one copy covers the area it is drawn as an image within
 * a clip, otherwise a rectangle is filled by a repeating shader.
 */
#include "tarnwell/paint/image_layer.h"

#include <memory>

#include "tarnwell/paint/image_placement.h"

namespace tarnwell::paint {

using engine::Rect;

namespace {

Rect NaturalBox(const TarnwellImage& image) {
  return {0, 0, static_cast<float>(image.GetWidth()), static_cast<float>(image.GetHeight())};
}

// Copies side by side are one fill: one by one they would have seams at broken sizes.
void Tile(const std::shared_ptr<const engine::DlImage>& image, const Placement& placement,
          engine::DisplayListBuilder& canvas) {
  const auto& [tile, area] = placement;
  // Where there is only one, its edge isn't mixed with the opposite one.
  const auto mode = [](bool is_one) {
    return is_one ? engine::DlTileMode::kClamp : engine::DlTileMode::kRepeat;
  };
  const engine::ImageShader copies{
      .image = image,
      .horizontal = mode(tile.left <= area.left && area.right <= tile.right),
      .vertical = mode(tile.top <= area.top && area.bottom <= tile.bottom),
      .quality = engine::ImageQuality::kSmallerCopies};
  // From the image's pixels to the tile's place: 200 pixels across a tile of 100 points give a
  // scale of 0.5.
  const auto to_tile = engine::Matrix::Affine(tile.Width() / image->width(), 0, 0,
                                              tile.Height() / image->height(), tile.left, tile.top);
  canvas.DrawRect(
      area,
      {.shader = std::make_shared<const engine::DlShader>(engine::DlShader{copies, to_tile})});
}

}  // namespace

bool PrepareImageLayer(BaseImagePainter& painter, const Rect& box) {
  const ImagePtr& image = painter.image();
  if (!image) return false;
  Rect tile = box;
  int width = 0, height = 0;
  ComputeSizeAndPosition(painter.config, NaturalBox(*image), tile, width, height);
  // Both are still 0 if nothing was computed, as for an empty box.
  if (width <= 0 || height <= 0) return false;
  painter.AskForPixels(width, height);
  return painter.image() && painter.image()->IsValid();
}

// Only after PrepareImageLayer has returned true for this painter, as the image is used without a
// check for null.
void DrawImageLayer(const BaseImagePainter& painter, const Rect& box,
                    engine::DisplayListBuilder& canvas) {
  const TarnwellImage& image = *painter.image();
  Rect tile = box;
  int width = 0, height = 0;
  ComputeSizeAndPosition(painter.config, NaturalBox(image), tile, width, height);
  const Placement placement = PlaceLayer(painter.config, tile, box);
  const Rect& area = placement.area;
  if (area.IsEmpty()) return;
  const std::shared_ptr<const engine::DlImage>& picture = image.picture();
  // A tile from 0 to 50 doesn't cover an area from 0 to 100, so it takes copies.
  if (tile.Intersect(area) != area) return Tile(picture, placement, canvas);
  canvas.Save();
  canvas.ClipRect(area);
  canvas.DrawImageRect(
      picture, {0, 0, static_cast<float>(picture->width()), static_cast<float>(picture->height())},
      tile, engine::ImageQuality::kSmallerCopies, {});
  canvas.Restore();
}

}  // namespace tarnwell::paint
