#include "framework/box/gradients.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "engine/ui/include/ui_library.h"
#include "framework/box/box_shape.h"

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
    if (colors.empty()) colors.push_back(0);
    if (place_count != given.size()) return;
    places.resize(place_count);
  }

  // From a centre on: what lies before it is seen as the colour at the centre alone.
  void BeginAtCenter() {
    const auto after = std::ranges::find_if(places, [](float place) { return place >= 0; });
    const auto next = static_cast<size_t>(after - places.begin());
    if (next == 0) return;
    uint32_t color = colors[next - 1];
    if (next < places.size()) {
      const double part = places[next - 1] / (places[next - 1] - places[next]);
      color = Mixed(color, colors[next], part);
    }
    colors.erase(colors.begin(), colors.begin() + next - 1);
    places.erase(places.begin(), places.begin() + next - 1);
    colors[0] = color, places[0] = 0;
  }
  // As they are mixed along a gradient: each counts as much as it is seen.
  static uint32_t Mixed(uint32_t from, uint32_t to, double part) {
    const double seen = (from >> 24) * (1 - part), also_seen = (to >> 24) * part;
    const double alpha = seen + also_seen;
    auto mixed = static_cast<uint32_t>(std::lround(alpha)) << 24;
    for (const int shift : {16, 8, 0}) {
      const double sum = (from >> shift & 255) * seen + (to >> shift & 255) * also_seen;
      mixed |= static_cast<uint32_t>(std::lround(alpha > 0 ? sum / alpha : 0)) << shift;
    }
    return mixed;
  }

  // No place lies before the one in front of it. Then the ends of the line are moved to the first
  // and the last place.
  ui::Colors Fit(double& start, double& end) const {
    std::vector<float> fitted = places;
    start = 0, end = 1;
    if (fitted.empty() || fitted.size() < 2) return {colors, {}};
    for (size_t i = 0; i < fitted.size(); ++i) {
      if (!std::isfinite(fitted[i])) fitted[i] = 0;
      if (i) fitted[i] = std::max(fitted[i], fitted[i - 1]);
    }
    start = std::min(0.f, fitted.front());
    end = std::max(1.f, fitted.back());
    for (float& place : fitted) place = static_cast<float>((place - start) / (end - start));
    return {colors, fitted};
  }
};

