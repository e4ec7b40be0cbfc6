#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/css/css_value.h"

namespace bo {
class Property;
template <class T>
class Array;
struct ImportantBitSet;
}  // namespace bo

namespace tarnwell {

class ComputedStyle;

// What is declared: a property of the renderer, or a custom one by its name.
struct CSSPropertyName {
  CSSPropertyID id = CSSPropertyID::kInvalid;
  base::AtomString custom_name;  // "--accent", with kVariable alone.

  bool operator==(const CSSPropertyName&) const = default;
};

// One declaration.
struct CSSPropertyValue {
  CSSPropertyName name;
  CSSValuePtr value;  // Never null.
  bool important = false;
};

namespace css {

// A property of the renderer: one constant object for each id.
//
//   css::GetProperty(CSSPropertyID::kWidth).ApplyValue(context, style, *value);
//
// What each of them does follows from its row in css_properties.inc. Shorthands can be asked for
// all of it as well; they apply nothing, for declarations come as longhands.
class CSSProperty {
 public:
  virtual void ApplyInitial(const CSSApplyContext& context, ComputedStyle& style) const = 0;
  virtual void ApplyInherit(const CSSApplyContext& context, ComputedStyle& style,
                            const ComputedStyle& parent) const = 0;
  // A value of a kind that the property doesn't know changes nothing.
  virtual void ApplyValue(const CSSApplyContext& context, ComputedStyle& style,
                          const CSSValue& value) const = 0;

  // Any of the three, as it was declared: "initial", "inherit" and "unset" say which. `parent` is
  // null for a root. Only var() is the caller's to resolve.
  void Apply(const CSSApplyContext& context, ComputedStyle& style, const ComputedStyle* parent,
             const CSSValue& declared) const;
  // Whether that may ask the parent: "inherit", and "unset", which unsupported values become.
  static bool MayAskParent(const CSSValue& declared) {
    return declared.kind() == CSSValue::Kind::kInherit || declared.kind() == CSSValue::Kind::kUnset;
  }

  // A value that ApplyValue takes; null for what can't be read back.
  virtual CSSValuePtr CSSValueFromComputedStyle(const ComputedStyle& style) const = 0;
  // What a runtime without feature flags begins with.
  CSSValuePtr InitialValue() const;

  // The stylesheet engine's form of a declaration. What the renderer doesn't support is reported to
  // the developer and becomes unset.
  virtual CSSPropertyValue Parse(const bo::Property& property, bool important) const = 0;

  CSSPropertyID id() const { return id_; }
  bool IsInherited() const { return kInheritedProperties.Has(id_); }

  // "border-left-width" and "borderLeftWidth"; empty for custom properties.
  std::string_view GetPropertyName() const;
  std::string_view GetJSPropertyName() const;
  CSSPropertyName GetCSSPropertyName() const { return {id_, {}}; }

 protected:
  explicit constexpr CSSProperty(CSSPropertyID id) : id_(id) {}
  ~CSSProperty() = default;

 private:
  const CSSPropertyID id_;
};

// From kAll to kVariable.
const CSSProperty& GetProperty(CSSPropertyID id);

// The longhands of a shorthand, in the order in which they are expanded; empty for all others.
std::span<const CSSPropertyID> ShorthandForProperty(CSSPropertyID id);

// The declarations of a rule, a keyframe or a style attribute, in their order.
std::vector<CSSPropertyValue> ParseProperties(const bo::Array<bo::Property>& properties,
                                              const bo::ImportantBitSet& important);

}  // namespace css
}  // namespace tarnwell
