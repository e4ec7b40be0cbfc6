/*
 * Splits a data URL into media type, parameters and data, and decodes the data to bytes. The
 * parser cuts pieces off the front of its view: scheme, type, then parameters until the base64
 * marker or the comma. Plain data is decoded right there, while base64 stays text until Decode
 * passes it on.
 */
#include "tarnwell/common/data_url.h"

#include <array>
#include <charconv>

namespace tarnwell {
namespace {

constexpr std::string_view kScheme = "data:";
constexpr std::string_view kBase64 = ";base64";

std::string DecodePercent(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    uint8_t byte = 0;
    const char* digits = text.data() + i + 1;
    // from_chars stops at the first character that is no hex digit, so its end pointer tells
    // whether both were: "%3C" becomes '<', while "%zz" and a final "%2" stay as written.
    if (text[i] == '%' && i + 2 < text.size() &&
        std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
      decoded += static_cast<char>(byte);
      i += 2;
    } else {
      decoded += text[i] == '+' ? ' ' : text[i];
    }
  }
  return decoded;
}

constexpr uint8_t kNoDigit = 0xFF;

constexpr std::array<uint8_t, 256> kBase64Digits = [] {
  std::array<uint8_t, 256> digits;
  digits.fill(kNoDigit);
  uint8_t value = 0;
  for (const char c :
       std::string_view("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/")) {
    digits[static_cast<uint8_t>(c)] = value++;
  }
  return digits;
}();

}  // namespace

bool DataUrl::Parser(std::string_view url, DataUrlResult& result) {
  if (!url.starts_with(kScheme)) return false;
  url.remove_prefix(kScheme.size());
  const auto take_until_delimiter = [&url] {
    // Without a delimiter npos makes substr take all the rest. The delimiter itself stays in url,
    // so that the code below can tell ';' from ','.
    const std::string_view taken = url.substr(0, url.find_first_of(",;"));
    url.remove_prefix(taken.size());
    return taken;
  };

  const std::string_view mime_type = take_until_delimiter();
  const bool has_type = mime_type.find('/') != std::string_view::npos;
  result.mime_type = has_type ? mime_type : "text/plain";

  while (url.starts_with(';')) {
    if (url.starts_with(kBase64)) {
      result.is_base64 = true;
      url.remove_prefix(kBase64.size());
      break;
    }
    if (!has_type) return false;
    url.remove_prefix(1);
    const std::string_view parameter = take_until_delimiter();
    // Splits at the last '=', so "a=b=c" is the name "a=b" with the value "c"; a repeated name
    // keeps its last value.
    if (const size_t equals = parameter.rfind('='); equals != std::string_view::npos) {
      result.parameters[std::string(parameter.substr(0, equals))] = parameter.substr(equals + 1);
    }
  }

  if (!url.starts_with(',')) return false;
  url.remove_prefix(1);
  result.data = result.is_base64 ? std::string(url) : DecodePercent(url);
  return true;
}

std::optional<std::vector<uint8_t>> DataUrl::Decode(std::string_view url) {
  DataUrlResult result;
  if (!Parser(url, result)) return std::nullopt;
  if (result.is_base64) return DecodeBase64(result.data);
  return std::vector<uint8_t>(result.data.begin(), result.data.end());
}

std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text) {
  std::vector<uint8_t> bytes;
  bytes.reserve(text.size() / 4 * 3 + 2);
  uint32_t group = 0;
  int digits = 0;  // in the group
  for (const char c : text) {
    const auto byte = static_cast<uint8_t>(c);
    if (byte == 0) break;
    if (byte <= ' ') continue;
    if (c == '=') {
      // Padding needs at least two digits in the group before it; what follows it is ignored.
      if (digits < 2) return std::nullopt;
      break;
    }
    if (kBase64Digits[byte] == kNoDigit) return std::nullopt;
    group = group << 6 | kBase64Digits[byte];
    if (++digits < 4) continue;
    for (const int shift : {16, 8, 0}) bytes.push_back(static_cast<uint8_t>(group >> shift));
    group = 0;
    digits = 0;
  }
  if (digits == 1) return std::nullopt;
  // Two digits hold 12 bits, so their one byte starts at bit 4; three hold 18, with bytes at bits
  // 10 and 2. The casts drop the bits above.
  if (digits >= 2) bytes.push_back(static_cast<uint8_t>(group >> (6 * digits - 8)));
  if (digits == 3) bytes.push_back(static_cast<uint8_t>(group >> 2));
  return bytes;
}

bool IsSvgUrl(std::string_view url) {
  // Only the header is looked at: the data may be megabytes.
  DataUrlResult result;
  // Without a comma npos + 1 wraps to 0: the empty header fails to parse and the ending of the
  // name decides.
  if (DataUrl::Parser(url.substr(0, url.find(',') + 1), result)) {
    return result.mime_type == "image/svg+xml";
  }
  return url.ends_with(".svg");
}

}  // namespace tarnwell
