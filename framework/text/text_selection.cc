/*
 * Turns drags and taps on a text into a selection. Points in the window become places in the shown
 * paragraph, and the selection is kept in a TextEditing, whose questions about graphemes and words
 * come back here to be answered from the shown paragraph as well. The first Move of a drag fixes
 * the range where it began, later ones stretch the selection from there, and End lets the next
 * drag start anew.
 */
#include "framework/text/text_selection.h"

#include <algorithm>

#include "framework/text/text.h"
#include "framework/window.h"

namespace framework {

// ---- Fingers and mice -----------------------------------------------------------------------

bool TextSelection::Wants(const Drag& drag) const {
  return drag.has_rested || (drag.is_mouse && drag.HasBegun());
}

void TextSelection::Move(const Drag& drag) {
  if (!std::exchange(is_selecting_, true)) {
    Begin();
    by_words_ = drag.has_rested;
    // RangeAt reads by_words_, so that has to be set first.
    first_ = RangeAt(drag.start_in_window);
  }
  // All of both ends, whichever comes first.
  const Span last = RangeAt(drag.place_in_window);
  // With {4, 7} first and {0, 3} last, the anchor goes to 7 and the cursor to 0: the first word
  // stays selected whole.
  if (last.start < first_.start) {
    Select({first_.end, last.start});
  } else {
    Select({first_.start, std::max(first_.end, last.end)});
  }
}

void TextSelection::Tapped(Point finger, int count) {
  // One tap ends every selection, and says which text is meant by Ctrl+A.
  if (count == 1 && text_.window().focus().field()) return;
  Begin();
  if (count == 2) Select(WordUnder(finger));
}

// ---- The selection --------------------------------------------------------------------------

void TextSelection::Begin() { text_.window().focus().Select(text_); }

void TextSelection::Select(Span range) {
  editing_.Select(range);
  text_.MarkNeedsPaint();
}

void TextSelection::SelectAll() { Select({0, editing_.text().size()}); }

void TextSelection::Clear() {
  if (!editing_.selection().IsEmpty()) Select({});
}

void TextSelection::TextChanged(std::u16string text) {
  // SetText empties the selection, so the same words mustn't get that far.
  if (text != editing_.text()) editing_.SetText(std::move(text));
}

std::u16string TextSelection::SelectedText() const {
  std::u16string selected = editing_.SelectedText();
  // Boxes count as places in the edited text, so they are dropped only from this copy.
  std::erase(selected, kBoxInText);
  return selected;
}

void TextSelection::Paint(ui::Ref<ui::Canvas> canvas, vm::Value paragraph, Color color) const {
  PaintSelection(canvas, paragraph, editing_.selection(), color, {0, 0});
}

// ---- Places ---------------------------------------------------------------------------------

Span TextSelection::GraphemeAt(size_t offset) const {
  return framework::GraphemeAt(text_.ShownParagraph(), offset);
}

Span TextSelection::WordAt(size_t offset) const {
  return framework::WordAt(text_.ShownParagraph(), offset);
}

Span TextSelection::WordUnder(Point finger) const {
  return WordAt(LetterAt(text_.ShownParagraph(), text_.FromWindow(finger)));
}

Span TextSelection::RangeAt(Point finger) const {
  if (by_words_) return WordUnder(finger);
  const size_t place = PlaceAt(text_.ShownParagraph(), text_.FromWindow(finger)).offset;
  return {place, place};
}

}  // namespace framework
