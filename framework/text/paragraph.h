#pragma once

#include <cstddef>
#include <vector>

#include "engine/ui/include/ui_library.h"
#include "framework/slots.h"
#include "framework/text/text_editing.h"

// What a paragraph that has been laid out answers, by name. Places count UTF-16 units, points start
// at its upper left corner.
//
//   const size_t letter = LetterAt(paragraph, point);
//   for (const LetterBox& box : BoxesOf(paragraph, WordAt(paragraph, letter))) …
namespace framework {

struct Line {
  size_t start, end;
  bool is_hard_break;
  double ascent, descent, baseline, left, width;

  double Top() const { return baseline - ascent; }
  double Height() const { return ascent + descent; }
  double Bottom() const { return baseline + descent; }
};
std::vector<Line> LinesOf(vm::Value paragraph);

struct LetterBox {
  double left, top, right, bottom;
  bool is_right_to_left;

  bool Contains(ui::Point point) const {
    return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
  }
};
// One for each line and direction, as high as the line.
std::vector<LetterBox> BoxesOf(vm::Value paragraph, Span range);
// In the text each box that flows with the words is this character.
constexpr char16_t kBoxInText = 0xFFFC;
// In their order; all zeros: cut off.
std::vector<LetterBox> PlaceholdersOf(vm::Value paragraph);

// Where a cursor stands.
struct Place {
  size_t offset = 0;
  bool is_at_wrap = false;  // at the end of a wrapped line, not at the start of the next one
};
Place PlaceAt(vm::Value paragraph, ui::Point point);
// The letter under the point; the nearest place may lie behind it.
size_t LetterAt(vm::Value paragraph, ui::Point point);

Span GraphemeAt(vm::Value paragraph, size_t offset);
Span WordAt(vm::Value paragraph, size_t offset);

// What lies behind selected words, in a light shade of the colour. `origin`: of the paragraph.
void PaintSelection(ui::Ref<ui::Canvas> canvas, vm::Value paragraph, Span selection, Color color,
                    ui::Point origin);

}  // namespace framework
