/*
 * Turns stylesheet text into compiled text with slots, and compiled text into elements of a
 * JavaScript array. `RewriteValue` walks over a declaration value and copies strings and names as
 * they are, while rpx lengths go into slots and local urls get a note. `GetStrForMakingCSS` looks
 * for these slots and for the class slots of `AddClassSuffixSlots`, so writers and reader must
 * agree on the markers. The functions for JSON and paths stand apart from this.
 */
#include "sheetc/rewrite.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>
#include <vector>

namespace sheetc {
namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool IsWordByte(char c) { return IsLetter(c) || IsDigit(c) || c == '_'; }
bool IsNameStart(char c) { return IsLetter(c) || c == '_' || c == '\\' || uint8_t(c) >= 0x80; }
bool IsNameByte(char c) { return IsNameStart(c) || IsDigit(c) || c == '-'; }

// The functions called ...End return where something ends that begins at `start`, or `start` when
// it isn't there. What isn't closed runs to the end of the text.

size_t StringEnd(std::string_view text, size_t start) {
  if (text[start] != '"' && text[start] != '\'') return start;
  size_t end = start + 1;
  while (end < text.size() && text[end] != text[start]) end += text[end] == '\\' ? 2 : 1;
  // The step over an escaped byte can pass the end, and a string that isn't closed has no mark to
  // count, so the result is cut to the size of the text.
  return std::min(end + 1, text.size());
}

size_t CommentEnd(std::string_view text, size_t start) {
  if (!text.substr(start).starts_with("/*")) return start;
  const size_t end = text.find("*/", start + 2);
  return end == text.npos ? text.size() : end + 2;
}

size_t NameEnd(std::string_view text, size_t start) {
  const size_t first = text[start] == '-' ? start + 1 : start;
  if (first == text.size()) return start;
  const bool is_custom = first > start && text[first] == '-';  // "--1" is a name, "-1" a number
  if (!is_custom && !IsNameStart(text[first])) return start;
  size_t end = first;
  while (end < text.size() && IsNameByte(text[end])) end += text[end] == '\\' ? 2 : 1;
  return std::min(end, text.size());
}

// A number may have a sign, and a point at any place.
size_t NumberEnd(std::string_view text, size_t start) {
  size_t end = start;
  if (text[end] == '+' || text[end] == '-') ++end;
  size_t digits = 0;
  for (bool has_point = false; end < text.size(); ++end) {
    if (IsDigit(text[end])) {
      ++digits;
    } else if (text[end] == '.' && !has_point) {
      has_point = true;
    } else {
      break;
    }
  }
  // "-.5" and "5." are numbers, while a sign or a point without a digit is none. A second point
  // ends the number: "1.5.2" gives "1.5".
  return digits > 0 ? end : start;
}

// Behind the ")" that ends what stands in parentheses, or `npos`.
size_t ParenthesesEnd(std::string_view text, size_t start) {
  for (size_t position = start; position < text.size();) {
    if (text[position] == ')') return position + 1;
    position = std::max(position + 1, StringEnd(text, position));
  }
  return text.npos;
}

bool IsLocal(std::string_view url) {
  return !url.starts_with("http://") && !url.starts_with("https://") && !url.starts_with("//") &&
         !url.starts_with("data:");
}

// The address in the parentheses of a url, without blanks and quotation marks around it.
std::string UrlArgument(std::string_view text) {
  std::string argument;
  for (size_t position = 0; position < text.size();) {
    if (const size_t end = StringEnd(text, position); end > position) {
      // Each string here is closed, as `RewriteUrl` has already found a ")" outside of strings, so
      // there are two marks to drop.
      argument += text.substr(position + 1, end - position - 2);
      position = end;
    } else {
      if (!IsBlank(text[position])) argument += text[position];
      ++position;
    }
  }
  return argument;
}

// Walks over a declaration value once. Each step tells whether it found its piece and moved on.
class ValueRewriter {
 public:
  ValueRewriter(std::string_view value, std::string_view path, uint32_t line, uint32_t column)
      : value_(value), path_(path), line_(line), column_(column) {}

  RewrittenValue Run() {
    while (position_ < value_.size()) {
      // The first step that moves on ends the chain, and the next round starts again with strings.
      // The order matters: urls come before names, as `NameEnd` would take "url" as a name, and
      // names come before lengths, so that the "10rpx" in `a10rpx` stays as it is. `CopyByte`
      // takes whatever is left and always moves on, which ends the loop.
      CopyTo(StringEnd(value_, position_)) || CopyComment() || RewriteUrl() ||
          CopyTo(NameEnd(value_, position_)) || RewriteLength() || CopyByte();
    }
    return std::move(out_);
  }

