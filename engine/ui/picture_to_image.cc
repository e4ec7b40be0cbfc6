// Pictures and scenes that become images, and images that become bytes. Who draws them is the
// application that they belong to.
#include <array>

#include "engine/codec/image_encoder.h"
#include "engine/layers/layer_tree.h"
#include "engine/ui/deferred_image.h"
#include "engine/ui/native_call.h"

namespace engine::natives {
namespace {

constexpr int64_t kLongestEdge = INT32_MAX;

// Clamps before narrowing, so that a large number can't wrap around: 3,000,000,000 becomes
// 2,147,483,647, and -5 becomes 0.
int ToEdge(int64_t length) {
  return static_cast<int>(std::clamp<int64_t>(length, 0, kLongestEdge));
}

std::shared_ptr<const DisplayList> Flatten(const std::shared_ptr<const Layer>& root, int width,
                                           int height) {
  const Rect bounds{0, 0, static_cast<float>(width), static_cast<float>(height)};
  return LayerTree(root, width, height).Flatten(bounds, nullptr);
}

// Problems go back to the program as a returned text, not as an exception. A null result means
// that the request has been accepted.
Any Error(const char* text) { return vm::HandleOf(vm::NewString(text)); }

// The callback gets an Image, or null.
Any RasterizeToImage(std::shared_ptr<const DisplayList> list, int64_t application_id, int64_t width,
                     int64_t height, Any callback) {
  if (!Dart_IsClosure(callback)) return Error("Image callback was invalid");
  if (width <= 0 || height <= 0) return Error("Image dimensions for scene were invalid.");
  // Takes over the list, so the picture or scene may be disposed of while the drawing is pending.
  DrawSnapshot(*UIDartState::Current(), application_id, std::move(list), ToEdge(width),
               ToEdge(height), [done = Closure(callback)](std::shared_ptr<const Bitmap> pixels) {
                 // The Image is made when the callback is about to run, as handles need the
                 // isolate; until then the function shares ownership of the pixels.
                 done.CallLater([pixels] {
                   return std::array{pixels ? NewImage(DlImage::FromBitmap(pixels)) : Dart_Null()};
                 });
               });
  return nullptr;
}

// Nothing is drawn here: the image keeps the list, the size and the application's delegate for
// later.
void MakeDeferred(New<Image> image, std::shared_ptr<const DisplayList> list, int64_t application_id,
                  int64_t width, int64_t height) {
  UIDartState* state = UIDartState::Current();
  if (!state) return;
  Image& result = image.Make();
  // Comes after Make(), so the program gets an Image object even for a missing list or an empty
  // size, only with no image behind it.
  if (!list || width <= 0 || height <= 0) return;
  result.image = std::make_shared<const DeferredImage>(
      std::move(list), ToEdge(width), ToEdge(height), state->snapshot_delegate(application_id));
}

}  // namespace

// ---- Pictures and scenes --------------------------------------------------------------------

Any Picture_toImage(Picture& picture, int64_t application_id, int64_t width, int64_t height,
                    Any callback) {
  if (!picture.list) return Error("Picture is null");
  return RasterizeToImage(picture.list, application_id, width, height, callback);
}
void Picture_toImageSync(Picture& picture, int64_t application_id, int64_t width, int64_t height,
                         New<Image> image) {
  MakeDeferred(image, picture.list, application_id, width, height);
}

Any Scene_toImage(Scene& scene, int64_t width, int64_t height, Any callback) {
  if (!scene.root) return Error("Scene has been disposed.");
  // The scene is flattened before the size is checked. A negative width counts as 0 for that and
  // is then refused by RasterizeToImage, which gets the number as it came.
  return RasterizeToImage(Flatten(scene.root, ToEdge(width), ToEdge(height)), scene.application_id,
                          width, height, callback);
}
void Scene_toImageSync(Scene& scene, int64_t width, int64_t height, New<Image> image) {
  // A scene that has been disposed of gives no list and thus an Image with nothing behind it,
  // where Scene_toImage returns a text.
  const auto list = scene.root ? Flatten(scene.root, ToEdge(width), ToEdge(height)) : nullptr;
  MakeDeferred(image, list, scene.application_id, width, height);
}

// ---- Bytes ----------------------------------------------------------------------------------

// The callback gets typed data, or null.
Any Image_toByteData(Image& image, int64_t application_id, int64_t format, Any callback) {
  if (!Dart_IsClosure(callback)) return Error("Callback must be a function.");
  UIDartState& state = *UIDartState::Current();
  const auto& runners = state.task_runners();
  // Only an image that isn't drawn yet needs the application.
  const bool needs_delegate = dynamic_cast<const DeferredImage*>(image.image.get());
  // Three steps on three threads: the raster runner prepares the image, the io runner encodes it,
  // and CallLater brings the bytes to the program. The image is captured by shared pointer, so
  // disposing of it meanwhile does no harm to the work under way.
  DrawInTurns(runners.raster, [source = image.image, needs_delegate, io = runners.io,
                               delegate = state.snapshot_delegate(application_id), format,
                               done = Closure(callback)](const auto& is_over) {
    // A deferred image whose application has gone can't be drawn. It goes on with null pixels
    // instead of stopping, so that the callback still gets its null.
    const bool can_draw = source && (!needs_delegate || delegate.lock());
    // False means that the work isn't finished and needs another turn; nothing has been posted
    // yet.
    if (can_draw && !source->Prepare(is_over)) return false;
    // Pixels() is called here, while the task is being put together on the raster runner; only the
    // encoding is left to the other thread.
    io->PostTask([pixels = can_draw ? source->Pixels() : nullptr, format, done] {
      std::vector<uint8_t> bytes;
      if (pixels) bytes = EncodeImage(*pixels, static_cast<ImageByteFormat>(format));
      // An empty result becomes null, whether there were no pixels or the encoder produced
      // nothing.
      done.CallLater([bytes = std::move(bytes)] {
        return std::array{bytes.empty() ? Dart_Null()
                                        : vm::HandleOf(vm::NewTypedData(kDartUint8, bytes))};
      });
    });
    return true;
  });
  return nullptr;
}

// For 100 by 50 pixels of 4 bytes: 20,000 bytes, and 26,666 with smaller copies, since a series of
// halved sizes adds about a third (1/4 + 1/16 + ...). With the 48 on top, that makes 26,714.
int64_t Image_bytesCount(Image& image) {
  constexpr int64_t kOwn = 48;
  if (!image.image) return kOwn;
  // Widened before the multiplication, which could overflow an int: 600,000,000 pixels of 4 bytes
  // are 2,400,000,000. A row above INT32_MAX, like this one, counts as 0 in the next line.
  const int64_t row = int64_t{image.image->width()} * image.image->bytes_per_pixel();
  const int64_t bytes = row > INT32_MAX ? 0 : row * image.image->height();
  const double factor = image.image->has_smaller_copies() ? 4.0 / 3 : 1;
  return static_cast<int32_t>(kOwn + static_cast<int64_t>(bytes * factor));
}

}  // namespace engine::natives
