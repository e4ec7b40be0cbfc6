// The test program runs in engines that show their frames by the software renderer.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <fstream>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/shell/embedder.h"
#include "engine/shell/engine_threads.h"
#include "engine/ui/ui_dart_state.h"
#include "engine_changes/runtime/vm/tests/kernel_assembler.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/tests/temporary_folder.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;

constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kWhite = 0xFFFFFFFF;

// One lock and one condition serve all windows: the callbacks come on the engine's threads while
// the test's thread reads. It guards each window's frames, texts and baton.
std::mutex mutex;
std::condition_variable changed;

struct Options {
  // Sets a vsync callback that just keeps the baton, so a frame begins only when the test calls
  // Tick.
  bool ticks_by_hand = false;
  // A plain function pointer, so a lambda given here can't capture anything.
  void (*on_isolate_created)(void* window) = nullptr;
  std::vector<const char*> command_line = {};
};

// An engine with a window of 200 x 20 pixels, and all that has come from it.
class TestWindow {
 public:
  explicit TestWindow(const std::vector<const char*>& arguments = {}, Options options = {}) {
    // Opened once for the whole process, however many windows and tests follow; each window's
    // engine gets the same image.
    static const vm::ProgramImage* const image = [] {
      char* error = nullptr;
      const vm::ProgramImage* opened = Dart_OpenProgramImage(TEST_APP, &error);
      EXPECT_TRUE(opened) << error;
      return opened;
    }();
    // The thread must have a loop before its runner can be given to the engine as the platform
    // runner.
    base::MessageLoop::EnsureInitializedForCurrentThread();
    FlutterCustomTaskRunners runners;
    runners.platform_task_runner = base::MessageLoop::GetCurrent().GetRunner().get();
    FlutterRendererConfig renderer{.type = kSoftware};
    renderer.software.surface_present_callback = Present;
    FlutterProjectArgs args;
    args.assets_path = ".";
    args.aot_data = image;
    args.custom_task_runners = &runners;
    args.dart_entrypoint_argc = static_cast<int>(arguments.size());
    args.dart_entrypoint_argv = arguments.data();
    args.command_line_argc = static_cast<int>(options.command_line.size());
    args.command_line_argv = options.command_line.data();
    // The callbacks are C function pointers without captures. They find their window by the last
    // argument of FlutterEngineRun, which comes back to them as a pointer.
    args.log_message_callback = [](const char*, const char* text, void* window) {
      static_cast<TestWindow*>(window)->Print(text);
    };
    args.root_isolate_create_callback = options.on_isolate_created;
    if (options.ticks_by_hand) {
      args.vsync_callback = [](void* window, intptr_t baton) {
        const std::lock_guard lock(mutex);
        static_cast<TestWindow*>(window)->baton_ = baton;
        changed.notify_all();
      };
    }
    // The program may already print while this runs. That works because the members below have
    // their initial values before the constructor's body starts.
    EXPECT_EQ(kSuccess, FlutterEngineRun(&renderer, &args, this, &engine_));
    FlutterEngineSendWindowMetricsEvent(engine_, {1, 200, 20});
  }
  ~TestWindow() { Close(); }

  void Close() {
    // The exchange leaves null behind, so closing twice, or closing by hand before the destructor,
    // shuts the engine down once.
    if (engine_) FlutterEngineShutdown(std::exchange(engine_, nullptr));
  }
  FlutterEngine engine() const { return engine_; }

  // Of the square in each frame so far: its colour and its place.
  struct Frame {
    uint32_t color;
    int place;
    bool operator==(const Frame&) const = default;
  };
  std::vector<Frame> frames() const {
    const std::lock_guard lock(mutex);
    return frames_;
  }
  std::vector<std::string> printed() const {
    const std::lock_guard lock(mutex);
    return printed_;
  }
  void Print(std::string text) {
    const std::lock_guard lock(mutex);
    printed_.push_back(std::move(text));
    changed.notify_all();
  }

