/*
 * Gives each typeface its id from one atomic counter, so that typefaces made on several threads at
 * once get different ones; the first id is 1.
 */
#include "engine/display_list/glyph_run.h"

#include <atomic>
#include <utility>

namespace engine {
namespace {

uint64_t NextId() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

}  // namespace

Typeface::Typeface(std::shared_ptr<const void> owner, std::span<const uint8_t> bytes,
                   int face_index, std::vector<Variation> variations)
    : id_(NextId()),
      owner_(std::move(owner)),
      bytes_(bytes),
      face_index_(face_index),
      variations_(std::move(variations)) {}

}  // namespace engine
