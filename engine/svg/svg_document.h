#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/display_list/bitmap.h"
#include "engine/svg/painter_messages.h"

namespace engine {

// An SVG picture that can be drawn at any size. It loads nothing from outside its own text. One
// thread at a time may use it, and waits for a process that does the work: a text that is made to
// do harm ends that one alone. The program "svg_painter" lies beside whatever this is linked into.
class SvgDocument {
 public:
  // The work that a picture may take, on a busy machine, too. A map of 5 MB needs one second, or
  // three when it is 4000 pixels wide.
  static constexpr std::chrono::milliseconds kPatience = std::chrono::seconds(5);

  struct Size {
    double width = 0;
    double height = 0;

    bool operator==(const Size&) const = default;
  };

  // Null unless the bytes are XML with an `svg` element at the root.
  static std::unique_ptr<SvgDocument> Parse(std::span<const uint8_t> text,
                                            std::chrono::milliseconds patience = kPatience);

  // In pixels at 90 to an inch. A side that is missing or relative is as large as the container,
  // which has no size at first.
  Size size() const;
  std::optional<Size> view_box_size() const;
  void set_container_size(Size size) { container_size_ = size; }

  // A picture with the document at its own size times the scales, from the top left corner. Null
  // with the reason when that isn't possible, takes longer than `patience` or gets unwanted.
  std::shared_ptr<Bitmap> Draw(int width, int height, double horizontal_scale,
                               double vertical_scale, std::string& error,
                               std::chrono::milliseconds patience = kPatience,
                               const std::atomic<bool>* is_unwanted = nullptr);

 private:
  SvgDocument(std::span<const uint8_t> text, const SvgAnswer& dimensions)
      : text_(text.begin(), text.end()), dimensions_(dimensions) {}

  const std::vector<uint8_t> text_;
  const SvgAnswer dimensions_;
  Size container_size_;
};

}  // namespace engine
