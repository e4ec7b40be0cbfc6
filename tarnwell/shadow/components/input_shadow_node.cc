/*
 * Joins a script's input element to the text field that the user types in. Attributes are read
 * into props_ and sent to the widget; what happens in the field comes back through InputHandlers,
 * is posted to the node as a TextChange, applied to props_.heard and then told to the script. Both
 * directions share heard and believed_cursor: the readers compare what a script sets with them, to
 * tell an echo of the user's typing from a real order. The handlers are wired when the widget is
 * made, from the functions that the script has set by then.
 */
#include <array>
#include <bit>
#include <string>
#include <utility>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/components/element_event.h"
#include "tarnwell/shadow/components/part_style.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/input.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;
using I = InputState;

// ---- Attributes -----------------------------------------------------------------------------

constexpr Color kDefaultInputPlaceholderColor{0xFF808080};

// Pages bind `value` to what they hear, which arrives late: more may have been typed by then. So a
// script that sets just the text that it believes to be there changes nothing.
bool ReadValue(const PlainJSValue& value, I& props) {
  if (!ReadText<&I::value>(value, props)) return false;
  TypedText read = TypedText::Read(props.value);
  // If heard holds "abc" and the script sets "abc", heard keeps its cursor and believed_cursor
  // stays. Setting "abcd" replaces heard as a whole.
  if (read.text == props.heard.text) return true;
  props.heard = std::move(read);
  // The cursor that the script was told of belonged to the old text, so the next one it sets
  // counts as an order and not as a repetition.
  props.believed_cursor.reset();
  return true;
}
void SendValue(Widget& widget, const I& props) {
  auto& input = static_cast<Input&>(widget);
  const auto done = input.handlers().set_value_completed;
  // TypeAgain stands first so that it runs even if no handler is set. The handler is called here
  // only where TypeAgain returns false.
  if (!input.TypeAgain() && done) done(&widget, props.value);
}

// Many pages repeat the cursor together with the text.
bool ReadCursor(const PlainJSValue& value, I& props) {
  if (!ReadNumber<&I::cursor>(value, props)) return false;
  // After the script has been told of cursor 3, setting 3 is a repetition and SendCursor leaves
  // the field's cursor alone. Setting 1 is an order: it is placed in heard, and believed_cursor is
  // emptied.
  props.repeats_cursor = props.believed_cursor == props.cursor;
  // A negative cursor names no place in the text, so heard is left as it is.
  if (props.repeats_cursor || props.cursor < 0) return true;
  props.believed_cursor.reset();
  props.heard.PlaceCursor(props.cursor);
  return true;
}
void SendCursor(Widget& widget, const I& props) {
  auto& input = static_cast<Input&>(widget);
  int32_t cursor = props.repeats_cursor ? -1 : props.cursor;  // -1: it stays where it is.
  if (cursor >= 0) {
    input.TypeAgain();
    // The script chose its number without knowing of changes that are still on their way to it, so
    // in that case the position is taken from the field's own text.
    if (input.HasUnheard()) cursor = static_cast<int32_t>(input.text().CursorUnits());
  }
  widget.slots().Call<Slot::kUpdateInputCursor>(widget.object(), cursor);
}

// A text, or 0xRRGGBBAA. Numbers come as floats, which turn an opaque colour into the transparent
// one above it.
template <auto member>
bool ReadColorOrNumber(const PlainJSValue& value, I& props) {
  const double* number = value.As<double>();
  if (!number) return ReadColor<member>(value, props);
  // Opaque white, 0xFFFFFFFF, comes as the float 4294967296, one more than a uint32_t holds. The
  // saturated cast brings it back to 0xFFFFFFFF, which the next line leaves alone.
  auto rgba = base::SaturatedCast<uint32_t>(*number);
  // Opaque red, 0xFF0000FF, comes as the float 0xFF000100. Its lowest byte is 0, so one is
  // subtracted and 0xFF0000FF is back. Zero is left out, as subtracting would wrap round to opaque
  // white.
  if (rgba != 0 && (rgba & 0xFF) == 0) --rgba;
  // Turns RRGGBBAA into the AARRGGBB that Color takes: 0xFF0000FF becomes 0xFFFF0000.
  props.*member = Color(std::rotr(rgba, 8));
  return true;
}

