#pragma once

#include <cstdint>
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
  ~SvgDocument();

  // In pixels at 90 to an inch. A side that is missing or relative is as large as the container,
  // which has no size at first.
  Size size() const;
  std::optional<Size> view_box_size() const;
  void set_container_size(Size size) { container_size_ = size; }

  // Draws it at its own size times the scales, from the top left corner. False with the reason when
  // that isn't possible; the bitmap is then of no use.
  bool Draw(Bitmap& bitmap, double horizontal_scale, double vertical_scale,
            std::string& error) const;

 private:
  explicit SvgDocument(RsvgHandle* handle) : handle_(handle) {}

  RsvgHandle* const handle_;
  Size container_size_;
};

}  // namespace engine
