#pragma once

#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

#include "css/values/property.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property.h"

// What a row of the table of properties becomes.
namespace tarnwell::css {

// One of the forms that every property takes; null if the value is one of the property's own.
template <typename T>
CSSValuePtr ParseCommonForm(const bo::Declared<T>& value) {
  if (value.is(bo::Common::Initial)) return InitialKeyword();
  if (value.is(bo::Common::Inherit)) return InheritKeyword();
  if (value.is(bo::Common::Unset)) return UnsetKeyword();
  if (value.is(bo::Common::Var)) {
    return MakeValue<CSSVariableReference>(
        CSSVariableText{ToAtom(*value.template get<bo::Common::Var>()), std::nullopt});
  }
  if (value.is(bo::Common::VarInShorthand)) {
    const bo::ShorthandText& shorthand = value.template get<bo::Common::VarInShorthand>();
    return MakeValue<CSSVariableReference>(
        CSSVariableText{ToAtom(*shorthand.text), ToAtom(*shorthand.name)});
  }
  return nullptr;
}

// The stylesheet engine's value of a property in the form of the renderer, under the id that it is
// declared as.
template <typename Codec, typename T>
CSSPropertyValue ParseDeclaration(const CSSProperty& property, CSSPropertyID declared_as,
                                  const bo::Declared<T>& value, bool important) {
  CSSValuePtr result = ParseCommonForm(value);
  if (!result) result = Codec::Parse(value);
  if (!result) {
    if constexpr (requires { Codec::kReport; }) {
      if constexpr (!std::string_view(Codec::kReport).empty()) {
        ReportUnsupported(Join({Codec::kReport, VariantName(value)}));
      }
    } else {
      ReportUnsupported(Join(
          {"[ZTSS] unsupported ", property.GetPropertyName(), " value: ", VariantName(value)}));
    }
    if constexpr (requires { Codec::kUnsupportedIsNotImportant; }) important = false;
    if constexpr (requires { Codec::Unsupported(); }) {
      result = Codec::Unsupported();
    } else {
      result = UnsetKeyword();
    }
  }
  return {{declared_as, {}}, std::move(result), important};
}

// A property with a value. Row says where it lies, in what form, and what the stylesheet engine
// calls it.
template <typename Row>
class Longhand final : public CSSProperty {
 public:
  using Codec = typename Row::Codec;
  using Field = std::remove_cvref_t<decltype(Row::Get(std::declval<const ComputedStyle&>()))>;

  constexpr Longhand() : CSSProperty(Row::kId) {}

  void ApplyInitial(const CSSApplyContext& context, ComputedStyle& style) const override {
    Row::Set(style, Row::Get(ComputedStyle::Initial(context.feature_flags)));
  }
  void ApplyInherit(const CSSApplyContext&, ComputedStyle& style,
                    const ComputedStyle& parent) const override {
    Row::Set(style, ForChildren(parent));
  }
  void ApplyValue(const CSSApplyContext& context, ComputedStyle& style,
                  const CSSValue& value) const override {
    if (auto computed = Codec::ToComputed(context, value)) {
      Row::Set(style, static_cast<Field>(std::move(*computed)));
    }
  }
  CSSValuePtr CSSValueFromComputedStyle(const ComputedStyle& style) const override {
    return Codec::ToValue(Used(style));
  }
  CSSPropertyValue Parse(const bo::Property& property, bool important) const override {
    if constexpr (Row::EngineTag() == bo::Property::Unknown) {
      return {{id(), {}}, UnsetKeyword(), important};
    } else {
      return ParseDeclaration<Codec>(*this, id(), property.get<Row::EngineTag()>(), important);
    }
  }

 private:
  // The steps in which a few properties differ: css_property.cc says which.
  static Field Used(const ComputedStyle& style) { return Row::Get(style); }
  static Field ForChildren(const ComputedStyle& parent) { return Used(parent); }
};

// A property whose declarations count as those of another one.
template <typename Row>
class ParsedAs final : public CSSProperty {
 public:
  constexpr ParsedAs() : CSSProperty(Row::kId) {}

  void ApplyInitial(const CSSApplyContext&, ComputedStyle&) const override {}
  void ApplyInherit(const CSSApplyContext&, ComputedStyle&, const ComputedStyle&) const override {}
  void ApplyValue(const CSSApplyContext&, ComputedStyle&, const CSSValue&) const override {}
  CSSValuePtr CSSValueFromComputedStyle(const ComputedStyle&) const override {
    return InitialKeyword();
  }
  CSSPropertyValue Parse(const bo::Property& property, bool important) const override {
    return ParseDeclaration<typename Row::Codec>(*this, Row::kTarget,
                                                 property.get<Row::EngineTag()>(), important);
  }
};

// A shorthand, or a property without a value.
class Valueless final : public CSSProperty {
 public:
  explicit constexpr Valueless(CSSPropertyID id) : CSSProperty(id) {}

  void ApplyInitial(const CSSApplyContext&, ComputedStyle&) const override {}
  void ApplyInherit(const CSSApplyContext&, ComputedStyle&, const ComputedStyle&) const override {}
  void ApplyValue(const CSSApplyContext&, ComputedStyle&, const CSSValue&) const override {}
  CSSValuePtr CSSValueFromComputedStyle(const ComputedStyle&) const override {
    return InitialKeyword();
  }
  CSSPropertyValue Parse(const bo::Property&, bool important) const override {
    return {{id(), {}}, UnsetKeyword(), important};
  }
};

}  // namespace tarnwell::css
