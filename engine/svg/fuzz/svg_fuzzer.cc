/*
 * Parses arbitrary bytes as an SVG, draws the result if there is one, and then aborts unless a
 * small known document can still be drawn on the same thread.
 */
#include <cstdlib>
#include <string_view>

#include "engine/svg/svg_document.h"

using engine::SvgDocument;

// Whatever the text is, the next document is drawn.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static constexpr std::string_view kNext =
      "<svg xmlns='http://www.w3.org/2000/svg' width='1' height='1'/>";
  static const auto next =
      SvgDocument::Parse({reinterpret_cast<const uint8_t*>(kNext.data()), kNext.size()});
  constexpr std::chrono::milliseconds kPatience(100);
  std::string error;
  if (const auto document = SvgDocument::Parse({data, size}, kPatience)) {
    // Without a container a relative side would be 0, and Draw would return a blank bitmap without
    // asking the painter.
    if (const auto view_box = document->view_box_size()) document->set_container_size(*view_box);
    const auto [width, height] = document->size();
    document->Draw(64, 64, 64 / width, 64 / height, error, kPatience);
  }
  // If the input has ended this thread's painter, this call has to start a new one.
  if (!next->Draw(1, 1, 1, 1, error)) std::abort();
  return 0;
}
