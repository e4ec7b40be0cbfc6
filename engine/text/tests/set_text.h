/*
 * Gives tests a short way from styled text to a paragraph that is ready for queries. The two style
 * functions fix the font and size, so that expected positions can be written as plain numbers.
 * SetText feeds the spans to a builder and lays the result out, with one font collection shared by
 * all callers that pass none.
 */
#pragma once

#include <fstream>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/text/paragraph_builder.h"

namespace engine {

// In this font and size a Latin letter is 10 pixels wide and a Chinese one 20.
inline TextStyle MonoStyle() {
  TextStyle style;
  style.font.families = {"Noto Sans Mono CJK SC"};
  style.font_size = 20;
  return style;
}

inline ParagraphStyle MonoParagraph() {
  ParagraphStyle style;
  style.text = MonoStyle();
  return style;
}

// From the folder `fonts`.
inline std::vector<uint8_t> ReadFont(const std::string& name) {
  // The path is relative to the working directory. A file that can't be opened yields an empty
  // vector, not an error.
  std::ifstream file("tests/fonts/" + name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline std::shared_ptr<FontCollection> InstalledFonts() {
  static const auto fonts = std::make_shared<FontCollection>();
  return fonts;
}

inline std::unique_ptr<Paragraph> SetText(
    const ParagraphStyle& style, std::initializer_list<std::pair<TextStyle, std::u16string>> spans,
    float width, const std::shared_ptr<FontCollection>& fonts = InstalledFonts()) {
  ParagraphBuilder builder(style, fonts);
  // Each style is popped before the next is pushed, so spans follow one another and never nest.
  for (const auto& [text_style, text] : spans) {
    builder.PushStyle(text_style);
    builder.AddText(text);
    builder.PopStyle();
  }
  std::unique_ptr<Paragraph> paragraph = builder.Build();
  paragraph->Layout(width);
  return paragraph;
}

}  // namespace engine
