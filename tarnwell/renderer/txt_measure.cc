#include "tarnwell/renderer/txt_measure.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/text/paragraph_builder.h"

namespace QP {
namespace {

// Not that of the pages, whose fonts `ReleaseAllFonts` would take away.
const std::shared_ptr<engine::FontCollection>& Fonts() {
  static const auto fonts = std::make_shared<engine::FontCollection>();
  return fonts;
}

std::string ToString(const char* text, int32_t length) {
  return text && length > 0 ? std::string(text, length) : std::string();
}

std::vector<std::string> ToFamilies(const FontFamily* families, uint32_t count) {
  std::vector<std::string> names;
  if (!families) return names;
  for (const auto& [name, length] : std::span(families, count)) {
    names.push_back(ToString(name, length));
  }
  return names;
}

float ToHeight(bool has_override, double height) {
  return has_override ? static_cast<float>(height) : engine::kNormalHeight;
}

engine::FontChoice ToFont(std::vector<std::string> families, int32_t weight, int32_t style,
                          std::string locale) {
  return {.families = std::move(families),
          .weight = std::clamp(weight, 0, 8),
          .slant = style == 1 ? engine::FontSlant::kItalic : engine::FontSlant::kNormal,
          .locale = std::move(locale)};
}

engine::ParagraphStyle Convert(const ParagraphStyle& from) {
  const std::string locale = ToString(from.locale, from.locale_length);
  engine::ParagraphStyle to;
  to.align = from.text_align >= 0 && from.text_align <= 5
                 ? static_cast<engine::TextAlign>(from.text_align)
                 : engine::TextAlign::kStart;
  to.direction = from.text_direction == 0 ? engine::TextDirection::kRightToLeft
                                          : engine::TextDirection::kLeftToRight;
  to.max_lines = from.max_lines;
  if (from.ellipsis) to.ellipsis.assign(from.ellipsis, from.ellipsis_length);
  to.height_above_first_line = !(from.text_height_behavior & 1);
  to.height_below_last_line = !(from.text_height_behavior & 2);
  if (from.strut_enabled) {
    to.strut = engine::StrutStyle{
        .font = ToFont(ToFamilies(from.strut_font_families, from.strut_font_family_count),
                       from.strut_font_weight, from.strut_font_style, locale),
        .font_size = static_cast<float>(from.strut_font_size),
        .height = ToHeight(from.strut_has_height_override, from.strut_height),
        .leading = static_cast<float>(from.strut_leading),
        .force_height = from.force_strut_height};
  }
  std::vector<std::string> families;
  if (std::string family = ToString(from.font_family, from.font_family_length); !family.empty()) {
    families.push_back(std::move(family));
  }
  to.text.font = ToFont(std::move(families), from.font_weight, from.font_style, locale);
  to.text.font_size = static_cast<float>(from.font_size);
  to.text.height = ToHeight(from.has_height_override, from.height);
  return to;
}

// Nothing is painted, so colours and decorations don't matter.
engine::TextStyle Convert(const TextStyle& from) {
  engine::TextStyle to;
  to.font = ToFont(ToFamilies(from.font_families, from.font_family_count), from.font_weight,
                   from.font_style, ToString(from.locale, from.locale_length));
  to.font_size = static_cast<float>(from.font_size);
  to.letter_spacing = static_cast<float>(from.letter_spacing);
  to.word_spacing = static_cast<float>(from.word_spacing);
  to.height = ToHeight(from.has_height_override, from.height);
  to.half_leading = from.half_leading;
  return to;
}

}  // namespace

class ParagraphBuilder : public engine::ParagraphBuilder {
  using engine::ParagraphBuilder::ParagraphBuilder;
};

TxtMeasure::TxtMeasure(const ParagraphStyle& style, bool)
    : builder_(std::make_unique<ParagraphBuilder>(Convert(style), Fonts())) {}

TxtMeasure::~TxtMeasure() = default;

void TxtMeasure::PushStyle(const TextStyle& style) { builder_->PushStyle(Convert(style)); }

void TxtMeasure::PopStyle() { builder_->PopStyle(); }

void TxtMeasure::AddText(const char16_t* text) {
  if (text) builder_->AddText(std::u16string_view(text));
}

void TxtMeasure::AddPlaceholder(PlaceholderInfo& placeholder) {
  using engine::PlaceholderAlignment;
  builder_->AddPlaceholder({
      .width = static_cast<float>(placeholder.width),
      .height = static_cast<float>(placeholder.height),
      .alignment = static_cast<PlaceholderAlignment>(std::clamp(placeholder.alignment, 0, 5)),
      .baseline = placeholder.baseline == 1 ? engine::TextBaseline::kIdeographic
                                            : engine::TextBaseline::kAlphabetic,
      .baseline_offset = static_cast<float>(placeholder.baseline_offset),
  });
}

void TxtMeasure::Measure(double width, double& out_width, double& out_height) {
  const std::unique_ptr<engine::Paragraph> paragraph = builder_->Build();
  const auto lay_out = [&](double at_width) {
    paragraph->Layout(static_cast<float>(at_width));
    out_width = paragraph->longest_line();
    out_height = paragraph->height();
  };
  lay_out(width);
  alphabetic_baseline_ = paragraph->alphabetic_baseline();
  ideographic_baseline_ = paragraph->ideographic_baseline();
  exceeded_max_lines_ = paragraph->exceeded_max_lines();

  // Whole pixels, as pages lay out their texts.
  const double wanted_width = std::ceil(paragraph->max_intrinsic_width());
  const double target_width = width >= 0 && wanted_width > width ? std::ceil(width) : wanted_width;
  if (target_width != std::ceil(paragraph->longest_line())) lay_out(target_width);
}

double TxtMeasure::GetAlphabeticBaseline() { return alphabetic_baseline_; }

double TxtMeasure::GetIdeographicBaseline() { return ideographic_baseline_; }

bool TxtMeasure::DidExceedMaxLines() { return exceeded_max_lines_; }

// The system's fonts are found without preparation.
void TxtMeasure::Prepare() { Fonts(); }

void TxtMeasure::LoadFontFromList(const uint8_t* data, int length, const char* family) {
  if (data && length > 0 && family) Fonts()->AddFont({data, static_cast<size_t>(length)}, family);
}

bool TxtMeasure::HasLoadFont(const char* family) { return family && Fonts()->HasFont(family); }

void TxtMeasure::ReleaseAllFonts() { Fonts()->RemoveFonts(); }

}  // namespace QP
