/*
 * Finds the value between two values of a style, with an overload for each type. Numbers are mixed
 * by Between; composite values call the overloads for their parts and give up as a whole if one
 * part has no way. Lists of unequal length are treated differently: shadows are filled up with
 * invisible ones, filters refuse, and transforms blend the surplus functions with nothing or merge
 * the rest into one operation. Transforms fall back to the nearer end where blending fails.
 */
#include "tarnwell/animation/css/interpolable_value.h"

#include <algorithm>
#include <cmath>

#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/common/calculation_value.h"

namespace tarnwell {

using base::MakeRefCounted;

namespace {

// Weighs both ends instead of adding a part of the difference, so finite ends are met exactly at 0
// and 1. Beyond them it goes on: from 10 to 20 at 1.2 gives 22.
double Between(double from, double to, double progress) {
  return from * (1 - progress) + to * progress;
}

// Whether it's a number of pixels, a part of something, or both.
bool IsAmount(const Length& length) {
  return length.kind() == Length::Kind::Fixed || length.kind() == Length::Kind::Percent ||
         length.IsCalculated();
}

// Measured from the left or the upper edge.
EdgeOffset FromNearEdge(const EdgeOffset& position) {
  const bool is_far = position.edge == CSSValueID::kRight || position.edge == CSSValueID::kBottom;
  if (!is_far) return position;
  const CSSValueID edge =
      position.edge == CSSValueID::kRight ? CSSValueID::kLeft : CSSValueID::kTop;
  // Percentages are parts of 1 here. The offset is taken from the whole: 10px + 20% from the right
  // is -10px + 80% from the left. This needs an offset for which IsAmount holds, which the caller
  // checks.
  const PixelsAndPercent offset = position.offset.AsCalculationValue()->pixels_and_percent();
  if (offset.pixels == 0) return {edge, Length::Percent(1 - offset.percent)};
  return {edge, Length(MakeRefCounted<CalculationValue>(
                    PixelsAndPercent{-offset.pixels, 1 - offset.percent}))};
}

// What a shadow grows out of where the other list has none.
ShadowData Unseen(const ShadowData& shadow) {
  // Takes away the alpha but keeps red, green and blue: the channels are mixed one by one, so
  // black here would darken the shadow on its way. `inset` is copied because lists with differing
  // insets are refused.
  return {.is_current_color = shadow.is_current_color,
          .color = Color(shadow.color.argb() & 0xFFFFFF),
          .inset = shadow.inset};
}

base::RefPtr<const FilterOperation> InterpolateFilter(const FilterOperation& from,
                                                      const FilterOperation& to, double progress) {
  if (!from.IsSameType(to)) return nullptr;
  if (to.GetType() == FilterType::kBlur) {
    auto deviation =
        Interpolate(static_cast<const BlurFilterOperation&>(from).std_deviation(),
                    static_cast<const BlurFilterOperation&>(to).std_deviation(), progress);
    if (!deviation) return nullptr;
    return MakeRefCounted<BlurFilterOperation>(std::move(*deviation));
  }
  // Whatever isn't a blur is cast to AmountFilterOperation unchecked, so a filter type without an
  // amount needs a branch of its own above.
  const double amount = Between(static_cast<const AmountFilterOperation&>(from).amount(),
                                static_cast<const AmountFilterOperation&>(to).amount(), progress);
  switch (to.GetType()) {
    case FilterType::kBrightness:
    case FilterType::kContrast:
    case FilterType::kInvert:
    case FilterType::kOpacity:
      return MakeRefCounted<BasicComponentTransferFilterOperation>(amount, to.GetType());
    default:
      return MakeRefCounted<BasicColorMatrixFilterOperation>(amount, to.GetType());
  }
}

// The first position where the two lists have functions of different kinds.
size_t MatchingPrefix(const TransformOperations& from, const TransformOperations& to) {
  const auto is_same_kind = [](const auto& a, const auto& b) {
    return a->PrimitiveType() == b->PrimitiveType();
  };
  // A list that merely ends early matches up to the end of the longer one: translate, rotate
  // against translate gives 2, but translate, rotate against translate, scale gives 1.
  const auto [a, b] = std::ranges::mismatch(from.operations, to.operations, is_same_kind);
  if (a != from.operations.end() && b != to.operations.end()) return a - from.operations.begin();
  return std::max(from.operations.size(), to.operations.size());
}

// What the two lists have from `start` on, as one matrix. Null: one of them can't be turned back.
TransformOperationPtr InterpolateRest(const TransformOperations& from,
                                      const TransformOperations& to, size_t start,
                                      double progress) {
  // The matrices below are made with an empty Size, which would be wrong for functions that depend
  // on the box. These get an operation that takes both lists, the start and the progress instead.
  if (from.BoxSizeDependencies(start) || to.BoxSizeDependencies(start)) {
    return InterpolatedTransformOperation::Create(from, to, static_cast<int32_t>(start), progress);
  }
  TransformationMatrix from_matrix, to_matrix;
  from.Apply(from_matrix, Size(), start);
  to.Apply(to_matrix, Size(), start);
  // A scale to 0, for example, has no inverse. The caller then jumps from one list to the other.
  if (!from_matrix.IsInvertible() || !to_matrix.IsInvertible()) return nullptr;
  to_matrix.Blend(from_matrix, progress);
  return MakeRefCounted<Matrix3DTransformOperation>(to_matrix);
}

template <typename... Forms>
std::optional<std::variant<Forms...>> InterpolateForms(const std::variant<Forms...>& from,
                                                       const std::variant<Forms...>& to,
                                                       double progress) {
  // Equal values pass even if their form has no Interpolate of its own.
  if (from == to) return to;
  if (from.index() != to.index()) return std::nullopt;
  // Both hold the same alternative by now, so std::get finds it in `from`. For a form that can't
  // be interpolated, just the refusal is compiled.
  return std::visit(
      [&]<typename T>(const T& end) -> std::optional<std::variant<Forms...>> {
        if constexpr (InterpolableValue<T>) {
          auto value = Interpolate(std::get<T>(from), end, progress);
          if (value) return std::move(*value);
        }
        return std::nullopt;
      },
      to);
}

}  // namespace

std::optional<float> Interpolate(float from, float to, double progress) {
  return static_cast<float>(Between(from, to, progress));
}

std::optional<int32_t> Interpolate(int32_t from, int32_t to, double progress) {
  return base::SaturatedCast<int32_t>(Between(from, to, progress));
}

std::optional<Color> Interpolate(Color from, Color to, double progress) {
  // Easings that overshoot mustn't turn light red into black.
  const auto channel = [&](uint8_t from, uint8_t to) {
    // Clamped before the cast, which would wrap around: 260 would become 4.
    return static_cast<uint8_t>(std::lround(std::clamp(Between(from, to, progress), 0.0, 255.0)));
  };
  const uint8_t alpha = channel(from.alpha(), to.alpha());
  // Colours that can't be seen all become the same one, whatever their other channels.
  if (alpha == 0) return kTransparent;
  return Color::FromARGB(alpha, channel(from.red(), to.red()), channel(from.green(), to.green()),
                         channel(from.blue(), to.blue()));
}

std::optional<Visibility> Interpolate(Visibility from, Visibility to, double progress) {
  // Between the ends the visible side wins: visible to hidden stays visible until 1, and hidden to
  // visible switches right after 0. If neither is visible, `from` lasts until 1. Progress beyond
  // the ends counts as the end.
  if (progress <= 0) return from;
  return progress >= 1 || to == Visibility::kVisible ? to : from;
}

std::optional<Length> Interpolate(const Length& from, const Length& to, double progress) {
  // Pixels and percentages can be mixed with each other. Any other kind of length has a way only
  // to its equal.
  if (IsAmount(from) && IsAmount(to)) return to.Blend(from, progress);
  if (from == to) return to;
  return std::nullopt;
}

std::optional<OffsetLength> Interpolate(const OffsetLength& from, const OffsetLength& to,
                                        double progress) {
  auto x = Interpolate(from.x, to.x, progress);
  auto y = Interpolate(from.y, to.y, progress);
  if (!x || !y) return std::nullopt;
  return OffsetLength{std::move(*x), std::move(*y)};
}

std::optional<EdgeOffset> Interpolate(const EdgeOffset& from, const EdgeOffset& to,
                                      double progress) {
  // From right 10px to left 20px, the start becomes left 100% - 10px, and half way is left 50% +
  // 5px. If both have the same edge, they keep it and skip this.
  if (from.edge != to.edge && IsAmount(from.offset) && IsAmount(to.offset)) {
    const EdgeOffset near_from = FromNearEdge(from), near_to = FromNearEdge(to);
    return EdgeOffset{near_to.edge, near_to.offset.Blend(near_from.offset, progress)};
  }
  auto offset = Interpolate(from.offset, to.offset, progress);
  // Different edges get here if one of the offsets isn't an amount. They are refused even if the
  // offsets are equal.
  if (!offset || from.edge != to.edge) return std::nullopt;
  return EdgeOffset{to.edge, std::move(*offset)};
}

std::optional<std::vector<ShadowData>> Interpolate(const std::vector<ShadowData>& from,
                                                   const std::vector<ShadowData>& to,
                                                   double progress) {
  std::vector<ShadowData> result;
  // The shorter list is filled up at its end, so surplus shadows fade in or out where they are.
  // Two empty lists give an empty list, not a refusal.
  for (size_t i = 0; i < std::max(from.size(), to.size()); ++i) {
    const ShadowData start = i < from.size() ? from[i] : Unseen(to[i]);
    const ShadowData end = i < to.size() ? to[i] : Unseen(from[i]);
    auto offset = Interpolate(start.offset, end.offset, progress);
    auto blur = Interpolate(start.blur, end.blur, progress);
    auto spread = Interpolate(start.spread, end.spread, progress);
    // A single pair without a way refuses the whole list.
    if (start.inset != end.inset || !offset || !blur || !spread) return std::nullopt;
    // On the way between the current colour and another one, the result is neither, so the flag
    // needs both ends.
    result.push_back({.is_current_color = start.is_current_color && end.is_current_color,
                      .color = *Interpolate(start.color, end.color, progress),
                      .offset = std::move(*offset),
                      .blur = std::move(*blur),
                      .spread = std::move(*spread),
                      .inset = end.inset});
  }
  return result;
}

std::optional<FilterOperations> Interpolate(const FilterOperations& from,
                                            const FilterOperations& to, double progress) {
  if (from.operations.size() != to.operations.size()) return std::nullopt;
  FilterOperations result;
  for (size_t i = 0; i < to.operations.size(); ++i) {
    result.operations.push_back(
        InterpolateFilter(*from.operations[i], *to.operations[i], progress));
    // A null operation mustn't remain in a list that is returned, so one failed pair ends it all.
    if (!result.operations.back()) return std::nullopt;
  }
  return result;
}

std::optional<TransformOperations> Interpolate(const TransformOperations& from,
                                               const TransformOperations& to, double progress) {
  if (from == to) return to;
  // The way out if something can't be blended: the whole list jumps at 0.5, not just the function
  // concerned.
  const TransformOperations& nearer = progress < 0.5 ? from : to;
  const size_t size = std::max(from.operations.size(), to.operations.size());
  const size_t matching = MatchingPrefix(from, to);
  TransformOperations result;
  for (size_t i = 0; i < matching; ++i) {
    // Past the end of the shorter list this is null, and BlendPair gets the other list's function
    // alone.
    const auto at = [i](const TransformOperations& list) {
      return i < list.operations.size() ? list.operations[i].get() : nullptr;
    };
    result.operations.push_back(TransformOperations::BlendPair(at(from), at(to), progress));
    if (!result.operations.back()) return nearer;
  }
  // Here both lists have a function at `matching`, of different kinds. From translate, rotate to
  // translate, scale, the result is the blended translate and one operation for the rest.
  if (matching < size) {
    result.operations.push_back(InterpolateRest(from, to, matching, progress));
    if (!result.operations.back()) return nearer;
  }
  return result;
}

std::optional<LineHeight> Interpolate(const LineHeight& from, const LineHeight& to,
                                      double progress) {
  return InterpolateForms(from, to, progress);
}

std::optional<BackgroundSize> Interpolate(const BackgroundSize& from, const BackgroundSize& to,
                                          double progress) {
  return InterpolateForms(from, to, progress);
}

}  // namespace tarnwell
