#include "engine/raster/pixel_view.h"

#include <cmath>
#include <new>

#ifdef __SANITIZE_THREAD__
// cairo hands memory from thread to thread by atomic operations that the sanitizer can't see. A
// font that measures itself while it is made takes the lock of all fonts with its own in hand; that
// is safe, for nobody waits for the font's lock while he holds the other one.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:libcairo.so\ndeadlock:libcairo.so\n";
}
#endif

namespace engine {

IRect RoundOut(const Rect& rect) {
  if (rect.IsEmpty()) return {};
  static constexpr float kFarthest = 1 << 24;
  const auto whole = [](float value) {
    return static_cast<int>(std::clamp(value, -kFarthest, kFarthest));
  };
  return {whole(std::floor(rect.left)), whole(std::floor(rect.top)), whole(std::ceil(rect.right)),
          whole(std::ceil(rect.bottom))};
}

void Copy(const PixelView& from, const PixelView& to) {
  for (int y = to.bounds.top; y < to.bounds.bottom; ++y) {
    std::copy_n(from.Part(to.bounds).Row(y), to.bounds.Width(), to.Row(y));
  }
}

Mask Mask::Allocate(const IRect& bounds) {
  Mask mask;
  mask.bounds = bounds;
  mask.stride = cairo_format_stride_for_width(CAIRO_FORMAT_A8, bounds.Width());
  mask.values.reset(new (std::nothrow) uint8_t[mask.stride * bounds.Height()]());
  return mask;
}

CairoSurface SurfaceOf(const PixelView& view) {
  CairoSurface surface(cairo_image_surface_create_for_data(
      reinterpret_cast<unsigned char*>(view.pixels), CAIRO_FORMAT_ARGB32, view.bounds.Width(),
      view.bounds.Height(), static_cast<int>(view.stride * 4)));
  cairo_surface_set_device_offset(surface.get(), -view.bounds.left, -view.bounds.top);
  return surface;
}

CairoSurface SurfaceOf(const Mask& mask) {
  CairoSurface surface(
      cairo_image_surface_create_for_data(mask.values.get(), CAIRO_FORMAT_A8, mask.bounds.Width(),
                                          mask.bounds.Height(), static_cast<int>(mask.stride)));
  cairo_surface_set_device_offset(surface.get(), -mask.bounds.left, -mask.bounds.top);
  return surface;
}

cairo_matrix_t ToCairo(const PlaneMatrix& matrix) {
  return {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f};
}

}  // namespace engine
