/*
 * Breaks shaped text into lines of a given width, shortens them with an ellipsis where asked, and
 * places their pieces and baselines. LineMaker works in a fixed order: ranges of lines first, then
 * ellipses and widths, then pieces from left to right, then heights. Lines are ranges of cluster
 * indices, and the text needs an entry behind its last counted cluster, because the end of the
 * last line is looked up there. Apart from that, MeasureIntrinsicWidths finds the narrowest and
 * the widest useful width in one pass over the clusters.
 */
#include "engine/text/line_layout.h"

#include <unicode/ubidi.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

namespace engine {
namespace {

// Plain spaces at the end of a line are left over. Wide ones were written to keep a distance, or to
// be underlined.
bool IsWideSpace(const ShapedText& text, const Cluster& cluster) {
  // One unit is enough to look at, as Unicode's space separators all fit in one. The ideographic
  // space U+3000 is such a wide one; a tab is a control character and isn't.
  const char16_t unit = text.source.text[cluster.text];
  return unit != ' ' && cluster.is_space && u_charType(unit) == U_SPACE_SEPARATOR;
}

// Made for a single call of Make, which moves the result out. It keeps references to the text and
// the look, so both must outlive it.
class LineMaker {
 public:
  LineMaker(const ShapedText& text, const ParagraphLook& look, float width)
      : text_(text),
        style_(look.style),
        strut_(look.strut),
        width_(width),
        // Sums of widths differ in their last digits with the order of adding. A paragraph has to
        // fit into the width that it was measured to need.
        limit_(width + 0.001 + width * 1e-6) {}

  LineLayout Make() {
    BreakLines();
    for (TextLine& line : result_.lines) {
      if (NeedsEllipsis(line)) AddEllipsis(line);
      MeasureWidth(line);
    }
    // A loop of its own, since without a limit on the width lines are aligned within the longest
    // one, which is known only when all are measured.
    for (TextLine& line : result_.lines) PlacePieces(line);
    PlaceLines();
    return std::move(result_);
  }

 private:
  const Cluster& At(size_t cluster) const { return text_.clusters[cluster]; }
  // Compares addresses, so the line must be the one in the result and not a copy, and all lines
  // must have been added.
  bool IsLast(const TextLine& line) const { return &line == &result_.lines.back(); }

  void BreakLines() {
    const size_t count = text_.ClusterCount();
    uint32_t next = 0;
    // Runs at least once, so that even an empty text has a line. PlaceLines relies on there being
    // a first one.
    do {
      next = AddLine(next);
    } while (next < count && HasRoomForLine());
    result_.exceeded_max_lines = next < count;
    // Behind a line feed at the very end the cursor stands in a line of its own.
    if (count > 0 && next == count && EndsHard(next) && HasRoomForLine()) AddLine(next);
  }

  bool HasRoomForLine() const {
    return style_.max_lines == 0 || result_.lines.size() < style_.max_lines;
  }
  bool EndsHard(size_t cluster) const {
    return text_.CanBreakBefore(cluster, TextPlaces::kHardBreak);
  }

  // Returns where the next one starts.
  uint32_t AddLine(uint32_t first) {
    const uint32_t end = FindLineEnd(first);
    TextLine line{};
    line.first = first;
    line.end = end;
    // Goes from indices of clusters to positions in the source text. An empty line at the end has
    // the same position twice.
    line.metrics.range = {At(first).text, At(end).text};
    line.metrics.is_hard_break = end == text_.ClusterCount() || EndsHard(end);
    result_.lines.push_back(std::move(line));
    return end;
  }

  // Adds up widths until a cluster goes over the limit, then goes back to the last soft break.
  // With a limit of 50 and clusters 10 wide, "aaa bbb" overflows at the second b, with 60, and the
  // next line starts at the first b.
  uint32_t FindLineEnd(uint32_t first) const {
    const auto count = static_cast<uint32_t>(text_.ClusterCount());
    double width = 0;
    uint32_t last_chance = first;
    for (uint32_t i = first; i < count; ++i) {
      // A hard break before the first cluster is the one that ended the line before, so it is
      // passed over.
      if (i > first && EndsHard(i)) return i;
      if (i > first && text_.CanBreakBefore(i, TextPlaces::kSoftBreak)) last_chance = i;
      width += At(i).width;
      // Spaces add to the width but don't overflow by themselves: they may hang over the edge, and
      // the next letter decides.
      if (!style_.soft_wrap || At(i).is_space || width <= limit_) continue;
      if (last_chance > first) return last_chance;
      // A word that is too long for any line is cut where the line is full, but never in a letter.
      const auto is_letter = [&](uint32_t at) {
        return text_.CanBreakBefore(at, TextPlaces::kGrapheme);
      };
      uint32_t end = i;
      while (end > first && !is_letter(end)) --end;
      // Not even the first letter fits. It is taken all the same, or the line would be empty and
      // BreakLines would never get on.
      if (end == first) ++end;
      while (end < count && !is_letter(end)) ++end;
      while (end < count && At(end).is_space && !EndsHard(end)) ++end;
      // The spaces behind the cut were taken along above, so that the next line doesn't begin with
      // them.
      return end;
    }
    return count;
  }

