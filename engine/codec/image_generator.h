#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/display_list/bitmap.h"
#include "engine/display_list/irect.h"

namespace engine {

// What becomes of a frame's area before the next frame is drawn.
enum class Disposal {
  kKeep,
  kRestoreBackground,  // it becomes transparent
  kRestorePrevious,    // as it was before the frame
};

struct FrameInfo {
  IRect area;  // what the frame draws on, within the image
  Disposal disposal = Disposal::kKeep;
  int duration = 0;  // milliseconds
  // The earlier frame whose picture this one is drawn over; none starts on transparent ground.
  std::optional<int> required_frame = {};
};

// An encoded image: PNG, JPEG, WebP or GIF, still or animated. Reads its header when it is made and
// pixels only when asked; it changes nothing in itself by that, so any thread may ask.
//
//   auto generator = ImageGenerator::Create(owner, bytes);   // null: not an image
//   auto picture = generator->Decode(100, 50, error);        // a still one, 100 by 50
//
// An animated one is drawn frame by frame, in order and from 0 again as often as one likes:
//
//   ImageGenerator::Ground ground;
//   auto picture = generator->DrawNext(i, ground, error);
class ImageGenerator {
 public:
  static constexpr uint32_t kInfinitePlayCount = 0xFFFFFFFF;

  // The bytes tell the format. `owner` keeps them alive.
  static std::unique_ptr<ImageGenerator> Create(std::shared_ptr<const void> owner,
                                                std::span<const uint8_t> bytes);
  // A picture that isn't encoded: red first, colours multiplied by alpha, rows without gaps. Null
  // unless there are just as many bytes as that takes.
  static std::unique_ptr<ImageGenerator> FromRawRgba(std::shared_ptr<const void> owner,
                                                     std::span<const uint8_t> bytes, int width,
                                                     int height);
  virtual ~ImageGenerator() = default;

  int width() const { return width_; }
  int height() const { return height_; }
  const std::vector<FrameInfo>& frames() const { return frames_; }
  uint32_t play_count() const { return play_count_; }

  // What the next frames are drawn over. It belongs to the caller, who only keeps it.
  struct Ground {
    std::shared_ptr<Bitmap> picture;
    // It was given out as a frame, too. Whoever hasn't passed that on says so, and the next frame
    // is drawn on this one itself, which spares memory and a copy.
    bool is_shared = true;
  };
  // A frame at the image's own size. Null with the reason on failure; the frame may be tried again,
  // if the ground was shared.
  std::shared_ptr<Bitmap> DrawNext(int index, Ground& ground, std::string& error) const;

  // Draws one frame on a canvas of the image's size. The canvas holds the picture of the required
  // frame as it was shown; its disposal is done here. False with the reason when the frame is
  // damaged; the canvas is then of no use.
  virtual bool DrawFrame(int index, Bitmap& canvas, std::string& error) const = 0;

  // The first frame, stretched to any size. Null with the reason on failure.
  std::shared_ptr<Bitmap> Decode(int width, int height, std::string& error) const;
  // A frame that was drawn, at that size.
  static std::shared_ptr<Bitmap> AtSize(std::shared_ptr<Bitmap> frame, int width, int height,
                                        std::string& error);

 protected:
  // Frames without their `required_frame`, which follows from the rest.
  ImageGenerator(int width, int height, std::vector<FrameInfo> frames = {FrameInfo{}},
                 uint32_t play_count = 1);

  // The first frame at its own size, or at a smaller one that is no smaller than the one given if
  // that saves time.
  virtual std::shared_ptr<Bitmap> DecodeAtLeast(int width, int height, std::string& error) const;

  // Clears the area of the required frame if that is its disposal.
  void DisposeRequiredFrame(int index, Bitmap& canvas) const;

 private:
  int width_;
  int height_;
  std::vector<FrameInfo> frames_;
  uint32_t play_count_;
};

}  // namespace engine
