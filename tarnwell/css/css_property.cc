/*
 * Turns the rows of css_properties.inc into one constant object for each property and into the
 * tables that find a property by id, name or stylesheet tag. The rows are read several times under
 * different macros, which keeps ids, objects and names in step. Declarations come in through
 * ParseProperties, which maps the tag to an id and, custom properties aside, lets that id's object
 * parse it. Apply later chooses between the initial, the inherited and the declared value.
 */
#include "tarnwell/css/css_property.h"

#include <array>
#include <utility>

#include "css/sheet/records.h"
#include "tarnwell/css/codecs_effect.h"
#include "tarnwell/css/codecs_image.h"
#include "tarnwell/css/codecs_keyword.h"
#include "tarnwell/css/codecs_length.h"
#include "tarnwell/css/codecs_motion.h"
#include "tarnwell/css/codecs_number.h"
#include "tarnwell/css/codecs_text.h"
#include "tarnwell/css/longhand.h"

namespace tarnwell::css {

namespace {

// --- The rows as types ---

// The stylesheet engine calls a property what the renderer calls it, if it knows it at all.
#define ENGINE_TAG(name)                         \
  template <typename Tags = bo::PropertyTags>    \
  static constexpr bo::PropertyTag EngineTag() { \
    if constexpr (requires { Tags::name; }) {    \
      return Tags::name;                         \
    } else {                                     \
      return Tags::Unknown;                      \
    }                                            \
  }

// A row type tells the Longhand template which codec to use, where the value lies in the style and
// how it is set. The flags aren't taken up here: PropertiesWith reads them from the same rows.
#define LONGHAND(name, group, field, codec, flags)                                           \
  struct name##Row {                                                                         \
    using Codec = codec;                                                                     \
    static constexpr CSSPropertyID kId = CSSPropertyID::k##name;                             \
    static const auto& Get(const ComputedStyle& style) { return style.group().field; }       \
    static void Set(ComputedStyle& style, auto value) { style.Set##name(std::move(value)); } \
    ENGINE_TAG(name)                                                                         \
  };
#define PARSED_AS(name, target, codec)                                 \
  struct name##Row {                                                   \
    using Codec = codec;                                               \
    static constexpr CSSPropertyID kId = CSSPropertyID::k##name;       \
    static constexpr CSSPropertyID kTarget = CSSPropertyID::k##target; \
    ENGINE_TAG(name)                                                   \
  };
#include "tarnwell/css/css_properties.inc"

}  // namespace

// --- Steps in which a few properties differ ---

// Without a style, a side of the border has no width, neither for those who ask nor for children.
template <>
Length Longhand<BorderLeftWidthRow>::Used(const ComputedStyle& style) {
  return style.GetBorderLeftWidth();
}
template <>
Length Longhand<BorderTopWidthRow>::Used(const ComputedStyle& style) {
  return style.GetBorderTopWidth();
}
template <>
Length Longhand<BorderRightWidthRow>::Used(const ComputedStyle& style) {
  return style.GetBorderRightWidth();
}
template <>
Length Longhand<BorderBottomWidthRow>::Used(const ComputedStyle& style) {
  return style.GetBorderBottomWidth();
}

// In percent it is that of the element itself.
template <>
LineHeight Longhand<LineHeightRow>::ForChildren(const ComputedStyle& parent) {
  return parent.GetLineHeightForChildren();
}

// --- The table ---