void Fill(ui::Ref<ui::Canvas> canvas, const ui::Rect& box, ui::Ref<ui::Gradient> gradient,
          bool anti_alias = true) {
  ui::Canvas_drawRect(canvas, box, {.anti_alias = anti_alias, .shader = gradient});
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
      const bool is_auto = amount.value < 0 && !amount.percent;
      return is_auto ? whole : Resolve(amount, static_cast<float>(whole));
    };
    const double tile_width = length(layer_.width, width);
    const double tile_height = length(layer_.height, height);
    // Thinner tiles couldn't be told apart.
    if (!(tile_width >= kThinnestTile && tile_height >= kThinnestTile)) return;
    const auto place = [](bool from_end, double fraction, double offset, double room) {
      const double start = fraction * room + offset;
      return from_end ? room - start : start;
    };
    const double left = place(layer_.horizontal_edge == kRight, layer_.horizontal_fraction,
                              layer_.horizontal_offset, width - tile_width);
    const double top = place(layer_.vertical_edge == kBottom, layer_.vertical_fraction,
                             layer_.vertical_offset, height - tile_height);
    const bool repeats_across = layer_.repeat_mode == 0 || layer_.repeat_mode == 1;
    const bool repeats_down = layer_.repeat_mode == 0 || layer_.repeat_mode == 2;
    const Tiles across(box.left, box.right, box.left + left, tile_width, repeats_across);
    const Tiles down(box.top, box.bottom, box.top + top, tile_height, repeats_down);
    if (across.IsEmpty() || down.IsEmpty()) return;

    const ui::Ref<ui::Gradient> gradient = Shader(tile_width, tile_height);
    const ui::Rect tile{-across.beyond, -down.beyond, tile_width + across.beyond,
                        tile_height + down.beyond};
    ui::Canvas_save(canvas);
    ui::Canvas_clipRect(canvas, {across.start, down.start, across.end, down.end}, 1, true);
    for (double y = down.first; y <= down.end; y += down.step) {
      for (double x = across.first; x <= across.end; x += across.step) {
        ui::Canvas_save(canvas);
        ui::Canvas_translate(canvas, x, y);
        Fill(canvas, tile, gradient, false);
        ui::Canvas_restore(canvas);
      }
    }
    ui::Canvas_restore(canvas);
  }

 private:
  static constexpr double kThinnestTile = 1;
  static constexpr uint8_t kRight = 3, kBottom = 4;

  // One direction. Between soft edges of tiles one would see seams, so theirs are hard and all lie
  // beyond the part of the box that they fill, but for those where two meet.
  struct Tiles {
    double start, end;  // of that part
    double first, step;
    double beyond = 0;  // how much a tile is larger on either side

    Tiles(double box_start, double box_end, double tile, double size, bool repeats)
        : start(box_start), end(box_end), first(tile), step(size) {
      if (repeats) {
        const double past_edge = std::fmod(tile - start, size);  // Exact, however far it lies.
        first = start + past_edge - (past_edge > 0 ? size : 0);
      } else {
        start = std::max(start, tile);
        end = std::min(end, tile + size);
      }
      constexpr double kRounding = 1e-3;
      if (first <= start && first + size + kRounding >= end) {
        beyond = size;
        step = std::numeric_limits<double>::infinity();
      } else {
        first -= size;
      }
    }
    bool IsEmpty() const { return !(start < end); }
  };

  // The line goes through the centre, so far that the corners get the first and the last colour.
  ui::Ref<ui::Gradient> Shader(double width, double height) const {
    const double x = std::sin(angle_), y = -std::cos(angle_);
    const double length = std::abs(width * x) + std::abs(height * y);
    Stops stops = stops_;
    for (size_t i = 0; i < stops.places.size(); ++i) {
      const double points = amounts_[i].value / (length > 0 ? length : 1);
      stops.places[i] = static_cast<float>(amounts_[i].percent ? amounts_[i].value : points);
    }
    double start, end;
    const ui::Colors colors = stops.Fit(start, end);
    const auto at = [&](double part) {
      const double way = (part - 0.5) * length;
      return ui::Point{width / 2 + x * way, height / 2 + y * way};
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
  RadialGradient(Colors colors, Floats stops, Amount x, Amount y, uint8_t size_mode, double radius)
      : CentralGradient(colors, stops, x, y), size_mode_(size_mode), radius_(radius) {}

  void Paint(ui::Ref<ui::Canvas> canvas, const ui::Rect& box) const override {
    const ui::Point center = Center(box);
    double start, end;
    const ui::Colors colors = stops_.Fit(start, end);
    const double radius = std::max(Radius(box, center), 1e-3);
    const ui::Ref<ui::Gradient> gradient = NewGradient();
    ui::Gradient_initTwoPointConical(gradient, center, std::max(0.0, start * radius), center,
                                     end * radius, colors, {});
    Fill(canvas, box, gradient);
  }

 private:
  double Radius(const ui::Rect& box, ui::Point center) const {
    enum { kFarthestCorner, kClosestSide, kClosestCorner, kFarthestSide, kGiven };
    if (size_mode_ == kGiven) return radius_;
    const double left = std::abs(center.x - box.left), right = std::abs(box.right - center.x);
    const double top = std::abs(center.y - box.top), bottom = std::abs(box.bottom - center.y);
    const double near_x = std::min(left, right), far_x = std::max(left, right);
    const double near_y = std::min(top, bottom), far_y = std::max(top, bottom);
    switch (size_mode_) {
      case kClosestSide:
        return std::min(near_x, near_y);
      case kFarthestSide:
        return std::max(far_x, far_y);
      case kClosestCorner:
        return std::hypot(near_x, near_y);
      default:
        return std::hypot(far_x, far_y);
    }
  }

  const uint8_t size_mode_;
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

void DeclareGradients(Slots& slots) {
  slots.On<Slot::kCreateLinearGradient,
           [](Colors colors, Amounts stops, const ImageLayer& layer, double angle) {
             return std::make_unique<LinearGradient>(colors, stops, layer, angle);
           }>();
  slots.On<Slot::kCreateRadialGradient,
           [](Colors colors, Floats stops, Amount x, Amount y, uint8_t size_mode, double radius) {
             return std::make_unique<RadialGradient>(colors, stops, x, y, size_mode, radius);
           }>();
  slots.On<Slot::kCreateConicGradient,
           [](Colors colors, Floats stops, Amount x, Amount y, double start_angle) {
             return std::make_unique<ConicGradient>(colors, stops, x, y, start_angle);
           }>();
}

}  // namespace framework
