// Images as a program holds them, and the way there: bytes, their description, frames.
#include <array>
#include <cmath>
#include <fstream>
#include <iterator>

#include "engine/codec/image_generator.h"
#include "engine/ui/native_call.h"

namespace engine::natives {

// ---- Images ---------------------------------------------------------------------------------

void Image_dispose(Image& image) { image.image = nullptr; }
// A disposed image answers 0 instead of failing.
int64_t Image_width(Image& image) { return image.image ? image.image->width() : 0; }
int64_t Image_height(Image& image) { return image.image ? image.image->height() : 0; }

Any NewImage(std::shared_ptr<const DlImage> image) {
  // The native field starts at zero, and Make() below then provides the engine's object for the
  // instance.
  const intptr_t no_object = 0;
  const Dart_Handle instance = Dart_NewInstanceWithNativeFields(
      Dart_GetClass(Dart_LookupLibrary("dart:ui"), "Image"), 1, &no_object);
  New<Image>(instance).Make().image = std::move(image);
  return instance;
}

int64_t Image_colorSpace(Image&) { return 0; }  // sRGB, the only one

// ---- Bytes ----------------------------------------------------------------------------------

namespace {

// Tells the closure how many bytes there are: -1 for none.
void Fill(New<ImmutableBuffer> buffer, MessageBytes bytes, const Closure& done) {
  // Taken before the bytes are moved away below. An empty buffer gives 0, so it differs from none
  // at all.
  const int64_t length = bytes ? static_cast<int64_t>(bytes->size()) : -1;
  auto object = std::make_unique<ImmutableBuffer>();
  // Shared, so that an image generator can hold the same bytes after the buffer has been disposed
  // of.
  if (bytes) object->bytes = std::make_shared<const std::vector<uint8_t>>(std::move(*bytes));
  buffer.Attach(std::move(object), length > 0 ? length : 0);
  // Captures the plain number; the handle is made when the closure is about to run.
  done.CallLater([length] { return std::array{Dart_NewInteger(length)}; });
}

}  // namespace

void ImmutableBuffer_init(New<ImmutableBuffer> buffer, std::span<uint8_t> bytes,
                          const Closure& done) {
  // Copies, for the span owns nothing and the bytes have to outlast this call.
  Fill(buffer, std::vector<uint8_t>(bytes.begin(), bytes.end()), done);
}
void ImmutableBuffer_initFromAsset(New<ImmutableBuffer> buffer, const Text& name,
                                   const Closure& done) {
  // Without a platform configuration 0 there is no client to ask, and the closure gets -1.
  auto* first = UIDartState::ThrowIfUIOperationsProhibited().platform_configuration(0);
  Fill(buffer, first ? first->client().ReadAsset(name) : std::nullopt, done);
}
void ImmutableBuffer_initFromFile(New<ImmutableBuffer> buffer, const Text& path,
                                  const Closure& done) {
  MessageBytes bytes;
  // A file that can't be opened leaves `bytes` unset, which gives -1; an empty one gives 0.
  if (std::ifstream file(path, std::ios::binary); file) {
    bytes.emplace(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
  }
  Fill(buffer, std::move(bytes), done);
}
void ImmutableBuffer_dispose(ImmutableBuffer& buffer) { buffer.bytes = nullptr; }
int64_t ImmutableBuffer_length(ImmutableBuffer& buffer) {
  return buffer.bytes ? static_cast<int64_t>(buffer.bytes->size()) : 0;
}

// ---- What they hold -------------------------------------------------------------------------

// Tells the closure whether the bytes are an image.
void ImageDescriptor_initEncoded(New<ImageDescriptor> descriptor, ImmutableBuffer& buffer,
                                 const Closure& done) {
  ImageDescriptor& result = descriptor.Make();
  // With a disposed buffer the generator stays null and the closure gets false. The descriptor
  // exists all the same, with width and height 0.
  if (buffer.bytes) result.generator = ImageGenerator::Create(buffer.bytes, *buffer.bytes);
  const bool is_image = result.generator != nullptr;
  done.CallLater([is_image] { return std::array{is_image ? Dart_True() : Dart_False()}; });
}
// Red first, colours multiplied by alpha, rows without gaps: the only format.
void ImageDescriptor_initRaw(New<ImageDescriptor> descriptor, ImmutableBuffer& buffer,
                             int64_t width, int64_t height, int64_t row_bytes, int64_t format) {
  constexpr int64_t kLongestEdge = 1 << 15;
  // A width of 100 goes with row_bytes of 400, or with 0 or less for "not given"; 416 would mean
  // gaps and is refused. The limits on the edges also make the casts to int below lossless.
  const bool is_known = format == 0 && width > 0 && height > 0 && width <= kLongestEdge &&
                        height <= kLongestEdge && (row_bytes <= 0 || row_bytes == 4 * width);
  std::shared_ptr<const ImageGenerator> generator;
  if (is_known && buffer.bytes) {
    generator = ImageGenerator::FromRawRgba(buffer.bytes, *buffer.bytes, static_cast<int>(width),
                                            static_cast<int>(height));
  }
  // An unknown format, a disposed buffer and bytes that the generator refuses all end here, before
  // Make(), so a failed call leaves the instance without an object.
  if (!generator) vm::ThrowError("The bytes aren't a picture of this size and format.");
  descriptor.Make().generator = std::move(generator);
}
void ImageDescriptor_dispose(ImageDescriptor& descriptor) { descriptor.generator = nullptr; }
int64_t ImageDescriptor_width(ImageDescriptor& descriptor) {
  return descriptor.generator ? descriptor.generator->width() : 0;
}
int64_t ImageDescriptor_height(ImageDescriptor& descriptor) {
  return descriptor.generator ? descriptor.generator->height() : 0;
}
int64_t ImageDescriptor_bytesPerPixel(ImageDescriptor&) { return 4; }

// ---- Frames ---------------------------------------------------------------------------------

// A side of 0 follows from the other one; without both the image keeps its size.
void ImageDescriptor_instantiateCodec(ImageDescriptor& descriptor, New<Codec> codec, int64_t width,
                                      int64_t height) {
  const auto& generator = descriptor.generator;
  if (!generator) vm::ThrowError("There is no image.");
  // An image of 400 x 300 with a width of 200 and a height of 0 gets the height 300 * 200 / 400 =
  // 150. If both sides are given, both are taken as they are, even if that distorts the image. The
  // lower limit matters for flat images: 1000 x 1 at a width of 100 would round to a height of 0
  // and becomes 1.
  const auto side = [](int64_t given, int64_t other, int own, int other_own) {
    const int64_t scaled = other > 0 ? std::llround(double(own) * other / other_own) : own;
    return static_cast<int>(std::clamp<int64_t>(given > 0 ? given : scaled, 1, INT32_MAX));
  };
  Codec& result = codec.Make();
  // Shared with the descriptor, which may be disposed of while the codec goes on. The position in
  // the animation belongs to the codec.
  result.generator = generator;
  result.width = side(width, height, generator->width(), generator->height());
  result.height = side(height, width, generator->height(), generator->width());
}
void Codec_dispose(Codec& codec) {
  codec.generator = nullptr;
  codec.ground = {};
}
int64_t Codec_frameCount(Codec& codec) {
  return codec.generator ? static_cast<int64_t>(codec.generator->frames().size()) : 0;
}
// -1: for ever.
int64_t Codec_repetitionCount(Codec& codec) {
  // The generator counts plays, the result counts repetitions after the first: 3 plays give 2. A
  // disposed codec counts as one play and gives 0.
  const uint32_t plays = codec.generator ? codec.generator->play_count() : 1;
  return plays == ImageGenerator::kInfinitePlayCount ? -1 : static_cast<int64_t>(plays) - 1;
}

namespace {

// Null with the reason when the frame is damaged.
std::shared_ptr<const Bitmap> DecodeNextFrame(Codec& codec, std::string& error) {
  // The caller has checked that there is a generator.
  const ImageGenerator& generator = *codec.generator;
  const int count = static_cast<int>(generator.frames().size());
  // A still image is decoded directly at the size wanted. next_frame stays 0, so further calls
  // give the same picture again.
  if (count == 1) return generator.Decode(codec.width, codec.height, error);
  // Frames of an animation are drawn with the codec's ground and without regard to the target
  // size; AtSize scales the result afterwards.
  auto picture = generator.DrawNext(codec.next_frame, codec.ground, error);
  // next_frame hasn't moved yet, so another call tries the damaged frame again.
  if (!picture) return nullptr;
  // Starts over after the last one: of 3 frames, 2 is followed by (2 + 1) % 3 = 0.
  codec.next_frame = (codec.next_frame + 1) % count;
  return ImageGenerator::AtSize(std::move(picture), codec.width, codec.height, error);
}

}  // namespace

// Gives the closure an Image and its duration in milliseconds, or null and the reason.
void Codec_getNextFrame(Codec& codec, const Closure& done) {
  // Thrown at the call itself, while a damaged frame is reported through the closure.
  if (!codec.generator) vm::ThrowError("The codec has been disposed of.");
  // Has to be read before DecodeNextFrame, which moves next_frame on; afterwards it would be the
  // duration of the following frame.
  const int duration = codec.generator->frames()[codec.next_frame].duration;
  std::string error;
  const auto pixels = DecodeNextFrame(codec, error);
  // Decoding is done by now. The captures own what they need, so the codec may be disposed of
  // before the closure runs.
  done.CallLater([pixels, duration, error] {
    if (!pixels) return std::array{Dart_Null(), vm::HandleOf(vm::NewString(error))};
    return std::array{NewImage(DlImage::FromBitmap(pixels)), Dart_NewInteger(duration)};
  });
}

}  // namespace engine::natives
