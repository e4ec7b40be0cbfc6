#pragma once

#include <cstdio>
#include <string>
#include <string_view>

namespace tarnwell::base {

// The text as it stands between the quotes of a JSON string.
inline std::string EscapedForJson(std::string_view text) {
  std::string escaped;
  for (const char unit : text) {
    if (unit == '"' || unit == '\\') escaped += '\\';
    if (static_cast<unsigned char>(unit) < 0x20) {
      char code[8];
      std::snprintf(code, sizeof(code), "\\u%04x", unit);
      escaped += code;
    } else {
      escaped += unit;
    }
  }
  return escaped;
}

}  // namespace tarnwell::base
