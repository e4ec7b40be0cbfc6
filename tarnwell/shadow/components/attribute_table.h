#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "tarnwell/base/geometry.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/css/css_color.h"
#include "tarnwell/renderer/ffi_slots.h"
#include "tarnwell/shadow/plain_js_value.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

// The attributes of an element: a struct of values with its defaults, and a row for each attribute.
// Node and widget keep such a struct each.
//
//   struct SheetProps { float min_child_size = 0.25; bool expand = true; };
//   class Sheet : public WrapperWidget {
//    public:
//     using Props = SheetProps;
//     static const Attribute<Props> kAttributes[];
//     Sheet(WidgetManager& chain, const Props& props);
//     Props props;
//     ...
//   };
//
//   // In the .cc of the element's node, ahead of it:
//   constexpr Attribute<SheetProps> Sheet::kAttributes[] = {
//       {"minChildSize", ReadFloat<&SheetProps::min_child_size>,
//        Send<Slot::kUpdateDraggableSheetMinChildSize, &SheetProps::min_child_size>},
//       {"expand", ReadBool<&SheetProps::expand>},
//       kHiddenAttribute<SheetProps>,
//   };
//   class SheetNode : public ElementNode<Sheet> { ... };  // Its methods and events, nothing else.
namespace tarnwell {

template <typename Props>
struct Attribute {
  std::string_view name;
  // False: ignored, nothing is sent.
  bool (*read)(const binding::PlainJSValue& value, Props& props);
  // To the mounted widget; null: the next mount shows it. Rows with the same one send once.
  void (*send)(Widget& widget, const Props& props) = nullptr;
  // In place of both, for what concerns the node itself.
  void (*set_on_node)(ShadowNode& node, const binding::PlainJSValue& value) = nullptr;
};

// --- Readers: what they don't take is ignored, numbers saturate ---

namespace internal {
template <typename T, typename Number>
void SetNumber(T& member, Number value) {
  if constexpr (std::is_integral_v<T>) {
    member = base::SaturatedCast<T>(value);
  } else if constexpr (std::is_enum_v<T>) {
    member = static_cast<T>(base::SaturatedCast<std::underlying_type_t<T>>(value));
  } else {
    member = static_cast<T>(value);
  }
}
}  // namespace internal

// Loose: "12px" is 12.
template <auto member, typename Props>
bool ReadFloat(const binding::PlainJSValue& value, Props& props) {
  internal::SetNumber(props.*member, value.ToNumber());
  return true;
}
template <auto member, typename Props>
bool ReadInt(const binding::PlainJSValue& value, Props& props) {
  return ReadFloat<member>(value, props);
}

// Numbers alone; whole ones are cut towards zero.
template <auto member, typename Props>
bool ReadNumber(const binding::PlainJSValue& value, Props& props) {
  const double* number = value.As<double>();
  if (number) internal::SetNumber(props.*member, *number);
  return number;
}

template <auto member, typename Props>
bool ReadText(const binding::PlainJSValue& value, Props& props) {
  const std::string* text = value.As<std::string>();
  if (text) props.*member = *text;
  return text;
}

template <auto member, typename Props>
bool ReadBool(const binding::PlainJSValue& value, Props& props) {
  const bool* boolean = value.As<bool>();
  if (boolean) props.*member = *boolean;
  return boolean;
}

// `words` is a constexpr array of pairs, text and value. A text that isn't among them takes the
// value of "", if there is one.
template <auto member, const auto& words, typename Props>
bool ReadWord(const binding::PlainJSValue& value, Props& props) {
  const std::string* text = value.As<std::string>();
  if (!text) return false;
  const auto find = [](std::string_view name) {
    return std::ranges::find_if(words, [&](const auto& word) { return word.first == name; });
  };
  auto word = find(*text);
  if (word == std::end(words)) word = find("");
  if (word == std::end(words)) return false;
  props.*member = word->second;
  return true;
}

// Transparent if the text is no colour.
template <auto member, typename Props>
bool ReadColor(const binding::PlainJSValue& value, Props& props) {
  const std::string* text = value.As<std::string>();
  if (text) props.*member = css::ParseColor(*text);
  return text;
}

// A list of numbers.
template <auto member, typename Props>
bool ReadFloats(const binding::PlainJSValue& value, Props& props) {
  const auto* list = value.As<binding::PlainJSValue::Array>();
  if (!list) return false;
  std::vector<float> numbers;
  for (const binding::PlainJSValue& element : *list) {
    numbers.push_back(static_cast<float>(element.ToNumber()));
  }
  props.*member = std::move(numbers);
  return true;
}

// Top, right, bottom, left.
template <auto member, typename Props>
bool ReadEdges(const binding::PlainJSValue& value, Props& props) {
  const auto* list = value.As<binding::PlainJSValue::Array>();
  if (!list || list->size() < 4) return false;
  const auto at = [&](size_t index) { return static_cast<float>((*list)[index].ToNumber()); };
  props.*member = EdgeInsets{at(3), at(0), at(1), at(2)};
  return true;
}

// As scripts turn numbers into indices: the fraction is cut, and -1 is the largest one.
uint32_t ToUint32(double number);

template <Slot slot, auto... members, typename Props>
void Send(Widget& widget, const Props& props) {
  widget.slots().Call<slot>(widget.object(), props.*members...);
}

// --- Rows that many elements share ---

namespace internal {
// Gives the node a class, which hides nothing unless a stylesheet says so.
void SetHidden(ShadowNode& node, const binding::PlainJSValue& value);
void SetListItem(ShadowNode& node, const binding::PlainJSValue& value);
}  // namespace internal

template <typename Props>
inline constexpr Attribute<Props> kHiddenAttribute{"hidden", nullptr, nullptr,
                                                   &internal::SetHidden};
template <typename Props>
inline constexpr Attribute<Props> kListItemAttribute{"listItem", nullptr, nullptr,
                                                     &internal::SetListItem};

// For elements without a table: "hidden" and "listItem".
bool IsSharedAttribute(std::string_view name);
void HandleSharedAttributes(ShadowNode& node, const binding::JSArguments& attributes);

// To the developer of the page, who may have written 'true' for true.
void TellIgnored(const ShadowNode& node, std::string_view name, const binding::PlainJSValue& value);

// --- The node ---

template <class W>
class ElementNode : public ShadowNode {
 public:
  using Props = typename W::Props;
  using ShadowNode::ShadowNode;

