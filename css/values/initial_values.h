/*
 * Makes a new initial value for a property whose tag is known at compile time.
 * initial_value<kTag>() forwards to InitialValue<kTag>::make(), and the PROPERTY macro writes that
 * specialisation from the property's row in properties.inc. The small builders come first because
 * the rows are expanded inside the same namespace and can call them by their bare names.
 */
#pragma once

// The initial value of every property, from the table: initial_value<Property::Width>().

#include "css/values/property.h"

namespace bo {

namespace initial {

inline Color opaque_black() {
  return Color(as<Color::Specified>, uint8_t(0), uint8_t(0), uint8_t(0), uint8_t(255));
}

inline Array<BackgroundRepeatItem> one_repeat(BackgroundRepeatValue both) {
  return Array<BackgroundRepeatItem>::of(RepeatPair{both, both});
}

inline Length ratio(float fraction) { return Length(as<Length::Ratio>, fraction); }

// The same percentage from the left and from the top.
inline Array<BackgroundPositionItem> one_position(float fraction) {
  // one_position(0.5f) is 50% from the left and 50% from the top, horizontal part first as in
  // PositionPair.
  return Array<BackgroundPositionItem>::of(BackgroundPositionItem(
      as<BackgroundPositionItem::Pos>,
      BackgroundPositionValue(as<BackgroundPositionValue::Left>, ratio(fraction)),
      BackgroundPositionValue(as<BackgroundPositionValue::Top>, ratio(fraction))));
}

// At the edge itself.
template <BackgroundPositionValue::Tag kEdge>
Array<BackgroundPositionItem> one_edge() {
  return Array<BackgroundPositionItem>::of(BackgroundPositionItem(
      as<BackgroundPositionItem::Value>, BackgroundPositionValue(as<kEdge>, ratio(0))));
}

inline TransformOrigin middle() {
  // x and y are half of the box; z is an absolute 0px.
  return TransformOrigin(as<TransformOrigin::LengthTuple>, ratio(0.5f), ratio(0.5f),
                         Length(as<Length::Px>, 0.0f));
}

// Left undefined, so asking for a tag without a row, such as Unknown, fails to compile.
template <PropertyTag>
struct InitialValue;
#define PROPERTY(name, css_name, value, stored_id, inherited, initial, ...) \
  template <>                                                               \
  struct InitialValue<PropertyTags::name> {                                 \
    static value make() { return value(initial); }                          \
  };
#include "css/values/properties.inc"

}  // namespace initial

template <PropertyTag kTag>
ValueOf<kTag> initial_value() {
  return initial::InitialValue<kTag>::make();
}

}  // namespace bo
