#pragma once

// Cuts the text of a stylesheet into tokens for the parser.

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

namespace sheetc {

// What a token or a node of the syntax tree is. The names are those of the printed tree, and the
// grammar is written with them; in the code, "RULE"_kind is the kind with that name.
enum class Kind : uint8_t {};

inline constexpr std::string_view kKindNames[] = {
    // Tokens, which become the leaves of the tree: by their form ...
    "$NAME", "$VALUE", "$ID",
    "$MULTI_EXPR",  // the condition or name between "@media" and the like and their "{"
    "$ESV",         // a declaration value in which "url" or "rpx" occurs
    "$$",           // the byte "$"
    "$",            // the end of the text
    // ... or by their text.
    "{", "}", "(", ")", "[", "]", ":", ";", ",", "+", ">", "~", "=", "|", "^", "*", "@", "@import",
    "@charset", "@media", "@keyframes", "@-webkit-keyframes", "@supports", "nth-child",
    "nth-last-child", "nth-of-type", "nth-last-of-type",
    // Inner nodes.
    "RULES", "RULE", "MULTIRULE", "DIRECTIVE", "SELECTORS", "SELECTOR", "U_SELECTOR", "F_SELECTOR",
    "ATTRS", "ATTR", "EXPRESS", "FAKE_ATTR"};

constexpr Kind KindNamed(std::string_view name) {
  size_t index = 0;
  while (kKindNames[index] != name) ++index;  // an unknown name doesn't compile
  return Kind(index);
}

consteval Kind operator""_kind(const char* name, size_t length) {
  return KindNamed({name, length});
}

inline constexpr size_t kTokenKindCount = size_t(KindNamed("RULES"));

constexpr std::string_view NameOf(Kind kind) { return kKindNames[size_t(kind)]; }

struct Token {
  std::string_view text;  // lies in the tokenized text, or is a constant
  Kind kind;
  uint32_t position;  // of the first byte, from 0
  uint32_t line;      // from 1
  uint32_t column;    // from 1, in bytes
};

// Appends the tokens of `text`. Returns false with a message in `error` when the text holds a byte
// that can't stand where it does, or takes more than `kMaxSteps` steps (about one a byte).
bool GetTokens(std::string_view text, std::string_view path, std::vector<Token>& tokens,
               std::string& error);

inline constexpr size_t kMaxSteps = 4'194'304;

}  // namespace sheetc
