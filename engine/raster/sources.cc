#include "engine/raster/sources.h"

#include <cmath>
#include <numbers>

#include "engine/raster/filters.h"
#include "engine/raster/resample.h"

namespace engine {
namespace {

struct Rgba {
  double red, green, blue, alpha;
};

Rgba ToRgba(uint32_t color, double opacity = 1) {
  return {(color >> 16 & 0xFF) / 255.0, (color >> 8 & 0xFF) / 255.0, (color & 0xFF) / 255.0,
          (color >> 24) / 255.0 * opacity};
}

CairoPattern SolidPattern(uint32_t color, double opacity = 1) {
  const Rgba rgba = ToRgba(color, opacity);
  return CairoPattern(cairo_pattern_create_rgba(rgba.red, rgba.green, rgba.blue, rgba.alpha));
}

cairo_extend_t ToExtend(DlTileMode mode) {
  switch (mode) {
    case DlTileMode::kClamp:
      return CAIRO_EXTEND_PAD;
    case DlTileMode::kRepeat:
      return CAIRO_EXTEND_REPEAT;
    case DlTileMode::kMirror:
      return CAIRO_EXTEND_REFLECT;
    case DlTileMode::kDecal:
      return CAIRO_EXTEND_NONE;
  }
  return CAIRO_EXTEND_PAD;
}

struct Stop {
  double place;
  Rgba color;
};

// The colour on the way between two as stylesheets want it: what is more opaque counts for more. So
// red that fades to transparent stays red, for transparent has no colour of its own.
Rgba Between(const Rgba& from, const Rgba& to, double part) {
  const double from_share = from.alpha * (1 - part), to_share = to.alpha * part;
  const double alpha = from_share + to_share;
  if (alpha <= 0) {
    const Rgba& near_by = part < 0.5 ? to : from;
    return {near_by.red, near_by.green, near_by.blue, 0};
  }
  const auto mix = [&](double a, double b) { return (a * from_share + b * to_share) / alpha; };
  return {mix(from.red, to.red), mix(from.green, to.green), mix(from.blue, to.blue), alpha};
}

// In rising order from 0 to 1, whatever the caller gave.
std::vector<Stop> OrderedStops(const ColorStops& given, double opacity) {
  const std::vector<uint32_t>& colors = given.colors;
  // Each costs time for each pixel. Where there are very many, the first and the last of those that
  // nearly lie in one place stand for all of them.
  constexpr size_t kMany = 2048;
  const double one_place = colors.size() > kMany ? 1.0 / kMany : 0;
  std::vector<Stop> stops;
  if (colors.empty()) return stops;
  const bool has_places = given.places.size() == colors.size();
  double last = 0;
  for (size_t n = 0; n < colors.size(); ++n) {
    const double even = colors.size() > 1 ? static_cast<double>(n) / (colors.size() - 1) : 0;
    const double place = has_places ? given.places[n] : even;
    // Written so that NaN, too, becomes the place before.
    last = place > last ? std::min(place, 1.0) : last;
    if (stops.size() > 1 && last - stops[stops.size() - 2].place < one_place) stops.pop_back();
    stops.push_back({last, ToRgba(colors[n], opacity)});
  }
  if (stops.front().place > 0) stops.insert(stops.begin(), {0, stops.front().color});
  if (stops.back().place < 1) stops.push_back({1, stops.back().color});
  return stops;
}

void AddStops(cairo_pattern_t* pattern, const std::vector<Stop>& stops) {
  for (size_t n = 1; n < stops.size(); ++n) {
    const Stop &from = stops[n - 1], &to = stops[n];
    // cairo mixes colours without regard to their alpha, which comes to the same while only one of
    // the two changes. Where both do, short steps hide the difference.
    const bool both_change =
        from.color.alpha != to.color.alpha && from.color.alpha > 0 && to.color.alpha > 0;
    const int steps = both_change ? 16 : 1;
    for (int step = 0; step <= steps; ++step) {
      const double part = static_cast<double>(step) / steps;
      const Rgba color = Between(from.color, to.color, part);
      cairo_pattern_add_color_stop_rgba(pattern, from.place + (to.place - from.place) * part,
                                        color.red, color.green, color.blue, color.alpha);
    }
  }
}

uint32_t Premultiplied(const Rgba& color) {
  const auto byte = [](double value) { return static_cast<uint32_t>(value * 255 + 0.5); };
  return byte(color.alpha) << 24 | byte(color.red * color.alpha) << 16 |
         byte(color.green * color.alpha) << 8 | byte(color.blue * color.alpha);
}

// The colours between the stops at equal steps.
std::vector<uint32_t> ColorTable(const std::vector<Stop>& stops) {
  constexpr int kSteps = 1024;
  std::vector<uint32_t> table;
  size_t next = 1;
  for (int step = 0; step < kSteps; ++step) {
    const double place = (step + 0.5) / kSteps;
    while (next + 1 < stops.size() && stops[next].place <= place) ++next;
    const Stop &from = stops[next - 1], &to = stops[next];
    const double part = std::clamp((place - from.place) / (to.place - from.place), 0.0, 1.0);
    table.push_back(Premultiplied(Between(from.color, to.color, part)));
  }
  return table;
}

// A pattern that shows a finished picture of the region.
Source FromPixels(const std::shared_ptr<Bitmap>& bitmap, const IRect& region) {
  const CairoSurface surface = SurfaceOf(PixelView::Of(*bitmap, region.left, region.top));
  Source source;
  source.pattern.reset(cairo_pattern_create_for_surface(surface.get()));
  cairo_pattern_set_filter(source.pattern.get(), CAIRO_FILTER_NEAREST);
  source.pixels.push_back(bitmap);
  return source;
}

class ShaderSource {
 public:
  ShaderSource(double opacity, const PlaneMatrix& to_picture, const IRect& region)
      : opacity_(opacity), to_picture_(to_picture), region_(region) {}

