/*
 * Shapes a paragraph's text once, breaks it into lines for a width and answers questions about
 * places in it. Layout passes the shaped text to LayOutLines and keeps the lines; rectangles,
 * positions and line ranges are read from these, so it has to run before them. What needs the
 * glyphs goes through Prepare, which shapes on first use. Graphemes converts between offsets and
 * parts of a cluster's width, in both directions.
 */
#include "engine/text/paragraph.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>
#include <utility>

#include "engine/text/line_layout.h"
#include "engine/text/shaped_text.h"

namespace engine {
namespace {

bool IsLineFeed(char16_t unit) {
  return (unit >= '\n' && unit <= '\r') || unit == 0x85 || unit == 0x2028 || unit == 0x2029;
}

// The graphemes of one cluster on a line. They share its width evenly, for a ligature doesn't say
// where its letters meet.
class Graphemes {
 public:
  // The next cluster's start is this one's end, so the list needs an entry behind the last
  // cluster. The first grapheme is counted unseen, which keeps count_ from being 0 in the division
  // below.
  Graphemes(const ShapedText& text, uint32_t cluster) : text_(text) {
    start_ = text.clusters[cluster].text;
    end_ = text.clusters[cluster + 1].text;
    for (size_t i = start_ + 1; i < end_; ++i) count_ += IsStart(i);
  }

  size_t start() const { return start_; }

  // Which part of the width lies before the place.
  float PartBefore(size_t place) const {
    // With graphemes at 4, 5 and 6 in a cluster that ends at 7, place 5 gives 1/3 and place 6
    // gives 2/3. A place inside a grapheme counts like its start.
    if (place <= start_) return 0;
    if (place >= end_) return 1;
    int before = 0;
    for (size_t i = start_ + 1; i <= place; ++i) before += IsStart(i);
    return static_cast<float>(before) / count_;
  }
  // The place nearest to a part of the width.
  size_t PlaceAt(float part) const {
    // In that cluster a part of 0.4 is 1.2 graphemes, rounded to 1, so place 5. The full count is
    // answered apart, for the loop would look for a start that the cluster doesn't have.
    int wanted = std::clamp(static_cast<int>(std::lround(part * count_)), 0, count_);
    if (wanted == count_) return end_;
    size_t place = start_;
    while (wanted > 0) wanted -= IsStart(++place);
    return place;
  }

 private:
  bool IsStart(size_t place) const { return text_.places.Is(place, TextPlaces::kGrapheme); }

