#include "tarnwell/widgets/input.h"

#include <cmath>

#include "layout/bonode.h"
#include "tarnwell/animation/worklet/keyboard_animation_controller.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/widgets/text_style.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

Dart_Handle Input::Mount() {
  typed.reset();
  InputProps all = props;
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
  if (width_mode == MeasureMode::AtMost && size.width > room.width) size = measure(room.width);
  return {std::ceil(size.width), std::ceil(size.height)};
}

void Input::OnPageBottomPaddingChangeHandler(Peer peer, double padding) {
  const std::shared_ptr<Window> window = peer->surroundings().window.window.lock();
  if (!window) return;
  window->keyboard().SetPageBottomPadding(peer->view_tag(), padding);
}

}  // namespace tarnwell
