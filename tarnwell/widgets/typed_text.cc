/*
 * Finds what an edit did to a text and repeats it on another text that may have moved on. ChangeTo
 * compares two states and gives a change counted from the cursor; Apply makes it around the cursor
 * of its own text. Positions are whole characters inside, and UTF-16 units only at the borders and
 * for the length limit.
 */
#include "tarnwell/widgets/typed_text.h"

#include <algorithm>
#include <optional>

#include "tarnwell/base/utf8.h"

namespace tarnwell {

namespace {

size_t UnitsOf(char32_t character) { return character > 0xFFFF ? 2 : 1; }
size_t UnitsOf(std::u32string_view text) {
  size_t units = 0;
  for (const char32_t character : text) units += UnitsOf(character);
  return units;
}

}  // namespace

// Without what isn't well formed, as the framework reads it.
TypedText TypedText::Read(std::string_view text) {
  TypedText read;
  for (size_t i = 0; i < text.size();) {
    const std::optional<char32_t> character = base::TakeCharacter(text, i);
    if (character && !base::IsHalfOfPair(*character)) read.text += *character;
  }
  read.cursor = read.text.size();
  return read;
}

// Units that end inside a pair put the cursor before that character, and units past the end put it
// at the end.
void TypedText::PlaceCursor(size_t units) {
  size_t passed = 0;
  for (cursor = 0; cursor < text.size(); ++cursor) {
    passed += UnitsOf(text[cursor]);
    if (passed > units) break;
  }
}

std::string TypedText::Utf8() const {
  std::string utf8;
  for (const char32_t character : text) base::AppendCharacter(character, utf8);
  return utf8;
}

uint32_t TypedText::CursorUnits() const {
  return static_cast<uint32_t>(UnitsOf(std::u32string_view(text).substr(0, cursor)));
}

TextChange TypedText::ChangeTo(const TypedText& now, int32_t max_units) const {
  std::u32string_view before(text), after(now.text);
  // Whatever somebody does, the cursor stands behind it.
  const std::u32string_view rest = after.substr(now.cursor);
  // The common end stops at the new cursor. When "aa" with the cursor at 1 becomes "aaa" with it
  // at 2, only the last "a" is set aside, so the insertion is at the cursor and not at the end.
  const auto same = std::mismatch(rest.rbegin(), rest.rend(), before.rbegin(), before.rend());
  before.remove_suffix(same.first - rest.rbegin());
  after.remove_suffix(same.first - rest.rbegin());
  const size_t start = std::ranges::mismatch(before, after).in1 - before.begin();
  return {.start = static_cast<ptrdiff_t>(start) - static_cast<ptrdiff_t>(cursor),
          .removed = before.size() - start,
          .added = std::u32string(after.substr(start)),
          // A script may have set more than that.
          .most_units = max_units < 0 ? SIZE_MAX : std::max<size_t>(max_units, UnitsOf(now.text))};
}

bool TypedText::Apply(const TextChange& change) {
  const auto place = [&](ptrdiff_t from_cursor) {
    return std::clamp<ptrdiff_t>(static_cast<ptrdiff_t>(cursor) + from_cursor, 0, text.size());
  };
  const size_t start = place(change.start);
  // Both ends are clamped, so a removal of two before the cursor takes just one where only one is
  // left.
  const size_t removed = place(change.start + static_cast<ptrdiff_t>(change.removed)) - start;
  text.erase(start, removed);
  cursor = start;
  // Added whole or not at all, measured after the removal, which stands either way.
  if (UnitsOf(text) + UnitsOf(change.added) > change.most_units) return removed > 0;
  text.insert(start, change.added);
  cursor += change.added.size();
  return removed > 0 || !change.added.empty();
}

}  // namespace tarnwell