namespace {

// Creating these objects instantiates Longhand for each row, and C++ wants specializations of
// members such as Used declared before the first use that would instantiate them. They must
// therefore stay above.
#define LONGHAND(name, ...) constexpr Longhand<name##Row> kCSSProperty##name;
#define PARSED_AS(name, ...) constexpr ParsedAs<name##Row> kCSSProperty##name;
#define SHORTHAND(name, ...) constexpr Valueless kCSSProperty##name(CSSPropertyID::k##name);
#define UNAPPLIED(name) constexpr Valueless kCSSProperty##name(CSSPropertyID::k##name);
#include "tarnwell/css/css_properties.inc"

// The position in this array is the id less one, since kInvalid has no row. That holds because the
// enum is made from the same rows in the same order, and because shorthands and unapplied
// properties have an object too.
constexpr const CSSProperty* kProperties[] = {
#define LONGHAND(name, ...) &kCSSProperty##name,
#define PARSED_AS(name, ...) &kCSSProperty##name,
#define SHORTHAND(name, ...) &kCSSProperty##name,
#define UNAPPLIED(name) &kCSSProperty##name,
#include "tarnwell/css/css_properties.inc"
};

// "BorderLeftWidth" in the two ways in which it is written.
struct PropertyNames {
  // A name that doesn't fit breaks the build, because the table is computed at compile time, where
  // writing past an array is an error.
  char css[32] = {};
  char script[32] = {};
  uint8_t css_length = 0;
  uint8_t script_length = 0;
};

// Derives both spellings from the enumerator. Of "kBorderLeftWidth" the k is cut off, B becomes b
// in both, and L becomes "-l" in css but stays L in script. That gives "border-left-width" with 17
// characters and "borderLeftWidth" with 15.
constexpr auto kNames = [] {
  std::array<PropertyNames, kLastCSSPropertyID + 1> all_names;
  // Custom properties, the last row, have names of their own.
  for (size_t id = 1; id < kLastCSSPropertyID; ++id) {
    PropertyNames& names = all_names[id];
    const std::string_view name = EnumeratorName(static_cast<CSSPropertyID>(id)).substr(1);
    for (char letter : name) {
      const bool is_capital = letter >= 'A' && letter <= 'Z';
      const char small = is_capital ? static_cast<char>(letter - 'A' + 'a') : letter;
      if (is_capital && names.css_length > 0) names.css[names.css_length++] = '-';
      names.css[names.css_length++] = small;
      names.script[names.script_length] = names.script_length == 0 ? small : letter;
      ++names.script_length;
    }
  }
  return all_names;
}();

// By the stylesheet engine's tag.
constexpr auto kPropertyOfTag = [] {
  std::array<CSSPropertyID, bo::kPropertyCount> ids{};
  for (size_t tag = 1; tag < ids.size(); ++tag) {
    for (size_t id = 1; id < kLastCSSPropertyID; ++id) {
      const PropertyNames& names = kNames[id];
      if (bo::kProperties[tag].name == std::string_view(names.css, names.css_length)) {
        ids[tag] = static_cast<CSSPropertyID>(id);
      }
    }
    // Going back to kInvalid makes ParseProperties report the declaration like an unknown one.
    // Tags without a match are kInvalid already, which no row can put into the set.
    if (PropertiesWith(property_flags::kNotInStylesheets).Has(ids[tag])) {
      ids[tag] = CSSPropertyID::kInvalid;
    }
  }
  // The loop above leaves out the last id, whose name is empty, so custom properties get their
  // entry here.
  ids[bo::Property::CustomProperty] = CSSPropertyID::kVariable;
  return ids;
}();

// The stylesheet engine keeps the blanks around the text, which would hide words such as "inherit".
std::string_view WithoutBlanksAround(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\n\r\f";
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == text.npos) return {};
  // There is a last position because there was a first. For "  inherit " these are 8 and 2, so 8 +
  // 1 - 2 = 7 letters remain. The result points into the caller's text.
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

void AddCustomProperty(const bo::Property& property, bool important,
                       std::vector<CSSPropertyValue>& values) {
  const bo::CustomPropertyType& value = property.get<bo::Property::CustomProperty>();
  if (!value.is(bo::CustomProperty::Expr)) {
    return ReportUnsupported("[ZTSS] unsupported custom property declaration");
  }
  const bo::NameAndText& declaration = value.get<bo::CustomProperty::Expr>();
  const base::AtomString name = ToAtom(declaration.name);
  CSSValuePtr text = MakeValue<CSSCustomPropertyDeclaration>(CSSCustomProperty{
      name, base::AtomString::FromUtf8(WithoutBlanksAround(declaration.text.text()))});
  values.push_back({{CSSPropertyID::kVariable, name}, std::move(text), important});
}

// The longhands by the names that the table gives them.
namespace longhands {
// Shorthand rows list their longhands by bare name, so these constants have to exist before the
// lists. That is why the rows are read twice here, and the namespace keeps the names from clashing
// with types.
#define LONGHAND(name, ...) constexpr CSSPropertyID name = CSSPropertyID::k##name;
#define PARSED_AS(name, ...) constexpr CSSPropertyID name = CSSPropertyID::k##name;
#include "tarnwell/css/css_properties.inc"
#define SHORTHAND(name, ...) constexpr CSSPropertyID kOf##name[] = {__VA_ARGS__};
#include "tarnwell/css/css_properties.inc"
}  // namespace longhands

}  // namespace

