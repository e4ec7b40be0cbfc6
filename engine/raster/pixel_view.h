#pragma once

#include <cairo/cairo.h>

#include <cstdint>
#include <memory>

#include "engine/display_list/bitmap.h"
#include "engine/display_list/irect.h"

namespace engine {

// The pixels that a rectangle touches. Whatever the floats are, the edges stay small enough to
// reckon with.
IRect RoundOut(const Rect& rect);

// Pixels somewhere in memory that stand for a part of a picture: `bounds` in the picture's own
// coordinates. See Bitmap for their form.
struct PixelView {
  uint32_t* pixels = nullptr;
  ptrdiff_t stride = 0;  // pixels from one row to the next
  IRect bounds;

  static PixelView Of(Bitmap& bitmap, int left = 0, int top = 0) {
    return {bitmap.Row(0).data(),
            bitmap.width(),
            {left, top, left + bitmap.width(), top + bitmap.height()}};
  }
  // The first pixel of a row, that at bounds.left.
  uint32_t* Row(int y) const { return pixels + (y - bounds.top) * stride; }
  // A part of the same pixels, which must lie within the bounds.
  PixelView Part(const IRect& part) const {
    return {Row(part.top) + (part.left - bounds.left), stride, part};
  }
};

// Fills `to` with the same part of `from`, which has to hold all of it.
void Copy(const PixelView& from, const PixelView& to);

// The cover of a shape: how much of each pixel it fills, 0 to 255.
struct Mask {
  std::unique_ptr<uint8_t[]> values;
  size_t stride = 0;
  IRect bounds;

  // Empty. Without memory for it `values` is null.
  static Mask Allocate(const IRect& bounds);
  uint8_t* Row(int y) const { return values.get() + (y - bounds.top) * stride; }
};

struct CairoDeleter {
  void operator()(cairo_t* cairo) const { cairo_destroy(cairo); }
  void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
  void operator()(cairo_pattern_t* pattern) const { cairo_pattern_destroy(pattern); }
  void operator()(cairo_font_face_t* face) const { cairo_font_face_destroy(face); }
};
using Cairo = std::unique_ptr<cairo_t, CairoDeleter>;
using CairoSurface = std::unique_ptr<cairo_surface_t, CairoDeleter>;
using CairoPattern = std::unique_ptr<cairo_pattern_t, CairoDeleter>;
using CairoFontFace = std::unique_ptr<cairo_font_face_t, CairoDeleter>;

// The longest edge that cairo takes for a surface.
inline constexpr int kLongestEdge = 32767;

// Surfaces that draw into the given memory, in the picture's own coordinates. The memory has to
// outlive them.
CairoSurface SurfaceOf(const PixelView& view);
CairoSurface SurfaceOf(const Mask& mask);

cairo_matrix_t ToCairo(const PlaneMatrix& matrix);

}  // namespace engine
