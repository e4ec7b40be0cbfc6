#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/display_list/geometry.h"

namespace engine {

// A font face as text layout and painter share it: bytes that never change, and which face of them
// in which variation is meant. Each side opens them in its own way and on its own thread.
class Typeface {
 public:
  struct Variation {
    uint32_t axis;  // the tag as four characters, the first in the top byte
    float value;
  };

  // `owner` keeps `bytes` alive: a mapped file, or a vector for a font from memory.
  Typeface(std::shared_ptr<const void> owner, std::span<const uint8_t> bytes, int face_index = 0,
           std::vector<Variation> variations = {});

  // Unique in this process, and never used again for another typeface.
  uint64_t id() const { return id_; }
  std::span<const uint8_t> bytes() const { return bytes_; }
  // Whoever holds the owner may use the bytes longer than the typeface.
  const std::shared_ptr<const void>& owner() const { return owner_; }
  int face_index() const { return face_index_; }
  const std::vector<Variation>& variations() const { return variations_; }

 private:
  const uint64_t id_;
  const std::shared_ptr<const void> owner_;
  const std::span<const uint8_t> bytes_;
  const int face_index_;
  const std::vector<Variation> variations_;
};

// Glyphs of one typeface at one size, placed by text layout and drawn in one go.
struct GlyphRun {
  struct Glyph {
    uint32_t id;
    Point position;  // of its origin on the baseline, from the origin of the run
  };

  std::shared_ptr<const Typeface> typeface;
  float font_size = 0;  // pixels per em
  // For weights and styles that the family doesn't have.
  bool embolden = false;
  bool slant = false;
  std::vector<Glyph> glyphs = {};
};

}  // namespace engine