  Source operator()(const LinearGradient& gradient) const {
    const std::vector<Stop> stops = OrderedStops(gradient.stops, opacity_);
    if (stops.empty() || !(gradient.start + gradient.end).IsFinite()) return {};
    if (gradient.start == gradient.end) return Degenerate(gradient.stops);
    return Gradient(cairo_pattern_create_linear(gradient.start.x, gradient.start.y, gradient.end.x,
                                                gradient.end.y),
                    stops, gradient.stops.tile_mode);
  }

  Source operator()(const RadialGradient& gradient) const {
    const std::vector<Stop> stops = OrderedStops(gradient.stops, opacity_);
    const float start_radius = gradient.start_radius, end_radius = gradient.end_radius;
    if (stops.empty() || !(gradient.start + gradient.end).IsFinite() ||
        !std::isfinite(start_radius + end_radius) || start_radius < 0 || end_radius < 0) {
      return {};
    }
    if (gradient.start == gradient.end && start_radius == end_radius) {
      return Degenerate(gradient.stops);
    }
    return Gradient(cairo_pattern_create_radial(gradient.start.x, gradient.start.y, start_radius,
                                                gradient.end.x, gradient.end.y, end_radius),
                    stops, gradient.stops.tile_mode);
  }

  Source operator()(const SweepGradient& gradient) const {
    const std::vector<Stop> stops = OrderedStops(gradient.stops, opacity_);
    const double sweep = static_cast<double>(gradient.end_angle) - gradient.start_angle;
    const auto to_gradient = to_picture_.Inverse();
    if (stops.empty() || !to_gradient || !gradient.center.IsFinite() || !std::isfinite(sweep)) {
      return {};
    }
    if (!(sweep > 0)) return Degenerate(gradient.stops);
    const auto bitmap = Bitmap::Allocate(region_.Width(), region_.Height());
    if (!bitmap) return {};
    const std::vector<uint32_t> table = ColorTable(stops);
    const PlaneMatrix& map = *to_gradient;
    constexpr double kTurn = 2 * std::numbers::pi;
    const double start = std::remainder(gradient.start_angle, kTurn);
    for (int y = 0; y < region_.Height(); ++y) {
      const auto row = bitmap->Row(y);
      for (int x = 0; x < region_.Width(); ++x) {
        const double at_x = region_.left + x + 0.5, at_y = region_.top + y + 0.5;
        const auto across = static_cast<float>(map.a * at_x + map.c * at_y + map.e);
        const auto down = static_cast<float>(map.b * at_x + map.d * at_y + map.f);
        double angle = std::atan2(down - gradient.center.y, across - gradient.center.x) - start;
        if (angle < 0) angle += kTurn;
        const double place = angle / sweep * table.size();
        const int index = TileIndex(static_cast<int>(std::min(place, 1e9)),
                                    static_cast<int>(table.size()), gradient.stops.tile_mode);
        row[x] = index < 0 ? 0 : table[index];
      }
    }
    return FromPixels(bitmap, region_);
  }

  Source operator()(const ImageShader& shader) const {
    if (!shader.image) return {};
    return Image(shader.image->Pixels(), shader.horizontal, shader.vertical, shader.quality);
  }

  Source Image(std::shared_ptr<const Bitmap> bitmap, DlTileMode horizontal, DlTileMode vertical,
               ImageQuality quality, const Rect* part = nullptr) const;

