#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/text/font_collection.h"
#include "engine/text/paragraph.h"
#include "engine/text/styled_text.h"

namespace engine {

// Takes the text of a paragraph piece by piece, each in the style that was pushed last. Texts that
// look alike are best made by one builder, which works out their style once.
class ParagraphBuilder {
 public:
  ParagraphBuilder(ParagraphStyle style, std::shared_ptr<FontCollection> fonts);

  void PushStyle(TextStyle style);
  // Back to the style before. Without one that was pushed it does nothing.
  void PopStyle();
  void AddText(std::u16string_view text);
  // What isn't UTF-8 shows as U+FFFD.
  void AddText(std::string_view utf8);
  void AddPlaceholder(const Placeholder& placeholder);
  // How many units of text there are so far.
  size_t length() const { return text_.text.size(); }

  // The builder starts anew.
  std::unique_ptr<Paragraph> Build();

 private:
  void AddSpan(std::u16string_view text, int placeholder);

  void MakeLook(ParagraphStyle style);
  void Start();

  const std::shared_ptr<FontCollection> fonts_;
  uint32_t fonts_version_;
  std::shared_ptr<const ParagraphLook> look_;
  std::vector<uint32_t> open_styles_;  // in `text_`
  StyledText text_;
};

}  // namespace engine
