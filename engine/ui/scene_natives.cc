// Scenes: the tree of layers that a frame is made of.
#include "engine/ui/native_call.h"

namespace engine::natives {
namespace {

// Adds a leaf to the innermost open layer. It is shared as const, since nothing is added to it
// later. Its size is summed in the builder, and SceneBuilder_build passes the sum on with the
// scene.
void Add(SceneBuilder& builder, layer::Kind kind) {
  builder.open_layers.back()->Add(std::make_shared<const Layer>(std::move(kind)));
  builder.byte_size += sizeof(Layer);
}

// The layer is shared by its parent and by the program's handle, so the program can add it again
// in a later frame through addRetained. Its size goes with the handle and not into byte_size. It
// must be on the stack when this returns, since the next calls add to the last open layer.
void Push(SceneBuilder& builder, New<EngineLayer> handle, layer::Kind kind) {
  auto pushed = std::make_shared<Layer>(std::move(kind));
  handle.Attach(std::make_unique<EngineLayer>(), sizeof(Layer)).layer = pushed;
  builder.open_layers.back()->Add(pushed);
  pushed->set_open(true);
  builder.open_layers.push_back(std::move(pushed));
}

}  // namespace

void SceneBuilder_Create(New<SceneBuilder> builder) {
  // The container at the bottom is the root of the scene. It is there from the start and pop won't
  // remove it, so open_layers.back() is valid in every call that adds something.
  builder.Make().open_layers.push_back(std::make_shared<Layer>(layer::Container()));
}

void SceneBuilder_build(SceneBuilder& builder, int64_t application_id, New<Scene> scene) {
  // The sum is reset as it is read, so the next scene counts from zero. The extra sizeof(Layer) is
  // for the root: two pictures in a scene make three layers' worth.
  Scene& result =
      scene.Attach(std::make_unique<Scene>(), std::exchange(builder.byte_size, 0) + sizeof(Layer));
  // Layers that the program hasn't popped are closed here; otherwise addRetained would go on
  // refusing them.
  for (const auto& layer : builder.open_layers) layer->set_open(false);
  result.root = builder.open_layers.front();
  result.application_id = application_id;
  // The builder starts over with a new root. The old one now belongs to the scene, and later
  // additions must not change it.
  builder.open_layers = {std::make_shared<Layer>(layer::Container())};
}
// Gives up the scene's share of the tree. Layers that the program holds through an EngineLayer
// live on.
void Scene_dispose(Scene& scene) { scene.root = nullptr; }
void EngineLayer_dispose(EngineLayer& layer) { layer.layer = nullptr; }

// ---- Layers ---------------------------------------------------------------------------------

void SceneBuilder_pop(SceneBuilder& builder) {
  // One entry means that only the root is left, so a pop without a push is ignored.
  if (builder.open_layers.size() < 2) return;
  // Taken off the stack before the parent is looked up, so back() is then the parent. Push added
  // the layer to that parent while it was still empty; now that it is complete, NoteLive shows it
  // to the parent again.
  const std::shared_ptr<Layer> finished = std::move(builder.open_layers.back());
  builder.open_layers.pop_back();
  finished->set_open(false);
  builder.open_layers.back()->NoteLive(*finished);
}

void SceneBuilder_pushTransformHandle(SceneBuilder& builder, New<EngineLayer> handle,
                                      const Matrix& matrix) {
  Push(builder, handle, layer::Transform{matrix});
}
void SceneBuilder_pushOffset(SceneBuilder& builder, New<EngineLayer> handle, Point offset) {
  // The identity with a translation, so an offset needs no kind of layer of its own.
  Push(builder, handle, layer::Transform{Matrix::Affine(1, 0, 0, 1, offset.x, offset.y)});
}
void SceneBuilder_pushClipRect(SceneBuilder& builder, New<EngineLayer> handle, const Rect& rect,
                               bool anti_alias) {
  Push(builder, handle, layer::ClipRect{rect, anti_alias});
}
void SceneBuilder_pushClipRRect(SceneBuilder& builder, New<EngineLayer> handle, const RRect& rrect,
                                bool anti_alias) {
  Push(builder, handle, layer::ClipPath{engine::Path::FromRRect(rrect), anti_alias});
}
void SceneBuilder_pushClipPath(SceneBuilder& builder, New<EngineLayer> handle, Path& path,
                               bool anti_alias) {
  Push(builder, handle, layer::ClipPath{path.path, anti_alias});
}
void SceneBuilder_pushOpacity(SceneBuilder& builder, New<EngineLayer> handle, int64_t alpha,
                              Point offset) {
  // Clamped before the cast, which would wrap: 256 would turn from opaque into 0, and -1 into 255.
  Push(builder, handle,
       layer::Opacity{static_cast<uint8_t>(std::clamp<int64_t>(alpha, 0, 255)), offset});
}
void SceneBuilder_pushColorFilter(SceneBuilder& builder, New<EngineLayer> handle,
                                  ColorFilter& filter) {
  Push(builder, handle, layer::ColorFilter{filter.filter});
}
void SceneBuilder_pushImageFilter(SceneBuilder& builder, New<EngineLayer> handle,
                                  ImageFilter& filter, Point offset) {
  Push(builder, handle, layer::ImageFilter{filter.filter, offset});
}
void SceneBuilder_pushBackdropFilter(SceneBuilder& builder, New<EngineLayer> handle,
                                     ImageFilter& filter, int64_t blend_mode) {
  Push(builder, handle, layer::BackdropFilter{filter.filter, ToBlendMode(blend_mode)});
}
// Without a shader it only groups what is in it.
void SceneBuilder_pushShaderMask(SceneBuilder& builder, New<EngineLayer> handle, Any shader,
                                 const Rect& rect, int64_t blend_mode) {
  if (vm::ValueOf(shader).IsNull()) {
    // kDst keeps what is drawn already, so the missing shader and the empty rectangle have no
    // effect on the content.
    return Push(builder, handle, layer::ShaderMask{nullptr, {}, DlBlendMode::kDst});
  }
  // The shader may be null and so comes as Any; its class has to be checked here by hand.
  const auto* mask = PeerOf<CanvasShader>(shader);
  if (!mask) ThrowMissingObject();
  Push(builder, handle, layer::ShaderMask{mask->shader, rect, ToBlendMode(blend_mode)});
}

void SceneBuilder_addRetained(SceneBuilder& builder, EngineLayer& retained) {
  // After EngineLayer_dispose there is nothing left to add, and the call does nothing. An open
  // layer is an error: pushing A and then adding A would make it its own child, and a walk through
  // the tree would never end.
  if (!retained.layer) return;
  if (retained.layer->is_open()) vm::ThrowError("A layer that is still open can't be added.");
  builder.open_layers.back()->Add(retained.layer);
}
void SceneBuilder_addPicture(SceneBuilder& builder, Point offset, Picture& picture) {
  // A picture without a display list adds no layer and no size.
  if (picture.list) Add(builder, layer::Picture{picture.list, offset});
}
void SceneBuilder_addTexture(SceneBuilder& builder, const Rect& rect, int64_t id, int64_t quality) {
  Add(builder, layer::Texture{id, rect, ToEnum(quality, ImageQuality::kCubic)});
}

// ---- Accepted, with nothing to show ---------------------------------------------------------

void SceneBuilder_addPerformanceOverlay(SceneBuilder&, int64_t, const Rect&) {}
void SceneBuilder_addPlatformView(SceneBuilder&, const Rect&, int64_t) {}
void SceneBuilder_setCheckerboardOffscreenLayers(SceneBuilder&, bool) {}
void SceneBuilder_setCheckerboardRasterCacheImages(SceneBuilder&, bool) {}
void SceneBuilder_setRasterizerTracingThreshold(SceneBuilder&, int64_t) {}

}  // namespace engine::natives
