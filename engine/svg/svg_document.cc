#include "engine/svg/svg_document.h"

#include <librsvg/rsvg.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <thread>

#include "engine/raster/pixel_view.h"

namespace engine {
namespace {

constexpr double kPixelsPerInch = 90;
constexpr double kFontSize = 12;  // of a document that sets none

double ToPixels(RsvgLength length, double container) {
  switch (length.unit) {
    case RSVG_UNIT_PERCENT:
      return length.length * container;
    case RSVG_UNIT_PX:
      return length.length;
    case RSVG_UNIT_EM:
      return length.length * kFontSize;
    case RSVG_UNIT_EX:
      return length.length * kFontSize / 2;
    case RSVG_UNIT_IN:
      return length.length * kPixelsPerInch;
    case RSVG_UNIT_CM:
      return length.length * kPixelsPerInch / 2.54;
    case RSVG_UNIT_MM:
      return length.length * kPixelsPerInch / 25.4;
    case RSVG_UNIT_PT:
      return length.length * kPixelsPerInch / 72;
    case RSVG_UNIT_PC:
      return length.length * kPixelsPerInch / 6;
  }
  return 0;
}

// Returns the error, if any.
std::string Render(RsvgHandle* handle, const RsvgRectangle& viewport, double horizontal_scale,
                   double vertical_scale, Bitmap& bitmap) {
  const PixelView picture = PixelView::Of(bitmap);
  for (int top = 0; top < bitmap.height(); top += kLongestEdge) {
    for (int left = 0; left < bitmap.width(); left += kLongestEdge) {
      PixelView part = picture.Part(
          IRect{left, top, left + kLongestEdge, top + kLongestEdge}.Intersect(picture.bounds));
      part.bounds = {0, 0, part.bounds.Width(), part.bounds.Height()};
      const CairoSurface surface = SurfaceOf(part);
      const Cairo cairo(cairo_create(surface.get()));
      cairo_translate(cairo.get(), -left, -top);
      cairo_scale(cairo.get(), horizontal_scale, vertical_scale);
      GError* problem = nullptr;
      if (!rsvg_handle_render_document(handle, cairo.get(), &viewport, &problem)) {
        const std::string error =
            problem ? problem->message : cairo_status_to_string(cairo_status(cairo.get()));
        g_clear_error(&problem);
        return error;
      }
    }
  }
  return {};
}

}  // namespace

struct SvgDocument::Dimensions {
  RsvgLength width;
  RsvgLength height;
  gboolean has_view_box;
  RsvgRectangle view_box;
};

SvgDocument::SvgDocument(std::shared_ptr<RsvgHandle> handle) : handle_(std::move(handle)) {
  const auto dimensions = std::make_shared<Dimensions>();
  gboolean always_true;
  rsvg_handle_get_intrinsic_dimensions(handle_.get(), &always_true, &dimensions->width,
                                       &always_true, &dimensions->height, &dimensions->has_view_box,
                                       &dimensions->view_box);
  dimensions_ = dimensions;
}

std::unique_ptr<SvgDocument> SvgDocument::Parse(std::span<const uint8_t> text) {
  // librsvg would unpack gzip, of any size.
  if (text.empty() || text[0] == 0x1f) return nullptr;
  // Without a base URL it refuses every reference to a file or to the network.
  RsvgHandle* const handle = rsvg_handle_new_from_data(text.data(), text.size(), nullptr);
  if (!handle) return nullptr;
  rsvg_handle_set_dpi(handle, kPixelsPerInch);
  return std::unique_ptr<SvgDocument>(new SvgDocument({handle, g_object_unref}));
}

SvgDocument::Size SvgDocument::size() const {
  return {ToPixels(dimensions_->width, container_size_.width),
          ToPixels(dimensions_->height, container_size_.height)};
}

std::optional<SvgDocument::Size> SvgDocument::view_box_size() const {
  if (!dimensions_->has_view_box) return std::nullopt;
  return Size{dimensions_->view_box.width, dimensions_->view_box.height};
}

std::shared_ptr<Bitmap> SvgDocument::Draw(int width, int height, double horizontal_scale,
                                          double vertical_scale, std::string& error,
                                          std::chrono::milliseconds patience) {
  if (drawing_.valid() && drawing_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
    error = "still busy with the last drawing";
    return nullptr;
  }
  const auto bitmap = Bitmap::Allocate(width, height);
  if (!bitmap) {
    error = "no memory for the wanted size";
    return nullptr;
  }
  const Size own_size = size();
  const auto is_visible = [](double length) { return std::isfinite(length) && length > 0; };
  if (!std::ranges::all_of(
          std::array{own_size.width, own_size.height, horizontal_scale, vertical_scale},
          is_visible)) {
    return bitmap;  // a matrix that can't be inverted would make cairo fail
  }

  // librsvg can't be interrupted, and a short text of masks within masks keeps it busy for years.
  // So it draws on a thread of its own, which is left behind when it takes too long.
  std::packaged_task<std::string()> draw([=, handle = handle_] {
    const RsvgRectangle viewport{0, 0, own_size.width, own_size.height};
    return Render(handle.get(), viewport, horizontal_scale, vertical_scale, *bitmap);
  });
  drawing_ = draw.get_future();
  std::thread(std::move(draw)).detach();
  if (drawing_.wait_for(patience) != std::future_status::ready) {
    error = "it takes too long to draw";
    return nullptr;
  }
  error = drawing_.get();
  return error.empty() ? bitmap : nullptr;
}

}  // namespace engine