 private:
  bool CopyTo(size_t end) {
    if (end == position_) return false;
    out_.text += value_.substr(position_, end - position_);
    position_ = end;
    return true;
  }

  // Like the tokenizer, knows no comments in parentheses: "/*" can stand in a url.
  bool CopyComment() { return !in_parentheses_ && CopyTo(CommentEnd(value_, position_)); }

  bool RewriteUrl() {
    const size_t argument = position_ + 4;
    const std::string_view start = value_.substr(position_, 4);
    if (!EqualsIgnoringCase(start, "url(")) return false;
    const size_t end = ParenthesesEnd(value_, argument);
    if (end == value_.npos) return CopyTo(value_.size());
    in_parentheses_ = false;
    const std::string url = UrlArgument(value_.substr(argument, end - 1 - argument));
    if (start != "url(" || !IsLocal(url)) return CopyTo(end);
    out_.text += "url(" + url + "-do-not-use-local-path-";
    out_.text += path_;
    out_.text += '&' + std::to_string(line_) + '&' + std::to_string(column_) + ')';
    position_ = end;
    return true;
  }

  // A length inside a name has been copied with the name.
  bool RewriteLength() {
    const size_t end = NumberEnd(value_, position_);
    const std::string_view unit = value_.substr(end);
    if (end == position_) return false;
    // The unit must end behind "rpx": `10rpxa` is copied as a number, and the next round copies
    // `rpxa` as a name.
    if (!unit.starts_with("rpx") || (unit.size() > 3 && IsWordByte(unit[3]))) return CopyTo(end);
    out_.text += kRpxSlotStart;
    out_.text += value_.substr(position_, end - position_);
    out_.text += kRpxSlotEnd;
    out_.has_rpx = true;
    // The "rpx" is skipped because `kRpxSlotEnd` brings its own: `10rpx` becomes `%%?10rpx?%%`.
    position_ = end + 3;
    return true;
  }

  bool CopyByte() {
    // There is no count of open parentheses: the first ")" ends them all, as in the tokenizer.
    if (value_[position_] == '(') in_parentheses_ = true;
    if (value_[position_] == ')') in_parentheses_ = false;
    return CopyTo(position_ + 1);
  }

  const std::string_view value_;
  const std::string_view path_;
  const uint32_t line_;
  const uint32_t column_;
  RewrittenValue out_;
  size_t position_ = 0;
  bool in_parentheses_ = false;
};

// An empty entry means that the byte stands for itself. Both kinds of quotation marks have an
// escape, so the escaped text holds neither.
constexpr std::array<std::string_view, 256> JavaScriptEscapes() {
  std::array<std::string_view, 256> escapes{};
  escapes['\n'] = "\\n";
  escapes['\r'] = "\\r";
  escapes['"'] = "\\x22";
  escapes['&'] = "\\x26";
  escapes['\''] = "\\x27";
  escapes['<'] = "\\x3c";
  escapes['='] = "\\x3d";
  escapes['>'] = "\\x3e";
  escapes['\\'] = "\\\\";
  return escapes;
}

constexpr std::array<std::string_view, 256> kJavaScriptEscapes = JavaScriptEscapes();

void AppendEscaped(std::string_view text, std::string& out) {
  size_t copied = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const std::string_view escape = kJavaScriptEscapes[uint8_t(text[i])];
    if (escape.empty()) continue;
    out += text.substr(copied, i - copied);
    out += escape;
    copied = i + 1;
  }
  out += text.substr(copied);
}

void AppendStringElement(std::string_view text, std::string& out) {
  if (text.empty()) return;
  out += '"';
  AppendEscaped(text, out);
  out += "\",";
}

// `.%%HERESUFFIX%%a{` becomes `".",[1],"a{",`: each slot cuts the text, and what is left behind
// the last slot is a string again.
void AppendStringsAndSuffixes(std::string_view text, std::string& out) {
  for (size_t slot; (slot = text.find(kClassSuffixSlot)) != text.npos;) {
    AppendStringElement(text.substr(0, slot), out);
    out += "[1],";
    text.remove_prefix(slot + kClassSuffixSlot.size());
  }
  AppendStringElement(text, out);
}

// JavaScript reads 010 as 8 and rejects 00.5.
void AppendNumber(std::string_view number, std::string& out) {
  // The sign goes out first, as the search for zeros looks at the first byte: `-007.5` becomes
  // `-7.5`, and `00.5` keeps the zero before its point.
  if (number[0] == '+' || number[0] == '-') {
    out += number[0];
    number.remove_prefix(1);
  }
  while (number.size() > 1 && number[0] == '0' && IsDigit(number[1])) number.remove_prefix(1);
  out += number;
}

