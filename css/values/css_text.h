#pragma once

// Values written back as CSS text.

#include <string>
#include <string_view>

#include "css/values/property.h"

namespace bo {

enum class TextFor : uint8_t {
  // The engine's own short texts: calculations without "calc()", percentages as whole numbers,
  // strings without quotes.
  Tools,
  // CSS that any reader understands.
  CssReaders
};

// A name with backslashes where CSS needs them.
void append_identifier(std::string& out, std::string_view name);
// In double quotes.
std::string quoted_css_string(std::string_view text);

// For Property, the declared values of font faces, FontFamilyName, Length, Number and Color.
template <class T>
void append_css_text(std::string& out, const T& value, TextFor reader = TextFor::Tools);

template <class T>
std::string css_text(const T& value, TextFor reader = TextFor::Tools) {
  std::string text;
  append_css_text(text, value, reader);
  return text;
}

}  // namespace bo