  bool NeedsEllipsis(const TextLine& line) const {
    if (style_.ellipsis.empty()) return false;
    // Text was left out behind this line. Otherwise a line needs an ellipsis just when wrapping is
    // off and it is too wide by itself, not counting spaces at its end.
    if (IsLast(line) && result_.exceeded_max_lines) return true;
    return !style_.soft_wrap && VisibleWidth(line.first, VisibleEnd(line)) > limit_;
  }

  void AddEllipsis(TextLine& line) {
    // The text runs on over a soft break, so that the line gets full.
    uint32_t end = line.first;
    double width = 0;
    // A hard break still ends the line, except the one at its start. The ellipsis isn't counted
    // yet, so this may take more than can stay.
    while (end < text_.ClusterCount() && (end == line.first || !EndsHard(end)) &&
           width + At(end).width <= limit_) {
      width += At(end++).width;
    }
    // It is written as the letter before it, whichever that is in the end.
    double ellipsis_width = 0;
    // Drops clusters from the end until the ellipsis fits behind a letter. With a limit of 50,
    // letters 10 wide and an ellipsis of 15, five letters go down to three: 30 + 15 = 45. The
    // style is empty at first, so that the ellipsis is shaped at least once, and again only when
    // the style changes on the way back.
    for (std::optional<uint32_t> style;;) {
      const TextRun& run = text_.RunOf(std::max(end, line.first + 1) - 1);
      if (style != run.style) {
        style = run.style;
        line.ellipsis = ShapeEllipsis(text_.source.styles[run.style]);
        ellipsis_width = 0;
        for (const Cluster& cluster : line.ellipsis->clusters) ellipsis_width += cluster.width;
      }
      // If nothing is left, the ellipsis stays even when it is too wide by itself.
      if (end == line.first || (!At(end - 1).is_space && width + ellipsis_width <= limit_)) break;
      width -= At(--end).width;
    }
    line.end = end;
    // The range still covers what the ellipsis hides, and grows if the text ran on over a soft
    // break.
    line.metrics.range.end = std::max<size_t>(line.metrics.range.end, At(end).text);
  }

  std::shared_ptr<const ShapedText> ShapeEllipsis(std::shared_ptr<const TextLook> look) const {
    return std::make_shared<const ShapedText>(ShapeText({.text = style_.ellipsis,
                                                         .styles = {std::move(look)},
                                                         .placeholders = {},
                                                         .spans = {{style_.ellipsis.size(), 0}}},
                                                        style_));
  }

  uint32_t VisibleEnd(const TextLine& line) const {
    uint32_t end = line.end;
    while (end > line.first && At(end - 1).is_space) --end;
    return end;
  }
  double VisibleWidth(uint32_t first, uint32_t end) const {
    double width = 0;
    for (uint32_t i = first; i < end; ++i) width += At(i).width;
    return width;
  }

  void MeasureWidth(TextLine& line) {
    // Set after a possible ellipsis, which moves the end of the line.
    line.visible_end = VisibleEnd(line);
    double width = VisibleWidth(line.first, line.visible_end);
    if (line.ellipsis) {
      for (const Cluster& cluster : line.ellipsis->clusters) width += cluster.width;
    } else if (style_.align == TextAlign::kJustify && !line.metrics.is_hard_break &&
               width < width_) {
      // The last visible cluster isn't counted, since room added behind it would leave the edge
      // ragged. The maximum keeps the range from running backwards when nothing is visible. With
      // 100 to fill, 88 used and three places, each gets 4.
      const auto stretching =
          std::count_if(text_.clusters.begin() + line.first,
                        text_.clusters.begin() + std::max(line.first + 1, line.visible_end) - 1,
                        [](const Cluster& cluster) { return cluster.can_stretch; });
      if (stretching > 0) {
        line.stretch = static_cast<float>((width_ - width) / stretching);
        // Set to the exact width, so that rounding in the division leaves no free room for
        // alignment.
        width = width_;
      }
    }
    line.metrics.width = static_cast<float>(width);
    result_.longest_line = std::max(result_.longest_line, line.metrics.width);
  }