  // The condition is tested under the lock and before the first wait, so a change that came
  // earlier isn't missed. There is no time limit: if the event never comes, the test hangs. The
  // condition mustn't call frames() or printed(), which take the same lock.
  template <typename Condition>
  static void WaitUntil(Condition condition) {
    std::unique_lock lock(mutex);
    changed.wait(lock, condition);
  }
  void WaitForFrames(size_t count) {
    WaitUntil([&] { return frames_.size() >= count; });
  }
  void WaitForTexts(size_t count) {
    WaitUntil([&] { return printed_.size() >= count; });
  }
  // Answers the request for a tick, once there is one.
  void Tick(int64_t target_nanoseconds) {
    WaitUntil([&] { return baton_ != 0; });
    // Set back to zero before the answer goes out. The answer can lead to the next request at
    // once, and clearing afterwards would wipe out the new baton.
    const intptr_t baton = std::exchange(baton_, 0);
    // Start and target are the same time, counted from a default TimePoint.
    const base::TimePoint target = base::TimePoint() + base::TimeDelta(target_nanoseconds);
    FlutterEngineOnVsync(engine_, baton, target, target);
  }

 private:
  // Finds the square by walking along the top row to the first pixel that isn't white. A red
  // square from x = 10 gives {kRed, 10}; a row that is all white gives colour 0 and the width as
  // its place. With four bytes to a pixel, 800 bytes make a width of 200.
  static bool Present(void* window, const void* pixels, size_t row_bytes, size_t) {
    const auto* row = static_cast<const uint32_t*>(pixels);
    const int width = static_cast<int>(row_bytes / 4);
    int place = 0;
    while (place < width && row[place] == kWhite) ++place;
    const std::lock_guard lock(mutex);
    static_cast<TestWindow*>(window)->frames_.push_back({place < width ? row[place] : 0, place});
    changed.notify_all();
    return true;
  }

  FlutterEngine engine_ = nullptr;
  intptr_t baton_ = 0;
  std::vector<Frame> frames_;
  std::vector<std::string> printed_;
};

class EngineTest : public testing::Test {
 protected:
  // Runs after the test's own windows are gone. It waits for the callback of End, so that
  // Terminate isn't called while the ending is still under way.
  void TearDown() override {
    std::promise<void> ended;
    EngineThreads::End([&ended] { ended.set_value(); });
    ended.get_future().wait();
    EngineThreads::Terminate();
  }
};

TEST_F(EngineTest, ShowsEveryFrameAndBringsThePointer) {
  TestWindow window({"one", "two"});
  window.WaitForFrames(3);
  // The texts have a fixed order: main with its arguments, then the size set by the constructor.
  EXPECT_THAT(window.printed(), ElementsAre("main one two", "size 200 20 1"));
  const ::ui::PointerData down{.phase = ::ui::PointerPhase::kDown, .x = 3, .y = 4};
  FlutterEngineSendPointerEvent(window.engine(), {&down, 1});
  window.WaitForTexts(3);
  EXPECT_EQ("pointer 2 2 3 4", window.printed()[2]);
  // Counted after the program has told of the pointer. Frames made before that may still be on
  // their way in red, so the colour is checked on the third one after the count: with 5 frames so
  // far, on frames[7].
  const size_t count = window.frames().size();
  window.WaitForFrames(count + 3);
  const auto frames = window.frames();
  // The square moves by 10 pixels a frame, so the first three stand at 0, 10 and 20.
  for (size_t i = 0; i < 3; ++i) EXPECT_EQ((TestWindow::Frame{kRed, int(10 * i)}), frames[i]);
  EXPECT_EQ(kGreen, frames[count + 2].color);
}