// Declared ahead because the table below needs it, while its body needs InputShadowNode, which
// comes after the table.
void SetPlaceholderStyle(ShadowNode& node, const PlainJSValue& value);

void SendPaddingHandler(Widget& widget, const I& props) {
  if (!props.ui_on_keyboard_status_change) return;  // Nothing takes it back.
  widget.slots().Call<Slot::kUpdateInputPageBottomPaddingHandler>(
      widget.object(), &Input::OnPageBottomPaddingChangeHandler);
}

}  // namespace

// The row for placeholderStyle has neither reader nor sender: one value may change three props, so
// the node itself handles it and updates the widget.
constexpr Attribute<I> Input::kAttributes[] = {
    {"viewId", ReadNumber<&I::view_id>},
    {"maxLines", ReadBool<&I::is_multi_line>,
     Send<Slot::kUpdateInputIsMultiLine, &I::is_multi_line>},
    {"value", ReadValue, SendValue},
    {"type", ReadText<&I::type>, Send<Slot::kUpdateInputType, &I::type>},
    {"password", ReadBool<&I::password>, Send<Slot::kUpdateInputPassword, &I::password>},
    {"placeholder", ReadText<&I::placeholder>,
     Send<Slot::kUpdateInputPlaceholder, &I::placeholder>},
    {"placeholderStyle", nullptr, nullptr, SetPlaceholderStyle},
    {"disable", ReadBool<&I::disable>, Send<Slot::kUpdateInputDisable, &I::disable>},
    {"maxLength", ReadNumber<&I::max_length>, Send<Slot::kUpdateInputMaxLength, &I::max_length>},
    {"cursorSpacing", ReadNumber<&I::cursor_spacing>,
     Send<Slot::kUpdateInputCursorSpacing, &I::cursor_spacing>},
    {"cursorColor", ReadColorOrNumber<&I::cursor_color>,
     Send<Slot::kUpdateInputCursorColor, &I::cursor_color>},
    {"focus", ReadBool<&I::focus>, Send<Slot::kUpdateInputFocus, &I::focus>},
    {"autoHeight", ReadBool<&I::auto_height>, Send<Slot::kUpdateInputAutoHeight, &I::auto_height>},
    {"confirmType", ReadText<&I::confirm_type>,
     Send<Slot::kUpdateInputConfirmType, &I::confirm_type>},
    {"confirmHold", ReadBool<&I::confirm_hold>,
     Send<Slot::kUpdateInputConfirmHold, &I::confirm_hold>},
    {"cursor", ReadCursor, SendCursor},
    {"selectionStart", ReadNumber<&I::selection_start>,
     Send<Slot::kUpdateInputSelectionStart, &I::selection_start>},
    {"selectionEnd", ReadNumber<&I::selection_end>,
     Send<Slot::kUpdateInputSelectionEnd, &I::selection_end>},
    {"showConfirmBar", ReadBool<&I::show_confirm_bar>},
    {"adjustPosition", ReadBool<&I::adjust_position>,
     Send<Slot::kUpdateInputAdjustPosition, &I::adjust_position>},
    {"holdKeyboard", ReadBool<&I::hold_keyboard>,
     Send<Slot::kUpdateInputHoldKeyboard, &I::hold_keyboard>},
    {"hasUIOnKeyboardStatusChange", ReadBool<&I::ui_on_keyboard_status_change>, SendPaddingHandler},
};

// ---- The element ----------------------------------------------------------------------------

namespace {

class InputShadowNode final : public ElementNode<Input> {
 public:
  InputShadowNode(ShadowTree& tree, ShadowNodeType type, const base::AtomString& tag)
      : ElementNode(tree, type, tag) {
    props_.view_tag = static_cast<int32_t>(view_tag());
    props_.confirm_type.clear();  // Follows the number of lines.
  }

