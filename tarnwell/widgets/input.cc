/*
 * Keeps a text field in step between people who type and scripts that set its text. `text_` is
 * `props.heard` with the changes in `unheard_` applied to it. Each edit joins the end of that
 * queue, and Heard() moves the oldest into `props.heard`, which leaves the sum as it was. After a
 * script has set something else, TypeAgain() works out the sum anew and sends the text if it
 * differs. Styles are gathered by Mount() and sent one by one from then on.
 */
#include "tarnwell/widgets/input.h"

#include <cmath>

#include "layout/bonode.h"
#include "tarnwell/animation/worklet/keyboard_animation_controller.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/widgets/text_style.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

Dart_Handle Input::Mount() {
  // Edits that are still in the queue count too, so a mount doesn't lose what has been typed.
  text_ = TextWithUnheard();
  InputProps all = props;
  all.value = text_.Utf8();
  all.text = TextStyleOf(style());
  if (std::isnan(all.text.height)) all.text.height = 1;
  all.text_align = TextAlignOf(style());
  InputHandlers handlers = handlers_;
  handlers.mark_dirty = [](Peer peer) { static_cast<const Input*>(peer)->MarkDirty(); };
  if (props.ui_on_keyboard_status_change) {
    handlers.page_bottom_padding_change = &OnPageBottomPaddingChangeHandler;
  }
  return slots().Call<Slot::kMountInputRenderObject>(this, all, CreateTextShadows(*this, style()),
                                                     handlers);
}

bool Input::ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) {
  using enum CSSPropertyID;
  if (id == kTextAlign) {
    if (IsMounted()) {
      slots().Call<Slot::kUpdateInputTextAlign>(object(), TextAlignOf(style));
    }
    return true;
  }
  if (!ChangesTextSize(id)) return false;
  if (IsMounted()) {
    if (id == kTextShadow) {
      slots().Call<Slot::kUpdateInputTextShadows>(object(), CreateTextShadows(*this, style));
    } else {
      SendTextStyle(*this, TextReceiver::kInput, id, style);
      // A placeholder without a weight of its own takes that of the text, so it has to change
      // along with it.
      if (id == kFontWeight && !props.placeholder_font_weight) SendPlaceholderStyle(style);
    }
  }
  // The box paints it, with its corners and images.
  return id != kBackgroundColor;
}

void Input::SendPlaceholderStyle(const ComputedStyle& style) const {
  if (!IsMounted()) return;
  const FontWeight weight = style.inherited().font_weight;
  slots().Call<Slot::kUpdateInputPlaceholderStyle>(
      object(), props.placeholder_font_weight.value_or(weight), props.placeholder_color,
      props.placeholder_font_size);
}

Size Input::MeasureContent(Size min, Size available, MeasureMode width_mode, MeasureMode,
                           Size room) {
  if (!IsMounted()) return {-1, -1};
  const auto measure = [&](float width) {
    return slots().Call<Slot::kMeasureInputRenderObject>(object(), min,
                                                         Size{width, available.height});
  };
  Size size = measure(available.width);
  // The limit can be narrower than what was available: with 300 available and room for 200, a
  // result of 250 is measured again at 200, as the height may depend on the width.
  if (width_mode == MeasureMode::AtMost && size.width > room.width) size = measure(room.width);
  // Rounded up, so that the text isn't cut by a fraction: 20.2 becomes 21.
  return {std::ceil(size.width), std::ceil(size.height)};
}

// ---- What people do to the text -------------------------------------------------------------

TextChange Input::Typed(std::string_view text, size_t cursor) {
  TypedText now = TypedText::Read(text);
  now.PlaceCursor(cursor);
  return Became(std::move(now));
}

TextChange Input::Moved(size_t cursor) {
  TypedText now = text_;
  now.PlaceCursor(cursor);
  return Became(std::move(now));
}

TextChange Input::Became(TypedText now) {
  // The change is taken from the old text to the new one, so this has to come before `text_` is
  // replaced.
  unheard_.push_back(text_.ChangeTo(now, props.max_length));
  text_ = std::move(now);
  return unheard_.back();
}

TextChange Input::Refused(std::string_view letters) {
  // A change from the text to itself, into which the refused letters are put. `text_` stays as it
  // is, but the queue now holds them, and TextWithUnheard() applies them to whatever text a script
  // sets.
  TextChange& change = unheard_.emplace_back(text_.ChangeTo(text_, props.max_length));
  change.added = TypedText::Read(letters).text;
  return change;
}

void Input::Heard() {
  if (unheard_.empty()) return;  // The element's last widget has told that.
  props.heard.Apply(unheard_.front());
  unheard_.pop_front();
}

TypedText Input::TextWithUnheard() const {
  TypedText text = props.heard;
  for (const TextChange& change : unheard_) text.Apply(change);
  return text;
}

bool Input::TypeAgain() {
  const TypedText before = std::exchange(text_, TextWithUnheard());
  if (text_.text == before.text) return false;
  slots().Call<Slot::kUpdateInputValue>(object(), text_.Utf8());
  if (text_.cursor < text_.text.size()) {
    slots().Call<Slot::kUpdateInputCursor>(object(), static_cast<int32_t>(text_.CursorUnits()));
  }
  return true;
}

void Input::OnPageBottomPaddingChangeHandler(Peer peer, double padding) {
  const std::shared_ptr<Window> window = peer->surroundings().window.window.lock();
  if (!window) return;
  window->keyboard().SetPageBottomPadding(peer->view_tag(), padding);
}

}  // namespace tarnwell
