/*
 * Ties GLFW windows to engines: each window gets a surface to draw on, a proxy that brings
 * platform tasks to the host's loop, and a queue of input. Creating a window runs its engine, then
 * connects the window's events to it; size changes are gathered into one task that sends the
 * metrics. Input from the host is scaled to pixels and queued, so that a paste can hold back what
 * follows. Events are polled whenever the host runs waiting tasks, and also by a timer on the
 * host's runner while somebody may need answers. The list of living windows lets delayed tasks
 * find out whether theirs is still there.
 */
#include "engine/shell/desktop/desktop_window.h"

#define GLFW_INCLUDE_GLEXT
#include <GLFW/glfw3.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/shell/desktop/display_server.h"
#include "engine/shell/desktop/event_loop_proxy.h"
#include "engine/shell/embedder.h"
#include "engine/shell/engine_log.h"
#include "engine/shell/engine_threads.h"
#include "tarnwell/base/large_pages.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/waitable_event.h"

namespace engine {

// Of a finger, the mouse or the keyboard.
struct Input {
  // Gets an empty text unless the input is a paste.
  std::function<void(std::string_view pasted)> send;
  std::optional<CopiedText> paste = {};  // What it waits for.
};

// Made and deleted by the create and destroy functions below; callbacks and tasks hold it as a
// plain pointer. The two atomics are also read by the renderer's callbacks.
struct FlutterDesktopWindow {
  GLFWwindow* glfw = nullptr;
  base::RefPtr<EventLoopProxy> proxy;
  FlutterEngine engine = nullptr;
  // Zero or less means that the ratio is worked out from the monitor.
  double pixel_ratio_override = 0;
  // Known by then, for a question waits for the display server, and fingers move all the time.
  double pixels_per_screen_coordinate = 1;
  // True while a task that sends them is queued, so that further changes share it.
  bool will_send_metrics = false;
  bool is_pointer_added = false;
  std::atomic<bool> is_visible = false;  // Not while it is minimised.
  // Frames are drawn but not shown meanwhile, for only what isn't shown yet can be read from a
  // hidden window.
  std::atomic<bool> is_being_read = false;
  const ChangedPixels* changed_pixels = nullptr;  // of the frame that is being told
  std::deque<Input> input;                        // What waits for a paste.
};

namespace {

// The windows that haven't been destroyed. A delayed task looks its pointer up here before using
// it.
std::vector<FlutterDesktopWindow*> windows;

// ---- GLFW -----------------------------------------------------------------------------------

// Nobody else waits for events, so the host asks for them now and then: other programs, too, wait
// for answers, and the display server may have gone.
base::RefPtr<base::TaskRunner> host_runner;
// True while a poll is posted, so that there is only one chain of them, however many callers ask.
bool is_polling = false;
// Who pastes what was copied here asks for it, even if no window is left.
bool has_filled_clipboard = false;

// Posts one poll, which then posts the next, until there are neither windows nor a text that was
// copied here. The exchange stands last in the condition: if the flag were set without a task
// being posted, nothing would clear it and polling would never start again.
void PollLater() {
  constexpr std::chrono::milliseconds kInterval{100};
  const bool is_awaited = has_filled_clipboard || !windows.empty();
  if (!host_runner || !is_awaited || std::exchange(is_polling, true)) return;
  host_runner->PostDelayedTask(
      [] {
        // Cleared before PollLater is called, which would otherwise take this poll for a pending
        // one and end the chain.
        is_polling = false;
        glfwPollEvents();
        PollLater();
      },
      kInterval);
}

// What a window had taken is given back, unless the next one comes soon.
std::atomic<int> opened_windows = 0;

// Remembers how many windows have been opened so far and compares after the quiet time. If the
// count was 3 and is 4 by then, a new window has come and the memory is kept. The counter only
// grows, so closing a window doesn't disturb the comparison.
void FreeMemoryLater() {
  constexpr std::chrono::seconds kQuietTime{10};
  EngineThreads::Get().RunnersFor(nullptr).io->PostDelayedTask(
      [opened = opened_windows.load()] {
        if (opened == opened_windows) base::GiveMemoryBack();
      },
      kQuietTime);
}

// What the host calls with the proxy that it got at creation. Events come first, so tasks that
// their callbacks post, such as new metrics, are queued before the waiting tasks run.
void RunWaitingTasks(void* proxy) {
  glfwPollEvents();
  static_cast<EventLoopProxy*>(proxy)->RunWaitingTasks();
}

// Divides the width of the video mode by the width of the monitor in inches: 1920 across 508 mm is
// 1920 / 20 = 96. Without a monitor, a mode or a known physical width it is 160, which makes the
// factor in SendMetrics 1.
double ScreenCoordinatesPerInch() {
  constexpr double kUsual = 160, kMillimetresPerInch = 25.4;
  GLFWmonitor* monitor = glfwGetPrimaryMonitor();
  int width = 0, height = 0;
  if (monitor) glfwGetMonitorPhysicalSize(monitor, &width, &height);
  const GLFWvidmode* mode = monitor ? glfwGetVideoMode(monitor) : nullptr;
  return mode && width > 0 ? mode->width / (width / kMillimetresPerInch) : kUsual;
}

// Zero when there is no monitor or it tells no mode.
double DisplayRefreshRate() {
  GLFWmonitor* monitor = glfwGetPrimaryMonitor();
  const GLFWvidmode* mode = monitor ? glfwGetVideoMode(monitor) : nullptr;
  return mode ? mode->refreshRate : 0;
}

// Makes a window without decorations and fills it with a plain colour, so that it has something to
// show before the program's first frame. Null when GLFW can't make one.
GLFWwindow* CreateGlfwWindow(const FlutterDesktopWindowProperties& properties) {
  glfwWindowHint(GLFW_DECORATED, GLFW_FALSE);
  if (properties.prevent_resize) glfwWindowHint(GLFW_RESIZABLE, GLFW_FALSE);
  if (properties.hide_window) glfwWindowHint(GLFW_VISIBLE, GLFW_FALSE);
  GLFWwindow* window =
      glfwCreateWindow(properties.width, properties.height, properties.title, nullptr, nullptr);
  // Hints stay set for all later windows until they are reset, so this happens even when the
  // creation has failed.
  glfwDefaultWindowHints();
  if (!window) return nullptr;
  glfwMakeContextCurrent(window);
  glfwSwapInterval(0);  // the ticks are ours
  glClearColor(236 / 255.f, 239 / 255.f, 241 / 255.f, 0);
  glClear(GL_COLOR_BUFFER_BIT);
  glFlush();
  glfwSwapBuffers(window);
  // A context can be current on one thread only. It has to be released here before the raster
  // thread can take it.
  glfwMakeContextCurrent(nullptr);
  return window;
}

// ---- Size -----------------------------------------------------------------------------------

double PixelsPerScreenCoordinate(GLFWwindow* window) {
  // Only the widths count: 750 pixels across 375 screen coordinates give 2. While either width is
  // zero it is 1, which avoids a division by zero and input scaled to nothing.
  int pixels = 0, width = 0, height = 0;
  glfwGetFramebufferSize(window, &pixels, &height);
  glfwGetWindowSize(window, &width, &height);
  return width > 0 && pixels > 0 ? static_cast<double>(pixels) / width : 1;
}

// Sends the size and ratio as they are when the task runs, not as they were when it was posted. It
// also renews the stored scale that pointer events use.
void SendMetrics(FlutterDesktopWindow* window) {
  window->will_send_metrics = false;
  window->pixels_per_screen_coordinate = PixelsPerScreenCoordinate(window->glfw);
  int width = 0, height = 0;
  glfwGetFramebufferSize(window->glfw, &width, &height);
  double ratio = window->pixel_ratio_override;
  if (ratio <= 0) {
    // A monitor with 96 screen coordinates per inch and 2 pixels for each gives 2 * 96 / 160 =
    // 1.2. With 1 pixel for each it would be 0.6 and is raised to 1. An override isn't raised.
    ratio = window->pixels_per_screen_coordinate * ScreenCoordinatesPerInch() / 160;
    ratio = std::max(ratio, 1.0);
  }
  FlutterEngineSendWindowMetricsEvent(window->engine, {.device_pixel_ratio = ratio,
                                                       .physical_width = double(width),
                                                       .physical_height = double(height)});
}

// A host changes several things in one turn of its loop; the program hears of the last state alone,
// or its first frame would sometimes have another size than those that follow.
void SendMetricsLater(FlutterDesktopWindow* window) {
  // The queued task will read the newest state, so this change is already covered.
  if (std::exchange(window->will_send_metrics, true)) return;
  window->proxy->PostTask([window] { SendMetrics(window); });
}

// ---- The engine -----------------------------------------------------------------------------

FlutterDesktopWindow* Of(void* user_data) { return static_cast<FlutterDesktopWindow*>(user_data); }

// The lambdas capture nothing, as plain function pointers require. They get the window as the user
// data that is handed to FlutterEngineRun.
FlutterRendererConfig MakeRendererConfig() {
  FlutterRendererConfig config{.type = kOpenGL};
  config.open_gl.make_current = [](void* window) {
    glfwMakeContextCurrent(Of(window)->glfw);
    return true;
  };
  config.open_gl.clear_current = [](void*) {
    glfwMakeContextCurrent(nullptr);
    return true;
  };
  config.open_gl.present = [](void* window) {
    // After a swap the content of the back buffer is undefined, so while pixels are being read the
    // frame stays there.
    if (!Of(window)->is_being_read) glfwSwapBuffers(Of(window)->glfw);
    return true;
  };
  config.open_gl.is_visible = [](void* window) {
    // A hidden or minimised window counts as visible while it is read, or there would be no new
    // frame to read.
    return Of(window)->is_visible || Of(window)->is_being_read;
  };
  // Framebuffer 0 is the window's own.
  config.open_gl.fbo_callback = [](void*) { return 0u; };
  config.open_gl.gl_proc_resolver = [](void*, const char* name) {
    return reinterpret_cast<void*>(glfwGetProcAddress(name));
  };
  return config;
}

// Opens the program image, or returns null after writing the particular reason and then a common
// last line to standard error.
const vm::ProgramImage* LoadAotData(const std::string& path) {
  const vm::ProgramImage* image = nullptr;
  std::error_code error;
  if (path.empty()) {
    std::fputs("Attempted to load AOT data, but no aot_data_path was provided.\n", stderr);
  } else if (!std::filesystem::exists(path, error)) {
    std::fprintf(stderr, "Can't load AOT data from %s; no such file.\n", path.c_str());
  } else {
    char* reason = nullptr;
    image = Dart_OpenProgramImage(path.c_str(), &reason);
    if (!image) {
      std::fprintf(stderr, "Failed to load AOT data from: %s\n%s\n", path.c_str(),
                   reason ? reason : "");
      // The reason was allocated for the caller, who has to free it.
      std::free(reason);
    }
  }
  if (!image) std::fputs("Unable to start engine without AOT data.\n", stderr);
  return image;
}

// Declared early because the engine's arguments need it; it is defined beside the input functions,
// which it uses to answer.
void HandleMessage(std::unique_ptr<PlatformMessage> message, void* window);

// Checks the paths, gathers the arguments and starts the engine, which it stores in the window.
// The arguments point into the caller's strings and into vectors on this stack, so those must stay
// unchanged until FlutterEngineRun has returned. False means that the reason has been written to
// standard error.
bool RunFlutterEngineWithEntryArgv(FlutterDesktopWindow* window,
                                   const FlutterDesktopEngineProperties& properties,
                                   const std::vector<const char*>& entry_arguments) {
  const auto is_absolute = [](const std::string& path) { return path.starts_with('/'); };
  const std::string& library = properties.aot_library_path;
  // An empty library path passes here, so that LoadAotData can report it with its own message.
  if (!is_absolute(properties.assets_path) || (!library.empty() && !is_absolute(library))) {
    std::fputs("Unable to find executable location to resolve paths.\n", stderr);
    return false;
  }
  // Stands where a command line has the program's name, so that the switches begin at the second
  // place.
  std::vector<const char*> command_line = {"placeholder"};
  for (const std::string& one : properties.switches) command_line.push_back(one.c_str());

  FlutterCustomTaskRunners runners;
  runners.platform_task_runner = window->proxy.get();
  FlutterProjectArgs args;
  args.assets_path = properties.assets_path.c_str();
  args.command_line_argc = static_cast<int>(command_line.size());
  args.command_line_argv = command_line.data();
  args.custom_task_runners = &runners;
  args.dart_entrypoint_argc = static_cast<int>(entry_arguments.size());
  args.dart_entrypoint_argv = entry_arguments.data();
  args.display_refresh_rate = DisplayRefreshRate();
  args.platform_message_callback = HandleMessage;
  args.aot_data = LoadAotData(library);
  if (!args.aot_data) return false;

  const FlutterRendererConfig config = MakeRendererConfig();
  const FlutterEngineResult result = FlutterEngineRun(&config, &args, window, &window->engine);
  if (result != kSuccess) {
    std::fprintf(stderr, "Failed to start Flutter engine: error %d\n", result);
    return false;
  }
  return true;
}

}  // namespace

// ---- Windows --------------------------------------------------------------------------------

bool FlutterDesktopInit() {
  // GLFW accepts this callback before it is initialised, so a failure of glfwInit is logged too.
  glfwSetErrorCallback([](int error, const char* description) {
    TARNWELL_LOG(kWarning) << "GLFW error " << error << ": " << description;
  });
  if (!glfwInit()) return false;
  HandleDisplayErrors();
  // What programs print would be lost without anybody who hears it.
  if (!fml::GetEngineLogHandler()) {
    fml::SetEngineLogHandler([](int, const char*, const char* text) { std::fputs(text, stderr); });
  }
  return true;
}

// Has to be called before the first window is created: setting the runner starts no polling by
// itself, only a new window or a copied text does.
void FlutterDesktopSetHostRunner(base::RefPtr<base::TaskRunner> runner) {
  host_runner = std::move(runner);
}

FlutterDesktopWindow* FlutterDesktopCreateWindowWithEventLoopProxy(
    const FlutterDesktopWindowProperties& window_properties,
    const FlutterDesktopEngineProperties& engine_properties,
    const FlutterDesktopEventLoopProxy& event_loop_proxy,
    const std::vector<const char*>& entry_arguments, void** proxy,
    void (**run_waiting_tasks)(void* proxy)) {
  GLFWwindow* glfw = CreateGlfwWindow(window_properties);
  if (!glfw) return nullptr;
  // Owned by the caller from the return on, and given back through FlutterDesktopDestroyWindow.
  auto* window = new FlutterDesktopWindow;
  ++opened_windows;
  window->glfw = glfw;
  window->pixels_per_screen_coordinate = PixelsPerScreenCoordinate(glfw);
  window->proxy = base::MakeRefCounted<EventLoopProxy>(event_loop_proxy);
  window->is_visible = !window_properties.hide_window;
  *proxy = window->proxy.get();
  *run_waiting_tasks = RunWaitingTasks;
  // Listed before the engine starts, so that a failed start can be undone by the same function
  // that ends a running window.
  windows.push_back(window);
  if (!RunFlutterEngineWithEntryArgv(window, engine_properties, entry_arguments)) {
    FlutterDesktopDestroyWindow(window);
    return nullptr;
  }
  // The callbacks use the window's engine, so they are set only once it runs. They find the window
  // through this pointer, which therefore comes first.
  glfwSetWindowUserPointer(glfw, window);
  glfwSetFramebufferSizeCallback(glfw, [](GLFWwindow* resized, int, int) {
    SendMetricsLater(Of(glfwGetWindowUserPointer(resized)));
  });
  glfwSetWindowRefreshCallback(glfw, [](GLFWwindow* uncovered) {
    FlutterEngineScheduleRepaint(Of(glfwGetWindowUserPointer(uncovered))->engine);
  });
  glfwSetWindowIconifyCallback(glfw, [](GLFWwindow* changed, int is_minimised) {
    FlutterDesktopWindow* window = Of(glfwGetWindowUserPointer(changed));
    // Set before the repaint is asked for, so that the renderer already finds the new state when
    // it asks whether the window is visible.
    window->is_visible = !is_minimised;
    FlutterEngineScheduleRepaint(window->engine);
  });
  // A window that is never resized would otherwise never tell its size.
  SendMetricsLater(window);
  PollLater();
  return window;
}

// The order matters. The proxy is closed first, while the window that its tasks point to still
// exists. The engine shuts down before the GLFW window goes, because the renderer's callbacks use
// its context. Once the window is off the list, a delayed SendInput leaves it alone, and only then
// is it deleted.
void FlutterDesktopDestroyWindow(FlutterDesktopWindow* window) {
  window->proxy->Close();
  FlutterEngineShutdown(window->engine);
  std::erase(windows, window);
  glfwDestroyWindow(window->glfw);
  delete window;
  FreeMemoryLater();
}

double FlutterDesktopWindowGetScaleFactor(FlutterDesktopWindow* window) {
  // Asks GLFW anew, so it is right even before a queued SendMetrics has renewed the stored scale.
  return PixelsPerScreenCoordinate(window->glfw);
}

void FlutterDesktopWindowGetFrame(FlutterDesktopWindow* window, int* x, int* y, int* width,
                                  int* height) {
  glfwGetWindowPos(window->glfw, x, y);
  glfwGetWindowSize(window->glfw, width, height);
}

void FlutterDesktopWindowSetFrame(FlutterDesktopWindow* window, int x, int y, int width,
                                  int height) {
  glfwSetWindowPos(window->glfw, x, y);
  glfwSetWindowSize(window->glfw, width, height);
  SendMetricsLater(window);  // the event would come only with the next poll
}

void FlutterDesktopWindowSetPixelRatioOverride(FlutterDesktopWindow* window, double ratio) {
  window->pixel_ratio_override = ratio;
  SendMetricsLater(window);
}

// ---- Pixels ---------------------------------------------------------------------------------

void FlutterDesktopOnFrameRasterized(FlutterDesktopWindow* window,
                                     void (*callback)(const uint8_t*, size_t, void*),
                                     void* user_data) {
  FlutterEngineOnFrameRasterized(
      window->engine, [=](const uint8_t* pixels, size_t size, const ChangedPixels& changed) {
        // Points at the engine's argument, which FlutterDesktopChangedPixels hands out while the
        // callback runs. It isn't cleared afterwards, so it must not be used later.
        window->changed_pixels = &changed;
        callback(pixels, size, user_data);
      });
}

// Must not be called before the first frame has been told, for the pointer is null until then.
const ChangedPixels& FlutterDesktopChangedPixels(const FlutterDesktopWindow* window) {
  return *window->changed_pixels;
}

// Has a frame drawn but not swapped, then reads the back buffer on the raster thread while the
// calling thread waits. The wait is needed, since the task uses variables on this stack.
uint8_t* FlutterDesktopReadPixelsOnWindow(FlutterDesktopWindow* window) {
  constexpr int kWidth = 1600, kHeight = 1200;
  // 1600 * 1200 * 4 = 7,680,000 bytes. The empty parentheses set them to zero, which is what
  // remains beyond the window's edges.
  auto* pixels = new uint8_t[kWidth * kHeight * 4]();
  int width = 0, height = 0;
  // Asked here because GLFW allows this call on the main thread only.
  glfwGetFramebufferSize(window->glfw, &width, &height);
  window->is_being_read = true;
  FlutterEngineScheduleRepaint(window->engine);
  base::AutoResetWaitableEvent done;
  EngineThreads::Get().RunnersFor(nullptr).raster->PostTask([&] {
    glfwMakeContextCurrent(window->glfw);
    glReadBuffer(GL_BACK);
    // Keeps the rows 1600 pixels apart in memory even if the window is narrower. With 375 pixels
    // across, each row fills its first 1500 bytes and leaves the other 4900 at zero.
    glPixelStorei(GL_PACK_ROW_LENGTH, kWidth);
    glReadPixels(0, 0, std::min(width, kWidth), std::min(height, kHeight), GL_RGBA,
                 GL_UNSIGNED_BYTE, pixels);
    done.Signal();
  });
  done.Wait();
  // Frames are swapped again from here on, and the repaint brings a current one to the screen.
  window->is_being_read = false;
  FlutterEngineScheduleRepaint(window->engine);
  return pixels;
}

// ---- Input ----------------------------------------------------------------------------------

namespace {

// All input keeps its order: what comes behind a paste waits for its text, or it would go into the
// field that was touched meanwhile. The page goes on.
void SendInput(FlutterDesktopWindow* window) {
  constexpr std::chrono::milliseconds kInterval{1};
  // An entry is removed only after it has been sent. Input that arrives during the sending
  // therefore finds a queue that isn't empty, and is left to this loop.
  for (; !window->input.empty(); window->input.pop_front()) {
    auto& [send, paste] = window->input.front();
    std::optional<std::string> text = paste ? paste->Take() : "";
    // The text isn't there yet, so the paste stays in front and is tried again after the interval.
    // Without a host runner nobody could try again, so it is sent with an empty text.
    if (!text && host_runner) {
      return host_runner->PostDelayedTask(
          [window] {
            // The window may have been destroyed during the interval, so the pointer is looked up
            // before it is followed.
            if (std::ranges::find(windows, window) != windows.end()) SendInput(window);
          },
          kInterval);
    }
    send(text.value_or(""));
  }
}

void SendInput(FlutterDesktopWindow* window, Input input) {
  window->input.push_back(std::move(input));
  // More than one entry means that a loop or a delayed retry is already at work on the queue and
  // will reach this one in its turn.
  if (window->input.size() == 1) SendInput(window);
}

// Turns screen coordinates into pixels: at a scale of 2, x = 100 becomes 200, and scrolled
// distances grow likewise. The time is taken now, so an event that waits behind a paste keeps the
// moment at which it came.
void SendPointer(FlutterDesktopWindow* window, ::ui::PointerData event) {
  const double scale = window->pixels_per_screen_coordinate;
  event.time_micros = base::TimePoint::Now().nanoseconds() / 1000;
  for (double* length : {&event.x, &event.y, &event.scroll_delta_x, &event.scroll_delta_y}) {
    *length *= scale;
  }
  // The program has to know a pointer before it hears what that does.
  if (!std::exchange(window->is_pointer_added, true)) {
    ::ui::PointerData added = event;
    // The copy keeps the place and time of the first event but neither its signal nor its
    // scrolling, or a first turn of the wheel would scroll twice.
    added.phase = ::ui::PointerPhase::kAdd;
    added.signal = ::ui::PointerSignal::kNone;
    added.scroll_delta_x = added.scroll_delta_y = 0;
    SendInput(window, {[=](auto) { FlutterEngineSendPointerEvent(window->engine, {&added, 1}); }});
  }
  SendInput(window, {[=](auto) { FlutterEngineSendPointerEvent(window->engine, {&event, 1}); }});
}

void SendPointer(FlutterDesktopWindow* window, ::ui::PointerPhase phase, double x, double y) {
  SendPointer(window, {.phase = phase, .x = x, .y = y});
}

// Copies the bytes into the message, so the data need only live during the call. Null with size 0
// makes an empty message.
void SendMessage(FlutterDesktopWindow* window, const char* channel, const void* data, size_t size) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  FlutterEngineSendPlatformMessage(
      window->engine, std::make_unique<PlatformMessage>(
                          PlatformMessage{channel, std::vector<uint8_t>(bytes, bytes + size)}));
}

constexpr char kClipboardChannel[] = "tarnwell/clipboard";

// A program that copies something hears when it is there.
void HandleMessage(std::unique_ptr<PlatformMessage> message, void* window) {
  // The text is taken over first and the empty message sent back afterwards, since that message
  // tells the program that the text is there. Polling starts again in case it had stopped, so that
  // other programs can ask for the text.
  if (message->channel == kClipboardChannel && message->data) {
    CopyText({message->data->begin(), message->data->end()});
    has_filled_clipboard = true;
    PollLater();
    SendMessage(Of(window), kClipboardChannel, nullptr, 0);
  }
  // Messages on other channels get this empty answer too, so no sender that expects one is left
  // waiting.
  if (message->respond) message->respond(std::nullopt);
}

}  // namespace

