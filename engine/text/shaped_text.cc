/*
 * Turns the styled text of a paragraph into glyphs with HarfBuzz. Shape finds the break places and
 * direction levels of the whole text, then walks its spans: a placeholder becomes one cluster
 * without glyphs, while text is cut into stretches of one font, script and level that are shaped
 * one by one. A run is added before its clusters, because a new cluster points to the run that was
 * added last. Offsets count UTF-16 units of the source text, and they fit the printable copy that
 * the fonts see as well.
 */
#include "engine/text/shaped_text.h"

#include <hb.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <string_view>
#include <utility>

#include "engine/text/font_stack.h"

namespace engine {
namespace {

constexpr char16_t kNoBreakSpace = 0xA0, kZeroWidthSpace = 0x200B, kReplacement = 0xFFFD;

// What the fonts get to see: no control characters, for which they have boxes at best.
std::u16string MakePrintable(std::u16string text) {
  // One unit is replaced by one unit, so the copy stays as long as the source and an offset fits
  // both. Surrogates aren't control characters and pass unchanged.
  for (char16_t& unit : text) {
    if (unit == '\t') {
      unit = ' ';
    } else if (u_charType(unit) == U_CONTROL_CHAR || unit == 0x2028 || unit == 0x2029) {
      unit = kZeroWidthSpace;
    }
  }
  return text;
}

std::u32string Decode(std::u16string_view text) {
  std::u32string characters;
  for (size_t i = 0; i < text.size();) {
    char32_t character;
    U16_NEXT(text.data(), i, text.size(), character);
    characters += U_IS_SURROGATE(character) ? kReplacement : character;
  }
  return characters;
}

bool IsIdeographic(char32_t character) {
  if (character < 0x2E80) return false;
  if (u_hasBinaryProperty(character, UCHAR_IDEOGRAPHIC)) return true;
  const auto block = ublock_getCode(character);
  // Kana aren't ideographic in Unicode's sense but count here. Hangul is in neither group, so its
  // syllables don't stretch in justified text.
  return block == UBLOCK_HIRAGANA || block == UBLOCK_KATAKANA;
}

// Marks and signs that many scripts share belong to the script around them.
bool IsShared(hb_script_t script) {
  return script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED || script == HB_SCRIPT_UNKNOWN;
}

// Letters of these are joined: set apart they would tear the word.
bool IsCursive(hb_script_t script) {
  constexpr hb_script_t kScripts[] = {
      HB_SCRIPT_ARABIC, HB_SCRIPT_HANIFI_ROHINGYA, HB_SCRIPT_MANDAIC, HB_SCRIPT_MONGOLIAN,
      HB_SCRIPT_NKO,    HB_SCRIPT_PHAGS_PA,        HB_SCRIPT_SYRIAC};
  return std::find(std::begin(kScripts), std::end(kScripts), script) != std::end(kScripts);
}

hb_script_t ScriptOf(char32_t character) {
  return hb_unicode_script(hb_unicode_funcs_get_default(), character);
}

// Gives how far the box reaches above and below the baseline. The two add up to its height in each
// case, but one may be negative: a box 10 high at the top of text with ascent 12 gets a descent of
// -2, so it ends above the baseline.
Extent PlaceholderExtent(const Placeholder& box, const Extent& text) {
  const float height = box.height;
  switch (box.alignment) {
    case PlaceholderAlignment::kBaseline: {
      const float line_below = box.baseline == TextBaseline::kIdeographic ? text.descent : 0;
      const float ascent = box.baseline_offset - line_below;
      return {ascent, height - ascent};
    }
    case PlaceholderAlignment::kAboveBaseline:
      return {height, 0};
    case PlaceholderAlignment::kBelowBaseline:
      return {0, height};
    case PlaceholderAlignment::kTop:
      return {text.ascent, height - text.ascent};
    case PlaceholderAlignment::kBottom:
      return {height - text.descent, text.descent};
    case PlaceholderAlignment::kMiddle:
      break;
  }
  // Centres the box on the text: ascent 12 and descent 4 put the middle 4 above the baseline, and
  // a box 20 high gets 14 and 6.
  const float middle = (text.ascent - text.descent) / 2;
  return {height / 2 + middle, height / 2 - middle};
}

// Good for one call of Shape, which moves the result out. The paragraph style is held by reference
// and must outlive it.
class Shaper {
 public:
  Shaper(StyledText source, const ParagraphStyle& paragraph)
      : paragraph_(paragraph), buffer_(hb_buffer_create()) {
    result_.source = std::move(source);
  }

