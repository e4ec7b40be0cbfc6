/*
 * Paints linear, radial and conic gradients into a box. Each kind keeps colours and places in
 * Stops, which puts the places in order and stretches the line when they lie beyond 0 or 1; Paint
 * makes a native shader from the result and Fill draws it. A linear gradient can be a tile with
 * its own size and position, so its Paint lays out tiles first and resolves the places against the
 * length of the line each time. The two kinds with a centre get their places as plain fractions
 * and trim those before 0 once, in the constructor.
 */
#include "framework/box/gradients.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "framework/box/box_shape.h"
#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

namespace {

using std::numbers::pi;

// Colours with their places on the gradient's line, where 0 and 1 are its ends. Places may lie
// beyond them.
struct Stops {
  std::vector<uint32_t> colors;
  std::vector<float> places;  // none: at equal distances

  Stops(Colors given, size_t place_count) {
    for (const Color color : given) colors.push_back(color.argb());
    // Without colours there is one transparent one, so the list is never empty.
    if (colors.empty()) colors.push_back(0);
    // Places count only if there is one for each colour. They are zeros at first, and the gradient
    // classes fill them in.
    if (place_count != given.size()) return;
    places.resize(place_count);
  }

  // Around a centre there is nothing before 0 but the colour that the gradient has there.
  void BeginAtCenter() {
    // The search below needs sorted places. With -1, -0.2 and 0.6, `next` is 2 and `last` is 1;
    // the part is -0.2 / -0.8 = 0.25, so the colour at 0 is a quarter of the way to the third.
    // What remains is 0 and 0.6. If all places lie before 0, the last colour alone remains.
    Order();
    const size_t next = std::ranges::lower_bound(places, 0.f) - places.begin();
    if (next == 0) return;
    const size_t last = next - 1;
    if (next < places.size()) {
      const double part = places[last] / (places[last] - places[next]);
      colors[last] = Between(colors[last], colors[next], part);
    }
    places[last] = 0;
    colors.erase(colors.begin(), colors.begin() + last);
    places.erase(places.begin(), places.begin() + last);
  }

  // The ends of the line are moved to the first and the last place.
  ui::Colors Fit(double& start, double& end) const {
    // Works on a copy, as the same stops are fitted again at each paint. Places -0.5, 0.5 and 1.5
    // give a start of -0.5 and an end of 1.5 and become 0, 0.5 and 1. The line never gets shorter
    // than from 0 to 1, so the division is by 1 or more.
    Stops fitted = *this;
    fitted.Order();
    start = 0, end = 1;
    if (places.size() < 2) return {colors, {}};
    start = std::min(0.f, fitted.places.front());
    end = std::max(1.f, fitted.places.back());
    for (float& place : fitted.places) {
      place = static_cast<float>((place - start) / (end - start));
    }
    return {colors, fitted.places};
  }

 private:
  // No place lies before the one in front of it.
  void Order() {
    // 0.5, NaN and 0.3 become 0.5 three times: NaN turns to 0 first and is then raised to its
    // predecessor, without which it would spread through the comparisons.
    for (size_t i = 0; i < places.size(); ++i) {
      if (!std::isfinite(places[i])) places[i] = 0;
      if (i) places[i] = std::max(places[i], places[i - 1]);
    }
  }

  // Mixed as along a gradient: each counts as much as it is seen.
  static uint32_t Between(uint32_t from, uint32_t to, double part) {
    // Colours are weighted by their alpha. Halfway from opaque red to transparent black, the
    // shares are 127.5 and 0, which gives 0x80FF0000: red at half alpha, not a darker red.
    const double from_share = (from >> 24) * (1 - part), to_share = (to >> 24) * part;
    const double alpha = from_share + to_share;
    // Both shares are 0 here, and the division below would have no result.
    if (alpha == 0) return 0;
    uint32_t color = static_cast<uint32_t>(std::lround(alpha)) << 24;
    for (const int shift : {16, 8, 0}) {
      const double sum = (from >> shift & 255) * from_share + (to >> shift & 255) * to_share;
      color |= static_cast<uint32_t>(std::lround(sum / alpha)) << shift;
    }
    return color;
  }
};

void Fill(ui::Ref<ui::Canvas> canvas, const ui::Rect& box, ui::Object shader) {
  ui::Canvas_drawRect(canvas, box, {.quality = engine::ImageQuality::kLinear, .shader = shader});
}

ui::Ref<ui::Gradient> NewGradient() {
  const auto gradient = ui::Make<ui::Gradient>();
  ui::Gradient_Create(gradient);
  return gradient;
}

class LinearGradient final : public Gradient {
 public:
  LinearGradient(Colors colors, Amounts stops, const ImageLayer& layer, double angle)
      : stops_(colors, stops.size()),
        amounts_(stops.begin(), stops.end()),
        layer_(layer),
        angle_(std::isfinite(angle) ? angle : 0) {}

