#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/color.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/common/filter_operations.h"
#include "tarnwell/common/length.h"
#include "tarnwell/common/transform_operations.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/css/css_value_id.h"
#include "tarnwell/css/style_types.h"
#include "tarnwell/css/timing_data.h"

// The renderer's typed CSS values: what declarations hold, what is applied to a style and read back
// from it, and what animations work on. Immutable and shared between threads.
//
//   CSSValuePtr width = MakeValue<CSSLengthValue>(Length::Fixed(3));
//   if (auto* length = width->As<CSSLengthValue>()) use(length->value);
namespace tarnwell {

class CSSValue : public base::RefCountedThreadSafe<CSSValue> {
 public:
  enum class Kind : uint8_t {
    kInitial = 0,
    kUnset = 1,
    kInherit = 2,
    kLength = 3,
    kOffsetLength = 4,
    kNumber = 5,
    kString = 6,
    kColor = 7,
    kIdentifier = 8,
    kList = 9,
    kFunction = 10,
    kLinearGradient = 11,
    kRadialGradient = 12,
    kConicGradient = 13,
    kTransformList = 14,
    kFilter = 15,
    kShadow = 16,
    kDuration = 17,
    kCustomIdent = 18,
    kCubicBezier = 19,
    kSteps = 20,
    kPair = 21,
    kCustomPropertyDeclaration = 22,
    kVariableReference = 23,
    kNumericLiteral = 24,
    kFontFeature = 25,
  };

  virtual ~CSSValue() = default;
  CSSValue(const CSSValue&) = delete;
  CSSValue& operator=(const CSSValue&) = delete;

  Kind kind() const { return kind_; }

  // Null if the value is of another class.
  template <typename Value>
  const Value* As() const {
    return kind_ == Value::kKind ? static_cast<const Value*>(this) : nullptr;
  }
  bool Is(CSSValueID keyword) const;

  // By class and content. A number as an integer is another one than the same as a float.
  bool operator==(const CSSValue& other) const {
    return this == &other || (kind_ == other.kind_ && Equals(other));
  }

 protected:
  explicit CSSValue(Kind kind) : kind_(kind) {}

 private:
  virtual bool Equals(const CSSValue& same_kind) const = 0;

  const Kind kind_;
};

using CSSValuePtr = base::RefPtr<const CSSValue>;

template <typename Value, typename... Args>
CSSValuePtr MakeValue(Args&&... args) {
  return base::MakeRefCounted<Value>(std::forward<Args>(args)...);
}

// The three words that every property takes, and keywords, exist once each.
CSSValuePtr InitialKeyword();
CSSValuePtr UnsetKeyword();
CSSValuePtr InheritKeyword();
CSSValuePtr Identifier(CSSValueID keyword);

// --- The classes ---

// A class that consists of one plain value.
template <CSSValue::Kind kOwnKind, typename Content>
class PlainCSSValue final : public CSSValue {
 public:
  static constexpr Kind kKind = kOwnKind;
  explicit PlainCSSValue(Content value) : CSSValue(kKind), value(std::move(value)) {}

  const Content value;