  ShapedText Shape() {
    const std::u16string& text = result_.source.text;
    result_.places = FindPlaces(text, paragraph_.text.font.locale);
    levels_ = FindBidiLevels(text, paragraph_.direction);
    printable_ = MakePrintable(text);
    result_.clusters.reserve(text.size() + 1);
    result_.glyphs.reserve(text.size());

    size_t start = 0;
    for (const StyledText::Span& span : result_.source.spans) {
      if (span.placeholder >= 0) {
        AddPlaceholder(start, span);
      } else {
        ShapeSpan(start, span);
      }
      start = span.end;
    }
    AddEnd();
    return std::move(result_);
  }

 private:
  // Text that is shaped in one go.
  struct Stretch {
    size_t start;
    size_t end;
    uint8_t level;
    hb_script_t script;
    FontRef font;
  };

  // Cuts a span where the direction, the script or the font changes, but never within a grapheme.
  void ShapeSpan(size_t start, const StyledText::Span& span) {
    const FontStack& stack = *Look(span.style).fonts;
    Stretch stretch{start, start, 0, HB_SCRIPT_COMMON, {}};
    while (stretch.end < span.end) {
      const size_t grapheme = stretch.end, end = FindGraphemeEnd(grapheme, span.end);
      const std::u32string characters =
          Decode(std::u16string_view(printable_).substr(grapheme, end - grapheme));
      const FontRef font = stack.FontFor(characters);
      const hb_script_t script = ScriptOf(characters[0]);
      // Shared characters go with whatever stands beside them. In "(a, б", all in one font, the
      // bracket opens a stretch, `a` makes it Latin, the comma and the space stay in it, and `б`
      // is neither Latin nor shared and starts the next.
      const bool is_same_script =
          script == stretch.script || IsShared(script) || IsShared(stretch.script);
      const bool goes_on = is_same_script && font == stretch.font &&
                           levels_[grapheme] == stretch.level && CanJoinAt(grapheme);
      if (!goes_on) {
        if (stretch.end > stretch.start) ShapeStretch(stretch, span.style);
        stretch = {grapheme, grapheme, levels_[grapheme], HB_SCRIPT_COMMON, font};
      }
      if (IsShared(stretch.script)) stretch.script = script;
      stretch.end = end;
    }
    if (stretch.end > stretch.start) ShapeStretch(stretch, span.style);
  }

  // Whether one cluster may reach over the place, such as a letter with a mark that follows it.
  bool CanJoinAt(size_t place) const {
    // A hard break has to part clusters, or a line would have to end within one. Places that
    // aren't grapheme boundaries come from FindGraphemeEnd, where it cuts a long grapheme.
    return result_.places.Is(place, TextPlaces::kGrapheme) &&
           !result_.places.Is(place, TextPlaces::kHardBreak);
  }

  size_t FindGraphemeEnd(size_t start, size_t limit) const {
    // The time for shaping grows with the square of the marks on one letter, so a heap of them is
    // cut into several. No script comes near this number.
    constexpr size_t kLongest = 256;
    limit = std::min(limit, start + kLongest);
    // Takes at least one unit, so ShapeSpan gets ahead. A grapheme of 600 units comes out as 256,
    // 256 and 88; CanJoinAt refuses the inner cuts, so each part is shaped apart.
    size_t end = start + 1;
    while (end < limit && !result_.places.Is(end, TextPlaces::kGrapheme)) ++end;
    return end;
  }

