/*
 * Holds what the formats have in common: finding the reader for some bytes, working out which
 * earlier frame each frame builds on, and bringing pictures to a wanted size. The constructor
 * fixes the frame dependencies once, and DrawNext and DisposeRequiredFrame follow them. Subclasses
 * supply DrawFrame, and may override DecodeAtLeast where a smaller picture can be had for less
 * work.
 */
#include "engine/codec/image_generator.h"

#include <algorithm>
#include <utility>

#include "engine/codec/formats.h"
#include "engine/codec/pixels.h"

namespace engine {

std::unique_ptr<ImageGenerator> ImageGenerator::Create(std::shared_ptr<const void> owner,
                                                       std::span<const uint8_t> bytes) {
  const EncodedImage image{std::move(owner), bytes};
  // The first reader that accepts the bytes wins; each gets its own copy of the owner.
  for (const auto read : {ReadPng, ReadJpeg, ReadWebp, ReadGif}) {
    if (auto generator = read(image)) return generator;
  }
  return nullptr;
}

ImageGenerator::ImageGenerator(int width, int height, std::vector<FrameInfo> frames,
                               uint32_t play_count)
    : width_(width),
      height_(height),
      frames_(std::move(frames)),
      play_count_(frames_.size() > 1 ? play_count : 1) {
  const IRect whole{0, 0, width, height};
  if (frames_.size() == 1) frames_[0].area = whole;
  // For the disposals keep, previous, background (on part of the image) and keep, the frames
  // require none, 0, 0 and 2: a frame that is taken back leaves the ground as it was.
  std::optional<int> ground;  // the frame that the next one is drawn over
  for (int i = 0; i < int(frames_.size()); ++i) {
    FrameInfo& frame = frames_[i];
    frame.required_frame = ground;
    if (frame.disposal == Disposal::kKeep) {
      ground = i;
    } else if (frame.disposal == Disposal::kRestoreBackground) {
      // Nothing is left when it was drawn on nothing, or everywhere.
      ground = ground && frame.area != whole ? std::optional(i) : std::nullopt;
    }
    // Files that ask for no time at all are meant for programs that took as long as they needed.
    if (frames_.size() > 1 && frame.duration <= 10) frame.duration = 100;
  }
}

std::shared_ptr<Bitmap> ImageGenerator::DrawNext(int index, Ground& ground,
                                                 std::string& error) const {
  const FrameInfo& frame = frames_[index];
  const bool is_taken_back = frame.disposal == Disposal::kRestorePrevious;
  // The required frame is always the last one that isn't taken back.
  if (!frame.required_frame && !is_taken_back) ground = {};
  // A frame that is taken back needs a canvas of its own, or it would spoil the ground for the
  // next one; so does one whose ground somebody else may still be showing.
  const bool is_drawn_on_ground = !is_taken_back && !ground.is_shared;
  const std::shared_ptr<Bitmap> canvas =
      is_drawn_on_ground ? std::exchange(ground, {}).picture : Bitmap::Allocate(width_, height_);
  if (!canvas) {
    error = "the image is too large";
    return nullptr;
  }
  // When the canvas is the ground itself, the exchange has emptied `ground`, and nothing is
  // copied.
  if (frame.required_frame && ground.picture) {
    for (int y = 0; y < height_; ++y) {
      std::ranges::copy(ground.picture->Row(y), canvas->Row(y).begin());
    }
  }
  if (!DrawFrame(index, *canvas, error)) return nullptr;
  // Set only after success, so a failed frame leaves a shared ground untouched. The new ground
  // counts as shared until the caller says otherwise.
  if (!is_taken_back) ground = {canvas};
  return canvas;
}

void ImageGenerator::DisposeRequiredFrame(int index, Bitmap& canvas) const {
  if (!frames_[index].required_frame) return;
  const FrameInfo& required = frames_[*frames_[index].required_frame];
  if (required.disposal != Disposal::kRestoreBackground) return;
  // Relies on the area lying within the image, as nothing is checked here.
  for (int y = required.area.top; y < required.area.bottom; ++y) {
    std::fill_n(&canvas.Row(y)[required.area.left], required.area.right - required.area.left, 0);
  }
}

std::shared_ptr<Bitmap> ImageGenerator::Decode(int width, int height, std::string& error) const {
  const auto bitmap = DecodeAtLeast(width, height, error);
  return bitmap ? AtSize(bitmap, width, height, error) : nullptr;
}

std::shared_ptr<Bitmap> ImageGenerator::AtSize(std::shared_ptr<Bitmap> frame, int width, int height,
                                               std::string& error) {
  // At the right size the same bitmap comes back, not a copy.
  if (frame->width() == width && frame->height() == height) return frame;
  frame = Stretch(*frame, width, height);
  if (!frame) error = "no memory for the wanted size";
  return frame;
}

std::shared_ptr<Bitmap> ImageGenerator::DecodeAtLeast(int, int, std::string& error) const {
  auto bitmap = Bitmap::Allocate(width_, height_);
  if (!bitmap) error = "the image is too large";
  if (!bitmap || !DrawFrame(0, *bitmap, error)) return nullptr;
  return bitmap;
}

}  // namespace engine
