#include <algorithm>
#include <array>
#include <bit>
#include <iterator>
#include <optional>
#include <string>
#include <utility>

#include "tarnwell/base/utf8.h"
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
  props.repeats_value = props.believed_value == props.value;
  if (props.repeats_value) return true;
  props.replaced_value = props.believed_value;
  if (props.believed_value) props.believed_value = props.value;
  ++props.corrections;
  props.believed_cursor.reset();
  return true;
}

std::u32string CharactersOf(std::string_view text) {
  std::u32string characters;
  for (size_t i = 0; i < text.size();) {
    characters += base::TakeCharacter(text, i).value_or(base::kReplacement);
  }
  return characters;
}

// What was typed since the script knew the text, as if it were typed now: into the one that the
// script has set in its place.
void TypeAgain(Widget& widget, const I& props, std::string_view typed) {
  const std::u32string known = CharactersOf(*props.replaced_value), now = CharactersOf(typed);
  std::u32string text = CharactersOf(props.value);
  const auto [removed, added] = std::ranges::mismatch(known, now);
  const auto [removed_end, added_end] = std::mismatch(
      known.rbegin(), std::reverse_iterator(removed), now.rbegin(), std::reverse_iterator(added));
  const auto from_end = [&](auto count) {
    return text.end() - std::min<ptrdiff_t>(count, text.size());
  };
  const auto end = from_end(removed_end - known.rbegin());
  const auto start = from_end(known.end() - removed);
  const size_t cursor = start - text.begin() + (added_end.base() - added);
  text.replace(start, end, added, added_end.base());

  std::string shown;
  uint32_t units = 0;  // Up to the cursor, as scripts count.
  for (size_t i = 0; i < text.size(); ++i) {
    base::AppendCharacter(text[i], shown);
    if (i < cursor) units += text[i] > 0xFFFF ? 2 : 1;
  }
  widget.slots().Call<Slot::kUpdateInputValue>(widget.object(), shown);
  if (cursor < text.size()) {
    widget.slots().Call<Slot::kUpdateInputCursor>(widget.object(), static_cast<int32_t>(units));
  }
  static_cast<Input&>(widget).handlers().input(&widget, shown, units, 0);
}

void SendValue(Widget& widget, const I& props) {
  auto& input = static_cast<Input&>(widget);
  if (props.repeats_value) {
    const auto done = input.handlers().set_value_completed;
    if (done) done(&widget, props.value);
    return;
  }
  const std::optional<std::string> typed = std::exchange(input.typed, std::nullopt);
  if (typed && props.replaced_value && *typed != *props.replaced_value) {
    TypeAgain(widget, props, *typed);
  } else {
    Send<Slot::kUpdateInputValue, &I::value>(widget, props);
  }
}

// Many pages repeat the cursor together with the text.
bool ReadCursor(const PlainJSValue& value, I& props) {
  if (!ReadNumber<&I::cursor>(value, props)) return false;
  props.repeats_cursor = props.believed_cursor == props.cursor;
  if (!props.repeats_cursor) props.believed_cursor.reset();
  return true;
}
void SendCursor(Widget& widget, const I& props) {
  // -1: it stays where it is, also if more was typed than the script knows of.
  const std::optional<std::string>& typed = static_cast<Input&>(widget).typed;
  const bool is_late = typed && props.believed_value && *typed != *props.believed_value;
  const int32_t cursor = props.repeats_cursor || is_late ? -1 : props.cursor;
  widget.slots().Call<Slot::kUpdateInputCursor>(widget.object(), cursor);
}

// A text, or 0xRRGGBBAA. Numbers come as floats, which turn an opaque colour into the transparent
// one above it.
template <auto member>
bool ReadColorOrNumber(const PlainJSValue& value, I& props) {
  const double* number = value.As<double>();
  if (!number) return ReadColor<member>(value, props);
  auto rgba = base::SaturatedCast<uint32_t>(*number);
  if (rgba != 0 && (rgba & 0xFF) == 0) --rgba;
  props.*member = Color(std::rotr(rgba, 8));
  return true;
}

void SetPlaceholderStyle(ShadowNode& node, const PlainJSValue& value);