  // Takes a style text or an object of values. A text sets all three props, an object those that
  // it names, and anything else changes nothing and doesn't reach the widget.
  void SetPlaceholderStyle(const PlainJSValue& value) {
    if (const auto* text = value.As<std::string>()) {
      // Resolving a text needs the tree, so without one the text is dropped and not kept for
      // later.
      if (text->empty() || !tree()) return;
      SetPlaceholderStyle(*text);
    } else if (value.As<PlainJSValue::Object>()) {
      SetPlaceholderValues(value);
    } else {
      return;
    }
    // The three values are copied into the closure, since it runs on the UI thread and must not
    // read the node's props_ there.
    MutateConcreteWidgetOnUIThread<Input>([size = props_.placeholder_font_size,
                                           weight = props_.placeholder_font_weight,
                                           color = props_.placeholder_color](Input& input) {
      input.props.placeholder_font_size = size;
      input.props.placeholder_font_weight = weight;
      input.props.placeholder_color = color;
      input.SendPlaceholderStyle(input.style());
    });
  }

  void Focus() {
    CallConcreteWidget<Input>([](Input& input) {
      // Tested when the call reaches the widget. A focus asked of a field that isn't mounted is
      // dropped, and nothing here repeats it later; Blur works the same way.
      if (input.IsMounted()) {
        input.slots().Call<Slot::kFocusInputRenderObject>(input.object());
      }
    });
  }
  void Blur() {
    CallConcreteWidget<Input>([](Input& input) {
      if (input.IsMounted()) {
        input.slots().Call<Slot::kBlurInputRenderObject>(input.object());
      }
    });
  }

  // --- From the framework ---

  void OnChange(const TextChange& change, uint32_t code_point) {
    // If Apply reports no change, the script isn't called and believed_cursor stays.
    if (!Hear(change)) return;
    const uint32_t cursor = props_.heard.CursorUnits();
    // Stored before the call, because the script may set the cursor from within on_input and
    // ReadCursor must then recognize it.
    props_.believed_cursor = static_cast<int32_t>(cursor);
    if (on_input) on_input->Call({props_.heard.Utf8(), cursor, code_point});
  }
  void OnSelectionChange(const TextChange& change, uint32_t start, uint32_t end) {
    // The result is ignored on purpose of the event: the selection is told even if the text is the
    // same.
    Hear(change);
    props_.believed_cursor.reset();
    // A range has no single cursor to repeat, so believed_cursor stays empty. For a mere cursor,
    // the place in heard replaces the field's number: if the field says 4 and heard stands at 5
    // after the change, the script is told 5 and 5.
    if (start == end) {
      start = end = props_.heard.CursorUnits();
      props_.believed_cursor = static_cast<int32_t>(end);
    }
    if (on_selection_change) on_selection_change->Call({start, end});
  }
  // The field's own text may be older than what the script has made of it.
  void OnConfirm(const std::string& /*text*/) { on_confirm->Call({props_.heard.Utf8()}); }
  void OnBlur(const std::string& /*text*/, const std::string& second, const std::string& third) {
    // Just the text is exchanged for that of heard; the other two values pass through as the field
    // gave them.
    on_blur->Call({props_.heard.Utf8(), second, third});
  }

  // on_input and on_selection_change are tested before each call, because FollowText installs
  // their handlers whether or not a script has set them.
  binding::ScriptFunctionPtr on_input, on_focus, on_blur, on_line_change, on_confirm,
      on_keyboard_height_change, on_selection_change, on_composition_start, on_composition_end,
      on_composition_update, on_set_value_completed;

