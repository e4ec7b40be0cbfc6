/*
 * Computes where images lie and how many device pixels they take. For layers
 * ComputeSizeAndPosition finds the first tile, through TileSize and Offset, and PlaceLayer then
 * finds the area to fill with copies of it; image elements have ComputeFit. EdgesOnPixels and
 * SharpPlace move rectangles onto whole device pixels. Places are in points throughout, and the
 * pixel ratio comes in only for rounding and for pixel counts.
 */
#include "tarnwell/paint/image_placement.h"

#include <algorithm>
#include <cmath>
#include <variant>

#include "tarnwell/base/saturated_cast.h"

namespace tarnwell::paint {

using engine::Rect;

namespace {

// The largest size of the image's shape within the box, or the smallest around it.
Size Scale(Size image, Size box, bool cover) {
  // An image of 200 by 100 in a box of 100 by 100 has the factors 0.5 and 1. The smaller one gives
  // 100 by 50, all of it visible; the larger one gives 200 by 100, which covers the box.
  const float horizontal = box.width / image.width;
  const float vertical = box.height / image.height;
  const float scale = cover ? std::max(horizontal, vertical) : std::min(horizontal, vertical);
  return {image.width * scale, image.height * scale};
}

Size ExplicitSize(const OffsetLength& lengths, Size image, Size box) {
  const bool auto_width = lengths.x.kind() == Length::Kind::Auto;
  const bool auto_height = lengths.y.kind() == Length::Kind::Auto;
  if (auto_width && auto_height) return image;
  Size size{std::max(0.f, FloatValueForLength(lengths.x, box.width)),
            std::max(0.f, FloatValueForLength(lengths.y, box.height))};
  // The side left open follows the image's shape: 200 by 100 with a height of 50 gets a width of
  // 100.
  if (auto_width) size.width = image.width * size.height / image.height;
  if (auto_height) size.height = image.height * size.width / image.width;
  return size;
}

Size TileSize(const BackgroundSize& wanted, Size image, Size box) {
  if (const auto* lengths = std::get_if<OffsetLength>(&wanted)) {
    return ExplicitSize(*lengths, image, box);
  }
  const BoxFit fit = std::get<BoxFit>(wanted);
  if (fit == BoxFit::kAspectFit) return Scale(image, box, false);
  if (fit == BoxFit::kAspectFill) return Scale(image, box, true);
  return image;
}

// From the left or top edge.
float Offset(const EdgeOffset& position, float free_space) {
  // Percentages count from the free space: 50% for a tile of 40 in a box of 100 is 30. A tile of
  // 200 leaves -100, and 50% gives -50, which centres it as well.
  const float offset = FloatValueForLength(position.offset, free_space);
  const bool from_start = position.edge == CSSValueID::kLeft || position.edge == CSSValueID::kTop;
  return from_start ? offset : free_space - offset;
}

}  // namespace

int ToPixels(float length, double device_pixel_ratio) {
  constexpr double kRounding = 0.01;  // What scaling adds to a whole number isn't worth a pixel.
  // 33.335 points at a ratio of 3 are 100.005 pixels, and become 100 instead of 101.
  return base::SaturatedCast<int>(std::ceil(length * device_pixel_ratio - kRounding));
}

void ComputeSizeAndPosition(const ImagePainterConfig& config, const Rect& source, Rect& destination,
                            int& width, int& height) {
  // Width and height stay as the caller set them, so a 0 from before tells that nothing was
  // computed.
  if (source.IsEmpty() || destination.IsEmpty() || config.window.window.expired()) return;
  const Size box{destination.Width(), destination.Height()};
  const Size tile = TileSize(config.size, {source.Width(), source.Height()}, box);
  const Rect place = Rect::FromSize(destination.left + Offset(config.x, box.width - tile.width),
                                    destination.top + Offset(config.y, box.height - tile.height),
                                    tile.width, tile.height);
  const double ratio = config.window.data->metrics().device_pixel_ratio;
  const bool has_room_beside_it = config.size == BackgroundSize(BoxFit::kAspectFit);
  destination = has_room_beside_it ? SharpPlace(place, destination, ratio) : place;
  width = ToPixels(destination.Width(), ratio);
  height = ToPixels(destination.Height(), ratio);
}

Placement PlaceLayer(const ImagePainterConfig& config, const Rect& tile, const Rect& box) {
  Rect area = tile;
  if (config.repeat == ImageRepeat::kRepeat || config.repeat == ImageRepeat::kRepeatX) {
    area.left = box.left;
    area.right = box.right;
  }
  if (config.repeat == ImageRepeat::kRepeat || config.repeat == ImageRepeat::kRepeatY) {
    area.top = box.top;
    area.bottom = box.bottom;
  }
  // An empty tile has nothing to repeat, so its area is empty too, and DrawImageLayer stops there.
  return {tile, tile.IsEmpty() ? Rect{} : area.Intersect(box)};
}

Rect ComputeFit(BoxFit fit, Size image, const Rect& content_box) {
  const Size box{content_box.Width(), content_box.Height()};
  Size size = box;
  if (image.width > 0 && image.height > 0) {
    const float ratio = image.width / image.height;
    if (fit == BoxFit::kAspectFit) size = Scale(image, box, false);
    if (fit == BoxFit::kAspectFill) size = Scale(image, box, true);
    if (fit == BoxFit::kCenter) size = image;
    // The image keeps its shape unless the box is too low for it: at an image ratio of 2, a box of
    // 100 by 80 gives a height of 50, one of 100 by 40 gives 40.
    if (fit == BoxFit::kWidthFix) size.height = std::min(box.height, box.width / ratio);
    if (fit == BoxFit::kHeightFix) size.width = std::min(box.width, box.height * ratio);
  }
  const bool is_centered =
      fit == BoxFit::kAspectFit || fit == BoxFit::kAspectFill || fit == BoxFit::kCenter;
  const float dx = is_centered ? (box.width - size.width) / 2 : 0;
  const float dy = is_centered ? (box.height - size.height) / 2 : 0;
  return Rect::FromSize(content_box.left + dx, content_box.top + dy, size.width, size.height);
}

Rect EdgesOnPixels(const Rect& box, double device_pixel_ratio) {
  const auto edge = [&](float place) {
    // At a ratio of 2, 10.3 points are 20.6 pixels, rounded to 21, which is 10.5 points.
    return static_cast<float>(std::round(place * device_pixel_ratio) / device_pixel_ratio);
  };
  return {edge(box.left), edge(box.top), edge(box.right), edge(box.bottom)};
}

Rect SharpPlace(const Rect& place, const Rect& box, double device_pixel_ratio) {
  struct Span {
    float start, end;
  };
  const auto put = [&](Span picture, Span room) -> Span {
    const double length = (picture.end - picture.start) * device_pixel_ratio;
    const double free = (room.end - room.start) * device_pixel_ratio - length;
    constexpr double kRounding = 0.01;
    if (std::abs(free) < 1 - kRounding) return room;  // No line of the ground beside it.
    const double first = std::round(picture.start * device_pixel_ratio);
    // The length is rounded by itself, not the end, so it doesn't change with the position. At a
    // ratio of 2, 10 to 39.8 begins at pixel 20 and is 59.6 long, so it ends at 80: 10 to 40
    // points.
    const double last = first + std::max(std::round(length), 1.0);
    return {static_cast<float>(first / device_pixel_ratio),
            static_cast<float>(last / device_pixel_ratio)};
  };
  const Span across = put({place.left, place.right}, {box.left, box.right});
  const Span down = put({place.top, place.bottom}, {box.top, box.bottom});
  return {across.start, down.start, across.end, down.end};
}

}  // namespace tarnwell::paint
