// The test program in windows, on a loop that stands in for the host's.
#include <gtest/gtest.h>

#include <condition_variable>
#include <cstring>
#include <future>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/shell/desktop/desktop_window.h"

namespace engine {
namespace {

// Guards is_woken_ and frames_ of all windows: the two callbacks write them on whatever thread
// they are called, while the test's thread waits in WaitForFrames.
std::mutex mutex;
std::condition_variable changed;

// A window with a small host loop. Its address goes to both callbacks as user data, so it has to
// stay where it is while the window is open.
class HostWindow {
 public:
  HostWindow() {
    window_ = FlutterDesktopCreateWindowWithEventLoopProxy(
        {.title = "Test", .width = 375, .height = 667, .prevent_resize = true, .hide_window = true},
        {.assets_path = "/", .aot_library_path = TEST_APP},
        {[](void* self) {
           // Only a flag is set: PostTask calls this while it holds the lock of its queue, and
           // running the tasks from here would need that same lock.
           const std::lock_guard lock(mutex);
           static_cast<HostWindow*>(self)->is_woken_ = true;
           changed.notify_all();
         },
         this},
        {"7", "0", "375", "667", "1", "addon"}, &proxy_, &run_waiting_tasks_);
    // Twice 375 by 667, to go with the ratio of 2 that is forced below whatever the screen's own
    // is.
    FlutterDesktopWindowSetFrame(window_, 0, 0, 750, 1334);
    FlutterDesktopWindowSetPixelRatioOverride(window_, 2);
    FlutterDesktopOnFrameRasterized(
        window_,
        [](const uint8_t* pixels, size_t size, void* self) {
          const std::lock_guard lock(mutex);
          static_cast<HostWindow*>(self)->frames_.emplace_back(pixels, pixels + size);
          changed.notify_all();
        },
        this);
  }
  ~HostWindow() { Close(); }
  void Close() {
    // window_ is null before the window goes, so the destructor does nothing after a Close by
    // hand.
    if (window_) FlutterDesktopDestroyWindow(std::exchange(window_, nullptr));
  }
  FlutterDesktopWindow* window() const { return window_; }

  // Turns the host's loop until there are so many frames.
  void WaitForFrames(size_t count) {
    std::unique_lock lock(mutex);
    while (frames_.size() < count) {
      changed.wait(lock, [&] { return is_woken_ || frames_.size() >= count; });
      // Cleared before the tasks run, so that a wake that comes during them gives another turn. If
      // only a frame came, there is nothing to run.
      if (!std::exchange(is_woken_, false)) continue;
      // The tasks may lead to either callback, and those lock this mutex, which isn't recursive.
      lock.unlock();
      run_waiting_tasks_(proxy_);
      lock.lock();
    }
  }
  size_t frame_count() const {
    const std::lock_guard lock(mutex);
    return frames_.size();
  }
  size_t FrameSize(size_t frame) const { return frames_[frame].size(); }
  uint32_t Pixel(size_t frame, int x, int y) const {
    uint32_t pixel;
    // Four bytes a pixel in rows of 750: x = 15, y = 5 starts at byte 4 * (5 * 750 + 15) = 15060.
    std::memcpy(&pixel, &frames_[frame][4 * (size_t(y) * 750 + x)], 4);
    return pixel;
  }

 private:
  FlutterDesktopWindow* window_;
  void* proxy_ = nullptr;
  void (*run_waiting_tasks_)(void*) = nullptr;
  bool is_woken_ = false;
  std::vector<std::vector<uint8_t>> frames_;
};

class DesktopTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(FlutterDesktopInit()); }
  void TearDown() override {
    std::promise<void> ended;
    FlutterDesktopEndThreads([&ended] { ended.set_value(); });
    // The threads have to be done before the library is terminated, and the callback refers to a
    // local promise.
    ended.get_future().wait();
    FlutterDesktopTerminate();
  }
};

constexpr uint32_t kRed = 0xFF0000FF, kGreen = 0xFF00FF00, kWhite = 0xFFFFFFFF;  // alpha first

TEST_F(DesktopTest, TheFirstFrameHasTheFinalSizeAndTheTouchComesBack) {
  testing::internal::CaptureStdout();  // what the program prints
  HostWindow host;
  host.WaitForFrames(1);
  // 4 * 750 * 1334 bytes.
  EXPECT_EQ(4'002'000u, host.FrameSize(0));
  EXPECT_EQ(kRed, host.Pixel(0, 5, 5));
  EXPECT_EQ(kWhite, host.Pixel(0, 15, 5));

  FlutterDesktopDispatchTouchStartEvent(host.window(), 20, 40);
  size_t frame = host.frame_count();
  // The mark is expected 10 pixels further in each frame: at x = 5 in frame 0, at x = 35 in frame
  // 3.
  const auto place = [](size_t frame) { return static_cast<int>(10 * frame + 5); };
  for (const size_t last = frame + 20; frame < last; ++frame) {
    host.WaitForFrames(frame + 1);
    if (host.Pixel(frame, place(frame), 5) == kGreen) break;
  }
  EXPECT_EQ(kGreen, host.Pixel(frame, place(frame), 5));
  // One size, and a pointer that is there before it goes down.
  EXPECT_EQ("main 7 0 375 667 1 addon\nsize 750 1334 2\npointer 4 2 20 40\npointer 2 2 20 40\n",
            testing::internal::GetCapturedStdout());

  // Rows are 1600 pixels long here, not 750, so x = 100 is in the window and x = 1500 isn't.
  const std::unique_ptr<uint8_t[]> shown(FlutterDesktopReadPixelsOnWindow(host.window()));
  const uint8_t white[4] = {255, 255, 255, 255};
  EXPECT_EQ(0, std::memcmp(white, &shown[4 * (1600 * 100 + 100)], 4));
  EXPECT_EQ(0, shown[4 * (1600 * 100 + 1500)]);  // beyond the window's edge
}

// One window closes while others go on drawing, a fourth joins them, and a fifth starts when none
// is left.
TEST_F(DesktopTest, WindowsCloseInAnyOrder) {
  auto first = std::make_unique<HostWindow>();
  HostWindow second, third;
  for (HostWindow* host : {first.get(), &second, &third}) host->WaitForFrames(2);
  first = nullptr;
  for (HostWindow* host : {&third, &second}) host->WaitForFrames(host->frame_count() + 10);
  HostWindow fourth;
  fourth.WaitForFrames(2);
  for (HostWindow* host : {&second, &fourth, &third}) host->Close();
  HostWindow fifth;
  fifth.WaitForFrames(2);
}

TEST_F(DesktopTest, RelativePathsAreRefused) {
  void* proxy;
  void (*run_waiting_tasks)(void*);
  EXPECT_FALSE(FlutterDesktopCreateWindowWithEventLoopProxy(
      {.width = 10, .height = 10, .hide_window = true}, {.assets_path = "assets"},
      {[](void*) {}, nullptr}, {}, &proxy, &run_waiting_tasks));
}

}  // namespace
}  // namespace engine
