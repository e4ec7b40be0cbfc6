/*
 * Asks the UI engine about a paragraph that has been laid out and turns the answers into structs.
 * The engine gives flat lists of numbers, which are cut into groups of a fixed size. Each question
 * opens a handle scope of its own, so callers in a loop don't pile up handles.
 */
#include "framework/text/paragraph.h"

#include <algorithm>

#include "framework/handle_scope.h"

namespace framework {

namespace {

std::vector<LetterBox> ToBoxes(const ui::Numbers& numbers) {
  // Left, top, right, bottom and direction. The loop takes whole groups only: 12 numbers give two
  // boxes, and the last two numbers are left.
  constexpr size_t kNumbers = 5;
  std::vector<LetterBox> boxes;
  for (size_t i = 0; i + kNumbers <= numbers.size(); i += kNumbers) {
    const double* const n = &numbers[i];
    boxes.push_back(
        {n[0], n[1], n[2], n[3], n[4] == static_cast<double>(engine::TextDirection::kRightToLeft)});
  }
  return boxes;
}

Span ToSpan(const ui::Numbers& numbers) {
  if (numbers.size() < 2) return {};
  return {static_cast<size_t>(numbers[0]), static_cast<size_t>(numbers[1])};
}

}  // namespace

std::vector<Line> LinesOf(vm::Value paragraph) {
  const HandleScope scope;
  const ui::Numbers numbers = ui::Paragraph_computeLineMetrics(paragraph);
  // In the order of the fields of `Line`, whose third is a flag and so is compared with zero.
  constexpr size_t kNumbers = 8;
  std::vector<Line> lines;
  for (size_t i = 0; i + kNumbers <= numbers.size(); i += kNumbers) {
    const double* const n = &numbers[i];
    lines.push_back({static_cast<size_t>(n[0]), static_cast<size_t>(n[1]), n[2] != 0, n[3], n[4],
                     n[5], n[6], n[7]});
  }
  return lines;
}

std::vector<LetterBox> BoxesOf(vm::Value paragraph, Span range) {
  constexpr int kLineHeight = 1;
  const HandleScope scope;
  return ToBoxes(ui::Paragraph_getRectsForRange(paragraph, range.start, range.end, kLineHeight));
}

std::vector<LetterBox> PlaceholdersOf(vm::Value paragraph) {
  const HandleScope scope;
  return ToBoxes(ui::Paragraph_getRectsForPlaceholders(paragraph));
}

Place PlaceAt(vm::Value paragraph, ui::Point point) {
  const HandleScope scope;
  const ui::Numbers position = ui::Paragraph_getPositionForOffset(paragraph, point);
  if (position.size() < 2) return {};
  return {static_cast<size_t>(position[0]), position[1] != 0};
}

size_t LetterAt(vm::Value paragraph, ui::Point point) {
  const HandleScope scope;
  const ui::Object kept(paragraph);
  const size_t place = PlaceAt(kept.value(), point).offset;
  // Before the first place there is no letter, and `place - 1` would wrap around.
  if (place == 0) return place;
  // A point on the right half of letter 4 gives place 5, and so does one on the left half of
  // letter 5. If the box of the letter before place 5 holds the point, the answer is 4, else 5.
  const Span before = GraphemeAt(kept.value(), place - 1);
  const auto contains = [&](const LetterBox& box) { return box.Contains(point); };
  return std::ranges::any_of(BoxesOf(kept.value(), before), contains) ? before.start : place;
}

Span GraphemeAt(vm::Value paragraph, size_t offset) {
  const HandleScope scope;
  return ToSpan(ui::Paragraph_getGraphemeBoundary(paragraph, offset));
}

Span WordAt(vm::Value paragraph, size_t offset) {
  const HandleScope scope;
  return ToSpan(ui::Paragraph_getWordBoundary(paragraph, offset));
}

void PaintSelection(ui::Ref<ui::Canvas> canvas, vm::Value paragraph, Span selection, Color color,
                    ui::Point origin) {
  if (selection.IsEmpty()) return;
  constexpr double kShade = 0.3;
  // The shade scales the colour's own alpha: 255 becomes 76, and a colour that is half transparent
  // gets fainter still.
  const Color shade = Color::FromARGB(static_cast<uint8_t>(color.alpha() * kShade), color.red(),
                                      color.green(), color.blue());
  for (const LetterBox& box : BoxesOf(paragraph, selection)) {
    ui::Canvas_drawRect(
        canvas,
        {origin.x + box.left, origin.y + box.top, origin.x + box.right, origin.y + box.bottom},
        {.color = shade.argb()});
  }
}

}  // namespace framework
