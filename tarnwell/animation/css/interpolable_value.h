#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "tarnwell/base/color.h"
#include "tarnwell/common/filter_operations.h"
#include "tarnwell/common/length.h"
#include "tarnwell/common/transform_operations.h"
#include "tarnwell/css/style_types.h"

// The value at `progress` on the way from one value of a style to another: a function for each kind
// of value that has such a way. Easings may overshoot, so `progress` isn't limited to 0 to 1.
// Nothing: these two have no way between them.
namespace tarnwell {

std::optional<float> Interpolate(float from, float to, double progress);
std::optional<int32_t> Interpolate(int32_t from, int32_t to, double progress);
std::optional<Color> Interpolate(Color from, Color to, double progress);
// What is seen at one end is seen all the way.
std::optional<Visibility> Interpolate(Visibility from, Visibility to, double progress);
std::optional<Length> Interpolate(const Length& from, const Length& to, double progress);
std::optional<OffsetLength> Interpolate(const OffsetLength& from, const OffsetLength& to,
                                        double progress);
std::optional<EdgeOffset> Interpolate(const EdgeOffset& from, const EdgeOffset& to,
                                      double progress);
std::optional<std::vector<ShadowData>> Interpolate(const std::vector<ShadowData>& from,
                                                   const std::vector<ShadowData>& to,
                                                   double progress);
std::optional<FilterOperations> Interpolate(const FilterOperations& from,
                                            const FilterOperations& to, double progress);
// These always have one: at worst they jump half way.
std::optional<TransformOperations> Interpolate(const TransformOperations& from,
                                               const TransformOperations& to, double progress);

// Of two forms that a value can have: both have to be in the same.
std::optional<LineHeight> Interpolate(const LineHeight& from, const LineHeight& to,
                                      double progress);
std::optional<BackgroundSize> Interpolate(const BackgroundSize& from, const BackgroundSize& to,
                                          double progress);

template <typename T>
concept InterpolableValue = requires(const T& value) {
  { Interpolate(value, value, 0.5) } -> std::same_as<std::optional<T>>;
};

template <InterpolableValue T>
std::optional<Layers<T>> Interpolate(const Layers<T>& from, const Layers<T>& to, double progress) {
  auto first = Interpolate(from.first, to.first, progress);
  auto second = Interpolate(from.second, to.second, progress);
  if (!first || !second) return std::nullopt;
  return Layers<T>(std::move(*first), std::move(*second));
}

}  // namespace tarnwell