  void ShapeStretch(const Stretch& stretch, uint32_t style_index) {
    const TextStyle& style = Look(style_index).style;
    const FontFace& face = *stretch.font.face;
    AddRun(style_index, stretch.level, stretch.font);

    hb_buffer_t* buffer = buffer_.get();
    hb_buffer_clear_contents(buffer);
    // HarfBuzz gets the whole text along with the part to shape, so it sees the neighbours: an
    // Arabic letter at the edge of a stretch can still take its joined form. This also makes the
    // cluster values offsets into the whole text, as MakeCluster expects.
    hb_buffer_add_utf16(buffer, reinterpret_cast<const uint16_t*>(printable_.data()),
                        static_cast<int>(printable_.size()), static_cast<unsigned>(stretch.start),
                        static_cast<int>(stretch.end - stretch.start));
    const bool is_rtl = stretch.level & 1;
    hb_buffer_set_direction(buffer, is_rtl ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    hb_buffer_set_script(buffer, stretch.script);
    if (!style.font.locale.empty()) {
      hb_buffer_set_language(buffer, hb_language_from_string(style.font.locale.c_str(), -1));
    }
    const std::vector<hb_feature_t> features = FeaturesOf(style);
    hb_shape(face.font(), buffer, features.data(), static_cast<unsigned>(features.size()));
    AddGlyphs(stretch, style);
  }

  static std::vector<hb_feature_t> FeaturesOf(const TextStyle& style) {
    std::vector<hb_feature_t> features;
    const auto add = [&](hb_tag_t tag, int32_t value) {
      features.push_back({tag, static_cast<uint32_t>(std::max(value, 0)), HB_FEATURE_GLOBAL_START,
                          HB_FEATURE_GLOBAL_END});
    };
    if (style.letter_spacing != 0) {
      // Letters that are set apart can't share a glyph.
      add(HB_TAG('l', 'i', 'g', 'a'), 0);
      add(HB_TAG('c', 'l', 'i', 'g'), 0);
    }
    // These come after the ones above, and HarfBuzz lets the later setting of a tag win, so a
    // style can ask for ligatures in spite of its letter spacing.
    for (const FontFeature& feature : style.features) {
      const auto& tag = feature.tag;
      add(HB_TAG(tag[0], tag[1], tag[2], tag[3]), feature.value);
    }
    return features;
  }

  // Takes the shaped glyphs out of the buffer, where they stand from left to right.
  void AddGlyphs(const Stretch& stretch, const TextStyle& style) {
    unsigned count = 0;
    const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer_.get(), &count);
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer_.get(), &count);
    // From font units to the size of the text: at size 16 and 1,000 units per em an advance of 500
    // becomes 8.
    const float scale = style.font_size / stretch.font.face->units_per_em();
    const size_t first_cluster = result_.clusters.size();

    for (unsigned i = 0; i < count;) {
      Cluster cluster = MakeCluster(infos[i].cluster);
      const unsigned first = i;
      for (; i < count && infos[i].cluster == infos[first].cluster; ++i) {
        const hb_glyph_position_t& position = positions[i];
        const float advance = position.x_advance * scale;
        // HarfBuzz lets y grow upwards, the canvas downwards, hence the minus.
        result_.glyphs.push_back(
            {infos[i].codepoint, {position.x_offset * scale, -position.y_offset * scale}, advance});
        cluster.width += advance;
      }
      cluster.glyph_count = i - first;
      AddSpacing(cluster, stretch, style);
      result_.clusters.push_back(cluster);
    }
    // A font may have no glyph at all for characters that don't show.
    if (count == 0) result_.clusters.push_back(MakeCluster(stretch.start));
    if (stretch.level & 1) {
      // From right to left the first glyph belongs to the end of the text. The clusters are put
      // into text order while the glyphs stay in place, since each cluster finds its own by index.
      std::reverse(result_.clusters.begin() + first_cluster, result_.clusters.end());
    }
    // A cluster reaches to the start of the next one, so characters at the beginning of the
    // stretch that got no glyph would otherwise fall to the cluster before, in another run. At
    // least one cluster was added above, so the index holds.
    result_.clusters[first_cluster].text = static_cast<uint32_t>(stretch.start);
  }