  // Like an image it has a size and a place of its own, and is repeated.
  void Paint(ui::Ref<ui::Canvas> canvas, const ui::Rect& box) const override {
    const double width = box.right - box.left, height = box.bottom - box.top;
    const auto length = [](Amount amount, double whole) {
      // A negative length that is no percentage stands for the whole box.
      const bool is_auto = amount.value < 0 && !amount.percent;
      return is_auto ? whole : Resolve(amount, static_cast<float>(whole));
    };
    const double tile_width = length(layer_.width, width);
    const double tile_height = length(layer_.height, height);
    // Written as a negation so that NaN leaves here too.
    if (!(tile_width > 0 && tile_height > 0)) return;
    const auto place = [](bool from_end, double fraction, double offset, double room) {
      // `room` is what the tile leaves free: for 50 in 200 it is 150, and a fraction of 0.5 with
      // an offset of 10 gives 85, or 65 counted from the far edge. It is negative for a tile
      // larger than the box, which a fraction of 0.5 still centres.
      const double start = fraction * room + offset;
      return from_end ? room - start : start;
    };
    const double left =
        place(layer_.horizontal_edge == ImageEdge::kRight, layer_.horizontal_fraction,
              layer_.horizontal_offset, width - tile_width);
    const double top = place(layer_.vertical_edge == ImageEdge::kBottom, layer_.vertical_fraction,
                             layer_.vertical_offset, height - tile_height);
    const bool repeats_both = layer_.repeat_mode == ImageRepeat::kRepeat;
    const bool repeats_across = repeats_both || layer_.repeat_mode == ImageRepeat::kRepeatX;
    const bool repeats_down = repeats_both || layer_.repeat_mode == ImageRepeat::kRepeatY;
    const Tiles across(box.left, box.right, box.left + left, tile_width, repeats_across);
    const Tiles down(box.top, box.bottom, box.top + top, tile_height, repeats_down);
    if (across.IsEmpty() || down.IsEmpty()) return;
    const ui::Rect seen{across.start, down.start, across.end, down.end};
    // A single tile needs no picture in between; the shader fills the visible part directly.
    if (across.is_one && down.is_one) {
      Fill(canvas, seen, Shader({across.tile, down.tile}, tile_width, tile_height));
    } else {
      Fill(canvas, seen, Pattern(across, down));
    }
  }

 private:
  // One direction: the part of the box that is filled, and a tile that begins at or before it.
  struct Tiles {
    double start, end;
    double tile, size;
    bool is_one = true;  // that fills the whole part

    Tiles(double box_start, double box_end, double tile_start, double tile_size, bool repeats)
        : start(box_start), end(box_end), tile(tile_start), size(tile_size) {
      if (repeats) {
        // The remainder has the sign of the distance. With a box from 0 and a size of 30, a tile
        // at 70 leaves 10 and moves to -20; one at -70 leaves -10 and moves to -10.
        const double past_edge = std::fmod(tile - start, size);  // Exact, however far it lies.
        tile = start + past_edge - (past_edge > 0 ? size : 0);
        constexpr double kRounding = 1e-3;
        // A gap below the rounding tolerance doesn't count, or a tile as large as the box could be
        // taken for a repeated one.
        is_one = tile + size + kRounding >= end;
      } else {
        // A tile that isn't repeated cuts the part down to itself; if it lies wholly outside,
        // start reaches end and IsEmpty() holds.
        start = std::max(start, tile);
        end = std::min(end, tile + size);
      }
    }
    bool IsEmpty() const { return !(start < end); }
  };

