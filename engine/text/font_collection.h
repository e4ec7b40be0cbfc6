#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/text/text_style.h"
#include "tarnwell/base/lru_cache.h"

namespace engine {

class FontFace;
class FontStack;

// The fonts that text is set in: those added from memory before those of the system. Any thread may
// use it. Paragraphs that are built keep the fonts they were built with.
class FontCollection {
 public:
  FontCollection();
  ~FontCollection();
  FontCollection(const FontCollection&) = delete;
  FontCollection& operator=(const FontCollection&) = delete;

  // Copies a font file (TrueType, OpenType, a collection of them, WOFF or WOFF2) and knows it by
  // this family name, or by its own when that is empty. False when the bytes aren't such a file.
  bool AddFont(std::span<const uint8_t> bytes, std::string_view family = {});
  // Whether a font was added under this name. Upper and lower case count as the same.
  bool HasFont(std::string_view family) const;
  // Drops all that were added.
  void RemoveFonts();

  // For the layout of text.
  std::shared_ptr<const FontStack> Resolve(const FontChoice& choice);
  // Grows when fonts come or go: a choice may come to others from then on.
  uint32_t version() const { return version_; }

 private:
  struct ChoiceHash {
    size_t operator()(const FontChoice& choice) const;
  };

  using Faces = std::vector<std::shared_ptr<const FontFace>>;

  // The faces of a family that suit best, of those that were added. A family may come in several
  // files, each with a part of its letters. What two of them have is taken from the later one.
  Faces FindAdded(const std::string& family, const FontChoice& choice) const;

  std::atomic<uint32_t> version_ = 0;
  mutable std::mutex mutex_;
  std::vector<Faces> files_;            // each once, whatever its names
  std::map<std::string, Faces> added_;  // by family, the last one at the end
  tarnwell::base::HashingLRUCache<FontChoice, std::shared_ptr<const FontStack>, ChoiceHash>
      resolved_;
};

}  // namespace engine
