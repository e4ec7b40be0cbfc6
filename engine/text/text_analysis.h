#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/text/text_style.h"

// What Unicode says about a text. Places are counted in UTF-16 units.
namespace engine {

struct TextRange {
  size_t start = 0;
  size_t end = 0;
  bool operator==(const TextRange&) const = default;
};

// What a place between two units is. There is one more of them than units.
struct TextPlaces {
  enum : uint8_t {
    kGrapheme = 1,   // the cursor can stand here
    kSoftBreak = 2,  // a line may be broken here
    kHardBreak = 4,  // a line has to end here
  };
  std::vector<uint8_t> flags;

  bool Is(size_t place, uint8_t flag) const { return flags[place] & flag; }
};
TextPlaces FindPlaces(std::u16string_view text, const std::string& locale);

// How deep each unit is nested in text that runs the other way: odd levels run from right to left.
std::vector<uint8_t> FindBidiLevels(std::u16string_view text, TextDirection direction);

TextRange FindWord(std::u16string_view text, size_t offset, const std::string& locale);

}  // namespace engine
