#pragma once

#include <deque>
#include <optional>
#include <string_view>
#include <utility>

#include "tarnwell/widgets/typed_text.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// What an element and its widget know of a field, each on its thread. Both follow what the script
// hears and sets, in the same order.
struct InputState : InputProps {
  // What the script believes to be in the field: the text that it has heard or set last.
  TypedText heard{};
  // Where it believes the cursor. Nothing after it has moved that itself.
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

  // --- What people do to the text ---

  const TypedText& text() const { return text_; }  // in the field
  // The element has to hear of each change, and answers with Heard(). Cursors count units.
  TextChange Typed(std::string_view text, size_t cursor);
  TextChange Moved(size_t cursor);
  TextChange Refused(std::string_view letters);  // Without room for them, unless a script makes it.
  void Heard();
  bool HasUnheard() const { return !unheard_.empty(); }
  // A script has set another text or cursor, and what it hasn't heard of happens there again.
  // False: that makes no other text.
  bool TypeAgain();

  const InputHandlers& handlers() const { return handlers_; }
  // Stores how far the page has to give way, with the movement of the keyboard.
  static void OnPageBottomPaddingChangeHandler(Peer peer, double padding);

  Props props;

 private:
  TextChange Became(TypedText now);
  TypedText TextWithUnheard() const;

  const InputHandlers handlers_;
  TypedText text_;
  std::deque<TextChange> unheard_;  // They have made `text_` of the text that the script has heard.
};

}  // namespace tarnwell
