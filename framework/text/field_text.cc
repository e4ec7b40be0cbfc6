/*
 * Turns the edited text into a laid-out paragraph and answers from it how large the field is,
 * where the cursor stands and where a move leads. The paragraph is built and laid out only when
 * somebody asks for it, and kept until the text, the composing span or the width differs. What is
 * shown has one UTF-16 unit for each unit of the edited text, so offsets in one hold in the other;
 * only an empty text shows one unit more, which is why results are clamped. Moves change the
 * editing state and return a Stand, which later moves and CursorLine read from the member stand.
 */
#include "framework/text/field_text.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/handle_scope.h"
#include "framework/text/utf16.h"

namespace framework {

namespace {

constexpr double kCursorWidth = 2;

}  // namespace

// Names the vm objects that the field holds. A new member of that kind has to be visited here too.
void FieldText::Visit(vm::Visitor& visitor) const {
  for (const TextShadow* shadow : shadows_) visitor.Visit(shadow);
  visitor.Visit(paragraph_);
  visitor.Visit(placeholder_);
}

void FieldText::SetShadows(ListOf<TextShadow> shadows) {
  shadows_ = std::move(shadows);
  PropsChanged();
}

// The placeholder is laid out only when it is built, so another width drops it. The paragraph
// stays: it remembers its width in built_width_ and is laid out again on demand.
void FieldText::SetWidth(double width) {
  if (std::exchange(width_, width) != width) placeholder_ = {};
}

// ---- The paragraph --------------------------------------------------------------------------

std::u16string FieldText::ShownText() const {
  std::u16string shown = editing.text();
  for (char16_t& unit : shown) {
    if (props_.password) {
      // A character of two units, such as D83D DE00, becomes a dot and a joiner without width: one
      // dot to see, still two units to count.
      unit = unit >= 0xDC00 && unit < 0xE000 ? u'\u200D' : u'•';
    } else if (!props_.is_multi_line && (unit == u'\n' || unit == u'\r')) {
      unit = u' ';
    }
  }
  return shown;
}

vm::Value FieldText::Build(std::u16string_view text, bool is_placeholder) const {
  TextStyle style = props_.text;
  style.background = {};  // The box paints it.
  ListOf<TextShadow> shadows = shadows_;
  if (is_placeholder) {
    style.color = props_.placeholder_color;
    // A negative size means that the placeholder has the size of the text.
    if (props_.placeholder_font_size >= 0) style.font_size = props_.placeholder_font_size;
    style.font_weight = props_.placeholder_font_weight.value_or(style.font_weight);
    shadows.clear();
  }
  const auto builder = ui::Make<ui::ParagraphBuilder>();
  const ui::TextStyle shown = ToUiStyle(style, shadows);
  ui::ParagraphBuilder_Create(
      builder,
      {.align = static_cast<engine::TextAlign>(props_.text_align.value_or(TextAlign::kStart)),
       .soft_wrap = props_.is_multi_line,
       .text = shown});
  ui::ParagraphBuilder_pushStyle(builder, shown);
  const Span composing = is_placeholder ? Span() : editing.composing();
  const auto add = [&](size_t start, size_t end) {
    if (start < end) ui::ParagraphBuilder_addText(builder, ToUtf8(text.substr(start, end - start)));
  };
  // Text that is being composed is underlined. With "abcdef" and a span from 2 to 4, "ab" and "ef"
  // are plain and "cd" has the line. The pop brings the plain style back for the last part.
  if (composing.IsEmpty()) {
    add(0, text.size());
  } else {
    add(0, composing.start);
    ui::TextStyle underlined = shown;
    // Added to the decorations that the style already has, not put in their place.
    underlined.decoration |= 1;
    underlined.decoration_color = style.color.argb();
    ui::ParagraphBuilder_pushStyle(builder, underlined);
    add(composing.start, composing.end);
    ui::ParagraphBuilder_pop(builder);
    add(composing.end, text.size());
  }
  const auto result = ui::Make<ui::Paragraph>();
  ui::ParagraphBuilder_build(builder, result);
  return result.value();
}

// Of the text as it is now. Without any, an invisible character gives the cursor its line.
vm::Value FieldText::paragraph() const {
  const HandleScope scope;
  std::u16string shown = ShownText();
  if (shown.empty()) shown.push_back(u'\u200B');
  const Span composing = editing.composing();
  // Styles aren't compared here, so whoever changes one has to see to it that the paragraph is
  // dropped.
  if (paragraph_.IsNull() || shown != built_text_ || composing != built_composing_) {
    paragraph_ = Build(shown, /*is_placeholder=*/false);
    built_text_ = std::move(shown);
    built_composing_ = composing;
    // No real width is negative, so a new paragraph is sure to be laid out below, even if the
    // field's width is the same.
    built_width_ = -1;
  }
  if (std::exchange(built_width_, width_) != width_) {
    // A line of one field moves sideways when it is too long.
    const double whole = std::ceil(ui::Paragraph_maxIntrinsicWidth(paragraph_));
    ui::Paragraph_layout(paragraph_, props_.is_multi_line ? width_ : std::max(width_, whole));
  }
  return paragraph_;
}

vm::Value FieldText::placeholder() const {
  const HandleScope scope;
  if (placeholder_.IsNull()) {
    placeholder_ = Build(ToUtf16(props_.placeholder), /*is_placeholder=*/true);
    ui::Paragraph_layout(placeholder_, width_);
  }
  return placeholder_;
}

// Borrows the field's width for the question and puts the old one back at the end, so the answer
// leaves no trace in the layout that painting uses.
Size FieldText::Measure(float width) {
  const double old_width = width_;
  SetWidth(width);
  const double line = Lines().front().Height();
  const HandleScope scope;
  // auto_height counts only with many lines. Without it such a field is two lines high, 48 for
  // lines of 24, however long its text.
  const double height = !props_.is_multi_line ? line
                        : props_.auto_height  ? ui::Paragraph_height(paragraph())
                                              : 2 * line;
  // A finite width is returned as it came. An unbounded one becomes what the longest line needs
  // with the cursor behind it, or the placeholder if that is wider: 57.3 + 2 against 80.5 gives
  // 81.
  double widest = width;
  if (!std::isfinite(width)) {
    widest = ui::Paragraph_longestLine(paragraph()) + kCursorWidth;
    if (!props_.placeholder.empty()) {
      widest = std::max(widest, ui::Paragraph_longestLine(placeholder()));
    }
    widest = std::ceil(widest);
  }
  SetWidth(old_width);
  constexpr double kRounding = 0.01;  // What adding up a line's parts leaves over.
  // A height of 48.004 stays 48 instead of growing to 49, while 48.02 still becomes 49.
  return {static_cast<float>(widest), static_cast<float>(std::ceil(height - kRounding))};
}

// ---- Places ---------------------------------------------------------------------------------

Span FieldText::InText(Span span) const {
  const size_t size = editing.text().size();
  return {std::min(span.start, size), std::min(span.end, size)};
}

Span FieldText::GraphemeAt(size_t offset) const {
  return InText(framework::GraphemeAt(paragraph(), offset));
}

Span FieldText::WordAt(size_t offset) const {
  // Words of a password can't be told apart.
  if (props_.password) return {0, editing.text().size()};
  return InText(framework::WordAt(paragraph(), offset));
}

Span FieldText::WordUnder(ui::Point point) const { return WordAt(LetterAt(paragraph(), point)); }

// Has at least one line, which callers of front() and back() rely on.
std::vector<Line> FieldText::Lines() const {
  std::vector<Line> lines = LinesOf(paragraph());
  if (lines.empty()) lines.push_back({});
  return lines;
}

Line FieldText::CursorLine() const {
  const std::vector<Line> lines = Lines();
  const size_t cursor = editing.cursor();
  // Finds the first line that starts behind the cursor; the one before it has the cursor. With
  // starts at 0, 5 and 9, a cursor at 5 is in the second line.
  auto line = std::ranges::upper_bound(lines, cursor, {}, &Line::start);
  if (line != lines.begin()) --line;
  // The end of a wrapped line and the start of the next are the same offset. Only the Stand tells
  // them apart: here a cursor at 5 goes back to the first line.
  if (stand.is_at_wrap && line != lines.begin() && line->start == cursor) --line;
  return *line;
}

// Of the grapheme before it in its line, else of the one behind it.
FieldText::Beside FieldText::BesideCursor(const Line& line) const {
  const size_t cursor = editing.cursor();
  const bool is_behind = cursor > line.start;
  // No letter on either side in this line, as in an empty one: the cursor stands at the line's
  // left.
  if (!is_behind && (cursor >= editing.text().size() || cursor >= line.end)) return {line.left};
  const Span grapheme = GraphemeAt(is_behind ? cursor - 1 : cursor);
  const std::vector<LetterBox> boxes = BoxesOf(paragraph(), grapheme);
  if (boxes.empty()) return {line.left};
  const auto& [left, top, right, bottom, is_right_to_left] = boxes.front();
  // Behind a left-to-right letter is its right edge, behind a right-to-left one its left edge;
  // before a letter it is the other way round.
  return {is_behind != is_right_to_left ? right : left, is_right_to_left};
}

Rect FieldText::CursorRect() const {
  const Line line = CursorLine();
  return {static_cast<float>(BesideCursor(line).x), static_cast<float>(line.Top()), kCursorWidth,
          static_cast<float>(line.Height())};
}

// True only if no box runs left to right; an empty text has no boxes and gives false.
bool FieldText::IsRightToLeft() const {
  const std::vector<LetterBox> boxes = BoxesOf(paragraph(), {0, editing.text().size()});
  return !boxes.empty() && std::ranges::all_of(boxes, &LetterBox::is_right_to_left);
}

Place FieldText::PlaceAt(ui::Point point) const {
  const Place place = framework::PlaceAt(paragraph(), point);
  return {std::min(place.offset, editing.text().size()), place.is_at_wrap};
}

// ---- Moving ---------------------------------------------------------------------------------

// Keeps its horizontal place over several lines.
FieldText::Stand FieldText::MoveToLine(bool down, bool selecting) {
  const Rect cursor = CursorRect();
  const double x = stand.wanted_x.value_or(cursor.x);
  // One point beyond the cursor's line is enough to hit its neighbour: from a line between 24 and
  // 48 that is 49 or 23. Below the last line the cursor goes to the end of the text.
  const double y = down ? cursor.y + cursor.height + 1 : cursor.y - 1;
  Place place;
  if (y > Lines().back().Bottom()) {
    place.offset = editing.text().size();
  } else if (y >= 0) {
    place = PlaceAt({x, y});
  }
  editing.MoveTo(place.offset, selecting);
  // Returns the x that was wanted, not the one reached, so a short line on the way doesn't pull
  // the cursor aside for the lines after it.
  return {place.is_at_wrap, x};
}

FieldText::Stand FieldText::MoveInLine(bool to_end, bool selecting) {
  const Line line = CursorLine();
  size_t place = to_end ? line.end : line.start;
  // A line feed belongs to the line that it ends.
  if (to_end && line.is_hard_break && place > line.start && place <= editing.text().size() &&
      editing.text()[place - 1] == u'\n') {
    // In "ab\ncd" the first line ends at 3, behind its line feed. The cursor goes to 2, since at 3
    // it would show in the next line.
    --place;
  }
  editing.MoveTo(place, selecting);
  // Where a line merely wraps, its end is also the next line's start, so the flag keeps the cursor
  // on this line. No x is carried over: the next move up or down starts from the new place.
  return {.is_at_wrap = to_end && !line.is_hard_break};
}

}  // namespace framework
