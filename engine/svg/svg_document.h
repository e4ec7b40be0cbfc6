#pragma once

#include <chrono>
#include <cstdint>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "engine/display_list/bitmap.h"

typedef struct _RsvgHandle RsvgHandle;

namespace engine {

// An SVG picture that can be drawn at any size. It loads nothing from outside its own text. One
// thread at a time may use it.
class SvgDocument {
 public:
  struct Size {
    double width = 0;
    double height = 0;

    bool operator==(const Size&) const = default;
  };

  // Null unless the bytes are XML with an `svg` element at the root.
  static std::unique_ptr<SvgDocument> Parse(std::span<const uint8_t> text);

  // In pixels at 90 to an inch. A side that is missing or relative is as large as the container,
  // which has no size at first.
  Size size() const;
  std::optional<Size> view_box_size() const;
  void set_container_size(Size size) { container_size_ = size; }

  // A picture with the document at its own size times the scales, from the top left corner. Null
  // with the reason when that isn't possible or takes longer than `patience`.
  std::shared_ptr<Bitmap> Draw(int width, int height, double horizontal_scale,
                               double vertical_scale, std::string& error,
                               std::chrono::milliseconds patience = std::chrono::seconds(30));

 private:
  struct Dimensions;

  explicit SvgDocument(std::shared_ptr<RsvgHandle> handle);

  // Takes one thread at a time, and a drawing that was given up goes on using it.
  const std::shared_ptr<RsvgHandle> handle_;
  std::shared_ptr<const Dimensions> dimensions_;  // read once, so that they can always be asked for
  Size container_size_;
  std::future<std::string> drawing_;  // the last one; its result is the error
};

}  // namespace engine