  // One tile as a picture, which repeats itself: then only what one sees has a price.
  ui::Ref<ui::ImageShader> Pattern(const Tiles& across, const Tiles& down) const {
    const Window& window = Window::Current();
    const auto pixels = [&](const Tiles& tiles) {
      constexpr double kRounding = 1e-3, kMost = 2048;
      // Whole pixels, rounded up: 33.4 points at a ratio of 2 give 67. The tolerance keeps a tiny
      // excess from adding a pixel, and the upper limit costs a large tile sharpness but not size.
      return static_cast<int>(
          std::clamp(std::ceil(tiles.size * window.pixel_ratio() - kRounding), 1.0, kMost));
    };
    const int width = pixels(across), height = pixels(down);
    const auto draw = [&](ui::Ref<ui::Canvas> canvas, Size) {
      // Stretches the tile to fill its whole pixels, 67 for 66.8. `placed` undoes this below, so
      // the tiles repeat at their exact size and not at the rounded one.
      ui::Canvas_scale(canvas, width / across.size, height / down.size);
      Fill(canvas, {0, 0, across.size, down.size}, Shader({0, 0}, across.size, down.size));
    };
    const auto picture = Painter::Record(draw, {});
    const auto image = ui::Make<ui::Image>();
    ui::Picture_toImageSync(picture, window.application(), width, height, image);

    const auto mode = [](const Tiles& tiles) {
      // Repeating in a direction with one tile would let the opposite edge bleed in at the border.
      return tiles.is_one ? engine::DlTileMode::kClamp : engine::DlTileMode::kRepeat;
    };
    TransformationMatrix placed;
    // The picture is scaled about its own origin first and then moved, so the distance is in the
    // canvas's units.
    placed.Translate3d(across.tile, down.tile, 0);
    placed.Scale3d(across.size / width, down.size / height, 1);
    const auto pattern = ui::Make<ui::ImageShader>();
    ui::ImageShader_Create(pattern);
    ui::ImageShader_initWithImage(pattern, image, mode(across), mode(down),
                                  engine::ImageQuality::kLinear, placed);
    return pattern;
  }

  // The line goes through the centre, so far that the corners get the first and the last colour.
  ui::Ref<ui::Gradient> Shader(ui::Point corner, double width, double height) const {
    // Angle 0 points up and pi / 2 to the right, as y grows downwards.
    const double x = std::sin(angle_), y = -std::cos(angle_);
    // A tile of 200 by 100 has a line of 200 at pi / 2 and of about 212 at 45 degrees. It can't be
    // 0, since both sides are greater than 0 and sine and cosine are never 0 together.
    const double length = std::abs(width * x) + std::abs(height * y);
    Stops stops = stops_;
    for (size_t i = 0; i < stops.places.size(); ++i) {
      // Lengths become fractions of the line: 50 points of 200 are 0.25. That waits until now
      // because the line depends on the tile's size.
      stops.places[i] =
          Resolve(amounts_[i], static_cast<float>(length)) / static_cast<float>(length);
    }
    double start, end;
    const ui::Colors colors = stops.Fit(start, end);
    // Stripes at 45 degrees end in the middle of pixels; without a push, rounding would fray them.
    const double push = std::min(length / 8192, 0.1);
    const auto at = [&](double part) {
      // Part 0.5 is the centre, moved only by the push, which is about 0.024 for a length of 200
      // and at most 0.1.
      const double way = (part - 0.5) * length + push;
      return ui::Point{corner.x + width / 2 + x * way, corner.y + height / 2 + y * way};
    };
    const ui::Ref<ui::Gradient> gradient = NewGradient();
    ui::Gradient_initLinear(gradient, at(start), at(end), colors, {});
    return gradient;
  }

  const Stops stops_;
  const std::vector<Amount> amounts_;
  const ImageLayer layer_;
  const double angle_;
};

// With a centre, in parts of the box or in points.
class CentralGradient : public Gradient {
 public:
  CentralGradient(Colors colors, Floats stops, Amount x, Amount y)
      : stops_(colors, stops.size()), x_(x), y_(y) {
    // With no places the colours lie at equal distances, and there is nothing to trim.
    if (stops_.places.empty()) return;
    std::ranges::copy(stops, stops_.places.begin());
    stops_.BeginAtCenter();
  }

 protected:
  ui::Point Center(const ui::Rect& box) const {
    return {box.left + Resolve(x_, static_cast<float>(box.right - box.left)),
            box.top + Resolve(y_, static_cast<float>(box.bottom - box.top))};
  }