// Appends the parts between the slashes, without empty ones.
void SplitBySlash(std::string_view path, std::vector<std::string_view>& parts) {
  while (!path.empty()) {
    const std::string_view part = path.substr(0, path.find('/'));
    if (!part.empty()) parts.push_back(part);
    path.remove_prefix(std::min(part.size() + 1, path.size()));
  }
}

}  // namespace

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

std::string AddClassSuffixSlots(std::string_view name) {
  std::string out;
  for (size_t point; (point = name.find('.')) != name.npos;) {
    out += name.substr(0, point + 1);
    name.remove_prefix(point + 1);
    // The point of a keyframe like 12.5% begins no class.
    if (!name.empty() && !IsDigit(name[0])) out += kClassSuffixSlot;
  }
  return out += name;
}

RewrittenValue RewriteValue(std::string_view value, std::string_view path, uint32_t line,
                            uint32_t column) {
  return ValueRewriter(value, path, line, column).Run();
}

std::string EscapeForCss(std::string_view text, std::string_view special) {
  std::string out;
  for (const char c : text) {
    if (special.find(c) != special.npos) out += '\\';
    out += c;
  }
  return out;
}

std::string ToStringCode2(std::string_view text) {
  std::string out;
  AppendEscaped(text, out);
  return out;
}

// Cuts the text at its rpx slots and leaves the parts between them to `AppendStringsAndSuffixes`.
// `width:%%?10rpx?%%;` becomes `"width:",[0,10],";",`.
void GetStrForMakingCSS(std::string_view text, std::string& out) {
  const size_t last_slot_end = text.rfind(kRpxSlotEnd);
  size_t position = 0;
  for (size_t slot; (slot = text.find(kRpxSlotStart, position)) != text.npos;) {
    AppendStringsAndSuffixes(text.substr(position, slot - position), out);
    position = slot;
    if (last_slot_end == text.npos || slot > last_slot_end) break;  // nothing ends this slot

    const size_t number = slot + kRpxSlotStart.size();
    // An end marker lies behind this slot, so `number` is inside the text, as `NumberEnd` needs.
    const size_t number_end = NumberEnd(text, number);
    if (number_end > number && text.substr(number_end).starts_with(kRpxSlotEnd)) {
      out += "[0,";
      AppendNumber(text.substr(number, number_end - number), out);
      out += "],";
      position = number_end + kRpxSlotEnd.size();
    } else {
      // Without a number directly before the end marker this is plain text. Only the start marker
      // goes out, so that a real slot behind it is still found.
      AppendStringElement(kRpxSlotStart, out);
      position = number;
    }
  }
  AppendStringsAndSuffixes(text.substr(position), out);
}

std::string EscapeToJsonString(std::string_view text) {
  std::string out;
  for (const char c : text) {
    // The cast keeps bytes from 0x80 out of the range below 0x20 where `char` is signed, so UTF-8
    // text passes unchanged.
    if (uint8_t(c) < 0x20 || c == '"' || c == '\\') {
      char escape[7];
      std::snprintf(escape, sizeof escape, "\\u%04x", c);
      out += escape;
    } else {
      out += c;
    }
  }
  return out;
}

std::string DictToJsonString(const std::map<std::string, std::string>& dict) {
  std::string out = "{";
  for (const auto& [key, value] : dict) {
    if (out.size() > 1) out += ',';
    out += '"' + EscapeToJsonString(key) + "\":\"" + EscapeToJsonString(value) + '"';
  }
  return out + '}';
}

// `a/b.css` and `../c/d.css` give `c/d.css`: the file name goes first, then each ".." takes a
// segment. A relative path with a leading slash ignores the base.
std::string PathCombine(std::string_view base, std::string_view relative) {
  std::vector<std::string_view> segments;
  if (!relative.starts_with('/')) {
    SplitBySlash(base, segments);
    // A base that isn't empty and has no slash at its end has at least one segment, so there is
    // one to take.
    if (!base.empty() && !base.ends_with('/')) segments.pop_back();  // the name of the file
  }
  std::vector<std::string_view> steps;
  SplitBySlash(relative, steps);
  for (const std::string_view step : steps) {
    if (step == ".") continue;
    if (step != "..") {
      segments.push_back(step);
    } else if (!segments.empty()) {
      // A ".." with nothing left to take is dropped: `a.css` and `../../b.css` give `b.css`.
      segments.pop_back();
    }
  }
  std::string out = base.starts_with('/') || relative.starts_with('/') ? "/" : "";
  for (const std::string_view segment : segments) {
    if (!out.empty() && !out.ends_with('/')) out += '/';
    out += segment;
  }
  return out;
}

}  // namespace sheetc