void SendPaddingHandler(Widget& widget, const I& props) {
  if (!props.ui_on_keyboard_status_change) return;  // Nothing takes it back.
  widget.slots().Call<Slot::kUpdateInputPageBottomPaddingHandler>(
      widget.object(), &Input::OnPageBottomPaddingChangeHandler);
}

}  // namespace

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

  void SetPlaceholderStyle(const PlainJSValue& value) {
    if (const auto* text = value.As<std::string>()) {
      if (text->empty() || !tree()) return;
      SetPlaceholderStyle(*text);
    } else if (value.As<PlainJSValue::Object>()) {
      SetPlaceholderValues(value);
    } else {
      return;
    }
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

  void OnValueChange(const std::string& text, uint32_t cursor, uint32_t code_point) {
    props_.believed_value = text;
    props_.believed_cursor = static_cast<int32_t>(cursor);
    if (on_input) on_input->Call({text, cursor, code_point});
  }

  void FollowCursor(uint32_t start, uint32_t end) {
    props_.believed_cursor.reset();
    if (start == end) props_.believed_cursor = static_cast<int32_t>(end);
  }
  void OnSelectionChange(uint32_t start, uint32_t end) {
    FollowCursor(start, end);
    if (on_selection_change) on_selection_change->Call({start, end});
  }

  binding::ScriptFunctionPtr on_input, on_focus, on_blur, on_line_change, on_confirm,
      on_keyboard_height_change, on_selection_change, on_composition_start, on_composition_end,
      on_composition_update, on_set_value_completed;

 private:
  // All three values, as by default where the text doesn't name them.
  void SetPlaceholderStyle(const std::string& text) {
    using enum CSSPropertyID;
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
        props_.placeholder_font_size = size ? static_cast<float>(*size) : -1;
      } else if (name == "fontWeight") {
        const std::string* weight = value.As<std::string>();
        props_.placeholder_font_weight = std::nullopt;
        if (weight && *weight == "normal") props_.placeholder_font_weight = FontWeight::k400;
        if (weight && *weight == "bold") props_.placeholder_font_weight = FontWeight::k700;
      } else if (name == "color") {
        props_.placeholder_color = {};
        ReadColorOrNumber<&I::placeholder_color>(value, props_);
      }
    }
  }

  WidgetMaker CreateConcreteWidget() override;
};

void SetPlaceholderStyle(ShadowNode& node, const PlainJSValue& value) {
  static_cast<InputShadowNode&>(node).SetPlaceholderStyle(value);
}

constexpr binding::ElementEvent<InputShadowNode, InputHandlers> kEvents[] = {
    EVENT(InputShadowNode, "onKeyboardValueChange", "OnKeyboardValueChange expects 1 parameters",
          on_input, input, OnValueChange),
    EVENT(InputShadowNode, "onKeyboardShow", "OnKeyboardShow expects 1 parameters", on_focus, focus,
          on_focus),
    EVENT(InputShadowNode, "onKeyboardComplete", "OnKeyboardComplete expects 1 parameters", on_blur,
          blur, on_blur),
    EVENT(InputShadowNode, "onKeyboardLineChange", "OnKeyboardLineChange expects 1 parameters",
          on_line_change, line_change, on_line_change),
    EVENT(InputShadowNode, "onKeyboardConfirm", "OnKeyboardConfirm expects 1 parameters",
          on_confirm, confirm, on_confirm),
    EVENT(InputShadowNode, "onKeyboardHeightChange", "OnKeyboardHeightChange expects 1 parameters",
          on_keyboard_height_change, keyboard_height_change, on_keyboard_height_change),
    EVENT(InputShadowNode, "onKeyboardSelectionChange",
          "OnKeyboardSelectionChange expects 1 parameters", on_selection_change, selection_change,
          OnSelectionChange),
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

// An event without a function by now stays silent.
WidgetMaker InputShadowNode::CreateConcreteWidget() {
  if (props_.confirm_type.empty()) props_.confirm_type = props_.is_multi_line ? "return" : "done";
  if (on_input) props_.believed_value = props_.value;
  Props props = props_;
  props.ui_on_keyboard_status_change = false;  // Counts on an element that is shown.
  InputHandlers handlers;
  for (const auto& event : kEvents) event.wire(*this, handlers);
  if (on_input) {
    handlers.input = [](Peer peer, Utf8 text, uint32_t cursor, uint32_t code_point) {
      auto& input = static_cast<Input&>(*peer);
      input.typed = text;
      // What was typed before a text of the script came is told once more, as a part of that one.
      peer->PostToNode<InputShadowNode>([text = std::string(text), cursor, code_point,
                                         corrections = input.props.corrections](auto& node) {
        if (node.props().corrections == corrections) node.OnValueChange(text, cursor, code_point);
      });
    };
  }
  if (on_input && !handlers.selection_change) {
    handlers.selection_change = binding::Report<&InputShadowNode::FollowCursor>;
  }
  return [props = std::move(props), handlers](WidgetManager& chain) {
    const auto input = base::MakeRefCounted<Input>(chain, props, handlers);
    chain.layout_node()->SetMeasurableNode(*input);
    chain.Set(WidgetIdentifier::kConcreteWidget, input);
  };
}

constexpr auto kInputMembers = [] {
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
