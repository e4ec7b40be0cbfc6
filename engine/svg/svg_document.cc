#include "engine/svg/svg_document.h"

#include <cairo.h>
#include <librsvg/rsvg.h>

#include <algorithm>
#include <array>
#include <cmath>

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

}  // namespace

std::unique_ptr<SvgDocument> SvgDocument::Parse(std::span<const uint8_t> text) {
  // librsvg would unpack gzip, of any size.
  if (text.empty() || text[0] == 0x1f) return nullptr;
  // Without a base URL it refuses every reference to a file or to the network.
  RsvgHandle* const handle = rsvg_handle_new_from_data(text.data(), text.size(), nullptr);
  if (!handle) return nullptr;
  rsvg_handle_set_dpi(handle, kPixelsPerInch);
  return std::unique_ptr<SvgDocument>(new SvgDocument(handle));
}

SvgDocument::~SvgDocument() { g_object_unref(handle_); }

SvgDocument::Size SvgDocument::size() const {
  RsvgLength width;
  RsvgLength height;
  gboolean always_true;
  rsvg_handle_get_intrinsic_dimensions(handle_, &always_true, &width, &always_true, &height,
                                       nullptr, nullptr);
  return {ToPixels(width, container_size_.width), ToPixels(height, container_size_.height)};
}

std::optional<SvgDocument::Size> SvgDocument::view_box_size() const {
  gboolean has_view_box;
  RsvgRectangle view_box;
  rsvg_handle_get_intrinsic_dimensions(handle_, nullptr, nullptr, nullptr, nullptr, &has_view_box,
                                       &view_box);
  if (!has_view_box) return std::nullopt;
  return Size{view_box.width, view_box.height};
}

bool SvgDocument::Draw(Bitmap& bitmap, double horizontal_scale, double vertical_scale,
                       std::string& error) const {
  const Size own_size = size();
  const RsvgRectangle viewport{0, 0, own_size.width, own_size.height};
  const auto is_visible = [](double length) { return std::isfinite(length) && length > 0; };
  if (!std::ranges::all_of(
          std::array{viewport.width, viewport.height, horizontal_scale, vertical_scale},
          is_visible)) {
    return true;  // a matrix that can't be inverted would make cairo fail
  }

  const auto surface = cairo_image_surface_create_for_data(
      reinterpret_cast<unsigned char*>(bitmap.Row(0).data()), CAIRO_FORMAT_ARGB32, bitmap.width(),
      bitmap.height(), int(bitmap.row_bytes()));
  cairo_t* const context = cairo_create(surface);
  cairo_scale(context, horizontal_scale, vertical_scale);
  GError* problem = nullptr;
  const bool drawn = rsvg_handle_render_document(handle_, context, &viewport, &problem);
  if (!drawn) {
    error = problem ? problem->message : cairo_status_to_string(cairo_status(context));
    g_clear_error(&problem);
  }
  cairo_destroy(context);
  cairo_surface_flush(surface);
  cairo_surface_destroy(surface);
  return drawn;
}

}  // namespace engine
