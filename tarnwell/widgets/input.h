#pragma once

#include <optional>
#include <string>
#include <utility>

#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// What an element and its widget know of a field.
struct InputState : InputProps {
  // What the script believes to be in the field: the text that it has heard or set last. Nothing if
  // it hears of no changes.
  std::optional<std::string> believed_value{};
  bool repeats_value = false;  // The last value was just that.
  // What it believed when it set another one, and how often it did that.
  std::optional<std::string> replaced_value{};
  uint32_t corrections = 0;
  // The same for the cursor. Nothing, too, after the script has moved it.
  std::optional<int32_t> believed_cursor{};
  bool repeats_cursor = false;
};

// A field in which people type. The text style is that of its element.
class Input final : public Widget, public LayoutMeasurable {
 public:
  using Props = InputState;
  static const Attribute<Props> kAttributes[22];

  Input(WidgetManager& chain, Props given, InputHandlers handlers = {})
      : Widget(chain, WidgetType::kInput), props(std::move(given)), handlers_(handlers) {}

  std::string Description() const override { return "Input"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override;

  Size MeasureContent(Size min, Size available, MeasureMode width_mode, MeasureMode height_mode,
                      Size max) override;
  ConstraintsType GetConstraintsType() const override { return ConstraintsType::kContent; }

  // A negative size follows the text's by itself, a weight that isn't set is that of the text now.
  void SendPlaceholderStyle(const ComputedStyle& style) const;

  const InputHandlers& handlers() const { return handlers_; }
  // Stores how far the page has to give way, with the movement of the keyboard.
  static void OnPageBottomPaddingChangeHandler(Peer peer, double padding);

  Props props;
  // The text since the last key, which the script may not have heard yet. None if it has set
  // another one since.
  std::optional<std::string> typed;

 private:
  const InputHandlers handlers_;
};

}  // namespace tarnwell