 private:
  // All three values, as by default where the text doesn't name them.
  void SetPlaceholderStyle(const std::string& text) {
    using enum CSSPropertyID;
    // Built at the first call and shared by all inputs from then on, so it must not hold anything
    // of a single node.
    static const StyledPart kPlaceholder{.defaults =
                                             [] {
                                               const auto style =
                                                   ComputedStyle::Initial({}).Clone();
                                               style->SetColor(kDefaultInputPlaceholderColor);
                                               return style;
                                             }(),
                                         .properties = {kFontSize, kFontWeight, kColor},
                                         .unsupported = "[input] placeholder-style unsupported "};
    const auto style = ResolvePartStyle(*tree(), kPlaceholder, text, 16);
    props_.placeholder_font_size = style->inherited().font_size.GetValue();
    props_.placeholder_font_weight = style->inherited().font_weight;
    props_.placeholder_color = style->inherited().color;
  }

  // Those that are named.
  void SetPlaceholderValues(const PlainJSValue& values) {
    for (const auto& [name, value] : *values.As<PlainJSValue::Object>()) {
      if (name == "fontSize") {
        const double* size = value.As<double>();
        // A size that is no number becomes -1 and doesn't keep the earlier one.
        props_.placeholder_font_size = size ? static_cast<float>(*size) : -1;
      } else if (name == "fontWeight") {
        const std::string* weight = value.As<std::string>();
        // Only "normal" and "bold" are known. Another value, such as "600", leaves the weight
        // unset.
        props_.placeholder_font_weight = std::nullopt;
        if (weight && *weight == "normal") props_.placeholder_font_weight = FontWeight::k400;
        if (weight && *weight == "bold") props_.placeholder_font_weight = FontWeight::k700;
      } else if (name == "color") {
        // Cleared first, so that a value which can't be read as a colour doesn't leave the earlier
        // colour in place.
        props_.placeholder_color = {};
        ReadColorOrNumber<&I::placeholder_color>(value, props_);
      }
    }
  }

  // What the script sets from now on comes after this change.
  bool Hear(const TextChange& change) {
    // Sent for each change, even one that Apply turns down, since SendCursor depends on what the
    // field counts as unheard.
    MutateConcreteWidgetOnUIThread<Input>([](Input& input) { input.Heard(); });
    return props_.heard.Apply(change);
  }

