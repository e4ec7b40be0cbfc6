/*
 * Turns a program's canvas, path, paint and scene handles into the engine's own objects and works
 * on those. The loaders check the byte count or read the picture before they hand out an image,
 * and return null otherwise. Drawing calls fetch the canvas's builder and append to it; without a
 * builder nothing is recorded. Images are drawn from their current frame, so one must have been
 * loaded by then. Scenes are flattened during the call, then rasterized by Impeller or Skia, with
 * the result led back to the UI thread.
 */
#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ui_ext.h"

#include <utility>

#include "engine/layers/layer_tree.h"
#include "engine/ui/native_call.h"
#include "engine_changes/flutter/lib/ui/tarnwell_ext/snapshot/tarnwell_snapshot_impeller.h"
#include "tarnwell/base/answer.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/saturated_cast.h"

namespace engine {
namespace {

using natives::ToFloat;

Rect ToRect(double left, double top, double right, double bottom) {
  return {ToFloat(left), ToFloat(top), ToFloat(right), ToFloat(bottom)};
}

// Without `data` the result is a default paint, whatever `objects` holds. Missing `objects` become
// an empty value, so that no null handle reaches vm::ValueOf.
DlPaint ReadPaint(Dart_Handle objects, Dart_Handle data) {
  if (!data || Dart_IsNull(data)) return {};
  return natives::ReadPaint(objects ? vm::ValueOf(objects) : vm::Value(), vm::ValueOf(data)).paint;
}

// Four bytes a pixel, matched exactly: 100 by 50 needs 20000 bytes, and 19999 or 20001 are
// refused. The signs are tested first, because a negative side would turn into a huge size_t.
// Starting the product with size_t{4} keeps it out of int, which 50000 by 50000 would overflow.
bool HasPixels(size_t size, int width, int height) {
  return width > 0 && height > 0 && size == size_t{4} * width * height;
}

// Borrowed bytes go back with their last user.
std::shared_ptr<const void> Lend(const uint8_t* data, std::function<void()> release) {
  // The pointer frees nothing itself; its deleter only calls `release`, on whichever thread drops
  // the last copy. The test is needed because calling an empty std::function throws.
  return {data, [release = std::move(release)](const void*) {
            if (release) release();
          }};
}

// An empty Deleter must not become the shared_ptr's deleter: it would throw when the last
// reference goes. Plain delete takes its place, so `image` has to come from new.
TarnwellUIExt::ImagePtr Wrap(TarnwellImage* image, const TarnwellUIExt::Deleter& deleter) {
  return deleter ? TarnwellUIExt::ImagePtr(image, deleter) : TarnwellUIExt::ImagePtr(image);
}

}  // namespace

// The builder still belongs to the canvas, so use it at once and don't keep it.
DisplayListBuilder* TarnwellUIExt::BuilderOf(Dart_Handle canvas) {
  const auto* object = canvas ? PeerOf<Canvas>(canvas) : nullptr;
  return object ? object->builder.get() : nullptr;
}

// ---- Images ------------------------------------------------------------------------------------

TarnwellUIExt::ImagePtr TarnwellUIExt::LoadImageFromRawBuffer(const std::vector<uint8_t>& data,
                                                              int width, int height, bool is_svg) {
  if (!HasPixels(data.size(), width, height)) return nullptr;
  // The copy is both the owner and what the span points into, so the pixels live as long as the
  // image holds its owner, and the caller's vector may go right after the call.
  const auto copy = std::make_shared<const std::vector<uint8_t>>(data);
  return std::make_shared<TarnwellImage>(copy, *copy, width, height, TarnwellRawDataFormat::kRgba,
                                         is_svg);
}

TarnwellUIExt::ImagePtr TarnwellUIExt::LoadImageFromBuffer(const std::vector<uint8_t>& data,
                                                           int width, int height, bool is_svg) {
  if (data.empty()) return nullptr;
  const auto copy = std::make_shared<const std::vector<uint8_t>>(data);
  auto image = std::make_shared<TarnwellImage>(copy, *copy, width, height, is_svg);
  return image->Prepare() ? image : nullptr;
}

TarnwellUIExt::ImagePtr TarnwellUIExt::LoadImageFromRawBufferNoCopy(uint8_t* data, size_t size,
                                                                    int width, int height,
                                                                    std::function<void()> release,
                                                                    bool is_svg, Deleter deleter) {
  // These checks come before Lend(), so a refusal here leaves `release` uncalled and the bytes
  // with the caller.
  if (!data || !HasPixels(size, width, height)) return nullptr;
  return Wrap(new TarnwellImage(Lend(data, std::move(release)), {data, size}, width, height,
                                TarnwellRawDataFormat::kRgba, is_svg),
              deleter);
}

TarnwellUIExt::ImagePtr TarnwellUIExt::LoadImageFromBufferNoCopy(uint8_t* data, size_t size,
                                                                 int width, int height,
                                                                 std::function<void()> release,
                                                                 bool is_svg, Deleter deleter) {
  if (!data || size == 0) return nullptr;
  auto image =
      Wrap(new TarnwellImage(Lend(data, std::move(release)), {data, size}, width, height, is_svg),
           deleter);
  return image->Prepare() ? image : nullptr;
}

// ---- Canvases ----------------------------------------------------------------------------------

void TarnwellUIExt::DrawCircle(Dart_Handle canvas, double x, double y, double radius,
                               Dart_Handle paint_objects, Dart_Handle paint_data) {
  DisplayListBuilder* const builder = BuilderOf(canvas);
  if (!builder) return;
  builder->DrawCircle({ToFloat(x), ToFloat(y)}, ToFloat(radius),
                      ReadPaint(paint_objects, paint_data));
}

void TarnwellUIExt::CanvasSave(Dart_Handle canvas) {
  if (DisplayListBuilder* const builder = BuilderOf(canvas)) builder->Save();
}

void TarnwellUIExt::CanvasRestore(Dart_Handle canvas) {
  if (DisplayListBuilder* const builder = BuilderOf(canvas)) builder->Restore();
}

void TarnwellUIExt::CanvasClipRect(Dart_Handle canvas, double left, double top, double right,
                                   double bottom) {
  DisplayListBuilder* const builder = BuilderOf(canvas);
  if (builder) builder->ClipRect(ToRect(left, top, right, bottom));
}

void TarnwellUIExt::CanvasClipPath(Dart_Handle canvas, Dart_Handle path) {
  const auto* object = path ? PeerOf<CanvasPath>(path) : nullptr;
  if (!object) {
    // The path is tested before the canvas, so a wrong one throws even where there is nothing to
    // clip. The access to object->path below relies on this call not returning.
    vm::ThrowError("Canvas.clipPath called with non-genuine Path.");
  }
  if (DisplayListBuilder* const builder = BuilderOf(canvas)) builder->ClipPath(object->path);
}

void TarnwellUIExt::DrawImageRect(const ImagePtr& image, Dart_Handle canvas, double src_left,
                                  double src_top, double src_right, double src_bottom,
                                  double dst_left, double dst_top, double dst_right,
                                  double dst_bottom, Dart_Handle paint_objects,
                                  Dart_Handle paint_data, int filter_quality) {
  DisplayListBuilder* const builder = BuilderOf(canvas);
  // IsValid() means that there is a current frame, so picture() isn't null below.
  if (!builder || !image || !image->IsValid()) return;
  builder->DrawImageRect(image->picture(), ToRect(src_left, src_top, src_right, src_bottom),
                         ToRect(dst_left, dst_top, dst_right, dst_bottom),
                         ToImageQuality(filter_quality), ReadPaint(paint_objects, paint_data));
}

void TarnwellUIExt::DrawMaskImageRect(const ImagePtr& image, Dart_Handle canvas, double src_left,
                                      double src_top, double src_right, double src_bottom,
                                      const std::vector<std::array<double, 4>>& dst_rects,
                                      double mask_left, double mask_top, double mask_right,
                                      double mask_bottom, Dart_Handle, Dart_Handle,
                                      int filter_quality) {
  DisplayListBuilder* const builder = BuilderOf(canvas);
  if (!builder || !image || !image->IsValid()) return;
  const Rect mask = ToRect(mask_left, mask_top, mask_right, mask_bottom);
  builder->Save();
  // The layer is blended over all that the clip lets through. Without the clip, the canvas outside
  // the mask would be wiped as well.
  builder->ClipRect(mask);
  // kDstIn multiplies what is already on the canvas by the layer's alpha: 1 keeps a pixel, 0.5
  // halves it, 0 clears it. The layer starts transparent, so gaps between the copies are cleared
  // too, and an empty `dst_rects` clears the whole mask.
  builder->SaveLayer(std::nullopt, {.blend_mode = DlBlendMode::kDstIn});
  for (const auto& [left, top, right, bottom] : dst_rects) {
    builder->DrawImageRect(image->picture(), ToRect(src_left, src_top, src_right, src_bottom),
                           ToRect(left, top, right, bottom), ToImageQuality(filter_quality), {});
  }
  // The first Restore() blends the layer while the clip still holds; the second one takes the clip
  // away.
  builder->Restore();
  builder->Restore();
}

// ---- Scenes ------------------------------------------------------------------------------------

void TarnwellUIExt::SceneToImage(Dart_Handle scene, uint32_t width, uint32_t height,
                                 ImageByteFormat format,
                                 std::function<void(std::vector<uint8_t>)> callback) {
  const auto* object = scene ? PeerOf<Scene>(scene) : nullptr;
  if (!object || !object->root) {
    TARNWELL_LOG(kError) << "Scene did not contain a layer tree.";
    return callback({});
  }
  const int64_t application_id = object->application_id;
  // LayerTree takes int. A width of 3,000,000,000 becomes 2,147,483,647 here instead of a negative
  // number.
  const LayerTree tree(object->root, base::SaturatedCast<int>(width),
                       base::SaturatedCast<int>(height));
  auto list = tree.Flatten(ToRect(0, 0, width, height), nullptr);
  if (!list) {
    TARNWELL_LOG(kError) << "Could not flatten scene into a layer tree.\n";
    return callback({});
  }
  // The state supplies the UI task runner and the choice of renderer. Without it there is nowhere
  // to post to, so the callback is called directly.
  UIDartState* const state = UIDartState::Current();
  if (!state) {
    TARNWELL_LOG(kError) << "invalid dart_state";
    return callback({});
  }

  // Whichever thread loses it, the answer is given on this one.
  const base::Answer<std::vector<uint8_t>> answer(
      [ui = state->task_runners().ui, callback = std::move(callback)](std::vector<uint8_t> bytes) {
        // The lambda is mutable so that the bytes can be moved on to the callback; otherwise they
        // would be copied, 4 MB for 1000 by 1000 raw pixels.
        base::TaskRunner::RunNowOrPostTask(
            ui, [callback, bytes = std::move(bytes)]() mutable { callback(std::move(bytes)); });
      });
  const auto rasterize = state->impeller_enabled() ? TarnwellSnapshotImpeller::RasterizeToImage
                                                   : TarnwellSnapshotSkia::RasterizeToImage;
  rasterize(*state, std::move(list), application_id, width, height, format, answer);
}

}  // namespace engine
