#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/display_list/geometry.h"
#include "engine/text/styled_text.h"
#include "engine/text/text_analysis.h"
#include "engine/text/text_look.h"

// The text of a paragraph turned into glyphs. It holds for every width: lines are cut from it.
namespace engine {

struct ShapedGlyph {
  uint32_t id;
  Point offset;
  float advance;
};

// The smallest piece that lines are made of: one grapheme, or several that share a glyph.
struct Cluster {
  uint32_t text;  // where it starts; it ends where the next one starts
  uint32_t run;
  uint32_t first_glyph;  // they stand from left to right
  uint32_t glyph_count;
  float width;       // with the spacing of letters and words
  bool is_space;     // hangs over the edge at the end of a line
  bool can_stretch;  // justified text gets wider here
};

// Clusters of one font, style and direction.
struct TextRun {
  uint32_t style;
  int placeholder;
  uint8_t level;  // odd: from right to left
  FontRef font;
  Extent text;         // the style's own font, whatever font the characters are found in
  Extent line;         // what it asks of its line
  Extent normal_line;  // the same if the style set no height
};

struct ShapedText {
  StyledText source;
  TextPlaces places;
  std::vector<TextRun> runs;
  // In the order of the text. The last one is empty and stands for its end.
  std::vector<Cluster> clusters;
  std::vector<ShapedGlyph> glyphs;

  size_t ClusterCount() const { return clusters.size() - 1; }
  const TextRun& RunOf(size_t cluster) const { return runs[clusters[cluster].run]; }
  const TextStyle& StyleOf(const TextRun& run) const { return source.styles[run.style]->style; }
  bool CanBreakBefore(size_t cluster, uint8_t kind) const {
    return places.Is(clusters[cluster].text, kind);
  }
};

ShapedText ShapeText(StyledText source, const ParagraphStyle& paragraph);

}  // namespace engine
