/*
 * Translates the computed style of a box into calls to the framework's slots. Mount() sends the
 * whole decoration at once; after that, the Send methods pass on single parts as they change.
 * Before mounting they do nothing, since Mount() reads the current style anyway. The flags
 * has_gradient_ and has_mask_gradient_ remember what the last call found, so that a later one can
 * tell whether a gradient has gone.
 */
#include "tarnwell/widgets/decorated_box.h"

#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "tarnwell/base/logging.h"
#include "tarnwell/common/calculation_value.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/widgets/background_layer.h"
#include "tarnwell/widgets/style_widgets.h"

namespace tarnwell {

namespace {

Amount SizeAmount(const Length& length) {
  // Amount{-1} stands for auto.
  return length.kind() == Length::Kind::Auto ? Amount{-1} : AmountOf(length);
}

void SetPosition(const EdgeOffset& position, double& fraction, double& offset) {
  // Read as a calculation, so that an offset mixing percent and pixels keeps both parts.
  const PixelsAndPercent sum = position.offset.AsCalculationValue()->pixels_and_percent();
  fraction = sum.percent;
  offset = sum.pixels;
}

ImageLayer ImageLayerOf(const BackgroundLayer& layer) {
  ImageLayer result;
  // Without an image the layer keeps its defaults, and its other pointers, null in that case,
  // aren't touched.
  if (!layer.image) return result;
  // For a gradient the source stays empty, while repeat, size and position are still filled in.
  // CreateGradient() relies on that.
  if (const auto* url = std::get_if<std::string>(layer.image)) result.source = *url;
  result.repeat_mode = layer.repeat;
  // The size is either a pair of lengths or a keyword. With a keyword, width and height keep their
  // defaults.
  if (const auto* size = std::get_if<OffsetLength>(layer.size)) {
    result.width = SizeAmount(size->x);
    result.height = SizeAmount(size->y);
  } else {
    result.size_mode = std::get<BoxFit>(*layer.size);
  }
  result.horizontal_edge =
      layer.x->edge == CSSValueID::kLeft ? ImageEdge::kLeft : ImageEdge::kRight;
  result.vertical_edge = layer.y->edge == CSSValueID::kTop ? ImageEdge::kTop : ImageEdge::kBottom;
  SetPosition(*layer.x, result.horizontal_fraction, result.horizontal_offset);
  SetPosition(*layer.y, result.vertical_fraction, result.vertical_offset);
  return result;
}

Border BorderOf(const ComputedStyle& style) {
  // The width comes from the style's getters and not from the side, because the two can differ: a
  // border without a style has no width, whatever was declared.
  const auto line = [](const BorderSide& side, const Length& used_width) {
    return BorderLine{side.color, used_width.GetValue(), side.style};
  };
  const BorderData& border = style.surround().border;
  return {line(border.left, style.GetBorderLeftWidth()),
          line(border.top, style.GetBorderTopWidth()),
          line(border.right, style.GetBorderRightWidth()),
          line(border.bottom, style.GetBorderBottomWidth())};
}

TopLayer TopLayerOf(const ComputedStyle& style) {
  // The first image is the upper one. Anything but a URL there, even no image at all, gives
  // kGradient.
  return IsUrl(style.background().image.first) ? TopLayer::kImage : TopLayer::kGradient;
}

bool HasMaskImage(const ComputedStyle& style) {
  return FindLayer(style.mask(), &IsUrl).image != nullptr;
}

// A stop for each colour, or none at all.
template <typename Stops, typename Colors>
bool HasAllStops(const Stops& stops, const Colors& colors) {
  // Three colours with two stops count as having none; the callers then send an empty list.
  return stops.size() == colors.size();
}

}  // namespace

Dart_Handle DecoratedBox::Mount() {
  const ComputedStyle& style = this->style();
  const BoxDecoration decoration{.background = style.background().color,
                                 .top_layer = TopLayerOf(style),
                                 .has_mask_image = HasMaskImage(style),
                                 .border = BorderOf(style),
                                 .radii = RadiiOf(style),
                                 .image = ImageLayerOf(FindLayer(style.background(), &IsUrl))};
  // Remembered for SendBackgroundImage(), which must know later whether there is a gradient to
  // clear.
  has_gradient_ = FindLayer(style.background(), &IsGradient).image;
  has_mask_gradient_ = FindLayer(style.mask(), &IsGradient).image;
  UpdatePainters();
  return slots().Call<Slot::kMountDecoratedBox>(this, decoration, CreateGradient(),
                                                CreateBoxShadows(), Handlers(), FirstChildObject());
}

void DecoratedBox::SendBorder() const {
  // All four sides go out together, even if one has changed.
  if (IsMounted()) slots().Call<Slot::kUpdateBorder>(object(), BorderOf(style()));
}

void DecoratedBox::SendRadius(Corner corner) const {
  if (!IsMounted()) return;
  const CornerRadii radii = RadiiOf(style());
  // Refers into the local `radii`, so it must not be used beyond this call. Any corner not named
  // here is taken for the bottom right one.
  const RadiusPair& radius = corner == Corner::kTopLeft      ? radii.top_left
                             : corner == Corner::kTopRight   ? radii.top_right
                             : corner == Corner::kBottomLeft ? radii.bottom_left
                                                             : radii.bottom_right;
  slots().Call<Slot::kUpdateBorderRadius>(object(), corner, radius.x, radius.y);
}

void DecoratedBox::SendBoxShadow() const {
  if (IsMounted()) slots().Call<Slot::kUpdateBoxShadows>(object(), CreateBoxShadows());
}

void DecoratedBox::SendBackgroundColor() const {
  if (!IsMounted()) return;
  slots().Call<Slot::kUpdateBackgroundColor>(object(), style().background().color);
}

void DecoratedBox::SendBackgroundImage() {
  if (!IsMounted()) return;
  // Read before the flag is overwritten. Clearing is sent just for the step from a gradient to
  // none; from one gradient to another, the new one is sent.
  const bool had_gradient = has_gradient_;
  has_gradient_ = FindLayer(style().background(), &IsGradient).image;
  if (has_gradient_) {
    slots().Call<Slot::kUpdateBackgroundGradient>(object(), CreateGradient());
  } else if (had_gradient) {
    slots().Call<Slot::kClearBackgroundGradient>(object());
  }
  // Sent in every case, because the order of the layers can change while the gradient stays the
  // same.
  slots().Call<Slot::kUpdateBackgroundImageLayerMode>(object(), TopLayerOf(style()));
  UpdatePainters();
  // Tested after UpdatePainters(), so that it is the painter for the new style that counts.
  if (background_painter_) MarkImageChanged();
}

void DecoratedBox::SendMaskImage() {
  if (!IsMounted()) return;
  const BackgroundImageDatum* gradient = FindLayer(style().mask(), &IsGradient).image;
  const bool had_gradient = std::exchange(has_mask_gradient_, gradient != nullptr);
  if (gradient && std::holds_alternative<LinearGradient>(*gradient)) {
    TARNWELL_LOG(kError) << "Not implemented in: "
                         << "void tarnwell::DecoratedBox::ApplyMaskLinearGradient()";
  } else if (gradient && std::holds_alternative<RadialGradient>(*gradient)) {
    TARNWELL_LOG(kError) << "Not implemented in: "
                         << "void tarnwell::DecoratedBox::ApplyMaskRadialGradient()";
  } else if (had_gradient && !gradient) {
    TARNWELL_LOG(kError) << "Not implemented in: "
                         << "void tarnwell::DecoratedBox::ClearMaskGradient()";
  }
  slots().Call<Slot::kUpdateMaskImage>(object(), HasMaskImage(style()));
  UpdatePainters();
  SendMaskReady();
}

// The framework paints the last one of its list on top, styles the first one.
ListOrNull DecoratedBox::CreateBoxShadows() const {
  const std::vector<ShadowData>& shadows = style().non_inherited().box_shadow;
  if (shadows.empty()) return Dart_Null_DL();
  const List list = Dart_NewList_DL(static_cast<intptr_t>(shadows.size()));
  // Counts down to reverse the order: of three shadows, the first goes to index 2 and the last to
  // index 0. The list is filled completely, as it has one place for each shadow.
  intptr_t index = static_cast<intptr_t>(shadows.size());
  for (const ShadowData& shadow : shadows) {
    const Object object = slots().Call<Slot::kCreateBoxShadow>(
        shadow.is_current_color ? style().inherited().color : shadow.color, shadow.inset,
        shadow.offset.x.GetValue(), shadow.offset.y.GetValue(), shadow.blur.GetValue(),
        shadow.spread.GetValue());
    Dart_ListSetAt_DL(list, --index, object);
  }
  return list;
}

ObjectOrNull DecoratedBox::CreateGradient() const {
  // Of two gradients, the second one is sent, as FindLayer() looks there first.
  const BackgroundLayer layer = FindLayer(style().background(), &IsGradient);
  if (!layer.image) return Dart_Null_DL();

  if (const auto* linear = std::get_if<LinearGradient>(layer.image)) {
    std::vector<Amount> stops;
    // Linear stops are sent as amounts, while the radial and conic gradients below send theirs as
    // floats.
    if (HasAllStops(linear->stops, linear->colors)) {
      for (const Length& stop : linear->stops) stops.push_back(AmountOf(stop));
    }
    return slots().Call<Slot::kCreateLinearGradient>(linear->colors, stops, ImageLayerOf(layer),
                                                     linear->angle);
  }
  if (const auto* radial = std::get_if<RadialGradient>(layer.image)) {
    const bool has_stops = HasAllStops(radial->stops, radial->colors);
    return slots().Call<Slot::kCreateRadialGradient>(
        radial->colors, has_stops ? Floats(radial->stops) : Floats(), AmountOf(radial->center.x),
        AmountOf(radial->center.y), radial->size, radial->radius);
  }
  // IsGradient() has ruled out a URL and no image, and the branches above have returned for linear
  // and radial. A new kind of gradient needs its own branch before this, for std::get throws on
  // any other type.
  const auto& conic = std::get<ConicGradient>(*layer.image);
  const bool has_stops = HasAllStops(conic.stops, conic.colors);
  return slots().Call<Slot::kCreateConicGradient>(
      conic.colors, has_stops ? Floats(conic.stops) : Floats(), AmountOf(conic.center.x),
      AmountOf(conic.center.y), conic.angle);
}

}  // namespace tarnwell