// The update's main prints "new". With a byte of its header changed the old program runs.
TEST_F(EngineTest, AnUpdateIsAppliedBeforeTheProgramStarts) {
  // Builds a kernel whose main replaces the one in the image: it passes the string "new" to the
  // print hook and returns.
  KernelAssembler k;
  FunctionSpec& main = k.Library("package:app/main.dart").Function("main", {{"arguments", {}}});
  main.flags |= FunctionSpec::kReloadMark;
  const Bytes print = k.FunctionOf("dart:ui", "DartRuntimeHooks_Logger_PrintString");
  main.code.EntryFixed(1, 0).CheckStack(0).PushConstant(k.String("new"));
  main.code.DirectCall(k.Direct(print, k.Descriptor(1)), 1).ReturnTOS();
  const std::string good = k.Build();
  std::string damaged = good;
  damaged[1] ^= 1;

  // Each row has the kernel to write, the first text expected from the program, and what the log
  // must say about the update.
  for (const auto& [kernel, printed, result] :
       {std::tuple(good, "new", "ret=1"), std::tuple(damaged, "main", "ret=0")}) {
    // A new folder for each row, so the second can't find the first one's kernel.
    const base::TemporaryFolder folder;
    const std::string path_switch = "--update-path=" + folder.path();
    std::ofstream(folder.path() + "/kernel", std::ios::binary) << kernel;
    std::ofstream(folder.path() + "/config.json")
        << R"({"updateKernelFile":"kernel","assetDir":""})";
    // Starts before the window exists and is read after it has closed, so the log of the whole run
    // is in it.
    testing::internal::CaptureStderr();
    {
      TestWindow window({}, {.command_line = {"app", "--use-aot-reload", path_switch.c_str()}});
      window.WaitForTexts(2);  // the last is its size: nothing is printed after the window's end
      EXPECT_EQ(printed, window.printed()[0]);
    }
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(result));
  }
}

// The program lets go of one of two things.
TEST_F(EngineTest, LeakedObjectsAreTold) {
  TestWindow window({"leak"});
  window.WaitForTexts(3);
  // Unordered, because the report of the leak may come before or after the size.
  EXPECT_THAT(window.printed(), UnorderedElementsAre("main leak", StartsWith("size "),
                                                     "leaked thing by user global after 100"));
}

// Global, because the function that waits for it must not capture: its address is handed to the
// program as a number.
std::promise<void> may_go_on;
TEST_F(EngineTest, CreationDoesntWaitForTheProgram) {
  // A promise gives its future once, so a repeated run of the test needs a new one.
  may_go_on = {};
  const auto wait = +[] { may_go_on.get_future().wait(); };
  // The address travels as decimal text in the arguments, and the program calls it from its main.
  const std::string address = std::to_string(reinterpret_cast<uintptr_t>(wait));
  TestWindow first({"wait", address.c_str()});
  TestWindow second;
  // Reached only when both constructors have returned, while the first program is held up in its
  // main. If creating a window waited for the UI thread, the test would hang before this line.
  may_go_on.set_value();
  first.WaitForFrames(2);
  second.WaitForFrames(2);
}

TEST_F(EngineTest, WindowsCloseInAnyOrder) {
  auto first = std::make_unique<TestWindow>();
  TestWindow second, third;
  for (TestWindow* window : {first.get(), &second, &third}) window->WaitForFrames(2);
  first = nullptr;
  // Ten more frames than each has now, so the two are seen to go on drawing without the first.
  for (TestWindow* window : {&second, &third}) window->WaitForFrames(window->frames().size() + 10);
  TestWindow fourth;
  fourth.WaitForFrames(2);
  EXPECT_EQ(0, fourth.frames()[0].place);  // it shares nothing but the program
  std::vector<std::pair<TestWindow*, size_t>> closed;
  for (TestWindow* window : {&fourth, &second, &third}) {
    window->Close();
    // Counted after the close, as frames may still arrive until then.
    closed.emplace_back(window, window->frames().size());
  }
  TestWindow fifth;
  fifth.WaitForFrames(5);
  // The fifth window has drawn five frames in the meantime; a closed one that still drew would
  // have a higher count by now.
  for (const auto& [window, count] : closed) EXPECT_EQ(count, window->frames().size());
}