 private:
  // The colours have no room to change in.
  Source Degenerate(const ColorStops& stops) const {
    if (stops.tile_mode == DlTileMode::kDecal) return {};
    return {SolidPattern(stops.colors.back(), opacity_), {}};
  }

  Source Gradient(cairo_pattern_t* pattern, const std::vector<Stop>& stops,
                  DlTileMode tile_mode) const {
    Source source;
    source.pattern.reset(pattern);
    AddStops(pattern, stops);
    cairo_pattern_set_extend(pattern, ToExtend(tile_mode));
    return Placed(std::move(source), to_picture_);
  }

  // Patterns are placed by the way back, from the picture to the pattern. Cairo rounds it for each
  // part of a picture anew, so that edges of parts wouldn't match but for numbers that are round
  // already. The pattern's own origin stays where it is. What is enlarged so much that nothing
  // would be left of a number has no edges to speak of.
  static Source Placed(Source source, const PlaneMatrix& to_picture) {
    const auto inverse = to_picture.Inverse();
    if (!inverse || !inverse->IsAffine()) return {};
    constexpr double kGrid = 1 << 15;
    const auto round = [](double value) { return std::round(value * kGrid) / kGrid; };
    const double a = round(inverse->a), b = round(inverse->b), c = round(inverse->c),
                 d = round(inverse->d);
    const double x = to_picture.e, y = to_picture.f;
    cairo_matrix_t matrix{a, b, c, d, round(-a * x - c * y), round(-b * x - d * y)};
    if (a * d == b * c) {
      matrix = {inverse->a, inverse->b, inverse->c, inverse->d, inverse->e, inverse->f};
    }
    cairo_pattern_set_matrix(source.pattern.get(), &matrix);
    return source;
  }

  // Any tile of a pattern that repeats itself may be its first: here one near the region. Rounding
  // would move tiles that lie far from the first one, and cairo gives up on patterns that begin far
  // away. Parts of a picture side by side share it, or their edges wouldn't match. Mirrored tiles
  // come in pairs.
  PlaneMatrix FromNearbyTile(const PlaneMatrix& to_picture, const IRect& tile) const {
    const auto to_image = to_picture.Inverse();
    if (!to_image) return to_picture;
    constexpr float kShared = 4096;  // pixels
    const auto start = [](int edge) { return std::round(edge / kShared) * kShared; };
    const Point place = to_image->Map({start(region_.left), start(region_.top)});
    const double width = 2.0 * tile.Width(), height = 2.0 * tile.Height();
    return to_picture * PlaneMatrix::Translate(std::floor(place.x / width) * width,
                                               std::floor(place.y / height) * height);
  }

