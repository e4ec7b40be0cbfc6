#pragma once

// Text helpers of the compiler: the slots of selectors and values, strings for JavaScript and JSON,
// and paths.

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace sheetc {

bool EqualsIgnoringCase(std::string_view a, std::string_view b);  // of ASCII letters

// Compiled text holds slots for what only the page knows: the suffix that keeps the classes of a
// component apart, and the width of the screen.
inline constexpr std::string_view kClassSuffixSlot = "%%HERESUFFIX%%";
inline constexpr std::string_view kRpxSlotStart = "%%?";
inline constexpr std::string_view kRpxSlotEnd = "rpx?%%";

// A class or element name in a selector, with the slot for the suffix in front of every class.
std::string AddClassSuffixSlots(std::string_view name);

struct RewrittenValue {
  std::string text;
  bool has_rpx = false;  // a length was put into a slot
};

// Puts the rpx lengths of a declaration value into slots. A url of a local file can't be loaded by
// the page: it gets a note that names the place in the source, for the developer to find it.
RewrittenValue RewriteValue(std::string_view value, std::string_view path, uint32_t line,
                            uint32_t column);

// Puts a backslash before each of the `special` bytes.
std::string EscapeForCss(std::string_view text, std::string_view special);

// Text for a JavaScript string literal in double quotation marks. The result holds no "=", which
// separates the texts of the page-count output.
std::string ToStringCode2(std::string_view text);

// Appends compiled text as elements of a JavaScript array, each with a comma behind it: strings,
// [1] for the class suffix, and [0,number] for an rpx length.
void GetStrForMakingCSS(std::string_view text, std::string& out);

std::string EscapeToJsonString(std::string_view text);
std::string DictToJsonString(const std::map<std::string, std::string>& dict);

// The path that `relative` names when the file `base` refers to it. A leading "/" stays.
std::string PathCombine(std::string_view base, std::string_view relative);

}  // namespace sheetc