// The id must not be kInvalid: 0 - 1 wraps around and points far outside the table.
const CSSProperty& GetProperty(CSSPropertyID id) {
  return *kProperties[static_cast<size_t>(id) - 1];
}

// Unset turns into inherit or initial according to the property. A root has nobody to inherit
// from, so "inherit", and "unset" on an inherited property, end in ApplyInitial there.
void CSSProperty::Apply(const CSSApplyContext& context, ComputedStyle& style,
                        const ComputedStyle* parent, const CSSValue& declared) const {
  const CSSValue::Kind kind = declared.kind();
  const bool is_unset = kind == CSSValue::Kind::kUnset;
  const bool inherits = kind == CSSValue::Kind::kInherit || (is_unset && IsInherited());
  if (inherits && parent) {
    ApplyInherit(context, style, *parent);
  } else if (inherits || is_unset || kind == CSSValue::Kind::kInitial) {
    ApplyInitial(context, style);
  } else {
    ApplyValue(context, style, declared);
  }
}

CSSValuePtr CSSProperty::InitialValue() const {
  return CSSValueFromComputedStyle(ComputedStyle::Initial({}));
}

std::string_view CSSProperty::GetPropertyName() const {
  const PropertyNames& names = kNames[static_cast<size_t>(id_)];
  return {names.css, names.css_length};
}

std::string_view CSSProperty::GetJSPropertyName() const {
  const PropertyNames& names = kNames[static_cast<size_t>(id_)];
  return {names.script, names.script_length};
}

// The span refers to a constant array, so callers may keep it.
std::span<const CSSPropertyID> ShorthandForProperty(CSSPropertyID id) {
  switch (id) {
#define SHORTHAND(name, ...)   \
  case CSSPropertyID::k##name: \
    return longhands::kOf##name;
#include "tarnwell/css/css_properties.inc"
    default:
      return {};
  }
}

// Each declaration adds one value at most, so the reserved space is enough.
std::vector<CSSPropertyValue> ParseProperties(const bo::Array<bo::Property>& properties,
                                              const bo::ImportantBitSet& important) {
  std::vector<CSSPropertyValue> values;
  values.reserve(properties.size());
  for (size_t i = 0; i < properties.size(); ++i) {
    const bo::Property& property = properties[i];
    const CSSPropertyID id = kPropertyOfTag[property.tag()];
    if (id == CSSPropertyID::kInvalid) {
      ReportUnsupported(Join({"[ZTSS] unsupported ztss property: ",
                              bo::enumerator_names<bo::PropertyTag>[property.tag()]}));
    } else if (id == CSSPropertyID::kVariable) {
      // The important bit goes by the position among the declarations, not in the result, where
      // skipped ones leave no entry.
      AddCustomProperty(property, important.contains(i), values);
    } else if (id != CSSPropertyID::kBackgroundPosition) {
      // Behind background-position its two axes follow, which say the same.
      values.push_back(GetProperty(id).Parse(property, important.contains(i)));
    }
  }
  return values;
}

}  // namespace tarnwell::css
