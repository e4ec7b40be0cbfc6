#pragma once

#include <memory>

#include "engine/layers/layer.h"
#include "engine/layers/texture.h"

namespace engine {

// The layers of a frame and its size in pixels.
class LayerTree {
 public:
  LayerTree(std::shared_ptr<const Layer> root, int width, int height)
      : root_(std::move(root)), width_(width), height_(height) {}

  const std::shared_ptr<const Layer>& root() const { return root_; }
  int width() const { return width_; }
  int height() const { return height_; }

  // The whole tree as one display list, as far as it lies within `bounds`. Null without a root.
  // Textures that aren't in the registry, which may be null, are left out.
  std::shared_ptr<const DisplayList> Flatten(const Rect& bounds,
                                             const TextureRegistry* textures) const;

 private:
  const std::shared_ptr<const Layer> root_;
  const int width_;
  const int height_;
};

}  // namespace engine
