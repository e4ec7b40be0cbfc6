/*
 * Fills the table of slots through which scripts reach a RenderInput: making it, measuring it,
 * focusing it and changing its properties. A plain property is stored by Set or SetText, which
 * then call Changed with how far the change goes. Properties with consequences of their own, such
 * as the value or the focus, go to methods of RenderInput instead. The cursor and the two ends of
 * the selection share state in the props, so their setters look at each other's values before they
 * move anything.
 */
#include <cmath>
#include <memory>
#include <type_traits>

#include "framework/text/field.h"

namespace framework {

namespace {

using Change = RenderInput::Change;

// Of the text: the paragraph has to be built anew.
template <auto member, typename Value>
void SetText(RenderInput& input, Value value) {
  // Lists are copied element by element and replace what the member held; other values are cast to
  // the member's own type.
  if constexpr (std::is_same_v<Value, Strings> || std::is_same_v<Value, FontFeatures>) {
    (input.props().text.*member).assign(value.begin(), value.end());
  } else {
    input.props().text.*member =
        static_cast<std::remove_reference_t<decltype(input.props().text.*member)>>(value);
  }
  // Even a colour counts as kSize: it is part of the built paragraph, and FieldText::paragraph()
  // compares only the text and the composing span, so it wouldn't notice a new style by itself.
  input.Changed(Change::kSize);
}

// Scripts set one end after the other. The first one alone moves nothing.
template <auto member>
void SetSelectionEnd(RenderInput& input, int32_t place) {
  // With both ends at -1, a start of 2 is only stored; an end of 5 after it makes both valid and
  // selects.
  input.props().*member = place;
  if (input.HasSetSelection()) input.SetSelection();
}

}  // namespace

void DeclareInput(Slots& slots) {
  slots.On<Slot::kMountInputRenderObject,
           [](Peer peer, const InputProps& props, ListOf<TextShadow> shadows,
              const InputHandlers& handlers) {
             return std::make_unique<RenderInput>(peer, props, shadows, handlers);
           }>();
  slots.On<Slot::kMeasureInputRenderObject, &RenderInput::Measure>();
  slots.On<Slot::kUpdateInputPageBottomPaddingHandler, &RenderInput::SetPaddingHandler>();
  slots.On<Slot::kFocusInputRenderObject, [](RenderInput& input) { input.SetFocus(true); }>();
  slots.On<Slot::kBlurInputRenderObject, [](RenderInput& input) { input.SetFocus(false); }>();

// Pastes the slot's name and picks the instance of RenderInput::Set for one member. A Utf8 is
// copied into a std::string there.
#define SET(slot, member, change, Type) \
  slots.On<Slot::kUpdateInput##slot, &RenderInput::Set<&InputProps::member, Change::change, Type>>()
  SET(Type, type, kNothing, Utf8);
  // Dots take other widths than the letters they hide, hence kSize.
  SET(Password, password, kSize, bool);
  SET(Placeholder, placeholder, kSize, Utf8);
  SET(MaxLength, max_length, kNothing, int32_t);
  SET(CursorSpacing, cursor_spacing, kNothing, int32_t);
  // Switches a field of many lines between the height of two lines and that of its whole text.
  SET(AutoHeight, auto_height, kSize, bool);
  SET(ConfirmType, confirm_type, kNothing, Utf8);
  SET(ConfirmHold, confirm_hold, kNothing, bool);
  SET(AdjustPosition, adjust_position, kNothing, bool);
  SET(HoldKeyboard, hold_keyboard, kNothing, bool);
  SET(IsMultiLine, is_multi_line, kSize, bool);
  SET(TextAlign, text_align, kSize, TextAlign);
#undef SET
  slots.On<Slot::kUpdateInputValue, &RenderInput::SetValue>();
  slots.On<Slot::kUpdateInputDisable, &RenderInput::SetDisabled>();
  slots.On<Slot::kUpdateInputFocus, &RenderInput::SetFocus>();
  slots.On<Slot::kUpdateInputCursorColor, &RenderInput::SetCursorColor>();
  slots.On<Slot::kUpdateInputPlaceholderStyle, &RenderInput::SetPlaceholderStyle>();
  // A negative place is stored but moves nothing. Any other also clears both selection ends, so a
  // selection start that arrives later waits again for its end.
  slots.On<Slot::kUpdateInputCursor, [](RenderInput& input, int32_t place) {
    input.props().cursor = place;
    if (place < 0) return;
    // What was set last counts.
    input.props().selection_start = input.props().selection_end = -1;
    input.SetSelection();
  }>();
  slots.On<Slot::kUpdateInputSelectionStart, SetSelectionEnd<&InputProps::selection_start>>();
  slots.On<Slot::kUpdateInputSelectionEnd, SetSelectionEnd<&InputProps::selection_end>>();
  slots.On<Slot::kUpdateInputTextShadows, &RenderInput::SetShadows>();
  slots.On<Slot::kUpdateInputColor, SetText<&TextStyle::color, Color>>();
  // The box around the field paints it, with its corners.
  slots.On<Slot::kUpdateInputBackgroundColor, [](RenderInput&, Color) {}>();
  slots.On<Slot::kUpdateInputDecorationColor, SetText<&TextStyle::decoration_color, Color>>();
  slots.On<Slot::kUpdateInputDecorationLine,
           SetText<&TextStyle::decoration_line, TextDecorationLine>>();
  slots.On<Slot::kUpdateInputDecorationStyle,
           SetText<&TextStyle::decoration_style, TextDecorationStyle>>();
  slots.On<Slot::kUpdateInputDecorationThickness,
           SetText<&TextStyle::decoration_thickness, double>>();
  slots.On<Slot::kUpdateInputFontFeatures, SetText<&TextStyle::font_features, FontFeatures>>();
  slots.On<Slot::kUpdateInputFontSize, SetText<&TextStyle::font_size, double>>();
  // NaN becomes 1, so that it never gets into the style; 1.5 passes unchanged.
  slots.On<Slot::kUpdateInputLineHeight, [](RenderInput& input, double height) {
    SetText<&TextStyle::height>(input, std::isnan(height) ? 1 : height);  // as when it was made
  }>();
  slots.On<Slot::kUpdateInputFontWeight, SetText<&TextStyle::font_weight, FontWeight>>();
  slots.On<Slot::kUpdateInputFontStyle, SetText<&TextStyle::font_style, FontStyle>>();
  slots.On<Slot::kUpdateInputFontFamilies, SetText<&TextStyle::font_families, Strings>>();
  slots.On<Slot::kUpdateInputLetterSpacing, SetText<&TextStyle::letter_spacing, double>>();
  slots.On<Slot::kUpdateInputWordSpacing, SetText<&TextStyle::word_spacing, double>>();
}

}  // namespace framework
