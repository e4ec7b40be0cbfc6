/*
 * Shows one simulator window and copies its frames into memory that the tool reads. The UI engine
 * wakes the host's loop through a uv_async_t, whose callback then runs the engine's waiting tasks
 * on the loop's thread. That handle lives in a LoopHandle of its own, since libuv needs it until
 * the close callback, when the window may be gone. So closing has two steps: the desktop window
 * ends at once, the handle in a later turn of the loop.
 */
#include "tarnwell/platform/devtools/flutter_window.h"

#include <atomic>
#include <cstring>
#include <utility>
#include <vector>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/paths.h"
#include "tarnwell/css/developer_log.h"

namespace tarnwell {

// --- Frames ---

void SharedFrameBuffer::Follow(engine::FlutterDesktopWindow* window) {
  // Set before frames can arrive, as Copy() asks this window for its changed parts. The engine
  // keeps a plain pointer to this buffer, so the desktop window has to end first.
  window_ = window;
  engine::FlutterDesktopOnFrameRasterized(
      window,
      [](const uint8_t* pixels, size_t size, void* self) {
        static_cast<SharedFrameBuffer*>(self)->Copy({pixels, size});
      },
      this);
}

void SharedFrameBuffer::Copy(std::span<const uint8_t> pixels) {
  // The sizes are unsigned: for a buffer of 4 bytes, 4 - 8 would wrap to a huge number and let any
  // frame pass, hence the first test.
  if (bytes_.size() < kHeader || bytes_.size() - kHeader < pixels.size()) {
    css::TellDeveloper(
        css::DeveloperLogLevel::kError,
        "frame size exceeds buffer size, frame size: " + std::to_string(pixels.size()) +
            ", buffer size: " + std::to_string(bytes_.size() - std::min(bytes_.size(), kHeader)) +
            ", if you are using a mac computer and connected to the extended "
            "screen, please put the devtool window inside the main screen and try "
            "again.");
    return;
  }
  constexpr size_t kPixel = 4;
  const engine::ChangedPixels& changed = engine::FlutterDesktopChangedPixels(window_);
  // What hasn't changed is still there from earlier frames.
  for (const engine::IRect& part : changed.parts) {
    for (int y = part.top; y < part.bottom; ++y) {
      // The same offset serves both sides. With a width of 100, left 10 and y 2 it is (200 + 10) *
      // 4 = 840, which lands at byte 848 behind the header.
      const size_t start = (size_t(y) * changed.width + part.left) * kPixel;
      std::memcpy(bytes_.data() + kHeader + start, pixels.data() + start, part.Width() * kPixel);
    }
  }
  const auto size = static_cast<uint32_t>(pixels.size());
  std::memcpy(bytes_.data() + 4, &size, sizeof(size));
  ++counter_;
  // Keeps the pixels and the size ahead of the counter, which has to be written last. The first
  // frame writes 2, as counter_ starts at 1.
  std::atomic_thread_fence(std::memory_order_release);
  std::memcpy(bytes_.data(), &counter_, sizeof(counter_));
}

// --- The window ---

// Has the host's loop run what the UI engine wants done on its thread.
struct FlutterWindow::LoopHandle {
  uv_async_t wake_up;
  int32_t id;
  // Filled in by the UI engine when the window is made. Null before that and after Close(), when a
  // wake-up has nothing to run.
  void* proxy = nullptr;
  void (*run_waiting_tasks)(void* proxy) = nullptr;
  std::function<void()> closed = nullptr;
};

FlutterWindow::FlutterWindow(uv_loop_t* loop, const Params& params,
                             std::unique_ptr<SharedFrameBuffer> frames)
    : id_(params.id),
      frames_(std::move(frames)),
      loop_handle_(new LoopHandle{.wake_up = {}, .id = params.id}) {
  // uv_async_send() may be called from any thread, and libuv may merge several calls into one run
  // of this callback.
  uv_async_init(loop, &loop_handle_->wake_up, [](uv_async_t* handle) {
    const auto* self = static_cast<LoopHandle*>(handle->data);
    if (self->proxy) self->run_waiting_tasks(self->proxy);
  });
  loop_handle_->wake_up.data = loop_handle_;

  const std::string assets = base::paths::JoinPaths({params.bundle, "flutter_assets"});
  const std::string library = base::paths::JoinPaths({params.bundle, "libapp.so"});
  // The program gets these by position and as text, also the runtime holder's address. The
  // pointers below borrow from these strings, which must outlive the call.
  const std::string entry[] = {std::to_string(id_),          std::to_string(params.runtime_holder),
                               std::to_string(params.width), std::to_string(params.height),
                               params.is_first ? "1" : "0",  params.addon_path};
  std::vector<const char*> arguments;
  for (const std::string& argument : entry) arguments.push_back(argument.c_str());

  window_ = engine::FlutterDesktopCreateWindowWithEventLoopProxy(
      {.title = "Tarnwell Shell",
       .width = params.width,
       .height = params.height,
       .prevent_resize = true,
       .hide_window = params.hide},
      {.assets_path = assets, .aot_library_path = library},
      {[](void* handle) { uv_async_send(static_cast<uv_async_t*>(handle)); },
       &loop_handle_->wake_up},
      arguments, &loop_handle_->proxy, &loop_handle_->run_waiting_tasks);
  // The loop handle is already running here, so a window that failed still needs Close().
  if (!window_) return;

  AdjustScale(params);
  if (frames_) {
    TARNWELL_LOG(kInfo) << "shared_buffer_size: " << frames_->size();
    frames_->Follow(window_);
  }
  TARNWELL_LOG(kInfo) << "create window id : " << id_;
}

void FlutterWindow::AdjustScale(const Params& params) {
  const double scale = engine::FlutterDesktopWindowGetScaleFactor(window_);
  const double ratio = params.device_pixel_ratio;
  TARNWELL_LOG(kInfo) << "scale_factor: " << scale;
  if (scale != ratio && scale > 0) {
    TARNWELL_LOG(kInfo) << "device_pixel_ratio: " << ratio;
    int x, y, width, height;
    engine::FlutterDesktopWindowGetFrame(window_, &x, &y, &width, &height);
    TARNWELL_LOG(kInfo) << "FlutterDesktopWindowGetFrame frameX: " << x << " frameY: " << y
                        << " frameWitdh: " << width << " frameHeight: " << height;
    // With a ratio of 2, a scale of 1 and a content of 400 x 800 in a frame 828 high, the content
    // becomes 800 x 1600. The frame keeps its extra 28 and gets 1628, and factor_ becomes 2.
    const double new_width = params.width * ratio / scale;
    const double new_height = params.height * ratio / scale;
    engine::FlutterDesktopWindowSetFrame(window_, 0, 0, static_cast<int>(new_width),
                                         static_cast<int>(height - params.height + new_height));
    TARNWELL_LOG(kInfo) << "FlutterDesktopWindowSetFrame width : " << new_width
                        << "height: " << new_height;
    factor_ = ratio / scale;
  }
  engine::FlutterDesktopWindowSetPixelRatioOverride(window_, ratio);
}

FlutterWindow::~FlutterWindow() {
  if (loop_handle_) Close([] {});
}

void FlutterWindow::Close(std::function<void()> closed) {
  // window_ is null before the engine is called, so is_open() is false already during the
  // destruction. The loop handle is still there for a last wake-up.
  if (window_) engine::FlutterDesktopDestroyWindow(std::exchange(window_, nullptr));
  LoopHandle* handle = std::exchange(loop_handle_, nullptr);
  // On a second call `closed` is dropped without being called.
  if (!handle) return;
  handle->proxy = nullptr;
  handle->closed = std::move(closed);
  uv_close(reinterpret_cast<uv_handle_t*>(&handle->wake_up), [](uv_handle_t* uv_handle) {
    // Deletes the handle after closed() has returned. That may delete the FlutterWindow, so
    // nothing here touches it.
    const std::unique_ptr<LoopHandle> self(static_cast<LoopHandle*>(uv_handle->data));
    TARNWELL_LOG(kInfo) << "close uv_async_t for window id : " << self->id;
    self->closed();
  });
}

}  // namespace tarnwell