  const Props& props() const { return props_; }

  bool KnowsAttribute(std::string_view name) const override {
    if constexpr (requires { W::kHasSemantics; }) {
      if (NodeSemantics::KnowsAttribute(name)) return true;
    }
    return std::ranges::find(W::kAttributes, name, &Attribute<Props>::name) !=
           std::end(W::kAttributes);
  }

 protected:
  // False: the node has other widgets, and its attributes are only kept.
  virtual bool HasOwnWidget() const { return true; }

  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    if constexpr (requires { W::kHasSemantics; }) HandleSemanticsAttributes(attributes);
    std::vector<uint8_t> changed;
    for (size_t row = 0; row < std::size(W::kAttributes); ++row) {
      const Attribute<Props>& attribute = W::kAttributes[row];
      const binding::PlainJSValue* value = binding::Find(attributes, attribute.name);
      if (!value) continue;
      if (attribute.set_on_node) {
        attribute.set_on_node(*this, *value);
      } else if (attribute.read(*value, props_)) {
        changed.push_back(static_cast<uint8_t>(row));
      } else {
        TellIgnored(*this, attribute.name, *value);
      }
    }
    if (!changed.empty() && HasOwnWidget()) ShowProps(std::move(changed));
  }

  WidgetMaker CreateConcreteWidget() override {
    return [props = props_](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kConcreteWidget, base::MakeRefCounted<W>(chain, props));
    };
  }

  Props props_;

 private:
  // An equal value is sent again: `scrollTop: 0` has to scroll back after the user has scrolled.
  void ShowProps(std::vector<uint8_t> changed) {
    MutateConcreteWidgetOnUIThread<W>([props = props_, changed = std::move(changed)](W& widget) {
      widget.props = props;
      if (!widget.IsMounted()) return;
      for (auto row = changed.begin(); row != changed.end(); ++row) {
        const auto send = W::kAttributes[*row].send;
        const auto sends_too = [&](uint8_t other) { return W::kAttributes[other].send == send; };
        if (send && std::none_of(changed.begin(), row, sends_too)) send(widget, props);
      }
    });
  }
};

}  // namespace tarnwell