void FlutterDesktopDispatchTouchStartEvent(FlutterDesktopWindow* window, double x, double y) {
  SendPointer(window, ::ui::PointerPhase::kDown, x, y);
}
void FlutterDesktopDispatchTouchMoveEvent(FlutterDesktopWindow* window, double x, double y) {
  SendPointer(window, ::ui::PointerPhase::kMove, x, y);
}
void FlutterDesktopDispatchTouchEndEvent(FlutterDesktopWindow* window, double x, double y) {
  SendPointer(window, ::ui::PointerPhase::kUp, x, y);
}
void FlutterDesktopDispatchTouchCancelEvent(FlutterDesktopWindow* window) {
  // A cancelled touch has no place of its own, so the event carries 0, 0.
  SendPointer(window, ::ui::PointerPhase::kCancel, 0, 0);
}
void FlutterDesktopDispatchTouchOverEvent(FlutterDesktopWindow* window, double x, double y) {
  SendPointer(window, ::ui::PointerPhase::kHover, x, y);
}
void FlutterDesktopDispatchWheelEvent(FlutterDesktopWindow* window, double x, double y, double dx,
                                      double dy) {
  // The wheel is a hovering pointer with a scroll signal, so it passes through the same scaling
  // and the same queue as touches.
  SendPointer(window, {.phase = ::ui::PointerPhase::kHover,
                       .signal = ::ui::PointerSignal::kScroll,
                       .x = x,
                       .y = y,
                       .scroll_delta_x = dx,
                       .scroll_delta_y = dy});
}

