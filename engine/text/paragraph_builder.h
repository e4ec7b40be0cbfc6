#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/text/paragraph.h"
#include "engine/text/styled_text.h"

namespace engine {

// Takes the text of a paragraph piece by piece, each in the style that was pushed last.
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

  // The builder starts anew.
  std::unique_ptr<Paragraph> Build();

 private:
  void AddSpan(std::u16string_view text, int placeholder);

  const ParagraphStyle style_;
  const std::shared_ptr<FontCollection> fonts_;
  std::vector<uint32_t> open_styles_;  // in `text_`
  StyledText text_;
};

}  // namespace engine
