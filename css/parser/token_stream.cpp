/*
 * Defines the token for the end of a range, and a comparison that folds only ASCII capitals.
 */
#include "css/parser/token_stream.h"

#include <algorithm>

namespace bo {

constinit const Token TokenStream::end_token;

bool equals_ignoring_case(std::string_view text, std::string_view lower) {
  return std::ranges::equal(text, lower, [](char a, char b) {
    return (a >= 'A' && a <= 'Z' ? a + ('a' - 'A') : a) == b;
  });
}

}  // namespace bo
