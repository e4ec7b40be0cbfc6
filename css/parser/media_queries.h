// Reads the conditions of @media and @import, such as "screen and (min-width: 375px), print".
#pragma once

#include <optional>
#include <string_view>

#include "css/parser/token_stream.h"
#include "css/sheet/records.h"

namespace bo {

// Uses up the whole range. The error's place is where the list went wrong.
std::optional<Array<MediaQuery>> parse_media_expression_series(TokenStream& in);

// For a text that is nothing but a list of queries. A single warning stands for all that is wrong
// with it.
std::optional<Media> parse_media_expression_only(std::string_view text, Warning* refused = nullptr);

}  // namespace bo
