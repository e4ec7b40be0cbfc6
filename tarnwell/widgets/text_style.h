#pragma once

#include <cstdint>
#include <optional>

#include "tarnwell/css/css_property_id.h"
#include "tarnwell/renderer/ffi_types.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {

// All rows of text_style_rows.inc, for a mount.
TextStyle TextStyleOf(const ComputedStyle& style);

// Whether the property changes the size of a text; nothing if texts don't show it.
std::optional<bool> ChangesTextSize(CSSPropertyID id);
// Sends what a change of a property with a row changes, by one slot call or two.
enum class TextReceiver : uint8_t { kSpan, kInput };
void SendTextStyle(const Widget& widget, TextReceiver receiver, CSSPropertyID id,
                   const ComputedStyle& style);

TextAlign TextAlignOf(const ComputedStyle& style);
// Reversed, for the framework paints the last one on top. Null: none.
ListOrNull CreateTextShadows(const Widget& widget, const ComputedStyle& style);

}  // namespace tarnwell
