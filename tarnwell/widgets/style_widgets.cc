/*
 * Turns a node's computed style into the values that the framework's slots take for opacity,
 * filters and clipping. Each Mount wraps the object of the first child, and each Send method tells
 * a mounted object the values anew. Both read the style through the same helpers, so a change that
 * comes before the mount needs no record: Send does nothing then, and Mount finds the new style.
 */
#include "tarnwell/widgets/style_widgets.h"

#include <algorithm>

#include "tarnwell/common/calculation_value.h"
#include "tarnwell/common/line_width.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/widgets/yg_connector.h"

namespace tarnwell {

Amount AmountOf(const Length& length) {
  if (length.IsCalculated()) {
    const PixelsAndPercent sum = length.AsCalculationValue()->pixels_and_percent();
    // Only a sum with a percent part needs both numbers: calc(50% - 2px) keeps -2 pixels beside
    // its percentage. One without goes on to the plain case below.
    if (sum.percent != 0) return {sum.percent, true, sum.pixels};
  }
  return {length.GetValue(), length.kind() == Length::Kind::Percent};
}

CornerRadii RadiiOf(const ComputedStyle& style) {
  const auto pair = [](const OffsetLength& radius) {
    return RadiusPair{AmountOf(radius.x), AmountOf(radius.y)};
  };
  const BorderData& border = style.surround().border;
  // The lower corners go left before right, not clockwise as in CSS.
  return {pair(border.top_left_radius), pair(border.top_right_radius),
          pair(border.bottom_left_radius), pair(border.bottom_right_radius)};
}

// --- Opacity ---

namespace {
double OpacityOf(const ComputedStyle& style) {
  // A number out of range is cut: 1.5 is sent as 1, and -0.2 as 0.
  return std::clamp(style.non_inherited().opacity, 0.f, 1.f);
}
}  // namespace

Dart_Handle Opacity::Mount() {
  return slots().Call<Slot::kMountOpacity>(FirstChildObject(), OpacityOf(style()));
}

void Opacity::SendOpacity() const {
  if (IsMounted()) slots().Call<Slot::kUpdateOpacity>(object(), OpacityOf(style()));
}

// --- Filters: the framework takes the first function of a list ---

namespace {

struct Filter {
  FilterType type = FilterType::kNone;
  double amount = 0;
};

Filter FilterOf(const FilterOperations& filter) {
  // An empty list is a value too: kNone with 0 is what a mounted object hears when its filter goes
  // away.
  if (filter.operations.empty()) return {};
  const FilterOperation& first = *filter.operations.front();
  const FilterType type = first.GetType();
  if (type == FilterType::kBlur) {
    return {type, static_cast<const BlurFilterOperation&>(first).std_deviation().GetValue()};
  }
  // What isn't a blur is cast without a check, so a type whose class isn't AmountFilterOperation
  // needs a branch above.
  return {type, static_cast<const AmountFilterOperation&>(first).amount()};
}

}  // namespace

Dart_Handle FilterWidget::Mount() {
  const Filter filter = FilterOf(style().non_inherited().filter);
  return slots().Call<Slot::kMountFilter>(filter.type, FirstChildObject(), filter.amount);
}

void FilterWidget::SendFilter() const {
  if (!IsMounted()) return;
  const Filter filter = FilterOf(style().non_inherited().filter);
  slots().Call<Slot::kUpdateFilter>(object(), filter.type, filter.amount);
}

Dart_Handle BackdropFilter::Mount() {
  const Filter filter = FilterOf(style().non_inherited().backdrop_filter);
  return slots().Call<Slot::kMountBackdropFilter>(filter.type, filter.amount, RadiiOf(style()),
                                                  FirstChildObject());
}

void BackdropFilter::SendFilter() const {
  if (!IsMounted()) return;
  const Filter filter = FilterOf(style().non_inherited().backdrop_filter);
  // Radii go before the filter: at kNone the tests' recorder drops both, and radii sent afterwards
  // would stay behind alone.
  slots().Call<Slot::kUpdateBackdropFilterRadius>(object(), RadiiOf(style()));
  slots().Call<Slot::kUpdateBackdropFilter>(object(), filter.type, filter.amount);
}

// --- Clip ---

namespace {
EdgeInsets BorderWidthsOf(const Widget& widget) {
  const ComputedStyle& style = widget.style();
  const double ratio = widget.surroundings().window.data->metrics().device_pixel_ratio;
  const auto width = [ratio](const Length& length) { return LineWidth(length.GetValue(), ratio); };
  // Left, top, right, bottom, as EdgeInsets has them; CSS begins at the top.
  return {width(style.GetBorderLeftWidth()), width(style.GetBorderTopWidth()),
          width(style.GetBorderRightWidth()), width(style.GetBorderBottomWidth())};
}
}  // namespace

bool ClipRRect::IsDisabled() const {
  return style().non_inherited().overflow == OverflowType::kVisible;
}

Dart_Handle ClipRRect::Mount() {
  return slots().Call<Slot::kMountClipRRect>(IsDisabled(), RadiiOf(style()), BorderWidthsOf(*this),
                                             FirstChildObject());
}

void ClipRRect::OnMounted() {
  // Only a mounted connector has an object that can be told of the clip.
  if (const YGConnector* connector = chain()->connector(); connector && connector->IsMounted()) {
    slots().Call<Slot::kSetConnectorClip>(connector->object(), object());
  }
}

void ClipRRect::SendClip() const {
  if (!IsMounted()) return;
  if (IsDisabled()) {
    slots().Call<Slot::kDisableClipRRect>(object());
  } else {
    // Both are sent even if just one has changed, because the clip may have been disabled until
    // now.
    slots().Call<Slot::kUpdateClipRRectRadius>(object(), RadiiOf(style()));
    slots().Call<Slot::kUpdateClipRRectBorderWidth>(object(), BorderWidthsOf(*this));
  }
}

}  // namespace tarnwell
