#pragma once

#include <cstdint>
#include <memory>
#include <variant>
#include <vector>

#include "engine/display_list/display_list.h"

namespace engine {

// What a layer does to the layers in it, or draws.
namespace layer {

struct Container {};
struct Transform {
  Matrix matrix;
};
struct ClipRect {
  Rect rect;
  bool anti_alias = true;
};
// Rounded rectangles, too.
struct ClipPath {
  Path path;
  bool anti_alias = true;
};
struct Opacity {
  uint8_t alpha = 255;
  Point offset;
};
struct ColorFilter {
  std::shared_ptr<const engine::ColorFilter> filter;
};
struct ImageFilter {
  std::shared_ptr<const engine::ImageFilter> filter;
  Point offset;
};
// Filters what lies behind, as far as the clip reaches.
struct BackdropFilter {
  std::shared_ptr<const engine::ImageFilter> filter;
  DlBlendMode blend_mode = DlBlendMode::kSrcOver;
};
// Blends a shader onto the layers in it; its origin is the rectangle's corner.
struct ShaderMask {
  std::shared_ptr<const DlShader> shader;
  Rect rect;
  DlBlendMode blend_mode = DlBlendMode::kSrcOver;
};
struct Picture {
  std::shared_ptr<const DisplayList> list;
  Point offset;
};
// A picture that changes by itself, found by its number when the tree is drawn.
struct Texture {
  int64_t id;
  Rect rect;
  ImageQuality quality = ImageQuality::kLinear;
};

using Kind = std::variant<Container, Transform, ClipRect, ClipPath, Opacity, ColorFilter,
                          ImageFilter, BackdropFilter, ShaderMask, Picture, Texture>;

}  // namespace layer

// A node of the tree that a frame is made of. Once it's part of a finished tree it doesn't change,
// so that the next frame's tree can hold it again.
class Layer {
 public:
  explicit Layer(layer::Kind kind)
      : kind_(std::move(kind)),
        is_live_(std::holds_alternative<layer::Texture>(kind_) ||
                 std::holds_alternative<layer::BackdropFilter>(kind_)) {}
  // Trees of any depth are freed without a deep stack.
  ~Layer();
  Layer(const Layer&) = delete;
  Layer& operator=(const Layer&) = delete;

  const layer::Kind& kind() const { return kind_; }
  const std::vector<std::shared_ptr<const Layer>>& children() const { return children_; }
  // From back to front.
  void Add(std::shared_ptr<const Layer> child) {
    if (child) NoteLive(*child);
    children_.push_back(std::move(child));
  }

  // Whether its picture may change although the layer doesn't: there is a texture in it, or a
  // filter for what lies behind.
  bool is_live() const { return is_live_; }
  // Has to be told of a child that has got children after it was added.
  void NoteLive(const Layer& child) { is_live_ |= child.is_live_; }

  // While a builder adds to it. Nobody else may add it to another layer then: that one could come
  // to lie in it.
  bool is_open() const { return is_open_; }
  void set_open(bool is_open) { is_open_ = is_open; }

 private:
  const layer::Kind kind_;
  bool is_live_;
  bool is_open_ = false;
  std::vector<std::shared_ptr<const Layer>> children_;
};

}  // namespace engine
