#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tarnwell {

struct DataUrlResult {
  std::string mime_type;  // as written; "text/plain" when the URL gives none
  std::string data;       // still in base64 if it is, else decoded
  std::unordered_map<std::string, std::string> parameters;
  bool is_base64 = false;
};

// An inline URL, such as "data:image/png;base64,iVBORw0K".
struct DataUrl {
  // False when it is no well-formed one; `result` may be filled in part then.
  static bool Parser(std::string_view url, DataUrlResult& result);
  // The bytes that it holds; nothing when the URL or its base64 is damaged.
  static std::optional<std::vector<uint8_t>> Decode(std::string_view url);
};

// Line breaks and blanks may stand anywhere, the padding may be missing.
std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text);

// By the media type of a data URL, or else by the ending of the name.
bool IsSvgUrl(std::string_view url);

}  // namespace tarnwell
