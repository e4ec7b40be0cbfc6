#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/codec/image_encoder.h"
#include "engine/display_list/display_list.h"
#include "engine/vm/include/vm_api.h"
#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_image.h"

namespace engine {

// The renderer's door to images and canvases of the UI engine. Handles are those of the program's
// "dart:ui" objects; whatever isn't one draws nothing. UI thread, inside the isolate.
class TarnwellUIExt {
 public:
  // Null: no canvas, or its recording has ended.
  static DisplayListBuilder* BuilderOf(Dart_Handle canvas);

  // --- Images: null when the bytes hold none ---

  using ImagePtr = std::shared_ptr<TarnwellImage>;
  using Deleter = std::function<void(TarnwellImage*)>;

  // Pixels in the form of TarnwellRawDataFormat, just as many as the size needs.
  static ImagePtr LoadImageFromRawBuffer(const std::vector<uint8_t>& data, int width, int height,
                                         bool is_svg = false);
  // Encoded; the size is the one that is wanted.
  static ImagePtr LoadImageFromBuffer(const std::vector<uint8_t>& data, int width, int height,
                                      bool is_svg = false);
  // The same with borrowed bytes. `release` is called once when an image doesn't need them any
  // more, and never when there is no image.
  static ImagePtr LoadImageFromRawBufferNoCopy(uint8_t* data, size_t size, int width, int height,
                                               std::function<void()> release, bool is_svg = false,
                                               Deleter deleter = nullptr);
  static ImagePtr LoadImageFromBufferNoCopy(uint8_t* data, size_t size, int width, int height,
                                            std::function<void()> release, bool is_svg = false,
                                            Deleter deleter = nullptr);

  // --- Canvases. The two halves of a paint may be missing ---

  static void DrawCircle(Dart_Handle canvas, double x, double y, double radius,
                         Dart_Handle paint_objects = nullptr, Dart_Handle paint_data = nullptr);
  static void CanvasSave(Dart_Handle canvas);
  static void CanvasRestore(Dart_Handle canvas);
  static void CanvasClipRect(Dart_Handle canvas, double left, double top, double right,
                             double bottom);
  static void CanvasClipPath(Dart_Handle canvas, Dart_Handle path);
  static void DrawImageRect(const ImagePtr& image, Dart_Handle canvas, double src_left,
                            double src_top, double src_right, double src_bottom, double dst_left,
                            double dst_top, double dst_right, double dst_bottom,
                            Dart_Handle paint_objects = nullptr, Dart_Handle paint_data = nullptr,
                            int filter_quality = 2);
  // Of what the canvas holds within the mask's rectangle, only that stays which the copies of the
  // image cover.
  static void DrawMaskImageRect(const ImagePtr& image, Dart_Handle canvas, double src_left,
                                double src_top, double src_right, double src_bottom,
                                const std::vector<std::array<double, 4>>& dst_rects,
                                double mask_left, double mask_top, double mask_right,
                                double mask_bottom, Dart_Handle paint_objects = nullptr,
                                Dart_Handle paint_data = nullptr, int filter_quality = 2);
  // Draws nothing: paragraphs belong to the program.
  static void DrawParagraph(Dart_Handle, Dart_Handle, double, double,
                            const std::unordered_set<std::string>&) {}
  static bool DartIsNull(Dart_Handle handle) { return Dart_IsNull(handle); }

  // --- Scenes ---

  // Answers once, on this thread; without bytes if there is no picture.
  static void SceneToImage(Dart_Handle scene, uint32_t width, uint32_t height,
                           ImageByteFormat format,
                           std::function<void(std::vector<uint8_t>)> callback);
};

}  // namespace engine
