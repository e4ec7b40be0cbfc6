// A program that moves a red square by ten pixels in each frame. The square is green while a
// pointer is down. It prints its entry arguments, what it hears of its window and the pointer, and,
// when the first argument is "trace", the steps of its frames.
#include <string>

#include "engine/ui/include/ui_library.h"

namespace {

// Of each isolate.
vm::FieldRef frames, is_pointer_down, is_tracing, kept;
vm::ClassRef thing;
// DescribeProgram sets this, and it must have done so before BeginFrame makes a closure of it.
vm::FunctionRef microtask;

void Print(const std::string& text) { ui::DartRuntimeHooks_Logger_PrintString(text); }

// Of two things one is let go of.
void CheckLeaks() {
  ui::DartRuntimeHooks_CheckObjectLeak(thing.New(), 1);
  // The static keeps this object reachable, while nothing here holds the first one once its call
  // returns.
  kept.SetStatic(thing.New());
  ui::DartRuntimeHooks_CheckObjectLeak(kept.GetStatic(), 100);
}

vm::Value Main(const vm::Arguments& arguments) {
  // Each argument is added after a space, so the list ["trace", "x"] gives "main trace x". The
  // tests below compare this joined text and not the single arguments.
  std::string text = "main";
  const size_t count = vm::ListLength(arguments[0]);
  for (size_t i = 0; i < count; ++i)
    text.append(" ").append(vm::ToUtf8(vm::ListAt(arguments[0], i)));
  // DrawFrame and BeginFrame read this in each frame. As a prefix is compared, further arguments
  // after "trace" don't turn it off.
  is_tracing.SetStatic(vm::Value::Boolean(text.starts_with("main trace")));
  const std::string kWait = "main wait ";
  if (text.starts_with(kWait)) {
    // The rest of the text is the decimal address of a function in this process that takes and
    // returns nothing. The prefix has ten characters, so "main wait 4096" leaves "4096".
    // std::stoull throws when no digits follow.
    const auto wait = reinterpret_cast<void (*)()>(std::stoull(text.substr(kWait.size())));
    vm::CallHandler(wait);
  }
  // Here the whole text must match, so one more argument keeps the check from running.
  if (text == "main leak") CheckLeaks();
  Print(text);
  return {};
}

vm::Value OnObjectLeaked(const vm::Arguments& arguments) {
  Print("leaked " + std::string(thing.IsInstance(arguments[0]) ? "thing" : "another") + " by " +
        vm::ToUtf8(vm::ListAt(arguments[1], 0)) + " after " +
        std::to_string(vm::ToInteger(arguments[4])));
  return {};
}

vm::Value UpdateWindowMetrics(const vm::Arguments& arguments) {
  // The cast drops the fraction, which keeps the output short: a pixel ratio of 1.5 is printed as
  // 1.
  const auto number = [&](ui::Metric::Index index) {
    return std::to_string(static_cast<int>(vm::ToDouble(arguments[index])));
  };
  Print("size " + number(ui::Metric::kWidth) + " " + number(ui::Metric::kHeight) + " " +
        number(ui::Metric::kPixelRatio));
  return {};
}

vm::Value DispatchPointers(const vm::Arguments& arguments) {
  const auto bytes = vm::BytesOf(arguments[1]);
  const auto* events = reinterpret_cast<const ui::PointerData*>(bytes.data());
  // The packet is an array of PointerData laid end to end. The division rounds down, so an
  // incomplete event at the end is ignored.
  for (const ui::PointerData& event : std::span(events, bytes.size() / sizeof(*events))) {
    // Other phases leave the state as it is. DrawFrame sees just the last state, so a press and
    // release within one packet never turn the square green.
    if (event.phase == ui::PointerPhase::kDown) is_pointer_down.SetStatic(vm::Value::Boolean(true));
    if (event.phase == ui::PointerPhase::kUp) is_pointer_down.SetStatic(vm::Value::Boolean(false));
    Print("pointer " + std::to_string(static_cast<int>(event.phase)) + " " +
          std::to_string(static_cast<int>(event.device)) + " " +
          std::to_string(static_cast<int>(event.x)) + " " +
          std::to_string(static_cast<int>(event.y)));
  }
  return {};
}

// A message on the channel "answer N" is the answer to the first message that application N has
// got. One on "send X" is sent on, on the channel X.
vm::Value DispatchPlatformMessage(const vm::Arguments& arguments) {
  const std::string channel = vm::ToUtf8(arguments[1]);
  Print("message " + channel + " " + std::to_string(vm::ToInteger(arguments[0])) + " " +
        std::to_string(vm::ToInteger(arguments[3])));
  const std::string kAnswer = "answer ";
  if (channel.starts_with(kAnswer)) {
    // With "answer 2" the seven characters of the prefix are cut off and application 2 gets the
    // bytes of this message as its answer. std::stoi throws when no number follows.
    ui::PlatformConfigurationNativeApi_RespondToPlatformMessage(
        std::stoi(channel.substr(kAnswer.size())), 1, arguments[2]);
  }
  const std::string kSend = "send ";
  if (channel.starts_with(kSend)) {
    // "send echo" passes the same bytes on to the channel "echo", in the name of the application
    // that got them.
    ui::PlatformConfigurationNativeApi_SendPlatformMessage(
        vm::ToInteger(arguments[0]), channel.substr(kSend.size()), vm::Value(), arguments[2]);
  }
  return {};
}

vm::Value BeginFrame(const vm::Arguments& arguments) {
  // Without tracing a frame begins with no output and no microtask.
  if (!vm::ToBoolean(is_tracing.GetStatic())) return {};
  Print("begin " + std::to_string(vm::ToInteger(arguments[1])));
  // The line that Microtask prints shows where among the steps of the frame the microtasks run.
  ui::DartRuntimeHooks_ScheduleMicrotask(microtask.Closure());
  return {};
}

vm::Value Microtask(const vm::Arguments&) {
  Print("microtask");
  return {};
}

vm::Value DrawFrame(const vm::Arguments& arguments) {
  const int64_t application = vm::ToInteger(arguments[0]);
  if (vm::ToBoolean(is_tracing.GetStatic())) Print("draw");
  // The count is read before it is raised, so the first frame draws at 0 and the fourth at 30. It
  // is one static, so applications that share an isolate would move the square together.
  const double x = 10.0 * vm::ToInteger(frames.GetStatic());
  frames.SetStatic(vm::NewInteger(vm::ToInteger(frames.GetStatic()) + 1));

  const auto recorder = ui::Make<ui::PictureRecorder>();
  // The canvas records into the recorder, so the recorder is created first. The picture has its
  // content only after endRecording, which therefore has to precede addPicture.
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  // Squares of the first thousand frames lie within these bounds: the last of them reaches from
  // 9990 to 10000.
  ui::Canvas_Create(canvas, recorder, {0, 0, 1e4, 1e4});
  // Each picture covers its ground with white, so no square of an earlier frame shows through.
  ui::Canvas_drawColor(canvas, 0xFFFFFFFF, engine::DlBlendMode::kSrc);
  const bool is_green = vm::ToBoolean(is_pointer_down.GetStatic());
  ui::Canvas_drawRect(canvas, {x, 0, x + 10, 10}, {.color = is_green ? 0xFF00FF00 : 0xFFFF0000});
  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);