  void AddSpacing(Cluster& cluster, const Stretch& stretch, const TextStyle& style) {
    const char16_t unit = printable_[cluster.text];
    // Letter spacing passes over clusters without width and over joined scripts; word spacing
    // below still applies.
    const bool is_set_apart = cluster.width > 0 && !IsCursive(ScriptOf(unit));
    float spacing = is_set_apart ? style.letter_spacing : 0;
    if (unit == ' ' || unit == kNoBreakSpace) spacing += style.word_spacing;
    // Keeps the width from falling below zero: width 5 with a spacing of -8 gets -5 and ends at 0.
    spacing = std::max(spacing, -cluster.width);
    cluster.width += spacing;
    if (!(stretch.level & 1)) return;
    // It follows the letter, which in text from right to left means on its left.
    for (size_t i = 0; i < cluster.glyph_count; ++i) {
      result_.glyphs[cluster.first_glyph + i].offset.x += spacing;
    }
  }

  Cluster MakeCluster(size_t start) const {
    char32_t character;
    // Reads the source, not the printable copy: a tab looks like a space to the fonts but doesn't
    // stretch, and a newline still counts as whitespace. A no-break space stretches but doesn't
    // hang, as u_isWhitespace leaves it out. There must be a character at `start`, so AddEnd makes
    // its cluster by hand.
    U16_GET(result_.source.text, 0, start, result_.source.text.size(), character);
    return {
        .text = static_cast<uint32_t>(start),
        .run = static_cast<uint32_t>(result_.runs.size() - 1),
        .first_glyph = static_cast<uint32_t>(result_.glyphs.size()),
        .glyph_count = 0,
        .width = 0,
        .is_space = static_cast<bool>(u_isWhitespace(character)),
        .can_stretch = character == ' ' || character == kNoBreakSpace || IsIdeographic(character)};
  }

  void AddPlaceholder(size_t start, const StyledText::Span& span) {
    const Placeholder& box = result_.source.placeholders[span.placeholder];
    AddRun(span.style, levels_[start], Look(span.style).fonts->primary());
    TextRun& run = result_.runs.back();
    run.placeholder = span.placeholder;
    // Replaces what AddRun took from the style: the box alone decides, so a line height that the
    // style set has no say.
    run.line = run.normal_line = PlaceholderExtent(box, run.text);
    result_.clusters.push_back(MakeCluster(start));
    result_.clusters.back().width = box.width;
  }

  void AddEnd() {
    const uint32_t style = result_.source.last_style;
    // The end takes the direction of the paragraph, level 1 from right to left and 0 otherwise.
    // Through this run even an empty text has a style and a height.
    AddRun(style, paragraph_.direction == TextDirection::kRightToLeft,
           Look(style).fonts->primary());
    const auto end = static_cast<uint32_t>(result_.source.text.size());
    result_.clusters.push_back({end, static_cast<uint32_t>(result_.runs.size() - 1),
                                static_cast<uint32_t>(result_.glyphs.size()), 0, 0, false, false});
  }

  void AddRun(uint32_t style_index, uint8_t level, const FontRef& font) {
    const auto& [style, fonts, metrics] = Look(style_index);
    const float size = style.font_size;
    // Measured from the font the characters were found in, so without a set height a fallback font
    // can change what the line needs.
    const Extent normal = LineExtent(font.face->metrics(), size, kNormalHeight, false);
    // A height that is set holds whatever font a character is found in.
    const Extent line = std::isnan(style.height)
                            ? normal
                            : LineExtent(metrics, size, style.height, style.half_leading);
    result_.runs.push_back({.style = style_index,
                            .placeholder = -1,
                            .level = level,
                            .font = font,
                            .text = {metrics.ascent * size, metrics.descent * size},
                            .line = line,
                            .normal_line = normal});
  }

  const TextLook& Look(uint32_t style) const { return *result_.source.styles[style]; }

  struct BufferDeleter {
    void operator()(hb_buffer_t* buffer) const { hb_buffer_destroy(buffer); }
  };

  const ParagraphStyle& paragraph_;
  const std::unique_ptr<hb_buffer_t, BufferDeleter> buffer_;
  std::vector<uint8_t> levels_;
  std::u16string printable_;
  ShapedText result_;
};

}  // namespace

ShapedText ShapeText(StyledText source, const ParagraphStyle& paragraph) {
  return Shaper(std::move(source), paragraph).Shape();
}

}  // namespace engine