  const ShapedText& text_;
  size_t start_;
  size_t end_;
  int count_ = 1;
};

}  // namespace

struct Paragraph::Glyphs {
  std::once_flag are_made;
  ShapedText text;  // until then only its source
  IntrinsicWidths widths;
};

Paragraph::Paragraph(std::shared_ptr<const ParagraphLook> look, StyledText text)
    : look_(std::move(look)), glyphs_(std::make_unique<Glyphs>()) {
  glyphs_->text.source = std::move(text);
}

Paragraph::~Paragraph() = default;

void Paragraph::Prepare() const {
  // The source is moved out and comes back within the shaped text. The widths are measured in the
  // same step, so they need no Layout.
  std::call_once(glyphs_->are_made, [this] {
    glyphs_->text = ShapeText(std::move(glyphs_->text.source), look_->style);
    glyphs_->widths = MeasureIntrinsicWidths(glyphs_->text, look_->style.soft_wrap);
  });
}

const ShapedText& Paragraph::text() const {
  Prepare();
  return glyphs_->text;
}

float Paragraph::min_intrinsic_width() const {
  Prepare();
  return glyphs_->widths.smallest;
}
float Paragraph::max_intrinsic_width() const {
  Prepare();
  return glyphs_->widths.largest;
}

void Paragraph::Layout(float width) {
  // NaN has to be caught first, as std::max(NaN, 0) gives NaN back. A negative width becomes 0,
  // for LayOutLines takes none.
  width_ = std::isnan(width) ? std::numeric_limits<float>::infinity() : std::max(width, 0.f);
  LineLayout layout = LayOutLines(text(), *look_, width_);
  lines_ = std::move(layout.lines);
  height_ = layout.height;
  longest_line_ = layout.longest_line;
  // Relies on at least one line, even for an empty text.
  alphabetic_baseline_ = lines_.front().metrics.baseline;
  ideographic_baseline_ = layout.ideographic_baseline;
  exceeded_max_lines_ = layout.exceeded_max_lines;
}

std::vector<LineMetrics> Paragraph::GetLineMetrics() const {
  std::vector<LineMetrics> metrics;
  for (const TextLine& line : lines_) metrics.push_back(line.metrics);
  return metrics;
}

std::vector<TextBox> Paragraph::RectsOfRange(TextRange range, BoxHeight height) const {
  const ShapedText& text = this->text();
  std::vector<TextBox> boxes;
  for (const TextLine& line : lines_) {
    const size_t first_of_line = boxes.size();
    if (range.end <= line.metrics.range.start || range.start >= line.metrics.range.end) continue;
    for (const LinePiece& piece : line.pieces) {
      // The ellipsis has a text of its own, whose clusters say nothing about offsets in this one.
      if (piece.text != &text) continue;
      // Parts of the piece's width before the range and up to its end, in reading direction.
      float before = 0, up_to = 0;
      for (uint32_t i = piece.first; i < piece.end; ++i) {
        const Graphemes graphemes(text, i);
        const float width = line.WidthOf(text, i);
        before += width * graphemes.PartBefore(range.start);
        up_to += width * graphemes.PartBefore(range.end);
      }
      // An empty or reversed range ends here, as does one whose clusters have no width.
      if (up_to <= before) continue;
      const bool is_rtl = piece.IsRightToLeft();
      // Take three clusters, each 8 wide, from left 10, and a range over the first: before is 0
      // and up_to 8. From left to right the box spans 10 to 18, from right to left 26 to 34, since
      // reading starts at the right edge.
      const float left = piece.left + (is_rtl ? piece.width - up_to : before);
      const TextRun& run = piece.run();
      const Extent extent = height == BoxHeight::kLine
                                ? Extent{line.metrics.ascent, line.metrics.descent}
                            : run.placeholder >= 0 ? run.line
                                                   : run.text;
      const float baseline = line.metrics.baseline;
      const TextBox box{
          {left, baseline - extent.ascent, left + (up_to - before), baseline + extent.descent},
          is_rtl ? TextDirection::kRightToLeft : TextDirection::kLeftToRight};
      // Pieces run from left to right, so the last box is the one that can touch this one. The gap
      // allows for rounding in the sums.
      constexpr float kGap = 0.01f;
      if (boxes.size() > first_of_line && boxes.back().direction == box.direction &&
          boxes.back().rect.top == box.rect.top && boxes.back().rect.bottom == box.rect.bottom &&
          std::abs(boxes.back().rect.right - box.rect.left) < kGap) {
        boxes.back().rect.right = box.rect.right;
      } else {
        boxes.push_back(box);
      }
    }
  }
  return boxes;
}

std::vector<TextBox> Paragraph::RectsOfPlaceholders() const {
  const ShapedText& text = this->text();
  // Filled by index, not appended, since pieces come in visual order and hidden placeholders leave
  // gaps.
  std::vector<TextBox> boxes(text.source.placeholders.size());
  for (const TextLine& line : lines_) {
    for (const LinePiece& piece : line.pieces) {
      const TextRun& run = piece.run();
      if (run.placeholder < 0) continue;
      const float top = line.metrics.baseline - run.line.ascent;
      boxes[run.placeholder] = {
          {piece.left, top, piece.left + piece.width, top + run.line.Height()},
          piece.IsRightToLeft() ? TextDirection::kRightToLeft : TextDirection::kLeftToRight};
    }
  }
  return boxes;
}

TextPosition Paragraph::PositionAt(Point point) const {
  const ShapedText& text = this->text();
  if (lines_.empty()) return {};
  // Above the first line counts as in it, and below the last one as in that.
  const auto below = std::find_if(lines_.begin(), lines_.end() - 1, [&](const TextLine& line) {
    return point.y < line.metrics.Bottom();
  });
  const TextLine& line = *below;
  size_t nearest = line.metrics.range.start;
  float distance = std::numeric_limits<float>::infinity();
  for (const LinePiece& piece : line.pieces) {
    if (piece.text != &text) continue;
    float left = piece.left;
    for (uint32_t i = 0; i < piece.end - piece.first; ++i) {
      const bool is_rtl = piece.IsRightToLeft();
      // From right to left the last cluster stands leftmost, so counting backwards lets left grow
      // either way.
      const uint32_t cluster = is_rtl ? piece.end - 1 - i : piece.first + i;
      const float width = line.WidthOf(text, cluster);
      const float outside = std::max({left - point.x, point.x - (left + width), 0.f});
      const Graphemes graphemes(text, cluster);
      // A line feed has no far side on this line.
      if (outside < distance && !IsLineFeed(text.source.text[graphemes.start()])) {
        distance = outside;
        const float part = width > 0 ? std::clamp((point.x - left) / width, 0.f, 1.f) : 0;
        // For x 27 in a cluster 10 wide from 20 the part is 0.7. With one grapheme that gives its
        // end, but from right to left 0.3 gives its start.
        nearest = graphemes.PlaceAt(is_rtl ? 1 - part : part);
      }
      left += width;
    }
  }
  // If the width breaks the text at 6, the end of the first line is {6, true}, which LineAt maps
  // back to that line.
  const bool is_at_break = !line.metrics.is_hard_break && nearest == line.metrics.range.end;
  return {nearest, is_at_break};
}

TextRange Paragraph::GraphemeAt(size_t offset) const {
  const ShapedText& text = this->text();
  const size_t size = text.source.text.size();
  if (offset >= size) return {size, size};
  // With graphemes at 3 and 5, offset 4 grows to the range 3 to 5. The loops have no bound of
  // their own and rely on marks at both ends of the text.
  TextRange range{offset, offset + 1};
  while (!text.places.Is(range.start, TextPlaces::kGrapheme)) --range.start;
  while (!text.places.Is(range.end, TextPlaces::kGrapheme)) ++range.end;
  return range;
}

TextRange Paragraph::WordAt(size_t offset) const {
  return FindWord(text().source.text, offset, look_->style.text.font.locale);
}

TextRange Paragraph::LineAt(TextPosition position) const {
  const ShapedText& text = this->text();
  if (lines_.empty()) return {};
  const auto holder = std::find_if(lines_.begin(), lines_.end() - 1, [&](const TextLine& line) {
    const size_t end = line.metrics.range.end;
    return position.offset < end || (position.is_upstream && position.offset == end);
  });
  // Takes off both units of a CR LF. The test against the start keeps an empty range from reaching
  // into the line before.
  TextRange range = holder->metrics.range;
  while (range.end > range.start && IsLineFeed(text.source.text[range.end - 1])) --range.end;
  return range;
}

}  // namespace engine
