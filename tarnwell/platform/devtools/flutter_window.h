#pragma once

#include <uv.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "engine/shell/desktop/desktop_window.h"

namespace tarnwell {

// Where a window's frames go, for the tool to show them: a counter, the number of bytes, then the
// pixels. Whoever sees a new counter finds the whole frame. Raster thread.
class SharedFrameBuffer {
 public:
  SharedFrameBuffer(std::span<uint8_t> bytes, std::shared_ptr<void> owner)
      : bytes_(bytes), owner_(std::move(owner)) {}

  // Gets all frames of this window from now on.
  void Follow(engine::FlutterDesktopWindow* window);
  size_t size() const { return bytes_.size(); }

 private:
  static constexpr size_t kHeader = 8;

  void Copy(std::span<const uint8_t> pixels);

  const std::span<uint8_t> bytes_;
  const std::shared_ptr<void> owner_;
  const engine::FlutterDesktopWindow* window_ = nullptr;
  int32_t counter_ = 1;
};

// One window of the simulator. Host's thread. While it is open, the host's loop stays alive.
class FlutterWindow {
 public:
  struct Params {
    int32_t id;
    std::string bundle;
    int32_t width, height;
    float device_pixel_ratio;
    bool hide;
    std::string addon_path;
    uintptr_t runtime_holder = 0;
    bool is_first = false;
  };

  // Check is_open(): the program may be missing.
  FlutterWindow(uv_loop_t* loop, const Params& params, std::unique_ptr<SharedFrameBuffer> frames);
  ~FlutterWindow();
  FlutterWindow(const FlutterWindow&) = delete;
  FlutterWindow& operator=(const FlutterWindow&) = delete;

  bool is_open() const { return window_; }
  engine::FlutterDesktopWindow* window() const { return window_; }
  // From the host's places to the window's.
  double factor() const { return factor_; }

  // Ends the desktop window. `closed` is called when the loop has let go, after which this may go.
  void Close(std::function<void()> closed);

 private:
  struct LoopHandle;

  void AdjustScale(const Params& params);

  const int32_t id_;
  engine::FlutterDesktopWindow* window_ = nullptr;
  double factor_ = 1;
  std::unique_ptr<SharedFrameBuffer> frames_;
  LoopHandle* loop_handle_;  // Deletes itself.
};

}  // namespace tarnwell
