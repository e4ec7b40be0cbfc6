/*
 * Resolves, blends and compares CSS lengths, and ties calculated ones to the table behind
 * CalcHandles(). A calculated Length holds only a handle; the table keeps the value, and copies
 * and destructors count references there. Such a value is either pixels plus percent or a still
 * unresolved expression. Resolve turns the second into the first, so it has to come before Blend,
 * which counts expressions as 0, and before FloatValueForLength, which does so for units such as
 * em.
 */
#include "tarnwell/common/length.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "tarnwell/base/logging.h"
#include "tarnwell/common/calculation_value.h"

namespace tarnwell {

using base::MakeRefCounted;
using base::RefPtr;

Length::Length(RefPtr<CalculationValue> value) : kind_(Kind::Calculated) {
  // Takes no extra reference: the one that the destructor gives back is the one that Insert starts
  // with.
  value_.handle = CalcHandles().Insert(std::move(value));
}

float Length::GetValue() const {
  // A base of 0 drops the percentage, so calc(100% - 20px) gives -20.
  return IsCalculated() ? GetCalculationValue().pixels_and_percent().Resolve(0) : value_.number;
}

Length Length::Resolve(const LengthConversionData& data) const {
  const float number = value_.number;
  switch (kind_) {
    case Kind::Undefined:
    case Kind::Fixed:
    case Kind::Auto:
      return *this;
    case Kind::Percent:
      return data.resolve_percentage ? Fixed(data.percentage_base * number) : *this;
    case Kind::Calculated: {
      const CalculationValue& value = GetCalculationValue();
      const std::optional<PixelsAndPercent> result =
          value.expression() ? value.expression()->ToPixelsAndPercent(data)
                             : value.pixels_and_percent();
      // An expression without a result, such as 10px * 10px, becomes 0. The kind stays Calculated,
      // since no other holds pixels and percent together.
      return Length(MakeRefCounted<CalculationValue>(result.value_or(PixelsAndPercent())));
    }
    case Kind::ViewportWidth:
      return Fixed(number * data.viewport_width);
    case Kind::ViewportHeight:
      return Fixed(number * data.viewport_height);
    case Kind::ViewportMin:
      return Fixed(number * std::min(data.viewport_height, data.viewport_width));
    case Kind::ViewportMax:
      return Fixed(number * std::max(data.viewport_height, data.viewport_width));
    case Kind::Em:
      return Fixed(number * data.font_size);
    case Kind::Rem:
      return Fixed(number * data.root_font_size);
    case Kind::SafeAreaInsetTop:
      return Fixed(data.safe_area_inset_top);
    case Kind::SafeAreaInsetRight:
      return Fixed(data.safe_area_inset_right);
    case Kind::SafeAreaInsetBottom:
      return Fixed(data.safe_area_inset_bottom);
    case Kind::SafeAreaInsetLeft:
      return Fixed(data.safe_area_inset_left);
  }
  return *this;
}

Length Length::Blend(const Length& from, double progress) const {
  // Ends on exactly this length with its own kind, not on a calc() of the same size.
  if (progress == 1) return *this;
  if (IsCalculated() || from.IsCalculated()) return BlendMixedTypes(from, progress);

  const float start = from.value_.number;
  const float end = value_.number;
  if (start == 0 && end == 0) return *this;
  if (start != 0 && end != 0 && kind_ != from.kind_) return BlendMixedTypes(from, progress);

  // Zero is the same in every unit.
  return Length(end == 0 ? from.kind_ : kind_,
                static_cast<float>((end - start) * progress + start));
}

Length Length::BlendMixedTypes(const Length& from, double progress) const {
  const RefPtr<CalculationValue> start = from.AsCalculationValue();
  const RefPtr<CalculationValue> end = AsCalculationValue();
  PixelsAndPercent blended;
  // From 10px to 50% at 0.5 the pixels go from 10 to 0 and give 5, the fraction goes from 0 to 0.5
  // and gives 0.25. With an expression on either side both parts stay 0.
  if (!start->expression() && !end->expression()) {
    auto blend = [progress](float from, float to) {
      return static_cast<float>(progress * (to - from) + from);
    };
    const PixelsAndPercent a = start->pixels_and_percent();
    const PixelsAndPercent b = end->pixels_and_percent();
    blended = {blend(a.pixels, b.pixels), blend(a.percent, b.percent)};
  }
  return Length(MakeRefCounted<CalculationValue>(blended));
}

RefPtr<CalculationValue> Length::AsCalculationValue() const {
  // This is the table's own object, not a copy: don't change it, as other lengths may share it.
  if (IsCalculated()) return RefPtr(const_cast<CalculationValue*>(&GetCalculationValue()));
  PixelsAndPercent value;
  if (kind_ == Kind::Fixed) value.pixels = value_.number;
  if (kind_ == Kind::Percent) value.percent = value_.number;
  return MakeRefCounted<CalculationValue>(value);
}

bool Length::operator==(const Length& other) const {
  if (kind_ != other.kind_) return false;
  return IsCalculated() ? IsCalculatedEqual(other) : value_.number == other.value_.number;
}

bool Length::IsCalculatedEqual(const Length& other) const {
  if (!IsCalculated() || !other.IsCalculated()) return false;
  const CalculationValue& value = GetCalculationValue();
  const CalculationValue& other_value = other.GetCalculationValue();
  // Equal addresses spare copies of one length the comparison of contents.
  return &value == &other_value || value == other_value;
}

int32_t Length::TakeCalculatedHandle() && {
  TARNWELL_CHECK(IsCalculated());
  // Keeps the destructor from giving back the reference, which now belongs to the caller.
  kind_ = Kind::Undefined;
  return value_.handle;
}

float Length::ResolveFromCalculatedHandle(int32_t handle, float base) {
  return CalcHandles().GetPixelsAndPercent(handle).Resolve(base);
}

void Length::IncrementCalculatedRef() const { CalcHandles().IncrementRef(value_.handle); }

void Length::DecrementCalculatedRef() const { CalcHandles().DecrementRef(value_.handle); }

const CalculationValue& Length::GetCalculationValue() const {
  // The reference is good only as long as the handle keeps its entry in the table.
  return *CalcHandles().Get(value_.handle);
}

float FloatValueForLength(const Length& length, float maximum) {
  switch (length.kind()) {
    case Length::Kind::Fixed:
      return length.GetValue();
    case Length::Kind::Percent:
      return maximum * length.GetValue();
    case Length::Kind::Calculated: {
      float value = length.GetCalculationValue().pixels_and_percent().Resolve(maximum);
      // NaN, as 0 / 0 gives, counts as 0 instead of spreading through later sums.
      return std::isnan(value) ? 0 : value;
    }
    case Length::Kind::Auto:
      return maximum;
    default:
      return 0;
  }
}

}  // namespace tarnwell
