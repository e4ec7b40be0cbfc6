#pragma once

#include <cstdint>
#include <memory>

// Measures styled text as pages show it. The add-on exports these classes for whoever loads it.
// Texts are UTF-8 with a length, and needn't end with a zero byte. The enumerated numbers are those
// of engine/text/text_style.h.
namespace QP {

struct FontFamily {
  const char* name;
  int32_t length;
};

struct ParagraphStyle {
  int32_t font_weight = 3;  // 0 to 8: thin to black
  int32_t font_style = 0;
  const char* font_family = nullptr;
  int32_t font_family_length = 0;
  double font_size = 14;
  double height = 1;  // in font sizes; counts if `has_height_override`, else it is the font's own
  uint32_t text_height_behavior = 0;  // bit 0: not above the first line, bit 1: not below the last
  bool has_height_override = false;
  bool strut_enabled = false;
  int32_t strut_font_weight = 3;
  int32_t strut_font_style = 0;
  const FontFamily* strut_font_families = nullptr;
  uint32_t strut_font_family_count = 0;
  double strut_font_size = 14;
  double strut_height = 1;
  bool strut_has_height_override = false;
  double strut_leading = -1;
  bool force_strut_height = false;
  int32_t text_align = 4;
  int32_t text_direction = 1;
  uint32_t max_lines = 0;
  const char16_t* ellipsis = nullptr;
  uint32_t ellipsis_length = 0;  // in code units
  const char* locale = nullptr;
  int32_t locale_length = 0;
  double extra_number = 1;  // this and the next are taken and ignored
  bool extra_flag = false;
};

struct TextStyle {
  uint32_t color = 0xFFFFFFFF;
  int32_t decoration = 0;
  uint32_t decoration_color = 0;
  double decoration_thickness = 1;
  int32_t font_weight = 3;
  int32_t font_style = 0;
  int32_t text_baseline = 0;
  const FontFamily* font_families = nullptr;
  uint32_t font_family_count = 0;
  double font_size = 14;
  double letter_spacing = 0;
  double word_spacing = 0;
  double height = 1;
  bool has_height_override = false;
  const char* locale = nullptr;
  int32_t locale_length = 0;
  bool half_leading = false;
  double extra_number = 1;  // this and the next are taken and ignored
  bool extra_flag = false;
};

struct PlaceholderInfo {
  double width = 0;
  double height = 0;
  int32_t alignment = 0;
  int32_t baseline = 0;
  double baseline_offset = 0;
};

class ParagraphBuilder;

// One paragraph: push styles, add text, `Measure` once, then read the results. One thread at a
// time, and not while another one changes the fonts.
class __attribute__((visibility("default"))) TxtMeasure {
 public:
  TxtMeasure(const ParagraphStyle& style, bool unused);
  ~TxtMeasure();
  TxtMeasure(const TxtMeasure&) = delete;
  TxtMeasure& operator=(const TxtMeasure&) = delete;

  void PushStyle(const TextStyle& style);
  void PopStyle();
  void AddText(const char16_t* text);  // ends with a zero
  void AddPlaceholder(PlaceholderInfo& placeholder);
  // Without a limit for a negative width.
  void Measure(double width, double& out_width, double& out_height);
  double GetAlphabeticBaseline();
  double GetIdeographicBaseline();
  bool DidExceedMaxLines();

  // Fonts from memory, for all paragraphs that are measured here; pages have their own.
  static void Prepare();
  // Without a name the font is known by its own.
  static void LoadFontFromList(const uint8_t* data, int length, const char* family);
  static bool HasLoadFont(const char* family);
  static void ReleaseAllFonts();

 private:
  std::unique_ptr<ParagraphBuilder> builder_;
  double alphabetic_baseline_ = 0;
  double ideographic_baseline_ = 0;
  bool exceeded_max_lines_ = false;
};

}  // namespace QP
