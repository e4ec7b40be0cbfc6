/*
 * Collects text, styles and placeholders into a StyledText and hands it to a Paragraph. Numbers
 * that are extreme or not finite are replaced as they come in. Styles stay in a list and are
 * referred to by index: a stack of open indexes says which one new text gets, and spans record
 * where each stretch ends. Build gives the text away and starts anew with the same paragraph
 * style.
 */
#include "engine/text/paragraph_builder.h"

#include <unicode/unistr.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "engine/text/text_look.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

// Far beyond any screen, yet small enough for sums of it to stay exact.
constexpr float kLargest = 1e6;

float Bounded(float value, float smallest, float unset) {
  // Finiteness is tested first, as std::clamp would let NaN through. Infinity becomes unset too,
  // not the largest value.
  return std::isfinite(value) ? std::clamp(value, smallest, kLargest) : unset;
}

void Bound(FontChoice& font) { font.weight = std::clamp(font.weight, 0, 8); }

float BoundedHeight(float height) {
  // A negative height becomes the normal one instead of being raised to 0.
  return std::isfinite(height) && height >= 0 ? std::min(height, kLargest) : kNormalHeight;
}

TextStyle Bounded(TextStyle style) {
  Bound(style.font);
  style.font_size = Bounded(style.font_size, 0, TextStyle{}.font_size);
  style.letter_spacing = Bounded(style.letter_spacing, -kLargest, 0);
  style.word_spacing = Bounded(style.word_spacing, -kLargest, 0);
  style.height = BoundedHeight(style.height);
  style.decoration_thickness = Bounded(style.decoration_thickness, 0, kFontThickness);
  for (TextShadow& shadow : style.shadows) {
    shadow.offset = {Bounded(shadow.offset.x, -kLargest, 0),
                     Bounded(shadow.offset.y, -kLargest, 0)};
    shadow.blur_sigma = Bounded(shadow.blur_sigma, 0, 0);
  }
  return style;
}

ParagraphStyle Bounded(ParagraphStyle style) {
  style.text = Bounded(std::move(style.text));
  if (style.strut) {
    StrutStyle& strut = *style.strut;
    Bound(strut.font);
    strut.font_size = Bounded(strut.font_size, 0, StrutStyle{}.font_size);
    strut.height = BoundedHeight(strut.height);
    strut.leading = Bounded(strut.leading, -1, -1);
  }
  return style;
}

}  // namespace

ParagraphBuilder::ParagraphBuilder(ParagraphStyle style, std::shared_ptr<FontCollection> fonts)
    : fonts_(std::move(fonts)) {
  // Start reads look_, so the look has to be made first.
  MakeLook(Bounded(std::move(style)));
  Start();
}

void ParagraphBuilder::Start() {
  text_ = {};
  text_.styles = {look_->text};
  open_styles_ = {0};
}

void ParagraphBuilder::MakeLook(ParagraphStyle style) {
  // Read before the look is made: should the fonts change meanwhile, the older number lets Build
  // notice and make it again.
  fonts_version_ = fonts_->version();
  look_ = std::make_shared<const ParagraphLook>(std::move(style), *fonts_);
}

void ParagraphBuilder::PushStyle(TextStyle style) {
  open_styles_.push_back(static_cast<uint32_t>(text_.styles.size()));
  text_.styles.push_back(std::make_shared<const TextLook>(Bounded(std::move(style)), *fonts_));
}

void ParagraphBuilder::PopStyle() {
  // Style 0 stays open however often this is called, so AddSpan finds one. A popped style remains
  // in the list, where spans still point to it.
  if (open_styles_.size() > 1) open_styles_.pop_back();
}

void ParagraphBuilder::AddText(std::u16string_view text) { AddSpan(text, -1); }

void ParagraphBuilder::AddText(std::string_view utf8) {
  utf8 = utf8.substr(0, INT32_MAX);
  const icu::UnicodeString text =
      icu::UnicodeString::fromUTF8({utf8.data(), static_cast<int32_t>(utf8.size())});
  AddSpan({text.getBuffer(), static_cast<size_t>(text.length())}, -1);
}

void ParagraphBuilder::AddPlaceholder(const Placeholder& placeholder) {
  Placeholder box = placeholder;
  box.width = Bounded(box.width, 0, 0);
  box.height = Bounded(box.height, 0, 0);
  box.baseline_offset = Bounded(box.baseline_offset, -kLargest, 0);
  text_.placeholders.push_back(box);
  AddSpan(u"\uFFFC", static_cast<int>(text_.placeholders.size()) - 1);
}

void ParagraphBuilder::AddSpan(std::u16string_view text, int placeholder) {
  // Each unit takes some 50 bytes once it is laid out.
  constexpr size_t kLongestText = 1 << 26;
  // The text never grows past the limit, so the subtraction can't wrap.
  if (text.size() > kLongestText - text_.text.size()) {
    TARNWELL_LOG(kError) << "A paragraph ends after " << kLongestText << " characters.";
    text = text.substr(0, kLongestText - text_.text.size());
    if (placeholder >= 0) return;
  }
  // Set before an empty text returns, so the open style is noted even when nothing is written in
  // it.
  text_.last_style = open_styles_.back();
  if (text.empty()) return;
  text_.text += text;
  // Stores the end, not the length: after "ab" and "cde" the spans end at 2 and 5.
  text_.spans.push_back({text_.text.size(), open_styles_.back(), placeholder});
}

std::unique_ptr<Paragraph> ParagraphBuilder::Build() {
  if (fonts_version_ != fonts_->version()) MakeLook(look_->style);
  // Start put in the text look of the paragraph look it found, which may just have been replaced.
  text_.styles[0] = look_->text;
  std::unique_ptr<Paragraph> paragraph(new Paragraph(look_, std::move(text_)));
  Start();
  return paragraph;
}

}  // namespace engine
