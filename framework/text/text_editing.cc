/*
 * Edits a UTF-16 text that has a cursor, an anchor and a stretch being composed. Type, Compose and
 * Delete choose a range and hand it to Replace, which changes the text, puts cursor and anchor
 * behind what was inserted and ends the composition. MoveTo sets the cursor and keeps it off the
 * inside of a grapheme; Move and Select go through it. Where graphemes and words end is asked of
 * breaks_, which has to answer for the text as it stands after each change.
 */
#include "framework/text/text_editing.h"

#include <algorithm>
#include <utility>

namespace framework {

namespace {

bool IsBlank(std::u16string_view text) {
  return text.find_first_not_of(u" \t\n\v\f\r\u00A0\u2028\u2029\u3000") == text.npos;
}

bool IsLineBreak(char16_t unit) {
  return (unit >= u'\n' && unit <= u'\r') || unit == u'\u0085' || unit == u'\u2028' ||
         unit == u'\u2029';
}

// What a paste of several lines becomes in a field of one.
std::u16string InOneLine(std::u16string_view text) {
  // Who copies a line often has its end as well.
  while (!text.empty() && IsLineBreak(text.back())) text.remove_suffix(1);
  std::u16string line;
  for (size_t i = 0; i < text.size(); ++i) {
    // A pair of \r\n is one line break and gives one blank: "a\r\nb" becomes "a b".
    if (text[i] == u'\n' && i > 0 && text[i - 1] == u'\r') continue;
    line += IsLineBreak(text[i]) ? u' ' : text[i];
  }
  return line;
}

}  // namespace

Span TextEditing::selection() const {
  return {std::min(cursor_, anchor_), std::max(cursor_, anchor_)};
}

std::u16string TextEditing::SelectedText() const {
  const Span selected = selection();
  return text_.substr(selected.start, selected.end - selected.start);
}

// At 0 there is nothing in front to search, and place - 1 would wrap around. In "ab\ncd", place 4
// gives {3, 5}, and place 2, on the line feed itself, gives {0, 2}.
Span TextEditing::ParagraphAt(size_t place) const {
  const size_t start = place == 0 ? 0 : text_.rfind(u'\n', place - 1) + 1;  // npos + 1 is 0
  return {start, std::min(text_.find(u'\n', place), text_.size())};
}

// --- Moving ---

void TextEditing::MoveTo(size_t place, bool selecting) {
  composing_ = {};
  cursor_ = std::min(place, text_.size());
  const Span grapheme = breaks_.GraphemeAt(cursor_);
  if (cursor_ < text_.size() && cursor_ > grapheme.start) cursor_ = grapheme.start;
  if (!selecting) anchor_ = cursor_;
}

void TextEditing::Move(Step step, bool forward, bool selecting) {
  const Span selected = selection();
  if (!selecting && !selected.IsEmpty() && step == Step::kGrapheme) {
    return MoveTo(forward ? selected.end : selected.start, false);
  }
  MoveTo(PlaceBeside(cursor_, step, forward), selecting);
}

// The anchor lands on the start and the cursor on the end, so a range may run backwards: {5, 2}
// leaves the cursor at 2, while selection() answers {2, 5}.
void TextEditing::Select(Span range) {
  MoveTo(range.start, false);
  MoveTo(range.end, true);
}

// Behind the next word, or in front of the one before.
size_t TextEditing::PlaceBeside(size_t place, Step step, bool forward) const {
  while (forward ? place < text_.size() : place > 0) {
    // Backwards, the piece that counts holds the unit before the place, not the one at it.
    const size_t inside = forward ? place : place - 1;
    const Span piece = step == Step::kWord ? breaks_.WordAt(inside) : breaks_.GraphemeAt(inside);
    const size_t next = forward ? piece.end : piece.start;
    // A piece that leads nowhere could keep the loop running forever, so one unit is taken
    // instead.
    if (forward ? next <= place : next >= place) return forward ? place + 1 : place - 1;
    place = next;
    const std::u16string_view text(text_);
    if (step == Step::kGrapheme || !IsBlank(text.substr(piece.start, piece.end - piece.start))) {
      break;
    }
  }
  return place;
}

// --- Changing ---

void TextEditing::Replace(Span range, std::u16string_view text) {
  text_.replace(range.start, range.end - range.start, text);
  cursor_ = anchor_ = range.start + text.size();
  composing_ = {};
}

Span TextEditing::Replaced() const { return composing_.IsEmpty() ? selection() : composing_; }

void TextEditing::Delete(Step step, bool forward) {
  Span range = selection();
  if (range.IsEmpty()) {
    const size_t other = PlaceBeside(cursor_, step, forward);
    range = {std::min(cursor_, other), std::max(cursor_, other)};
  }
  Replace(range, {});
}

std::u16string TextEditing::Type(std::u16string_view text, const Limits& limits) {
  const Span replaced = Replaced();
  const std::u16string typed = limits.multi_line ? std::u16string(text) : InOneLine(text);
  Replace(replaced, typed);
  if (limits.max_length < 0 || text_.size() <= static_cast<size_t>(limits.max_length)) {
    return {};
  }

  // What is too long is cut off its end, never through a grapheme, which shows only when all of it
  // is there. What had been in the text before stays.
  const Span inserted{replaced.start, cursor_};
  // With room for 5, "xyz" typed at 2 in "abcd" is 2 too long: end becomes 3, the text "abxcd",
  // and "yz" is answered.
  const size_t excess = text_.size() - static_cast<size_t>(limits.max_length);
  size_t end = inserted.end - std::min(excess, inserted.end - inserted.start);
  const Span grapheme = breaks_.GraphemeAt(end);
  // The grapheme may begin before the inserted text, as when a typed accent joins the letter in
  // front of it; that letter stays.
  if (end < text_.size() && grapheme.start < end) end = std::max(grapheme.start, inserted.start);
  const std::u16string cut = text_.substr(end, inserted.end - end);
  Replace({end, inserted.end}, {});
  return cut;
}

void TextEditing::Compose(std::u16string_view text) {
  const Span replaced = Replaced();
  Replace(replaced, text);
  // Set after Replace, which clears it. The next Type or Compose finds it through Replaced.
  composing_ = {replaced.start, cursor_};
}

void TextEditing::SetText(std::u16string text) {
  text_ = std::move(text);
  cursor_ = anchor_ = text_.size();
  composing_ = {};
}

}  // namespace framework
