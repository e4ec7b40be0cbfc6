/*
 * Turns a tree of layers into one display list by walking it with a stack of its own instead of
 * recursion, so that a deep tree costs heap and not call stack. On the way down a layer makes a
 * save and then records its transform, clip, saved layer or drawing; on the way back the builder
 * is restored to the count noted before that save. The builder's transform and clip therefore fit
 * the layer on top of the stack, and the walk reads them to skip what can't be seen.
 */
#include "engine/layers/layer_tree.h"

#include "engine/display_list/release_in_turn.h"

namespace engine {
namespace {

// Opens a layer on the way down the tree, where a save has just been made, and closes it on the way
// back.
class Flattener {
 public:
  Flattener(DisplayListBuilder& builder, const TextureRegistry* textures)
      : builder_(builder), textures_(textures) {}

  void Open(const Layer& layer) {
    builder_.Save();
    std::visit([this](const auto& kind) { Open(kind); }, layer.kind());
  }

  // `save_count` is the count from before Open, so one restore undoes both the save and the saved
  // layer that some kinds put on top of it.
  void Close(const Layer& layer, int save_count) {
    if (const auto* mask = std::get_if<layer::ShaderMask>(&layer.kind())) {
      // Drawn after the children but still inside the saved layer from Open, so the blend reaches
      // them and not what lies behind. The move gives the shader its origin: a mask at {1, 0, 3,
      // 3} is drawn as {0, 0, 2, 3}.
      builder_.Translate(mask->rect.left, mask->rect.top);
      builder_.DrawRect({0, 0, mask->rect.Width(), mask->rect.Height()},
                        {.blend_mode = mask->blend_mode, .shader = mask->shader});
    }
    builder_.RestoreToCount(save_count);
  }

 private:
  void Open(const layer::Container&) {}
  void Open(const layer::Transform& transform) { builder_.Transform(transform.matrix); }
  void Open(const layer::ClipRect& clip) {
    builder_.ClipRect(clip.rect, DlClipOp::kIntersect, clip.anti_alias);
  }
  void Open(const layer::ClipPath& clip) { builder_.ClipPath(clip.path, clip.anti_alias); }
  void Open(const layer::Opacity& opacity) {
    builder_.Translate(opacity.offset.x, opacity.offset.y);
    // Full alpha needs no saved layer. Otherwise the children are put together first and faded as
    // one. Widening before the shift keeps 0x80 << 24 out of an int's sign bit; it gives
    // 0x80000000.
    if (opacity.alpha < 255) {
      builder_.SaveLayer(std::nullopt, {.color = uint32_t{opacity.alpha} << 24});
    }
  }
  void Open(const layer::ColorFilter& color) {
    builder_.SaveLayer(std::nullopt, {.color_filter = color.filter});
  }
  void Open(const layer::ImageFilter& image) {
    builder_.Translate(image.offset.x, image.offset.y);
    builder_.SaveLayer(std::nullopt, {.image_filter = image.filter});
  }
  void Open(const layer::BackdropFilter& backdrop) {
    builder_.SaveLayer(std::nullopt, {.blend_mode = backdrop.blend_mode}, backdrop.filter);
  }
  void Open(const layer::ShaderMask&) { builder_.SaveLayer(std::nullopt, {}); }
  void Open(const layer::Picture& picture) {
    builder_.Translate(picture.offset.x, picture.offset.y);
    builder_.DrawDisplayList(picture.list);
  }
  void Open(const layer::Texture& texture) {
    // The list gets the image of this moment, so a later one shows only after flattening again.
    // Without a registry, a known number or an image, nothing is drawn.
    const auto source = textures_ ? textures_->Find(texture.id) : nullptr;
    const auto image = source ? source->CurrentImage() : nullptr;
    if (!image) return;
    builder_.DrawImageRect(image, Rect::FromSize(0, 0, image->width(), image->height()),
                           texture.rect, texture.quality, {});
  }

  DisplayListBuilder& builder_;
  const TextureRegistry* const textures_;
};

// Most pictures of a long page aren't seen, and leave no trace in the list.
bool LiesBeyond(const Layer& layer, const DisplayListBuilder& builder) {
  const auto* picture = std::get_if<layer::Picture>(&layer.kind());
  // The picture isn't open yet, so its offset is added here to compare it with the clip in its
  // parent's coordinates. Bounds of 0 to 5 shifted by 200 miss a clip that ends at 100.
  return picture && (!picture->list || picture->list->bounds()
                                           .Shift(picture->offset)
                                           .Intersect(builder.LocalClipBounds())
                                           .IsEmpty());
}

}  // namespace

Layer::~Layer() {
  // Left to the vector, the last owner of a chain would run each destructor inside the one before,
  // a call deeper for each layer.
  if (!children_.empty()) ReleaseInTurn(std::move(children_));
}

std::shared_ptr<const DisplayList> LayerTree::Flatten(const Rect& bounds,
                                                      const TextureRegistry* textures) const {
  if (!root_) return nullptr;
  // Filters for what lies behind look beyond the part that is wanted.
  const Rect drawn = root_->is_live()
                         ? Rect{0, 0, static_cast<float>(width_), static_cast<float>(height_)}
                         : bounds;
  DisplayListBuilder builder(drawn);
  // Set before the first save, so no restore during the walk takes it off.
  builder.ClipRect(drawn);
  Flattener flattener(builder, textures);
  // Where the walk stands in each layer from the root down.
  struct Place {
    const Layer* layer;
    int save_count;
    size_t next_child = 0;
  };
  std::vector<Place> places;
  const auto enter = [&](const Layer* layer) {
    // The count has to be read before Open makes its save, or Close would leave that save in
    // place.
    places.push_back({layer, builder.SaveCount()});
    flattener.Open(*layer);
  };
  enter(root_.get());
  while (!places.empty()) {
    // Valid only until `enter` pushes, which may move the places; nothing uses it after that.
    Place& place = places.back();
    // What is turned in space is drawn at a size that depends on all of it, or parts wouldn't
    // match.
    const bool lies_flat = PlaneMatrix::Of(builder.GetTransform()).IsAffine();
    const bool is_hidden = lies_flat && builder.DestinationClipBounds().IsEmpty();
    if (place.next_child < place.layer->children().size() && !is_hidden) {
      // Counted on before the child is looked at, so that a null or skipped one isn't met again.
      const Layer* child = place.layer->children()[place.next_child++].get();
      if (child && !(lies_flat && LiesBeyond(*child, builder))) enter(child);
      continue;
    }
    flattener.Close(*place.layer, place.save_count);
    places.pop_back();
  }
  return builder.Build();
}

}  // namespace engine
