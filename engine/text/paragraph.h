#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/display_list/display_list.h"
#include "engine/text/text_analysis.h"
#include "engine/text/text_style.h"

namespace engine {

struct ParagraphLook;
struct ShapedText;
struct StyledText;
struct TextLine;

struct TextPosition {
  size_t offset = 0;
  // Where a line was broken the end of the one and the start of the next are one offset: true means
  // the end of the first.
  bool is_upstream = false;
  bool operator==(const TextPosition&) const = default;
};

struct TextBox {
  Rect rect;
  TextDirection direction;
  bool operator==(const TextBox&) const = default;
};

struct LineMetrics {
  TextRange range;     // with the spaces and the line feed at its end
  bool is_hard_break;  // ended by the text, not by the width
  float ascent;        // from the baseline up to the line's top
  float descent;
  float baseline;  // from the paragraph's top
  float left;
  float width;  // without the spaces at its end

  float Top() const { return baseline - ascent; }
  float Bottom() const { return baseline + descent; }
};

// Text that can be laid out at any width, again and again, asked for its measures and painted. To
// be used by one thread at a time, but for Prepare. Made by a ParagraphBuilder.
class Paragraph {
 public:
  ~Paragraph();

  // Turns the words into glyphs, which takes most of the time. Whoever needs them first does it, if
  // no other thread has done it before; who comes while it is done waits.
  void Prepare() const;

  // Without a limit (infinity, or no number at all) the lines are as long as the text wants them,
  // and aligned within the longest.
  void Layout(float width);

  // The longest piece that can't be broken, and the longest line when only the text breaks lines.
  // Known before Layout.
  float min_intrinsic_width() const;
  float max_intrinsic_width() const;

  // The width it was laid out at.
  float width() const { return width_; }
  float height() const { return height_; }
  float longest_line() const { return longest_line_; }
  // Of the first line, from the top.
  float alphabetic_baseline() const { return alphabetic_baseline_; }
  float ideographic_baseline() const { return ideographic_baseline_; }
  // Text is left over behind the last line.
  bool exceeded_max_lines() const { return exceeded_max_lines_; }

  std::vector<LineMetrics> GetLineMetrics() const;
  // As high as the text in them or as their lines. Neighbours in one line and direction are one.
  enum class BoxHeight { kText, kLine };
  std::vector<TextBox> RectsOfRange(TextRange range, BoxHeight height = BoxHeight::kText) const;
  // One for each, in the order of the text. Those that an ellipsis hides are all zero.
  std::vector<TextBox> RectsOfPlaceholders() const;
  TextPosition PositionAt(Point point) const;
  // What the cursor can't enter and goes on over the offset.
  TextRange GraphemeAt(size_t offset) const;
  // The word, run of spaces or mark that begins at or goes on over the offset.
  TextRange WordAt(size_t offset) const;
  // The line that holds the place, or else the last one, without the line feed at its end.
  TextRange LineAt(TextPosition position) const;

  void Paint(DisplayListBuilder& canvas, Point origin) const;

 private:
  friend class ParagraphBuilder;
  struct Glyphs;
  Paragraph(std::shared_ptr<const ParagraphLook> look, StyledText text);
  const ShapedText& text() const;

  const std::shared_ptr<const ParagraphLook> look_;
  const std::unique_ptr<Glyphs> glyphs_;
  std::vector<TextLine> lines_;
  float width_ = 0;
  float height_ = 0;
  float longest_line_ = 0;
  float alphabetic_baseline_ = 0;
  float ideographic_baseline_ = 0;
  bool exceeded_max_lines_ = false;
};

}  // namespace engine
