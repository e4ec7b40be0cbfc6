/*
 * Starts the program in a window and passes on to that window what the UI engine reports.
 * DescribeProgram has to come first, since it fills the references through which the rest reaches
 * its statics. Main then stores the runtime holder and a new Window in them and either runs the
 * application at once or, as the first, sets up the host's side and leaves the running to the slot
 * that DeclareApp connects to Run. After that the hooks unpack their arguments and call
 * Window::Current(); those for metrics, pointers and messages settle it at the end.
 */
#include "framework/app.h"

#include <cstdlib>
#include <string>

#include "engine/ui/include/ui_library.h"
#include "framework/input/pointers.h"
#include "framework/log.h"
#include "framework/slots.h"
#include "framework/window.h"

// How the program starts, and what the UI engine calls.
//
// The host's thread may be blocked while `main` runs, so nothing here waits for a resource.
namespace framework {

// Takes over the object and ties it to a new heap object; an empty pointer gives an empty Value.
vm::Value ToHeap(std::unique_ptr<vm::NativeObject> object) {
  return object ? app::object.New(std::move(object)) : vm::Value();
}

void LogFailure(std::string_view message, const std::source_location& place) {
  std::string text = place.file_name();
  text += '(' + std::to_string(place.line()) + "): ";
  text += message;
  vm::CallHandler(LogError, Utf8("framework"), Utf8(text));
}

namespace {

// The arguments of `main`, all of them texts.
enum Entry : size_t { kWindowId, kHolder, kWidth, kHeight, kIsFirst, kAddonPath, kEntryCount };

// The inverse of what Main does, which keeps the address as an integer in the static field. Main
// has to have run that far before.
RuntimeHolder* Holder() {
  return reinterpret_cast<RuntimeHolder*>(vm::ToInteger(app::holder.GetStatic()));
}

void Run() {
  Window& window = Window::Current();
  window.RunApplication(vm::CallHandler(ShareRuntimeFromRuntimeShell, Holder(),
                                        vm::HandleOf(window.heap_object()), Utf8("app")));
}

vm::Value Main(const vm::Arguments& arguments) {
  const vm::Value entries = arguments[0];
  // kEntryCount is 6, one more than the last index, so every ListAt below is in range; further
  // entries are ignored.
  if (vm::ListLength(entries) < kEntryCount) vm::ThrowError("The host gave too few arguments.");
  const auto number = [&](Entry entry) {
    // Unsigned, so that an address with the top bit set isn't cut off at the largest int64; the
    // cast for the holder keeps its bits. A text that doesn't start with a number gives 0.
    return std::strtoull(vm::ToUtf8(vm::ListAt(entries, entry)).c_str(), nullptr, 10);
  };
  const bool is_first = number(kIsFirst) == 1;
  app::holder.SetStatic(vm::NewInteger(static_cast<int64_t>(number(kHolder))));
  app::window.SetStatic(ToHeap(std::make_unique<Window>(static_cast<int32_t>(number(kWindowId)))));
  Window::Current().MakePages();
  if (!is_first) {
    Run();
  } else {
    vm::CallHandler(InitDartAPIDLTarnwell, vm::CallHandler(Dart_GetApiData));
    vm::CallHandler(SetCurrentDartIsolate, Holder());
    vm::CallHandler(InitializeUITaskRunner, Holder());
    // In this order, or the application never starts.
    vm::CallHandler(RuntimeHolderSetFfiTable, Holder(), Slots::All().MakeTable());
    vm::CallHandler(NotifyFlutterReady, Holder());
  }
  return vm::Value();
}

// ---- Hooks. The first argument is the application's number. ---------------------------------

vm::Value OnBeginFrame(const vm::Arguments& arguments) {
  Window& window = Window::Current();
  window.set_application(vm::ToInteger(arguments[0]));
  window.BeginFrame(TimePoint() + std::chrono::microseconds(vm::ToInteger(arguments[1])));
  return vm::Value();
}

vm::Value OnDrawFrame(const vm::Arguments&) {
  Window::Current().DrawFrame();
  return vm::Value();
}

vm::Value OnMetrics(const vm::Arguments& arguments) {
  // The paddings follow the height in the order top, right, bottom, left, while the initializer
  // below starts with the left.
  enum { kPaddingTop = ui::Metric::kHeight + 1, kPaddingRight, kPaddingBottom, kPaddingLeft };
  const double ratio = vm::ToDouble(arguments[ui::Metric::kPixelRatio]);
  // Written this way round, the test also turns away NaN. Nothing may be divided by such a ratio,
  // so the old metrics stay. With a ratio of 2, a width of 750 becomes 375 points.
  if (!(ratio > 0)) return vm::Value();
  const auto points = [&](int index) {
    return static_cast<float>(vm::ToDouble(arguments[index]) / ratio);
  };
  Window& window = Window::Current();
  window.set_application(vm::ToInteger(arguments[ui::Metric::kApplication]));
  window.SetMetrics({ratio,
                     {points(ui::Metric::kWidth), points(ui::Metric::kHeight)},
                     {.left = points(kPaddingLeft),
                      .top = points(kPaddingTop),
                      .right = points(kPaddingRight),
                      .bottom = points(kPaddingBottom)}});
  window.Settle();
  return vm::Value();
}

vm::Value OnPointers(const vm::Arguments& arguments) {
  const auto bytes = vm::BytesOf(arguments[1]);
  // Only whole events count: the division drops a rest at the end, and the copy makes the
  // alignment of the bytes irrelevant.
  std::vector<ui::PointerData> events(bytes.size() / sizeof(ui::PointerData));
  std::memcpy(events.data(), bytes.data(), events.size() * sizeof(ui::PointerData));
  Window& window = Window::Current();
  for (const ui::PointerData& event : events) window.pointers().Handle(event);
  window.Settle();
  return vm::Value();
}

// From the keyboard: finished characters and pastes, keys, and what an input method is composing.
vm::Value OnPlatformMessage(const vm::Arguments& arguments) {
  const std::string channel = vm::ToUtf8(arguments[1]);
  // A message without data has an empty text and is too short for a key.
  const auto bytes = arguments[2].IsNull() ? std::span<uint8_t>() : vm::BytesOf(arguments[2]);
  const std::string text(bytes.begin(), bytes.end());
  Window& window = Window::Current();
  if (channel == "flutter/textinput") {
    window.focus().Type(text);
  } else if (channel == "tarnwell/paste") {
    window.focus().Paste(text);
  } else if (channel == "tarnwell/clipboard") {
    window.focus().CopyArrived();
  } else if (channel == "tarnwell/composing") {
    window.focus().Compose(text);
  } else if (channel == "flutter/keyevent" && bytes.size() >= sizeof(ui::KeyData)) {
    ui::KeyData key;
    std::memcpy(&key, bytes.data(), sizeof(key));
    window.focus().Press(key);
  }
  window.Settle();
  return vm::Value();
}

vm::Value OnTimings(const vm::Arguments& arguments) {
  const auto bytes = vm::BytesOf(arguments[1]);
  // Only the first timing is read, and data too short for one is ignored.
  if (bytes.size() < sizeof(ui::FrameTiming)) return vm::Value();
  ui::FrameTiming timing;
  std::memcpy(&timing, bytes.data(), sizeof(timing));
  Window::Current().ReportTimings(timing);
  return vm::Value();
}

}  // namespace

void DeclareApp(Slots& slots) {
  // For the first application this is how Run is reached, since Main returned without calling it.
  slots.On<Slot::kRunApplication, Run>();
  slots.On<Slot::kKeyboardStatusChanged, [](int32_t, double end_height) {
    Window::Current().focus().KeyboardStatusChanged(end_height);
  }>();
  slots.On<Slot::kShutdownWindow, [] { Window::Current().ShutDown(); }>();
}

}  // namespace framework

void DescribeProgram(vm::ProgramImage& b) {
  using namespace framework;
  vm::LibraryDeclaration& library = b.Library("package:app/main.dart");
  app::object = library.Class("Object").StandsForObjects();
  app::window = library.Variable("window", b.Any());
  app::holder = library.Variable("holder", b.Any());
  library.Function("main", b.Returns(b.Any()).Takes({b.List()}), Main, vm::kPatchable);
  DeclareFontLibrary(b, library);
  ui::DeclareUiLibrary(b, {.begin_frame = OnBeginFrame,
                           .draw_frame = OnDrawFrame,
                           .dispatch_pointer_data_packet = OnPointers,
                           .update_window_metrics = OnMetrics,
                           .report_timings = OnTimings,
                           .dispatch_platform_message = OnPlatformMessage});
}
