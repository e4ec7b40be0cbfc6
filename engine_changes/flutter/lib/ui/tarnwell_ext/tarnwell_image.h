#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "engine/display_list/dl_image.h"
#include "engine/ui/ui_objects.h"

namespace engine {

// The numbers arrive from outside and all mean the same: red first, colours multiplied by alpha,
// rows without gaps.
enum class TarnwellRawDataFormat { kRgba = 0 };

// One picture of a page: still, animated or SVG. It is read first, on any thread, and then drawn
// frame by frame on threads for that, while everything else happens on the UI thread:
//
//   auto image = std::make_shared<TarnwellImage>(owner, bytes, 100, 50);
//   if (!image->Prepare()) return;   // no picture
//   image->SetOnFrameCallback([...] { Draw(image->picture()); });
//   image->LoadNextFrame();
class TarnwellImage {
 public:
  // Encoded. `owner` keeps the bytes and goes as soon as they aren't needed any more. A target of 0
  // is the image's own size.
  TarnwellImage(std::shared_ptr<const void> owner, std::span<const uint8_t> bytes, int target_width,
                int target_height, bool is_svg = false);
  TarnwellImage(std::shared_ptr<const void> owner, std::span<const uint8_t> pixels, int width,
                int height, TarnwellRawDataFormat format, bool is_svg = false);
  ~TarnwellImage();
  TarnwellImage(const TarnwellImage&) = delete;
  TarnwellImage& operator=(const TarnwellImage&) = delete;

  // False: no image. An SVG that can't be read is one without size. Where too many large pictures
  // move already, another one has a single frame.
  bool Prepare();

  // The size that is wanted. A moving picture always keeps its own, and shows a smaller copy where
  // that is enough.
  void SetTargetWH(int width, int height);
  // Called when a frame that was asked for is there, and after a failure as well: then the picture
  // is the one from before, or none. A still image is drawn once; who asks again is told at once.
  void SetOnFrameCallback(std::function<void()> callback);
  void UnsetOnFrameCallback();
  void LoadNextFrame();

  int GetWidth() const;
  int GetHeight() const;
  int GetTargetWidth() const;
  int GetTargetHeight() const;
  // Of the current frame, as it is kept; 0 without one.
  int GetTextureWidth() const;
  int GetTextureHeight() const;
  int64_t GetTextureSize() const;  // bytes
  bool IsValid() const;            // there is a current frame
  int GetFrameCount() const;
  int GetPlayCount() const;
  bool IsInfinitePlayCount() const;
  int GetFrameDuration() const;  // of the current frame, in milliseconds
  // The last frame that was asked for couldn't be drawn.
  bool HasFailed() const;
  // Too many large pictures moved when it was read.
  bool LacksFrames() const;

  // What is shown of the current frame; null: none.
  const std::shared_ptr<const DlImage>& picture() const;
  // The same for who deals in the objects behind a program's images: good until the next frame.
  CanvasImage* GetCanvasImagePtr() const;
  // The same for the running program: a new instance of its class for images, or its null.
  Dart_Handle GetCanvasImage() const;

 private:
  struct State;
  class RasterFrames;
  class SvgFrames;

  // Outlives the image while it is being drawn.
  const std::shared_ptr<State> state_;
};

}  // namespace engine