  const double opacity_;
  const PlaneMatrix to_picture_;
  const IRect region_;
};

Source ShaderSource::Image(std::shared_ptr<const Bitmap> bitmap, DlTileMode horizontal,
                           DlTileMode vertical, ImageQuality quality, const Rect* part) const {
  if (!bitmap) return {};
  PlaneMatrix to_picture = to_picture_;
  const auto to_image = to_picture.Inverse();
  if (!to_image) return {};
  const IRect all{0, 0, bitmap->width(), bitmap->height()};
  IRect shown = part ? RoundOut(*part).Intersect(all) : all;
  const bool repeats = horizontal == DlTileMode::kRepeat || horizontal == DlTileMode::kMirror ||
                       vertical == DlTileMode::kRepeat || vertical == DlTileMode::kMirror;
  if (!repeats && (shown.Width() > kLongestEdge || shown.Height() > kLongestEdge)) {
    const IRect seen = RoundOut(to_image->MapBounds(region_.ToRect())).Outset(2, 2);
    shown = shown.Intersect(seen);
  }
  if (shown.IsEmpty()) return {};

  const auto shrink = [&] {
    const auto half = bitmap->HalfSize();
    if (!half) return false;
    const double x = static_cast<double>(bitmap->width()) / half->width();
    const double y = static_cast<double>(bitmap->height()) / half->height();
    to_picture = to_picture * PlaneMatrix::Scale(x, y);
    shown = RoundOut({static_cast<float>(shown.left / x), static_cast<float>(shown.top / y),
                      static_cast<float>(shown.right / x), static_cast<float>(shown.bottom / y)})
                .Intersect({0, 0, half->width(), half->height()});
    bitmap = half;
    return true;
  };
  while (shown.Width() > kLongestEdge || shown.Height() > kLongestEdge) {
    if (!shrink()) return {};
  }
  if (quality >= ImageQuality::kSmallerCopies) {
    // Down to the copy that is drawn at more than half its size.
    const auto scale = [&] { return std::max(to_picture.Stretch().x, to_picture.Stretch().y); };
    while (scale() <= 0.5 && (bitmap->width() > 1 || bitmap->height() > 1) && shrink()) {
    }
  }

  // Only read from here on.
  const PixelView pixels = PixelView::Of(const_cast<Bitmap&>(*bitmap)).Part(shown);
  if (horizontal != vertical || !to_picture.IsAffine()) {
    const auto result = Bitmap::Allocate(region_.Width(), region_.Height());
    const auto to_source = to_picture.Inverse();
    if (!result || !to_source) return {};
    Resample(pixels, {*to_source, horizontal, vertical, quality != ImageQuality::kNearest},
             PixelView::Of(*result, region_.left, region_.top));
    return FromPixels(result, region_);
  }
  Source source;
  source.pattern.reset(cairo_pattern_create_for_surface(SurfaceOf(pixels).get()));
  source.pixels.push_back(bitmap);
  cairo_pattern_set_extend(source.pattern.get(), ToExtend(horizontal));
  const bool enlarges = to_picture.Stretch().x > 1 || to_picture.Stretch().y > 1;
  cairo_pattern_set_filter(source.pattern.get(),
                           quality == ImageQuality::kNearest             ? CAIRO_FILTER_NEAREST
                           : quality == ImageQuality::kCubic && enlarges ? CAIRO_FILTER_BEST
                                                                         : CAIRO_FILTER_BILINEAR);
  return Placed(std::move(source), repeats ? FromNearbyTile(to_picture, shown) : to_picture);
}

// Tries the source out on one pixel. There are patterns so far off that cairo gives up on them, and
// its error would stay, and blank the rest of the picture.
Source Tested(Source source, const IRect& region) {
  if (!source.pattern) return source;
  uint32_t pixel = 0;
  const CairoSurface surface =
      SurfaceOf(PixelView{&pixel, 1, {region.left, region.top, region.left + 1, region.top + 1}});
  const Cairo cairo(cairo_create(surface.get()));
  cairo_set_source(cairo.get(), source.pattern.get());
  cairo_paint(cairo.get());
  return cairo_status(cairo.get()) == CAIRO_STATUS_SUCCESS ? std::move(source) : Source();
}

// Draws the source once, so that what cairo has no word for can be done to its pixels.
Source Changed(Source source, const IRect& region, double opacity, const ColorFilter* filter) {
  if (!source.pattern || (opacity == 1 && !filter)) return source;
  const auto bitmap = Bitmap::Allocate(region.Width(), region.Height());
  if (!bitmap) return {};
  const PixelView view = PixelView::Of(*bitmap, region.left, region.top);
  {
    const CairoSurface surface = SurfaceOf(view);
    const Cairo cairo(cairo_create(surface.get()));
    cairo_set_source(cairo.get(), source.pattern.get());
    cairo_paint_with_alpha(cairo.get(), opacity);
  }
  if (filter) ApplyColorFilter(view, *filter);
  return FromPixels(bitmap, region);
}

}  // namespace

Source SourceOf(const DlPaint& paint, const PlaneMatrix& to_picture, const IRect& region) {
  const ColorFilter* filter = paint.color_filter.get();
  if (!paint.shader) {
    return {SolidPattern(filter ? ApplyColorFilter(paint.color, *filter) : paint.color), {}};
  }
  const double opacity = (paint.color >> 24) / 255.0;
  const bool is_image = std::holds_alternative<ImageShader>(paint.shader->kind);
  const ShaderSource shader(is_image ? 1 : opacity,
                            to_picture * PlaneMatrix::Of(paint.shader->matrix), region);
  return Changed(Tested(std::visit(shader, paint.shader->kind), region), region,
                 is_image ? opacity : 1, filter);
}

Source SourceOf(const DlPaint& paint, const PlacedImage& image, const PlaneMatrix& to_picture,
                const IRect& region) {
  const Rect& from = image.source;
  const Rect& to = image.destination;
  const double scale_x = to.Width() / from.Width(), scale_y = to.Height() / from.Height();
  const PlaneMatrix placed =
      to_picture *
      PlaneMatrix{
          scale_x, 0, 0, scale_y, to.left - from.left * scale_x, to.top - from.top * scale_y};
  const ShaderSource shader(1, placed, region);
  Source drawn = shader.Image(image.image->Pixels(), DlTileMode::kClamp, DlTileMode::kClamp,
                              image.quality, &from);
  return Changed(Tested(std::move(drawn), region), region, (paint.color >> 24) / 255.0,
                 paint.color_filter.get());
}

}  // namespace engine
