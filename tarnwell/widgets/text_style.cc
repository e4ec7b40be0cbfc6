/*
 * Turns a computed style into what the text slots take, for spans and inputs alike. The rows of
 * text_style_rows.inc drive three functions: one fills a whole TextStyle for a mount, one sends a
 * single changed property, and one tells whether that changes the size. Each defines TEXT_STYLE
 * with a body of its own and includes the rows again, so a new row reaches all three, and the rows
 * have to undefine the macro at their end. Alignment and shadows are converted by functions of
 * their own.
 */
#include "tarnwell/widgets/text_style.h"

#include <cmath>
#include <type_traits>
#include <variant>
#include <vector>

#include "tarnwell/css/computed_style.h"
#include "tarnwell/renderer/dart_api_dl.h"

namespace tarnwell {

namespace {

// In font sizes; NaN is the font's own.
float LineHeightOf(const ComputedStyle& style) {
  // A plain number is a factor already. A length of 24 at font size 16 becomes 24 / 16 = 1.5. The
  // check is written as !(font_size > 0) so that it catches NaN as well as zero, before the
  // division.
  const LineHeight& height = style.inherited().line_height;
  if (const float* factor = std::get_if<float>(&height)) return *factor;
  const Length& length = std::get<Length>(height);
  const float font_size = style.inherited().font_size.GetValue();
  if (length.kind() == Length::Kind::Auto || !(font_size > 0)) return NAN;
  return FloatValueForLength(length, font_size) / font_size;
}

// NaN is the font's own.
double DecorationThicknessOf(const ComputedStyle& style) {
  // Unlike the line height, this isn't divided by the font size, which serves only to resolve the
  // length.
  const Length& thickness = style.non_inherited().text_decoration_thickness;
  return thickness.kind() == Length::Kind::Auto
             ? NAN
             : FloatValueForLength(thickness, style.inherited().font_size.GetValue());
}

// One value, in the type that the slot takes.
template <Slot slot, typename Value>
void Send(const Widget& widget, const Value& value, const ComputedStyle& style) {
  // The decoration slot takes four values at once, so a change of one sends all four and `value`
  // goes unused. The choice is made at compile time because the argument lists differ.
  const FfiTable& slots = widget.slots();
  if constexpr (slot == Slot::kUpdateTextSpanDecoration) {
    const auto& data = style.non_inherited();
    slots.Call<slot>(widget.object(), data.text_decoration_line, data.text_decoration_style,
                     data.text_decoration_color, DecorationThicknessOf(style));
  } else {
    slots.Call<slot>(widget.object(), value);
  }
}

// Assigns where the types agree and casts where they don't, so one macro body serves all rows.
template <typename Member, typename Value>
void Store(Member& member, const Value& value) {
  if constexpr (std::is_same_v<Member, Value>) {
    member = value;
  } else {
    member = static_cast<Member>(value);
  }
}

}  // namespace

TextStyle TextStyleOf(const ComputedStyle& style) {
  TextStyle result;
#define TEXT_STYLE(Name, changes_size, member, value, SpanSlot, InputSlot) \
  Store(result.member, value);
#include "tarnwell/widgets/text_style_rows.inc"
  return result;
}

void SendTextStyle(const Widget& widget, TextReceiver receiver, CSSPropertyID id,
                   const ComputedStyle& style) {
  const bool is_span = receiver == TextReceiver::kSpan;
  // The rows become case labels, so two rows for one property don't compile.
  switch (id) {
#define TEXT_STYLE(Name, changes_size, member, value, SpanSlot, InputSlot) \
  case CSSPropertyID::k##Name:                                             \
    if (is_span) {                                                         \
      Send<Slot::k##SpanSlot>(widget, value, style);                       \
    } else {                                                               \
      Send<Slot::k##InputSlot>(widget, value, style);                      \
    }                                                                      \
    break;
#include "tarnwell/widgets/text_style_rows.inc"
    default:
      return;
  }
  // It travels in font sizes.
  if (id == CSSPropertyID::kFontSize &&
      std::holds_alternative<Length>(style.inherited().line_height)) {
    // With a line height of 24, a font size going from 16 to 12 moves the factor from 1.5 to 2, so
    // it has to be sent again. A plain factor stays right as it is. The call goes no deeper, as
    // its id is no longer kFontSize.
    SendTextStyle(widget, receiver, CSSPropertyID::kLineHeight, style);
  }
}

// Three answers: true and false both mean that texts show the property, and only nothing means
// that they don't. Callers must test the optional before its value.
std::optional<bool> ChangesTextSize(CSSPropertyID id) {
  switch (id) {
#define TEXT_STYLE(Name, changes_size, member, value, SpanSlot, InputSlot) \
  case CSSPropertyID::k##Name:                                             \
    return changes_size;
#include "tarnwell/widgets/text_style_rows.inc"
    case CSSPropertyID::kTextShadow:
      return false;
    default:
      return std::nullopt;
  }
}

TextAlign TextAlignOf(const ComputedStyle& style) {
  switch (style.inherited().text_align) {
    case bo::TextAlign::Left:
      return TextAlign::kLeft;
    case bo::TextAlign::Right:
      return TextAlign::kRight;
    case bo::TextAlign::Center:
      return TextAlign::kCenter;
    case bo::TextAlign::Justify:
      return TextAlign::kJustify;
    case bo::TextAlign::End:
      return TextAlign::kEnd;
    // Takes in the start value and whatever has no case above.
    default:
      return TextAlign::kStart;
  }
}

ListOrNull CreateTextShadows(const Widget& widget, const ComputedStyle& style) {
  const std::vector<ShadowData>& shadows = style.inherited().text_shadow;
  if (shadows.empty()) return Dart_Null_DL();
  const List list = Dart_NewList_DL(static_cast<intptr_t>(shadows.size()));
  // Counts down from the size, and the decrement comes before the store: of two shadows, the first
  // goes to index 1 and the second to 0.
  intptr_t index = static_cast<intptr_t>(shadows.size());
  for (const ShadowData& shadow : shadows) {
    // A shadow without a color of its own takes that of the text, and a negative blur counts by
    // its amount.
    const Object object = widget.slots().Call<Slot::kCreateTextShadow>(
        shadow.is_current_color ? style.inherited().color : shadow.color,
        shadow.offset.x.GetValue(), shadow.offset.y.GetValue(), std::abs(shadow.blur.GetValue()));
    Dart_ListSetAt_DL(list, --index, object);
  }
  return list;
}

}  // namespace tarnwell
