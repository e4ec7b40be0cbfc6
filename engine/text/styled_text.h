#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/text/text_style.h"

namespace engine {

struct TextLook;

// What a ParagraphBuilder has collected.
struct StyledText {
  struct Span {
    size_t end;
    uint32_t style;        // in `styles`
    int placeholder = -1;  // in `placeholders`
  };

  std::u16string text;  // with U+FFFC for each placeholder
  std::vector<std::shared_ptr<const TextLook>> styles;
  std::vector<Placeholder> placeholders;
  std::vector<Span> spans;
  uint32_t last_style = 0;  // gives an empty last line its height
};

}  // namespace engine