  const auto builder = ui::Make<ui::SceneBuilder>();
  ui::SceneBuilder_Create(builder);
  ui::SceneBuilder_addPicture(builder, {0, 0}, picture);
  const auto scene = ui::Make<ui::Scene>();
  ui::SceneBuilder_build(builder, application, scene);
  ui::PlatformConfigurationNativeApi_Render(application, scene);
  // Each frame asks for the next, which keeps the square moving without any input. Main asks for
  // none, so the first request has to come from elsewhere.
  ui::PlatformConfigurationNativeApi_ScheduleFrame(application);
  return {};
}

}  // namespace

// Declares the program's library and fills the references at the top, which the functions above
// use without a check. It must therefore run before any of them. Main and Microtask are declared
// as functions of the library, while the other handlers are handed to the UI library as its hooks.
void DescribeProgram(vm::ProgramImage& b) {
  vm::LibraryDeclaration& app = b.Library("package:app/main.dart");
  app.Function("main", b.Returns(b.Any()).Takes({b.List()}), Main, vm::kPatchable);
  microtask = app.Function("microtask", b.Returns(b.Any()), Microtask, vm::kPatchable);
  // Both flags start as false, so the square is red until a pointer goes down.
  const vm::CompiledCode no = [](const vm::Arguments&) { return vm::Value::Boolean(false); };
  frames = app.Variable("frames", b.Int(), [](const vm::Arguments&) { return vm::NewInteger(0); });
  is_pointer_down = app.Variable("isPointerDown", b.Bool(), no);
  is_tracing = app.Variable("isTracing", b.Bool(), no);
  kept = app.Variable("kept", b.Any());
  thing = app.Class("Thing");
  ui::DeclareUiLibrary(b, {.begin_frame = BeginFrame,
                           .draw_frame = DrawFrame,
                           .dispatch_pointer_data_packet = DispatchPointers,
                           .update_window_metrics = UpdateWindowMetrics,
                           .dispatch_platform_message = DispatchPlatformMessage,
                           .on_object_leaked = OnObjectLeaked});
}