// On the UI thread, in the isolate of the given state.
template <typename Ask>
auto InIsolate(const std::weak_ptr<UIDartState>& state, Ask ask) {
  // Blocks until the UI thread has answered, which keeps the locals that the task refers to alive.
  // Called on the UI thread itself it would wait forever. The isolate of the state must still
  // exist.
  std::promise<decltype(ask())> answer;
  EngineThreads::Get().RunnersFor(nullptr).ui->PostTask([&] {
    const IsolateScope scope(*state.lock());
    answer.set_value(ask());
  });
  return answer.get_future().get();
}

std::weak_ptr<UIDartState> last_state;  // written on the UI thread before its window's first frame

TEST_F(EngineTest, ClosedWindowsLeaveNoMemoryBehind) {
  // This window stays open throughout, so there is an isolate to measure in after each of the
  // others has closed.
  TestWindow stays({}, {.on_isolate_created = [](void*) {
                     last_state = UIDartState::Current()->weak_from_this();
                   }});
  stays.WaitForFrames(1);
  int64_t after_third = 0, used = 0;
  for (int i = 0; i < 30; ++i) {
    TestWindow window;
    window.WaitForFrames(1);
    window.Close();
    used = InIsolate(last_state, [] {
      // Collected first, so that only what is still reachable counts.
      Dart_CollectGarbage();
      return Dart_GetCurrentIsolateUsedMemory();
    });
    // The third window sets the measure, which leaves the first ones room for memory that is taken
    // once and kept.
    if (i == 2) after_third = used;
  }
  // A tenth either way: 1,000,000 bytes after the third window allow 900,000 to 1,100,000 after
  // the thirtieth.
  EXPECT_NEAR(after_third, used, 0.1 * after_third);
}

TEST_F(EngineTest, AFrameHasItsOrder) {
  TestWindow window({"trace"}, {.ticks_by_hand = true, .on_isolate_created = [](void*) {
                                  // Through the engine, for the idle time comes after the window.
                                  const auto print = [](const char* what) {
                                    // Takes an argument of any type and ignores it, so one helper
                                    // fits both callbacks.
                                    return [what](auto) { UIDartState::Current()->print(what); };
                                  };
                                  UIDartState::Current()->begin_frame_callback = print("callback");
                                  UIDartState::Current()->idle_callback = print("idle");
                                }});
  const int64_t target = (base::TimePoint::Now() + std::chrono::hours(1)).nanoseconds();
  window.Tick(target);
  // Two texts from the start and five from the frame. The program gives the target in
  // microseconds, hence the division by 1000 below.
  window.WaitForTexts(7);
  EXPECT_THAT(window.printed(),
              ElementsAre("main trace", "size 200 20 1", "begin " + std::to_string(target / 1000),
                          "callback", "microtask", "draw", "idle"));
}

TEST_F(EngineTest, ASlowRasterThreadSlowsTheProgram) {
  std::promise<void> may_draw;
  TestWindow window({"trace"}, {.ticks_by_hand = true});
  window.WaitForTexts(2);
  // Holds the raster thread, so that finished frames pile up in front of it.
  EngineThreads::Get().RunnersFor(nullptr).raster->PostTask(
      [&may_draw] { may_draw.get_future().wait(); });
  window.Tick(0);
  window.Tick(0);
  // The two texts from the start, and three for each of two frames: begin, microtask and draw.
  // Nobody sets the callbacks here that add two more in the test above.
  window.WaitForTexts(2 + 2 * 3);
  // No third frame, whatever comes: its request waits for a place.
  EXPECT_EQ(0u, window.frames().size());
  may_draw.set_value();
  window.WaitForFrames(2);
  // Waits for the third request, which can come now that the raster thread has made room.
  window.Tick(0);
  window.WaitForFrames(3);
  const auto frames = window.frames();
  // Places 0, 10 and 20: no frame was dropped or shown twice while the raster thread stood still.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(10 * i, frames[i].place);
}

TEST_F(EngineTest, AProgramWhoseMainFailsHarmsNobody) {
  // Its main expects a number as the second argument and gets text. It stays open until the other
  // window has drawn and closed.
  TestWindow broken({"wait", "no address"});
  TestWindow sound;
  sound.WaitForFrames(2);
}

}  // namespace
}  // namespace engine
