#pragma once

#include <cstdint>
#include <utility>

#include "tarnwell/base/ref_counted.h"

namespace tarnwell {

class CalculationValue;

// What relative units refer to, for one element. In pixels.
struct LengthConversionData {
  float viewport_width = 0;
  float viewport_height = 0;
  float safe_area_inset_top = 0;
  float safe_area_inset_right = 0;
  float safe_area_inset_bottom = 0;
  float safe_area_inset_left = 0;
  float font_size = 0;
  float root_font_size = 0;
  float percentage_base = 0;
  bool resolve_percentage = false;  // Turn percentages into pixels of percentage_base.
};

// A CSS length as a value of 8 bytes: a number with its unit, or a handle to a calc() that all
// copies share. The layout engine gets the numbers of the kinds and the handles as they are.
class Length {
 public:
  enum class Kind : uint8_t {
    Undefined = 0,
    Fixed = 1,       // Pixels.
    Percent = 2,     // As a fraction: 0.5 is 50%.
    Calculated = 3,  // A handle.
    Auto = 4,
    ViewportWidth = 5,  // As a fraction, like the next three: 0.5 is 50vw.
    ViewportHeight = 6,
    ViewportMin = 7,
    ViewportMax = 8,
    Em = 9,
    Rem = 10,
    SafeAreaInsetTop = 11,
    SafeAreaInsetRight = 12,
    SafeAreaInsetBottom = 13,
    SafeAreaInsetLeft = 14,
  };

  Length() = default;
  // Of any kind but Calculated.
  explicit Length(Kind kind, float value = 0) : kind_(kind), value_(value) {}
  explicit Length(base::RefPtr<CalculationValue> value);
  static Length Fixed(float pixels) { return Length(Kind::Fixed, pixels); }
  static Length Percent(float fraction) { return Length(Kind::Percent, fraction); }

  Length(const Length& other) : kind_(other.kind_), value_(other.value_) {
    if (IsCalculated()) IncrementCalculatedRef();
  }
  Length(Length&& other) noexcept
      : kind_(std::exchange(other.kind_, Kind::Undefined)), value_(other.value_) {}
  Length& operator=(Length other) noexcept {
    std::swap(kind_, other.kind_);
    std::swap(value_, other.value_);
    return *this;
  }
  ~Length() {
    if (IsCalculated()) DecrementCalculatedRef();
  }

  Kind kind() const { return kind_; }
  bool IsCalculated() const { return kind_ == Kind::Calculated; }

  // The stored number; for a calculated length its pixels.
  float GetValue() const;

  // In pixels, as far as that is possible without the size that percentages refer to.
  Length Resolve(const LengthConversionData& data) const;

  // The length at `progress` on the way from `from` to this one; not limited to what lies between.
  Length Blend(const Length& from, double progress) const;

  // Any length as pixels and percent; 0 for what isn't a resolved length.
  base::RefPtr<CalculationValue> AsCalculationValue() const;

  // By kind and number; calculated lengths by what they hold.
  bool operator==(const Length& other) const;
  bool IsCalculatedEqual(const Length& other) const;

  // For the layout engine, which keeps calculated lengths as plain handles. Who takes one gives it
  // back through CalculationValueHandleMap::DecrementRef.
  [[nodiscard]] int32_t TakeCalculatedHandle() &&;
  static float ResolveFromCalculatedHandle(int32_t handle, float base);

 private:
  union Value {
    explicit Value(float number = 0) : number(number) {}
    float number;
    int32_t handle;
  };

  Length BlendMixedTypes(const Length& from, double progress) const;
  void IncrementCalculatedRef() const;
  void DecrementCalculatedRef() const;
  const CalculationValue& GetCalculationValue() const;

  Kind kind_ = Kind::Undefined;
  Value value_;

  friend float FloatValueForLength(const Length& length, float maximum);
};
static_assert(sizeof(Length) == 8);

// In pixels, when percentages refer to `maximum`.
float FloatValueForLength(const Length& length, float maximum);

// One length for each axis.
struct OffsetLength {
  Length x;
  Length y;

  bool operator==(const OffsetLength&) const = default;
};

}  // namespace tarnwell