// Sends the character as UTF-8: U+00E9 becomes the two bytes C3 A9. The lambda holds its own copy
// of the text, for it may wait behind a paste.
void FlutterDesktopDispatchCharEvent(FlutterDesktopWindow* window, uint32_t code_point) {
  std::string text;
  icu::UnicodeString(static_cast<UChar32>(code_point)).toUTF8String(text);
  SendInput(window,
            {[=](auto) { SendMessage(window, "flutter/textinput", text.data(), text.size()); }});
}

void FlutterDesktopDispatchKeyboardEvent(FlutterDesktopWindow* window, int key, int scancode,
                                         int action, int mods) {
  const ::ui::KeyData data{key, scancode, action, mods};
  // The message is the plain bytes of KeyData, so whoever reads it depends on the layout of that
  // struct.
  SendInput(window, {[=](auto) { SendMessage(window, "flutter/keyevent", &data, sizeof(data)); }});
  // Control and V pastes on the press and on each repeat, but not on the release. The key event is
  // queued first, then the paste, and whatever is typed next waits until the text has come.
  if (key == GLFW_KEY_V && (mods & GLFW_MOD_CONTROL) && action != GLFW_RELEASE) {
    const auto paste = [=](std::string_view text) {
      SendMessage(window, "tarnwell/paste", text.data(), text.size());
    };
    SendInput(window, {paste, CopiedText()});
  }
}

// ---- The end --------------------------------------------------------------------------------

void FlutterDesktopEndThreads(base::Closure ended) { EngineThreads::End(std::move(ended)); }

// Ends the engine's threads before GLFW, whose contexts their tasks may use. Without the runner
// PollLater posts nothing more.
void FlutterDesktopTerminate() {
  EngineThreads::Terminate();
  host_runner = nullptr;
  glfwTerminate();
}

}  // namespace engine
