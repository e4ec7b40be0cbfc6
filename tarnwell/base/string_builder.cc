/*
 * Collects text in one variant that only widens until it is released: first a whole String, then
 * an 8-bit buffer, then a 16-bit one. Appends end in AppendUnits, which brings the variant into a
 * fitting state before it copies, except that a whole string appended to an empty builder is
 * merely referenced. ReleaseString makes a String of whichever state it finds and returns the
 * builder to the first one.
 */
#include "tarnwell/base/string_builder.h"

#include <cstdarg>
#include <cstdio>
#include <string>
#include <utility>

namespace tarnwell::base {

void StringBuilder::Append(StringView text) {
  if (length() == 0 && text.length() == text.impl()->length()) {
    content_ = String(RefPtr(text.impl()));
    return;
  }
  // A 16-bit string may hold a character that fits into a byte. Narrowing it here keeps one such
  // character from widening the whole buffer.
  if (text.length() == 1 && text[0] < 0x100) {
    LChar unit = static_cast<LChar>(text[0]);
    AppendUnits(std::span<const LChar>(&unit, 1));
    return;
  }
  text.VisitUnits([this](auto units) { AppendUnits(units); });
}

void StringBuilder::AppendUtf8(std::string_view text) {
  DecodedUtf8(text).VisitUnits([this](auto units) { AppendUnits(units); });
}

void StringBuilder::AppendFormat(const char* format, ...) {
  char buffer[256];
  va_list arguments;
  va_start(arguments, format);
  int length = std::vsnprintf(buffer, sizeof(buffer), format, arguments);
  va_end(arguments);
  if (length < 0) return;
  if (static_cast<size_t>(length) < sizeof(buffer)) {
    AppendUtf8({buffer, static_cast<size_t>(length)});
    return;
  }
  // The first call used up the argument list, so it is started again. A length of 255 still fits
  // the stack buffer; 256 leaves no room for the terminator and comes here.
  std::string text(length, '\0');
  va_start(arguments, format);
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  va_end(arguments);
  AppendUtf8(text);
}

size_t StringBuilder::length() const {
  if (auto* string = std::get_if<String>(&content_)) return string->length();
  if (auto* wide = std::get_if<Buffer<char16_t>>(&content_)) return wide->size();
  return std::get<Buffer<LChar>>(content_).size();
}

String StringBuilder::ReleaseString() {
  auto copy = [](const auto& buffer) {
    return String(StringImpl::Create(std::span(buffer.data(), buffer.size())));
  };
  String result;
  if (auto* string = std::get_if<String>(&content_)) {
    result = string->IsNull() ? String(RefPtr(StringImpl::Empty())) : std::move(*string);
  } else if (auto* wide = std::get_if<Buffer<char16_t>>(&content_)) {
    result = copy(*wide);
  } else {
    result = copy(std::get<Buffer<LChar>>(content_));
  }
  content_ = String();
  return result;
}

template <typename Unit>
void StringBuilder::AppendUnits(std::span<const Unit> units) {
  if (units.empty()) return;
  // StartBuffer must come first, because WidenBuffer leaves a String as it is.
  StartBuffer();
  if constexpr (sizeof(Unit) > sizeof(LChar)) WidenBuffer();

  auto append = [&](auto& buffer) { buffer.insert(buffer.end(), units.begin(), units.end()); };
  if (auto* wide = std::get_if<Buffer<char16_t>>(&content_)) {
    append(*wide);
  } else {
    append(std::get<Buffer<LChar>>(content_));
  }
}

void StringBuilder::StartBuffer() {
  auto* string = std::get_if<String>(&content_);
  if (!string) return;
  // Moved out first, since emplace destroys the String. The nested AppendUnits finds a buffer in
  // place, so the recursion ends there.
  String first = std::move(*string);
  content_.emplace<Buffer<LChar>>();
  StringView(first).VisitUnits([this](auto units) { AppendUnits(units); });
}

void StringBuilder::WidenBuffer() {
  auto* narrow = std::get_if<Buffer<LChar>>(&content_);
  if (!narrow) return;
  // The copy is needed because emplace destroys the narrow buffer. Each byte keeps its value: 0xE9
  // becomes U+00E9.
  std::u16string units(narrow->begin(), narrow->end());
  content_.emplace<Buffer<char16_t>>(units.begin(), units.end());
}

}  // namespace tarnwell::base
