#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// People type on while a script is still at work on what they have typed, and it may correct that.
// So what they do is a change that is made twice: to the field's text at once, and to the script's
// when it hears of it.
//
//   somebody types a, b, c    the field shows "abc"
//   the script hears "a"      and sets "A": the field shows "Abc"
//   the script hears "Ab"     which the field has never held
namespace tarnwell {

// Counted from the cursor, for the text around that may be another one by then.
struct TextChange {
  ptrdiff_t start = 0;
  size_t removed = 0;
  std::u32string added{};
  size_t most_units = 0;  // Nothing is added that makes the text longer.
};

// In characters, so that none is torn apart. Scripts and the framework count UTF-16 units.
struct TypedText {
  std::u32string text{};
  size_t cursor = 0;  // Behind the last change.

  static TypedText Read(std::string_view text);  // The cursor is at the end.
  void PlaceCursor(size_t units);
  std::string Utf8() const;
  uint32_t CursorUnits() const;

  // What has made `now` of this text. A field takes `max_units`; negative: any number.
  TextChange ChangeTo(const TypedText& now, int32_t max_units) const;
  bool Apply(const TextChange& change);  // False: the text is as it was.
};

}  // namespace tarnwell
