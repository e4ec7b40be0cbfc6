/*
 * Turns one filter function into engine layers, either over a child or over what lies behind it. A
 * Filter holds a type and an amount and yields a blur or a table of colour factors; whatever gives
 * neither, such as a blur of 0, adds no filter layer. RenderFilter pushes its layer in PushLayer,
 * while RenderBackdropFilter pushes and closes its own in AddLayers before the child's layers are
 * added. DeclareFilters ties both to the slots that create and update them.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "framework/box/box_shape.h"
#include "framework/render/render_object.h"

namespace framework {

namespace {

// One function of a stylesheet's filter list.
class Filter {
 public:
  // Infinite and NaN amounts become 0 here. The Set methods build a new Filter through here too,
  // so the arithmetic below sees finite amounts only.
  Filter(FilterType type, double amount)
      : type_(type), amount_(std::isfinite(amount) ? amount : 0) {}

  bool IsBlur() const { return type_ == FilterType::kBlur && amount_ > 0; }
  // Beyond the pixels to which a blur spreads one.
  float Spread() const { return IsBlur() ? static_cast<float>(3 * amount_ + 3) : 0; }

  // Around a box nothing is seen; around the window more of the same.
  ui::Ref<ui::ImageFilter> Blur(engine::DlTileMode around = engine::DlTileMode::kDecal) const {
    const auto filter = ui::Make<ui::ImageFilter>();
    ui::ImageFilter_Create(filter);
    ui::ImageFilter_initBlur(filter, amount_, amount_, around);
    return filter;
  }

  // Factors for red, green, blue and alpha and an offset in units of 255, for each of them.
  using Table = std::array<float, 20>;
  std::optional<Table> Colors() const {
    // `part` is what stays of the original: an amount of 0.3 gives 0.7. It is held within 0 and 1,
    // while brightness, contrast and saturate use `a`, which has no upper limit.
    const double a = amount_, part = 1 - std::clamp(amount_, 0.0, 1.0);
    switch (type_) {
      case FilterType::kBrightness:
        return Scaled(std::max(a, 0.0), 0);
      case FilterType::kContrast:
        // The offset keeps middle grey in place: an amount of 2 gives factor 2 and offset -0.5, so
        // 127.5 becomes 255 - 127.5 = 127.5.
        return Scaled(std::max(a, 0.0), 0.5 - 0.5 * std::max(a, 0.0));
      case FilterType::kInvert:
        // An amount of 1 gives factor -1 and offset 1, which swaps 0 and 255; 0.5 gives factor 0
        // and turns everything to middle grey.
        return Scaled(1 - 2 * (1 - part), 1 - part);
      case FilterType::kOpacity: {
        Table table = Scaled(1, 0);
        table[18] = static_cast<float>(1 - part);
        return table;
      }
      case FilterType::kSaturate:
        return Mixed(Saturation(std::max(a, 0.0)));
      case FilterType::kGrayscale:
        // An amount of 1 leaves a part of 0, with which all three rows hold the same weights.
        return Mixed(Saturation(part));
      case FilterType::kHueRotate:
        return Mixed(Rotation(a * std::numbers::pi / 180));
      case FilterType::kSepia:
        // A part of 1 gives the identity, as 0.393 + 0.607 = 1 and 0.769 - 0.769 = 0.
        return Mixed({0.393 + 0.607 * part, 0.769 - 0.769 * part, 0.189 - 0.189 * part,
                      0.349 - 0.349 * part, 0.686 + 0.314 * part, 0.168 - 0.168 * part,
                      0.272 - 0.272 * part, 0.534 - 0.534 * part, 0.131 + 0.869 * part});
      default:
        return std::nullopt;
    }
  }

  static ui::Ref<ui::ColorFilter> ToNative(const Table& table) {
    const auto filter = ui::Make<ui::ColorFilter>();
    ui::ColorFilter_Create(filter);
    ui::ColorFilter_initMatrix(filter, table);
    return filter;
  }
  static ui::Ref<ui::ImageFilter> Recoloring(const Table& table) {
    const auto filter = ui::Make<ui::ImageFilter>();
    ui::ImageFilter_Create(filter);
    ui::ImageFilter_initColorFilter(filter, ToNative(table));
    return filter;
  }

 private:
  using Matrix = std::array<double, 9>;

  // How bright the eye sees red, green and blue.
  static constexpr double kRed = 0.213, kGreen = 0.715, kBlue = 0.072;

  // `offset` is a share of the full range: 0.5 becomes 127.5 in the table. Alpha passes unchanged.
  static Table Scaled(double factor, double offset) {
    const auto f = static_cast<float>(factor), o = static_cast<float>(offset * 255);
    return {f, 0, 0, 0, o, 0, f, 0, 0, o, 0, 0, f, 0, o, 0, 0, 0, 1, 0};
  }
  // Spreads the nine factors over rows of five. Index 18 is row 3, column 3: without that 1, alpha
  // would become 0.
  static Table Mixed(const Matrix& m) {
    Table table{};
    for (int row = 0; row < 3; ++row) {
      for (int column = 0; column < 3; ++column) {
        table[row * 5 + column] = static_cast<float>(m[row * 3 + column]);
      }
    }
    table[18] = 1;
    return table;
  }
  static Matrix Saturation(double s) {
    const double r = kRed * (1 - s), g = kGreen * (1 - s), b = kBlue * (1 - s);
    return {r + s, g, b, r, g + s, b, r, g, b + s};
  }
  // Each row sums to 1 at every angle, because the factors of `c` and those of `s` cancel out
  // along it, as 0.143 + 0.14 - 0.283 = 0. So greys keep their value; a changed constant has to be
  // balanced within its row.
  static Matrix Rotation(double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    return {kRed + c * (1 - kRed) - s * kRed,     kGreen - c * kGreen - s * kGreen,
            kBlue - c * kBlue + s * (1 - kBlue),  kRed - c * kRed + s * 0.143,
            kGreen + c * (1 - kGreen) + s * 0.14, kBlue - c * kBlue - s * 0.283,
            kRed - c * kRed - s * (1 - kRed),     kGreen - c * kGreen + s * kGreen,
            kBlue + c * (1 - kBlue) + s * kBlue};
  }

  FilterType type_;
  double amount_;
};

}  // namespace

class RenderFilter final : public RenderObject {
 public:
  RenderFilter(FilterType type, double amount, RenderObject* child) : filter_(type, amount) {
    AdoptChild(child);
  }

  bool KeepsLayer() const override { return true; }
  // A blur smears what lies beyond the edge of what is seen, and beyond that of the content.
  engine::Rect SeenInside(const engine::Rect& seen) const override {
    return RenderObject::SeenInside(seen).Outset(filter_.Spread(), filter_.Spread());
  }
  engine::Rect FindReach() override {
    return RenderObject::FindReach().Outset(filter_.Spread(), filter_.Spread());
  }
  // The result is the number of layers pushed.
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override {
    if (filter_.IsBlur()) {
      ui::SceneBuilder_pushImageFilter(scene, ui::Make<ui::EngineLayer>(), filter_.Blur(), {0, 0});
      return 1;
    }
    const auto colors = filter_.Colors();
    if (!colors) return 0;
    ui::SceneBuilder_pushColorFilter(scene, ui::Make<ui::EngineLayer>(), Filter::ToNative(*colors));
    return 1;
  }

  void Set(FilterType type, double amount) {
    filter_ = {type, amount};
    MarkLayerChanged();
  }

 private:
  Filter filter_;
};

// Filters what lies behind the box, as far as its round outline reaches.
class RenderBackdropFilter final : public RenderObject {
 public:
  RenderBackdropFilter(FilterType type, double amount, const CornerRadii& radii,
                       RenderObject* child)
      : filter_(type, amount), radii_(radii) {
    AdoptChild(child);
  }

  bool KeepsLayer() const override { return true; }
  bool ShowsGround() const override { return true; }
  void AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen) override {
    // Comes before the child's layers, since a backdrop filter works on what the scene holds
    // already.
    if (IsVisible()) AddFilter(scene);
    RenderObject::AddLayers(scene, seen);
  }

  void Set(FilterType type, double amount) {
    filter_ = {type, amount};
    // The filter is added in AddLayers, not in PushLayer, so it is the content that is marked
    // here.
    MarkContentChanged();
  }
  void SetRadii(const CornerRadii& radii) {
    radii_ = radii;
    MarkContentChanged();
  }

 private:
  // What the box does to the things behind it fades with the box, whose opacity lies further in.
  double OpacityOfBox() const {
    const RenderObject* object = first_child();
    // Looks through one RenderFilter at most; the object after it tells the opacity.
    if (dynamic_cast<const RenderFilter*>(object)) object = object->first_child();
    return object ? object->Opacity() : 1;
  }
  static ui::Ref<ui::ImageFilter> Faded(ui::Ref<ui::ImageFilter> filter, double opacity) {
    // The filter runs first and the fade on its result, so at 0.5 the unfiltered ground shows half
    // through. kOpacity has a table for every amount, which is why it can be dereferenced
    // unchecked.
    const auto fade = Filter::Recoloring(*Filter(FilterType::kOpacity, opacity).Colors());
    const auto both = ui::Make<ui::ImageFilter>();
    ui::ImageFilter_Create(both);
    ui::ImageFilter_initComposeFilter(both, fade, filter);
    return both;
  }

  void AddFilter(ui::Ref<ui::SceneBuilder> scene) const {
    ui::Ref<ui::ImageFilter> filter;
    if (filter_.IsBlur()) {
      filter = filter_.Blur(engine::DlTileMode::kMirror);
    } else if (const auto colors = filter_.Colors()) {
      filter = Filter::Recoloring(*colors);
    } else {
      return;
    }
    const double opacity = OpacityOfBox();
    // Leaves before anything is pushed, so there is nothing to pop.
    if (opacity == 0) return;
    if (opacity < 1) filter = Faded(filter, opacity);
    // The clip limits the filter to the round outline. Both layers are popped while still empty,
    // so neither of them clips or filters the child that follows.
    ui::SceneBuilder_pushClipRRect(scene, ui::Make<ui::EngineLayer>(),
                                   BorderBox(PixelSize(), radii_), true);
    ui::SceneBuilder_pushBackdropFilter(scene, ui::Make<ui::EngineLayer>(), filter,
                                        engine::DlBlendMode::kSrcOver);
    ui::SceneBuilder_pop(scene);
    ui::SceneBuilder_pop(scene);
  }

  Filter filter_;
  CornerRadii radii_;
};

void DeclareFilters(Slots& slots) {
  // The child comes before the amount here, unlike in the slot for the backdrop.
  slots.On<Slot::kMountFilter, [](FilterType type, RenderObject* child, double amount) {
    return std::make_unique<RenderFilter>(type, amount, child);
  }>();
  slots.On<Slot::kUpdateFilter, &RenderFilter::Set>();
  slots.On<Slot::kMountBackdropFilter,
           [](FilterType type, double amount, const CornerRadii& radii, RenderObject* child) {
             return std::make_unique<RenderBackdropFilter>(type, amount, radii, child);
           }>();
  slots.On<Slot::kUpdateBackdropFilter, &RenderBackdropFilter::Set>();
  slots.On<Slot::kUpdateBackdropFilterRadius, &RenderBackdropFilter::SetRadii>();
}

}  // namespace framework