  WidgetMaker CreateConcreteWidget() override;
};

void SetPlaceholderStyle(ShadowNode& node, const PlainJSValue& value) {
  // The cast is unchecked: this function may stand only in the table of Input, whose nodes are of
  // this class.
  static_cast<InputShadowNode&>(node).SetPlaceholderStyle(value);
}

// Each row joins the name that scripts use, the function kept in the node, the field of
// InputHandlers and what runs on the node. For blur and confirm that is a method, which puts in
// the text of heard.
constexpr binding::ElementEvent<InputShadowNode, InputHandlers> kEvents[] = {
    EVENT(InputShadowNode, "onKeyboardValueChange", "OnKeyboardValueChange expects 1 parameters",
          on_input, input, on_input),
    EVENT(InputShadowNode, "onKeyboardShow", "OnKeyboardShow expects 1 parameters", on_focus, focus,
          on_focus),
    EVENT(InputShadowNode, "onKeyboardComplete", "OnKeyboardComplete expects 1 parameters", on_blur,
          blur, OnBlur),
    EVENT(InputShadowNode, "onKeyboardLineChange", "OnKeyboardLineChange expects 1 parameters",
          on_line_change, line_change, on_line_change),
    EVENT(InputShadowNode, "onKeyboardConfirm", "OnKeyboardConfirm expects 1 parameters",
          on_confirm, confirm, OnConfirm),
    EVENT(InputShadowNode, "onKeyboardHeightChange", "OnKeyboardHeightChange expects 1 parameters",
          on_keyboard_height_change, keyboard_height_change, on_keyboard_height_change),
    EVENT(InputShadowNode, "onKeyboardSelectionChange",
          "OnKeyboardSelectionChange expects 1 parameters", on_selection_change, selection_change,
          on_selection_change),
    EVENT(InputShadowNode, "onKeyboardCompositionStart",
          "OnKeyboardCompositionStart expects 1 parameters", on_composition_start,
          composition_start, on_composition_start),
    EVENT(InputShadowNode, "onKeyboardCompositionEnd",
          "OnKeyboardCompositionEnd expects 1 parameters", on_composition_end, composition_end,
          on_composition_end),
    EVENT(InputShadowNode, "onKeyboardCompositionUpdate",
          "OnKeyboardCompositionUpdate expects 1 parameters", on_composition_update,
          composition_update, on_composition_update),
    EVENT(InputShadowNode, "onSetValueCompleted", "OnSetValueCompleted expects 1 parameters",
          on_set_value_completed, set_value_completed, on_set_value_completed),
};

Input& FieldOf(Peer peer) { return static_cast<Input&>(*peer); }

void TellChange(Peer peer, const TextChange& change, uint32_t code_point) {
  // The field has worked out the change at the moment of the event. The closure carries a copy, as
  // the node runs it later.
  peer->PostToNode<InputShadowNode>(
      [change, code_point](auto& node) { node.OnChange(change, code_point); });
}

// These replace what the rows of kEvents report of text and selection, for the element follows both
// also if no script listens.
void FollowText(InputHandlers& handlers) {
  handlers.input = [](Peer peer, Utf8 text, uint32_t cursor, uint32_t code_point) {
    TellChange(peer, FieldOf(peer).Typed(text, cursor), code_point);
  };
  // Refused letters travel the same way as typed ones, so that heard takes account of them too.
  handlers.refused = [](Peer peer, Utf8 letters, uint32_t code_point) {
    TellChange(peer, FieldOf(peer).Refused(letters), code_point);
  };
  handlers.selection_change = [](Peer peer, uint32_t start, uint32_t end) {
    // The cursor follows the end of the selection; the start is only passed on to the script.
    peer->PostToNode<InputShadowNode>([change = FieldOf(peer).Moved(end), start, end](auto& node) {
      node.OnSelectionChange(change, start, end);
    });
  };
}

// An event without a function by now stays silent.
WidgetMaker InputShadowNode::CreateConcreteWidget() {
  // Empty means that the script has chosen no word: a field of several lines then gets "return",
  // one of a single line "done".
  if (props_.confirm_type.empty()) props_.confirm_type = props_.is_multi_line ? "return" : "done";
  Props props = props_;
  // Changes the copy for the widget; props_ keeps what the script has set.
  props.ui_on_keyboard_status_change = false;  // Counts on an element that is shown.
  InputHandlers handlers;
  for (const auto& event : kEvents) event.wire(*this, handlers);
  // Must come after the loop, or the rows for input and selection would put their own handlers
  // back over these.
  FollowText(handlers);
  return [props = std::move(props), handlers](WidgetManager& chain) {
    const auto input = base::MakeRefCounted<Input>(chain, props, handlers);
    chain.layout_node()->SetMeasurableNode(*input);
    chain.Set(WidgetIdentifier::kConcreteWidget, input);
  };
}

constexpr auto kInputMembers = [] {
  // The 11 events take places 0 to 10, focus 11 and blur 12. The array grows by itself with
  // kEvents, but a further method needs a larger number than 2 here.
  std::array<binding::ScriptMember, std::size(kEvents) + 2> members;
  for (size_t i = 0; i < std::size(kEvents); ++i) members[i] = kEvents[i].script;
  members[std::size(kEvents)] =
      binding::Method<[](InputShadowNode& input) { input.Focus(); }>("focus");
  members[std::size(kEvents) + 1] =
      binding::Method<[](InputShadowNode& input) { input.Blur(); }>("blur");
  return members;
}();

}  // namespace

const ElementClass kInputElement = {
    .script = {"InputShadowNode", {binding::kNodeMembers, kInputMembers}},
    .type = ShadowNodeType::kInput,
    .tags = {"input"},
    .make = &MakeElement<InputShadowNode>};

}  // namespace tarnwell
