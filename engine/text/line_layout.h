#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/text/paragraph.h"
#include "engine/text/shaped_text.h"

namespace engine {

// Clusters of one run that stand side by side.
struct LinePiece {
  const ShapedText* text;  // the paragraph's, or that of the line's ellipsis
  uint32_t first;
  uint32_t end;
  uint8_t level;  // odd: from right to left
  bool hangs;     // spaces at the end of the line, over its edge
  float left;
  float width;

  const TextRun& run() const { return text->RunOf(first); }
  bool IsRightToLeft() const { return level & 1; }
};

struct TextLine {
  LineMetrics metrics;
  // The clusters that are shown, and where the spaces at their end begin.
  uint32_t first;
  uint32_t visible_end;
  uint32_t end;
  float stretch = 0;              // what justification adds to each cluster that can stretch
  std::vector<LinePiece> pieces;  // from left to right
  std::shared_ptr<const ShapedText> ellipsis;

  float WidthOf(const ShapedText& text, uint32_t cluster) const {
    const Cluster& it = text.clusters[cluster];
    // The last one stretches nothing, for the line ends with it.
    return it.width + (it.can_stretch && cluster + 1 < visible_end ? stretch : 0);
  }
};

struct LineLayout {
  std::vector<TextLine> lines;
  float height = 0;
  float longest_line = 0;
  float ideographic_baseline = 0;
  bool exceeded_max_lines = false;
};

// `width` isn't negative and may be infinite.
LineLayout LayOutLines(const ShapedText& text, const ParagraphLook& look, float width);

struct IntrinsicWidths {
  float smallest = 0;
  float largest = 0;
};
IntrinsicWidths MeasureIntrinsicWidths(const ShapedText& text, bool soft_wrap);

}  // namespace engine