  Stops stops_;

 private:
  const Amount x_, y_;
};

class RadialGradient final : public CentralGradient {
 public:
  RadialGradient(Colors colors, Floats stops, Amount x, Amount y, GradientSize size, double radius)
      : CentralGradient(colors, stops, x, y), size_(size), radius_(radius) {}

  void Paint(ui::Ref<ui::Canvas> canvas, const ui::Rect& box) const override {
    const ui::Point center = Center(box);
    double start, end;
    const ui::Colors colors = stops_.Fit(start, end);
    // The radius is 0 if the centre lies on a side and the closest side counts; the minimum keeps
    // the circle from vanishing.
    const double radius = std::max(Radius(box, center), 1e-3);
    const ui::Ref<ui::Gradient> gradient = NewGradient();
    // Both circles share the centre. If the last place is 1.5, a radius of 50 grows to 75, and a
    // place of 0.75, fitted to 0.5, still lies at 37.5.
    ui::Gradient_initTwoPointConical(gradient, center, std::max(0.0, start * radius), center,
                                     end * radius, colors, {});
    Fill(canvas, box, gradient);
  }

 private:
  double Radius(const ui::Rect& box, ui::Point center) const {
    if (size_ == GradientSize::kRadius) return radius_;
    // Distances without sign also work for a centre outside the box. In a box of 200 by 100 with
    // the centre at 50, 50, the closest side is 50 away, the farthest 150, the closest corner
    // about 70.7 and the farthest about 158.1.
    const double left = std::abs(center.x - box.left), right = std::abs(box.right - center.x);
    const double top = std::abs(center.y - box.top), bottom = std::abs(box.bottom - center.y);
    const double near_x = std::min(left, right), far_x = std::max(left, right);
    const double near_y = std::min(top, bottom), far_y = std::max(top, bottom);
    switch (size_) {
      case GradientSize::kClosestSide:
        return std::min(near_x, near_y);
      case GradientSize::kFarthestSide:
        return std::max(far_x, far_y);
      case GradientSize::kClosestCorner:
        return std::hypot(near_x, near_y);
      default:
        return std::hypot(far_x, far_y);
    }
  }

  const GradientSize size_;
  const double radius_;
};

class ConicGradient final : public CentralGradient {
 public:
  ConicGradient(Colors colors, Floats stops, Amount x, Amount y, double start_angle)
      : CentralGradient(colors, stops, x, y),
        start_angle_(std::isfinite(start_angle) ? start_angle : 0) {}

  // Stylesheets count angles from the top.
  void Paint(ui::Ref<ui::Canvas> canvas, const ui::Rect& box) const override {
    const ui::Point center = Center(box);
    double start, end;
    const ui::Colors colors = stops_.Fit(start, end);
    // The sweep is built around 0, 0, turned there and then moved to the centre. It begins at the
    // right by itself, hence the quarter turn back.
    TransformationMatrix turned;
    turned.Translate3d(center.x, center.y, 0);
    turned.Rotate3d({0, 0, 1, start_angle_ - pi / 2});
    const ui::Ref<ui::Gradient> gradient = NewGradient();
    ui::Gradient_initSweep(gradient, {0, 0}, 2 * pi * start, 2 * pi * end, colors, turned);
    Fill(canvas, box, gradient);
  }

 private:
  const double start_angle_;
};

}  // namespace

// Colours and stops are copied by the constructors, so the lists passed in needn't outlive the
// call.
void DeclareGradients(Slots& slots) {
  slots.On<Slot::kCreateLinearGradient,
           [](Colors colors, Amounts stops, const ImageLayer& layer, double angle) {
             return std::make_unique<LinearGradient>(colors, stops, layer, angle);
           }>();
  slots.On<Slot::kCreateRadialGradient,
           [](Colors colors, Floats stops, Amount x, Amount y, GradientSize size, double radius) {
             return std::make_unique<RadialGradient>(colors, stops, x, y, size, radius);
           }>();
  slots.On<Slot::kCreateConicGradient,
           [](Colors colors, Floats stops, Amount x, Amount y, double start_angle) {
             return std::make_unique<ConicGradient>(colors, stops, x, y, start_angle);
           }>();
}

}  // namespace framework