  void PlacePieces(TextLine& line) const {
    AddPieces(line);
    const bool is_rtl = style_.direction == TextDirection::kRightToLeft;
    line.metrics.left = LeftOf(line);
    double left = line.metrics.left;
    // From right to left, the spaces at the end stand left of the visible text. The pieces begin
    // that much further left, while the line's own left edge stays that of what is visible.
    if (is_rtl) left -= VisibleWidth(line.visible_end, line.end);

    std::vector<UBiDiLevel> levels;
    for (const LinePiece& piece : line.pieces) levels.push_back(piece.level);
    std::vector<int32_t> order(levels.size());
    // Gives the logical index for each visual place: levels 0, 1, 1 come out as 0, 2, 1. Whole
    // pieces are moved; the clusters within one aren't touched here.
    ubidi_reorderVisual(levels.data(), static_cast<int32_t>(levels.size()), order.data());
    std::vector<LinePiece> pieces;
    for (const int32_t index : order) {
      LinePiece piece = line.pieces[index];
      piece.left = static_cast<float>(left);
      left += piece.width;
      pieces.push_back(piece);
    }
    line.pieces = std::move(pieces);
  }

  // In the order of the text.
  void AddPieces(TextLine& line) const {
    const uint8_t base_level = style_.direction == TextDirection::kRightToLeft;
    double width = line.metrics.width;
    for (uint32_t i = line.first; i < line.end; ++i) {
      // Spaces at the end stand at the paragraph's end, whatever is written before them.
      const bool is_behind = i >= line.visible_end;
      if (is_behind) width += At(i).width;
      // A space at the end counts as content only if it is a wide one, ends its line for good and
      // still fits. The width includes the spaces before it.
      const bool hangs = is_behind && !(line.metrics.is_hard_break && width <= limit_ &&
                                        IsWideSpace(text_, At(i)));
      const uint8_t level = is_behind ? base_level : text_.RunOf(i).level;
      // Starts as a piece of one cluster, and its place is filled in later by PlacePieces.
      AddToPieces(line, {&text_, i, i + 1, level, hangs, 0, line.WidthOf(text_, i)});
    }
    // Behind the text in logical order, so that reordering by levels puts it on the proper side.
    if (!line.ellipsis) return;
    const ShapedText& ellipsis = *line.ellipsis;
    for (uint32_t i = 0; i < ellipsis.ClusterCount(); ++i) {
      const uint8_t level = ellipsis.RunOf(i).level;
      AddToPieces(line, {&ellipsis, i, i + 1, level, false, 0, ellipsis.clusters[i].width});
    }
  }

  // Joins a cluster to the piece before it if both can be drawn as one: from the same text and
  // run, at the same level, and both hanging or neither. Runs are compared by address.
  static void AddToPieces(TextLine& line, const LinePiece& next) {
    LinePiece* last = line.pieces.empty() ? nullptr : &line.pieces.back();
    if (last && last->text == next.text && &last->run() == &next.run() &&
        last->level == next.level && last->hangs == next.hangs) {
      last->end = next.end;
      last->width += next.width;
    } else {
      line.pieces.push_back(next);
    }
  }

  float LeftOf(const TextLine& line) const {
    const bool is_rtl = style_.direction == TextDirection::kRightToLeft;
    // Without a limit there is no edge to align to, so the longest line serves as one.
    const float room = std::isinf(width_) ? result_.longest_line : width_;
    const float free = room - line.metrics.width;
    // What doesn't fit sticks out where the line ends, so that its start can be read.
    if (free < 0) return is_rtl ? free : 0;
    switch (style_.align) {
      case TextAlign::kLeft:
        return 0;
      case TextAlign::kRight:
        return free;
      case TextAlign::kCenter:
        return free / 2;
      case TextAlign::kJustify:
      // A justified line that was stretched has no room left, so this matters for those that
      // weren't, such as the last one.
      case TextAlign::kStart:
        return is_rtl ? free : 0;
      case TextAlign::kEnd:
        return is_rtl ? 0 : free;
    }
    return 0;
  }