 private:
  bool Equals(const CSSValue& other) const override {
    return value == static_cast<const PlainCSSValue&>(other).value;
  }
};

struct CSSWideKeyword {
  bool operator==(const CSSWideKeyword&) const = default;
};

struct CSSValues : std::vector<CSSValuePtr> {
  using vector::vector;
  bool operator==(const CSSValues& other) const;
};

struct CSSFunction {
  CSSValueID name;
  CSSValues arguments;
  bool operator==(const CSSFunction&) const = default;
};

struct CSSPair {
  CSSValuePtr first;
  CSSValuePtr second;
  bool operator==(const CSSPair& other) const;
};

// A name out of a stylesheet, or a property.
struct CSSCustomIdent {
  base::AtomString name;
  CSSPropertyID property = CSSPropertyID::kInvalid;
  bool operator==(const CSSCustomIdent& other) const {
    return property == other.property &&
           (property != CSSPropertyID::kInvalid || name == other.name);
  }
};

struct CSSCubicBezier {
  double x1, y1, x2, y2;
  bool operator==(const CSSCubicBezier&) const = default;
};

struct CSSSteps {
  int32_t count;
  TimingFunction::StepPosition position;
  bool operator==(const CSSSteps&) const = default;
};

struct CSSCustomProperty {
  base::AtomString name;  // "--accent"
  base::AtomString text;  // As it was written, with its var().
  bool operator==(const CSSCustomProperty&) const = default;
};

// A value with var() in it, to be parsed when the variables are known.
struct CSSVariableText {
  base::AtomString text;
  // The property that the text was written for, if that was a shorthand of the one that holds it.
  std::optional<base::AtomString> shorthand;
  bool operator==(const CSSVariableText&) const = default;
};

struct CSSNumericLiteral {
  enum class Unit : uint8_t { kNumber = 1 };
  double value;
  Unit unit;
  bool operator==(const CSSNumericLiteral&) const = default;
};

struct CSSFontFeature {
  base::AtomString tag;
  int32_t value;
  bool operator==(const CSSFontFeature&) const = default;
};

using CSSInitialValue = PlainCSSValue<CSSValue::Kind::kInitial, CSSWideKeyword>;
using CSSUnsetValue = PlainCSSValue<CSSValue::Kind::kUnset, CSSWideKeyword>;
using CSSInheritValue = PlainCSSValue<CSSValue::Kind::kInherit, CSSWideKeyword>;
using CSSLengthValue = PlainCSSValue<CSSValue::Kind::kLength, Length>;
using CSSOffsetLengthValue = PlainCSSValue<CSSValue::Kind::kOffsetLength, OffsetLength>;
using CSSNumberValue = PlainCSSValue<CSSValue::Kind::kNumber, std::variant<int32_t, float>>;
using CSSStringValue = PlainCSSValue<CSSValue::Kind::kString, std::string>;  // UTF-8
using CSSColorValue = PlainCSSValue<CSSValue::Kind::kColor, Color>;
using CSSIdentifierValue = PlainCSSValue<CSSValue::Kind::kIdentifier, CSSValueID>;
using CSSValueList = PlainCSSValue<CSSValue::Kind::kList, CSSValues>;
using CSSFunctionValue = PlainCSSValue<CSSValue::Kind::kFunction, CSSFunction>;
using CSSLinearGradientValue = PlainCSSValue<CSSValue::Kind::kLinearGradient, LinearGradient>;
using CSSRadialGradientValue = PlainCSSValue<CSSValue::Kind::kRadialGradient, RadialGradient>;
using CSSConicGradientValue = PlainCSSValue<CSSValue::Kind::kConicGradient, ConicGradient>;
using CSSTransformListValue = PlainCSSValue<CSSValue::Kind::kTransformList, TransformOperations>;
using CSSFilterValue = PlainCSSValue<CSSValue::Kind::kFilter, FilterOperations>;
using CSSShadowValue = PlainCSSValue<CSSValue::Kind::kShadow, ShadowData>;
using CSSDurationValue = PlainCSSValue<CSSValue::Kind::kDuration, double>;  // Milliseconds.
using CSSCustomIdentValue = PlainCSSValue<CSSValue::Kind::kCustomIdent, CSSCustomIdent>;
using CSSCubicBezierTimingFunctionValue =
    PlainCSSValue<CSSValue::Kind::kCubicBezier, CSSCubicBezier>;
using CSSStepsTimingFunctionValue = PlainCSSValue<CSSValue::Kind::kSteps, CSSSteps>;
using CSSPairValue = PlainCSSValue<CSSValue::Kind::kPair, CSSPair>;
using CSSCustomPropertyDeclaration =
    PlainCSSValue<CSSValue::Kind::kCustomPropertyDeclaration, CSSCustomProperty>;
using CSSVariableReference = PlainCSSValue<CSSValue::Kind::kVariableReference, CSSVariableText>;
using CSSNumericLiteralValue = PlainCSSValue<CSSValue::Kind::kNumericLiteral, CSSNumericLiteral>;
using CSSFontFeatureValue = PlainCSSValue<CSSValue::Kind::kFontFeature, CSSFontFeature>;

inline bool CSSValue::Is(CSSValueID keyword) const {
  auto* identifier = As<CSSIdentifierValue>();
  return identifier && identifier->value == keyword;
}

}  // namespace tarnwell
