#include "framework/services.h"

#include <cmath>
#include <utility>

#include "framework/handle_scope.h"
#include "framework/pages/page_stack.h"
#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

// ---- Pictures -------------------------------------------------------------------------------

void Snapshots::Visit(vm::Visitor& visitor) const {
  for (const Waiting& waiting : waiting_) visitor.Visit(waiting.object);
}

void Snapshots::Request(RenderObject& object, ImageByteFormat format, Done done) {
  if (is_closed_) return done(0, 0, {});
  waiting_.push_back({&object, format, std::move(done)});
  object.window().NeedsFrame();
}

void Snapshots::Take() {
  const HandleScope scope;
  const std::vector<Waiting> all = std::exchange(waiting_, {});
  for (const Waiting& waiting : all) vm::HandleOf(waiting.object->heap_object());
  for (const auto& [object, format, done] : all) {
    const double ratio = object->window().pixel_ratio();
    const Size size = object->PixelSize();
    const auto width = static_cast<uint32_t>(std::lround(size.width * ratio));
    const auto height = static_cast<uint32_t>(std::lround(size.height * ratio));
    if (!object->attached() || object->IsGone() || !width || !height) {
      done(0, 0, {});
      continue;
    }
    const vm::Value scene =
        Painter::MakeScene(*object, [object = object](ui::Ref<ui::SceneBuilder> builder) {
          object->AddLayers(builder, engine::Rect::Largest());
        });
    vm::CallHandler(SceneToImage, vm::HandleOf(scene), width, height, format,
                    new ByteCompletion([done = done, width, height](std::vector<uint8_t> bytes) {
                      done(width, height, std::move(bytes));
                    }));
  }
}

void Snapshots::Close() {
  is_closed_ = true;
  for (const Waiting& waiting : std::exchange(waiting_, {})) waiting.done(0, 0, {});
}

namespace {

void SnapshotNode(RenderObject& node, ImageByteFormat format, ByteCompletion* completion,
                  OnSnapshot handler) {
  node.window().snapshots().Request(
      node, format, [completion, handler](uint32_t, uint32_t, std::vector<uint8_t> bytes) {
        if (handler) vm::CallHandler(handler, completion, ByteSpan(bytes));
      });
}

void SnapshotWindow(SplashRequest* request, OnSplashSnapshot handler) {
  Window& window = Window::Current();
  window.snapshots().Request(
      window.pages(), ImageByteFormat::kRawRgba,
      [request, handler](uint32_t width, uint32_t height, std::vector<uint8_t> bytes) {
        if (!handler) return;
        vm::CallHandler(handler, request, static_cast<int32_t>(width), static_cast<int32_t>(height),
                        ByteSpan(bytes));
      });
}

// There is no network on this side.
void RequestNothing(uint32_t id, Utf8 /*url*/, OnHttpResponse handler) {
  if (handler) vm::CallHandler(handler, Window::Current().runtime(), id, ByteSpan());
}

}  // namespace

void DeclareServices(Slots& slots) {
  slots.On<Slot::kSnapshotYogaNode, SnapshotNode>();
  slots.On<Slot::kTakeSplashSnapshot, SnapshotWindow>();
  slots.On<Slot::kHttpRequest, RequestNothing>();
}

}  // namespace framework