  void PlaceLines() {
    double top = 0;
    for (TextLine& line : result_.lines) {
      Extent extent = ExtentOf(line);
      // A forced strut replaces the heights of the text; any other is the least that a line gets.
      if (strut_ && style_.strut->force_height) {
        extent = *strut_;
      } else if (strut_) {
        extent = {std::max(extent.ascent, strut_->ascent),
                  std::max(extent.descent, strut_->descent)};
      }
      line.metrics.ascent = extent.ascent;
      line.metrics.descent = extent.descent;
      line.metrics.baseline = static_cast<float>(top + extent.ascent);
      // Summed as double, so that errors don't pile up over many lines.
      top += extent.Height();
    }
    result_.height = static_cast<float>(top);

    const TextLine& first = result_.lines.front();
    // Taken from the text alone, without the room that a line height adds, and not less than 0.
    float text_descent = 0;
    ForEachRun(first, [&](const TextRun& run) {
      text_descent = std::max(text_descent, run.text.descent);
    });
    result_.ideographic_baseline = first.metrics.baseline + text_descent;
  }

  Extent ExtentOf(const TextLine& line) const {
    const bool is_first = &line == &result_.lines.front();
    // Extents may be negative when lines are set tight, so 0 would be too high a start. At least
    // one run is visited, which replaces the infinity.
    constexpr float kNothing = -std::numeric_limits<float>::infinity();
    Extent extent{kNothing, kNothing};
    ForEachRun(line, [&](const TextRun& run) {
      // Room that the line height adds above the first line or below the last can be turned off;
      // the normal height is used on that side alone.
      const Extent& above =
          is_first && !style_.height_above_first_line ? run.normal_line : run.line;
      const Extent& below =
          IsLast(line) && !style_.height_below_last_line ? run.normal_line : run.line;
      extent.ascent = std::max(extent.ascent, above.ascent);
      extent.descent = std::max(extent.descent, below.descent);
    });
    return extent;
  }

  // An empty line is as high as the text that would begin there.
  template <typename Function>
  void ForEachRun(const TextLine& line, Function&& function) const {
    // The maximum makes an empty line use its first cluster, which for one at the very end is the
    // entry behind the last. That entry must name a valid run too.
    const uint32_t last = At(std::max(line.end, line.first + 1) - 1).run;
    for (uint32_t run = At(line.first).run; run <= last; ++run) function(text_.runs[run]);
  }

  const ShapedText& text_;
  const ParagraphStyle& style_;
  const std::optional<Extent>& strut_;
  const float width_;
  const double limit_;
  LineLayout result_;
};

}  // namespace

// The pieces point into the text, so it has to stay where it is as long as the layout is used.
// With an infinite width, lines end at hard breaks only.
LineLayout LayOutLines(const ShapedText& text, const ParagraphLook& look, float width) {
  return LineMaker(text, look, width).Make();
}

IntrinsicWidths MeasureIntrinsicWidths(const ShapedText& text, bool soft_wrap) {
  // Widths up to the last character that counts, and of the spaces behind it.
  struct Measure {
    double shown = 0;
    double spaces = 0;
    void Add(const Cluster& cluster, bool counts) {
      spaces += cluster.width;
      // Spaces are held back until something that counts follows. With clusters 10 wide, "ab cd"
      // comes to a line of 50 and words of 20, and a space at the end would change neither.
      if (counts) shown += std::exchange(spaces, 0);
    }
  };
  Measure word, line;
  double longest_word = 0, longest_line = 0;
  for (size_t i = 0; i < text.ClusterCount(); ++i) {
    // A hard break starts both measures again, a soft one just the word.
    if (text.CanBreakBefore(i, TextPlaces::kHardBreak)) word = line = {};
    if (text.CanBreakBefore(i, TextPlaces::kSoftBreak)) word = {};
    const Cluster& cluster = text.clusters[i];
    word.Add(cluster, !cluster.is_space);
    // Wide spaces count for the line, as they do in AddPieces when they fit, but not for a word,
    // since they may hang at a soft break.
    line.Add(cluster, !cluster.is_space || IsWideSpace(text, cluster));
    longest_word = std::max(longest_word, word.shown);
    longest_line = std::max(longest_line, line.shown);
  }
  // If lines can't be wrapped, the longest one is the least width as well.
  return {static_cast<float>(soft_wrap ? longest_word : longest_line),
          static_cast<float>(longest_line)};
}

}  // namespace engine
