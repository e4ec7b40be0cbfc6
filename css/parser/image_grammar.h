// Images, and how backgrounds and masks place them: one layer of each property. The properties hold
// lists of layers, their shorthands read several components for every layer.
#pragma once

#include <optional>

#include "css/parser/token_stream.h"
#include "css/values/values.h"

namespace bo::grammar {

// "none", an address, a gradient, image() or element().
std::optional<BackgroundImageItem> image(TokenStream& in);

// One to four words and lengths, such as "center" or "right 10px bottom 20%".
std::optional<BackgroundPositionItem> position(TokenStream& in);
std::optional<BackgroundPositionItem> position_x(TokenStream& in);
std::optional<BackgroundPositionItem> position_y(TokenStream& in);

std::optional<BackgroundSizeItem> size(TokenStream& in);
std::optional<BackgroundRepeatItem> repeat(TokenStream& in);

}  // namespace bo::grammar
