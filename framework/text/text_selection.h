#pragma once

#include <string>

#include "framework/input/pointers.h"
#include "framework/text/paragraph.h"

namespace framework {

class RenderText;

// The words of a text that somebody has selected. A mouse that drags selects letters; a long press
// or a double click takes a word, and a finger that goes on from there takes more of them. Other
// drags are left to who is around the text.
class TextSelection final : public DragTaker, private TextBreaks {
 public:
  explicit TextSelection(RenderText& text) : text_(text) {}

  bool Wants(const Drag& drag) const override;
  bool WaitsForRest() const override { return true; }
  void Move(const Drag& drag) override;
  void End(const Drag& /*drag*/) override { is_selecting_ = false; }
  void Tapped(Point place, int count) override;

  // --- From the window, where one text at a time has a selection ---

  void SelectAll();
  void Clear();
  // The words without the boxes among them.
  std::u16string SelectedText() const;

  // --- From the text ---

  // Other words end the selection, another look doesn't.
  void TextChanged(std::u16string text);
  void Paint(ui::Ref<ui::Canvas> canvas, vm::Value paragraph, Color color) const;

 private:
  Span GraphemeAt(size_t offset) const override;
  Span WordAt(size_t offset) const override;
  Span WordUnder(Point finger) const;
  Span RangeAt(Point finger) const;  // a place or a word
  void Begin();
  // `range` goes from the end that stays to the one that moves.
  void Select(Span range);

  RenderText& text_;
  TextEditing editing_{*this};
  bool is_selecting_ = false;  // a finger or mouse is
  bool by_words_ = false;
  Span first_;  // where it began
};

}  // namespace framework
