/*
 * Computes a property's value between two styles. The property list is included twice: first to
 * make one function for each longhand, or null where its field can't be mixed, then to fill a
 * table of them indexed by property id. InvalidatableInterpolation::Apply turns the progress of an
 * iteration into that of its own part and calls the function from the table. If there is none, or
 * it reports that nothing was written, the property is taken whole from one of the two styles.
 */
#include "tarnwell/animation/css/interpolation_types.h"

#include <type_traits>
#include <utility>
#include <vector>

#include "tarnwell/animation/css/interpolable_value.h"

namespace tarnwell {
namespace {

// A shadow has the colour that is drawn, so that it can fade. A border's width is that which is
// drawn, too: without a style it starts from nothing.
template <CSSPropertyID id, typename Field>
decltype(auto) ValueOf(const ComputedStyle& style, const Field& field) {
  using enum CSSPropertyID;
  // The list is copied because the style is const. The flag is cleared as the colour is filled in,
  // so that the mixed shadow keeps its mixed colour and isn't taken for the current one again.
  if constexpr (std::is_same_v<Field, std::vector<ShadowData>>) {
    Field shadows = field;
    for (ShadowData& shadow : shadows) {
      if (std::exchange(shadow.is_current_color, false)) shadow.color = style.inherited().color;
    }
    return shadows;
  } else if constexpr (id == kBorderLeftWidth) {
    return style.GetBorderLeftWidth();
  } else if constexpr (id == kBorderTopWidth) {
    return style.GetBorderTopWidth();
  } else if constexpr (id == kBorderRightWidth) {
    return style.GetBorderRightWidth();
  } else if constexpr (id == kBorderBottomWidth) {
    return style.GetBorderBottomWidth();
  } else {
    return (field);
  }
}

// These two jump, though their fields are numbers.
constexpr PropertySet kJumping = {CSSPropertyID::kOrder, CSSPropertyID::kAspectRatio};

// Field is a template parameter so that the branch not taken is never instantiated, and
// Interpolate isn't asked for fields that can't be mixed. The lambda captures nothing, which lets
// it turn into a plain function pointer.
#define LONGHAND(name, group, field, codec, flags)                                                 \
  template <typename Field =                                                                       \
                std::remove_cvref_t<decltype(std::declval<const ComputedStyle&>().group().field)>> \
  constexpr CSSInterpolationType* TypeOf##name() {                                                 \
    constexpr CSSPropertyID kId = CSSPropertyID::k##name;                                          \
    if constexpr (InterpolableValue<Field> && !kJumping.Has(kId)) {                                \
      return [](const ComputedStyle& from, const ComputedStyle& to, double progress,               \
                ComputedStyle& result) {                                                           \
        auto value = Interpolate(ValueOf<kId, Field>(from, from.group().field),                    \
                                 ValueOf<kId, Field>(to, to.group().field), progress);             \
        if (value) result.Set##name(std::move(*value));                                            \
        return value.has_value();                                                                  \
      };                                                                                           \
    } else {                                                                                       \
      return nullptr;                                                                              \
    }                                                                                              \
  }
#include "tarnwell/css/css_properties.inc"

// The slots must follow the numbering of CSSPropertyID, as Get indexes by the bare id and checks
// no range. Hence the null for id 0 and for entries that aren't longhands.
constexpr CSSInterpolationType* kTypes[] = {
    nullptr,
#define LONGHAND(name, ...) TypeOf##name(),
#define SHORTHAND(name, ...) nullptr,
#define PARSED_AS(name, ...) nullptr,
#define UNAPPLIED(name) nullptr,
#include "tarnwell/css/css_properties.inc"
};

}  // namespace

CSSInterpolationType* CSSInterpolationTypesMap::Get(CSSPropertyID property) {
  return kTypes[static_cast<size_t>(property)];
}

void InvalidatableInterpolation::Apply(double progress, gfx::TimingFunction::LimitDirection limit,
                                       ComputedStyle& result) const {
  // At progress 0.75 a part from 0.5 to 1 is half done, so `way` is 0.5. A part without length
  // gives 0 instead of dividing by zero.
  double way = end > start ? (progress - start) / (end - start) : 0;
  if (easing) way = easing->Evaluate(way, limit);
  CSSInterpolationType* type = CSSInterpolationTypesMap::Get(property);
  if (type && type(*from, *to, way, result)) return;
  // The eased way decides here, not the time, and exactly 0.5 already takes `to`.
  result.SubsumeProperty(way < 0.5 ? *from : *to, property);
}

}  // namespace tarnwell
