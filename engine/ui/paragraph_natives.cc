// Text. Offsets count UTF-16 units.
#include "engine/ui/native_call.h"

namespace engine::natives {
namespace {

// Negative numbers become 0 before the cast, as -1 would otherwise turn into the largest size_t. A
// number past the end of the text goes through as it is.
size_t ToOffset(int64_t number) { return number < 0 ? 0 : static_cast<size_t>(number); }

Numbers ToNumbers(const TextRange& range) {
  return {static_cast<double>(range.start), static_cast<double>(range.end)};
}
// Five numbers for each box, one box after another: left, top, right, bottom, direction. Two boxes
// give ten numbers, no boxes an empty list.
Numbers ToNumbers(const std::vector<TextBox>& boxes) {
  Numbers result;
  for (const auto& [rect, direction] : boxes) {
    result.insert(result.end(),
                  {rect.left, rect.top, rect.right, rect.bottom, static_cast<double>(direction)});
  }
  return result;
}

// Layout, painting and queries go through here, so that a call after Paragraph_dispose throws in
// the program instead of following a null pointer.
engine::Paragraph& Of(const Paragraph& paragraph) {
  if (!paragraph.paragraph) vm::ThrowError("The paragraph has been disposed of.");
  return *paragraph.paragraph;
}

}  // namespace

void ParagraphBuilder_Create(New<ParagraphBuilder> builder, const ParagraphStyle& style) {
  // The fonts come from the current state, the same place to which FontCollection_LoadFontFromList
  // adds.
  builder.Make().builder.emplace(style, UIDartState::ThrowIfUIOperationsProhibited().fonts());
}
void ParagraphBuilder_pushStyle(ParagraphBuilder& builder, const TextStyle& style) {
  builder.builder->PushStyle(style);
}
void ParagraphBuilder_pop(ParagraphBuilder& builder) { builder.builder->PopStyle(); }
void ParagraphBuilder_addText(ParagraphBuilder& builder, const Text& text) {
  builder.builder->AddText(text);
}
void ParagraphBuilder_addPlaceholder(ParagraphBuilder& builder, double width, double height,
                                     int64_t alignment, int64_t baseline, double baseline_offset) {
  builder.builder->AddPlaceholder({static_cast<float>(width), static_cast<float>(height),
                                   ToEnum(alignment, PlaceholderAlignment::kMiddle),
                                   ToEnum(baseline, TextBaseline::kIdeographic),
                                   static_cast<float>(baseline_offset)});
}
void ParagraphBuilder_build(ParagraphBuilder& builder, New<Paragraph> paragraph) {
  constexpr size_t kBytesOfLetter = 50;  // with the glyph that it will have
  // An estimate for the collector, taken from the length of the text: a length of 200 is reported
  // as 10,000 bytes.
  const size_t byte_size = builder.builder->length() * kBytesOfLetter;
  // The right side of an assignment is evaluated first, so the text is built before the new object
  // is attached to its instance.
  paragraph.Attach(std::make_unique<Paragraph>(), byte_size).paragraph = builder.builder->Build();
}

// Doesn't go through Of(): a paragraph that has been disposed of hands over a null pointer, which
// the preparer passes over when its lock() yields nothing.
void Paragraph_prepare(Paragraph& paragraph) {
  UIDartState::ThrowIfUIOperationsProhibited().paragraph_preparer().Add(paragraph.paragraph);
}
// Gives up this object's share of the text at once, without waiting for a collection. A second
// call changes nothing.
void Paragraph_dispose(Paragraph& paragraph) { paragraph.paragraph = nullptr; }
void Paragraph_layout(Paragraph& paragraph, double width) {
  Of(paragraph).Layout(static_cast<float>(width));
}
// Layout and the results in one call, in this order: longest line, height, maximum intrinsic
// width, alphabetic baseline. The paragraph stays laid out at this width, as after
// Paragraph_layout.
Numbers Paragraph_measure(Paragraph& paragraph, double width) {
  engine::Paragraph& text = Of(paragraph);
  text.Layout(static_cast<float>(width));
  return {text.longest_line(), text.height(), text.max_intrinsic_width(),
          text.alphabetic_baseline()};
}
void Paragraph_paint(Paragraph& paragraph, Canvas& canvas, Point origin) {
  Of(paragraph).Paint(*canvas.builder, origin);
}

double Paragraph_width(Paragraph& paragraph) { return Of(paragraph).width(); }
double Paragraph_height(Paragraph& paragraph) { return Of(paragraph).height(); }
double Paragraph_longestLine(Paragraph& paragraph) { return Of(paragraph).longest_line(); }
double Paragraph_minIntrinsicWidth(Paragraph& paragraph) {
  return Of(paragraph).min_intrinsic_width();
}
double Paragraph_maxIntrinsicWidth(Paragraph& paragraph) {
  return Of(paragraph).max_intrinsic_width();
}
double Paragraph_alphabeticBaseline(Paragraph& paragraph) {
  return Of(paragraph).alphabetic_baseline();
}
double Paragraph_ideographicBaseline(Paragraph& paragraph) {
  return Of(paragraph).ideographic_baseline();
}
bool Paragraph_didExceedMaxLines(Paragraph& paragraph) {
  return Of(paragraph).exceeded_max_lines();
}

// Eight numbers for each line, so three lines give 24. The reader must take them in the same
// order: start, end, hard break as 1 or 0, ascent, descent, baseline, left, width.
Numbers Paragraph_computeLineMetrics(Paragraph& paragraph) {
  Numbers result;
  for (const LineMetrics& line : Of(paragraph).GetLineMetrics()) {
    result.insert(result.end(),
                  {static_cast<double>(line.range.start), static_cast<double>(line.range.end),
                   static_cast<double>(line.is_hard_break), line.ascent, line.descent,
                   line.baseline, line.left, line.width});
  }
  return result;
}
// Start and end are each raised to 0 on their own: -3 and 5 ask for the range from 0 to 5. The
// answer has five numbers for each box.
Numbers Paragraph_getRectsForRange(Paragraph& paragraph, int64_t start, int64_t end,
                                   int64_t height) {
  return ToNumbers(Of(paragraph).RectsOfRange({ToOffset(start), ToOffset(end)},
                                              ToEnum(height, engine::Paragraph::BoxHeight::kLine)));
}
Numbers Paragraph_getRectsForPlaceholders(Paragraph& paragraph) {
  return ToNumbers(Of(paragraph).RectsOfPlaceholders());
}
// Two numbers: the offset, then 1 for upstream or 0 for downstream.
Numbers Paragraph_getPositionForOffset(Paragraph& paragraph, Point point) {
  const TextPosition position = Of(paragraph).PositionAt(point);
  return {static_cast<double>(position.offset), static_cast<double>(position.is_upstream)};
}
Numbers Paragraph_getGraphemeBoundary(Paragraph& paragraph, int64_t offset) {
  return ToNumbers(Of(paragraph).GraphemeAt(ToOffset(offset)));
}
Numbers Paragraph_getWordBoundary(Paragraph& paragraph, int64_t offset) {
  return ToNumbers(Of(paragraph).WordAt(ToOffset(offset)));
}
// At a soft wrap one offset is both the end of a line and the start of the next, so the offset
// alone can't name the line; the flag goes with it.
Numbers Paragraph_getLineBoundary(Paragraph& paragraph, int64_t offset, bool is_upstream) {
  return ToNumbers(Of(paragraph).LineAt({ToOffset(offset), is_upstream}));
}

void FontCollection_LoadFontFromList(std::span<uint8_t> bytes, const Closure& done,
                                     const Text& family) {
  UIDartState& state = UIDartState::ThrowIfUIOperationsProhibited();
  const bool is_font = state.fonts()->AddFont(bytes, family);
  // The font has been added, or refused, by now; only the answer comes later. The function keeps a
  // plain bool and makes the handle when it runs, because a local handle doesn't outlive the scope
  // in which it was made.
  done.CallLater([is_font] { return std::array{is_font ? Dart_True() : Dart_False()}; });
}

}  // namespace engine::natives
