// The engine's UI library as a program uses it, beside the image builder. Each row of natives.inc
// is an object to call:
//
//   void DescribeProgram(vm::ProgramImage& b) {
//     auto signature = b.Returns(b.Any()).Takes({b.List()});
//     b.Library("package:app/main.dart").Function("main", signature, Main);
//     ui::DeclareUiLibrary(b, {.begin_frame = OnBeginFrame, .draw_frame = OnDrawFrame});
//   }
//
//   const auto recorder = ui::Make<ui::PictureRecorder>();
//   ui::PictureRecorder_Create(recorder);
//   const auto canvas = ui::Make<ui::Canvas>();
//   ui::Canvas_Create(canvas, recorder, {0, 0, 100, 100});
//   ui::Canvas_drawRect(canvas, {10, 10, 20, 20}, {.color = 0xFFFF0000});
//
// The program's own library comes first, for the first one is the root library. All isolates of a
// group share the C++ globals of the image: what belongs to one window lies in static fields of the
// program or in objects. Programs are built with hidden visibility, or the loader would merge the
// references below with those of another program.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <ranges>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "engine/display_list/dl_paint.h"
#include "engine/ui/include/ui_data.h"
#include "engine/vm/include/program_image.h"

namespace ui {

// ---- What the words of a row stand for ------------------------------------------------------

// An instance or null, kept by a handle, for a native may collect garbage. It ends with the running
// function: what has to last goes into a field, as its value().
class Object {
 public:
  Object() = default;
  Object(vm::Value instance) : handle_(vm::HandleOf(instance)) {}
  vm::Value value() const { return vm::ValueOf(handle_); }

 private:
  Dart_Handle handle_ = nullptr;
};

template <typename Class>
class Ref : public Object {
  using Object::Object;
};
// An instance that no object of the engine belongs to yet.
template <typename Class>
class New : public Ref<Class> {
  using Ref<Class>::Ref;
};
template <typename Class>
New<Class> Make() {
  return Class::klass.New();
}

template <typename T>
constexpr Dart_TypedDataType kTypedDataType = [] {
  if constexpr (std::is_same_v<T, float>) return kDartFloat32;
  if constexpr (std::is_same_v<T, double>) return kDartFloat64;
  if constexpr (std::is_same_v<T, uint8_t>) return kDartUint8;
  if constexpr (std::is_same_v<T, uint16_t>) return kDartUint16;
  if constexpr (std::is_same_v<T, uint32_t>) return kDartUint32;
}();

template <typename T>
vm::Value NewTypedData(std::span<const T> elements) {
  const auto bytes = std::as_bytes(elements);
  return vm::NewTypedData(kTypedDataType<T>,
                          {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

// Typed data that is there already, a copy of the given elements, or nothing.
template <typename T>
class Span : public Object {
 public:
  using Object::Object;
  template <std::ranges::contiguous_range Elements>
  Span(const Elements& elements) : Object(NewTypedData(std::span<const T>(elements))) {}
  Span(std::initializer_list<T> elements)
      : Object(NewTypedData(std::span<const T>(elements.begin(), elements.size()))) {}
};

struct Point {
  double x = 0;
  double y = 0;
};
struct Rect {
  double left = 0;
  double top = 0;
  double right = 0;
  double bottom = 0;
};
using RRect = engine::RRect;
using Matrix = std::optional<tarnwell::TransformationMatrix>;
using Colors = engine::ColorStops;
using TextStyle = engine::TextStyle;
using ParagraphStyle = engine::ParagraphStyle;

// How something is drawn; the members are those of engine::DlPaint.
struct Paint {
  uint32_t color = 0xFF000000;
  engine::DlBlendMode blend_mode = engine::DlBlendMode::kSrcOver;
  engine::DlDrawStyle style = engine::DlDrawStyle::kFill;
  engine::DlStrokeCap stroke_cap = engine::DlStrokeCap::kButt;
  engine::DlStrokeJoin stroke_join = engine::DlStrokeJoin::kMiter;
  bool anti_alias = true;
  float stroke_width = 0;
  float stroke_miter = 4;
  engine::MaskBlur mask_blur = {};
  engine::ImageQuality quality = engine::ImageQuality::kNearest;  // of an image in the shader
  bool invert_colors = false;
  Object shader = {};  // a Gradient or an ImageShader
  Ref<struct ColorFilter> color_filter = {};
  Ref<struct ImageFilter> image_filter = {};
};

using Text = std::string;
using Texts = std::vector<std::string>;
using Numbers = std::vector<double>;
using Closure = vm::Value;
using Any = vm::Value;
using App = int64_t;  // an application's number, the first argument of every hook

// `int` in a row: a number, or one of the engine's enumerations.
struct Integer {
  template <typename T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) Integer(T number)
      : value(static_cast<int64_t>(number)) {}
  int64_t value;
};

// ---- Calling --------------------------------------------------------------------------------

// How many arguments of the machine's a word takes.
template <typename Word>
constexpr int kSlots = 1;
template <>
inline constexpr int kSlots<Point> = 2;
template <>
inline constexpr int kSlots<Rect> = 4;
template <>
inline constexpr int kSlots<Paint> = 2;
template <>
inline constexpr int kSlots<Colors> = 3;

// Puts the arguments of a call in a row. Nothing here collects garbage.
class Slots {
 public:
  explicit Slots(vm::Value* next) : next_(next) {}

  void Put(vm::Value value) { *next_++ = value; }
  void Put(const Object& object) { Put(object.value()); }
  void Put(bool value) { Put(vm::Value::Boolean(value)); }
  void Put(double value) { Put(vm::NewDouble(value)); }
  void Put(Integer integer) { Put(vm::NewInteger(integer.value)); }
  void Put(std::string_view text) { Put(vm::NewString(text)); }
  void Put(const Texts& texts) {
    const vm::Value list = vm::NewList({});
    for (const std::string& text : texts) vm::ListAdd(list, vm::NewString(text));
    Put(list);
  }
  void Put(const Point& point) {
    Put(point.x);
    Put(point.y);
  }
  void Put(const Rect& rect) {
    Put(rect.left);
    Put(rect.top);
    Put(rect.right);
    Put(rect.bottom);
  }
  void Put(const RRect& rrect) {
    static_assert(sizeof(RRect) == 12 * sizeof(float));
    Put(NewTypedData(std::span(&rrect.rect.left, 12)));
  }
  void Put(const Matrix& matrix) {
    Put(matrix ? NewTypedData(std::span(&matrix->m[0][0], 16)) : vm::Value());
  }
  void Put(const Colors& stops) {
    Put(NewTypedData(std::span(stops.colors)));
    Put(stops.places.empty() ? vm::Value() : NewTypedData(std::span(stops.places)));
    Put(Integer(stops.tile_mode));
  }
  void Put(const Paint& paint);
  void Put(const TextStyle& style) { PutRecord(style); }
  void Put(const ParagraphStyle& style) { PutRecord(style); }

 private:
  template <typename Record>
  void PutRecord(const Record& record) {
    RecordWriter writer;
    writer.Write(record);
    Put(NewTypedData(writer.bytes()));
  }

  vm::Value* next_;
};

// Zero means the default, so what differs from it remains.
inline void Slots::Put(const Paint& paint) {
  using Words = engine::PaintWords;
  const Paint usual;
  std::array<uint32_t, Words::kCount> words{};
  const auto choice = [&](Words::Index index, auto value, auto usual_value) {
    words[index] = static_cast<uint32_t>(value) ^ static_cast<uint32_t>(usual_value);
  };
  const auto number = [&](Words::Index index, float value, float usual_value) {
    words[index] = std::bit_cast<uint32_t>(value) ^ std::bit_cast<uint32_t>(usual_value);
  };
  words[Words::kNoAntiAlias] = !paint.anti_alias;
  choice(Words::kColor, paint.color, usual.color);
  choice(Words::kBlendMode, paint.blend_mode, usual.blend_mode);
  choice(Words::kStyle, paint.style, usual.style);
  number(Words::kStrokeWidth, paint.stroke_width, usual.stroke_width);
  choice(Words::kStrokeCap, paint.stroke_cap, usual.stroke_cap);
  choice(Words::kStrokeJoin, paint.stroke_join, usual.stroke_join);
  number(Words::kStrokeMiter, paint.stroke_miter, usual.stroke_miter);
  choice(Words::kQuality, paint.quality, usual.quality);
  if (paint.mask_blur.sigma > 0) {
    words[Words::kHasMaskBlur] = 1;
    choice(Words::kMaskBlurPart, paint.mask_blur.part, usual.mask_blur.part);
    number(Words::kMaskBlurSigma, paint.mask_blur.sigma, usual.mask_blur.sigma);
  }
  words[Words::kInvertColors] = paint.invert_colors;

  const vm::Value objects[] = {paint.shader.value(), paint.color_filter.value(),
                               paint.image_filter.value()};
  const bool has_objects = !objects[0].IsNull() || !objects[1].IsNull() || !objects[2].IsNull();
  Put(has_objects ? vm::NewList(objects) : vm::Value());
  Put(NewTypedData(std::span<const uint32_t>(words)));
}

template <typename Result>
Result ReadResult(vm::Value value) {
  if constexpr (std::is_same_v<Result, vm::Value>) {
    return value;
  } else if constexpr (std::is_same_v<Result, bool>) {
    return vm::ToBoolean(value);
  } else if constexpr (std::is_same_v<Result, int64_t>) {
    return vm::ToInteger(value);
  } else if constexpr (std::is_same_v<Result, double>) {
    return vm::ToDouble(value);
  } else if constexpr (std::is_same_v<Result, Text>) {
    return vm::ToUtf8(value);
  } else if constexpr (std::is_same_v<Result, Texts>) {
    Texts texts(vm::ListLength(value));
    for (size_t i = 0; i < texts.size(); ++i) texts[i] = vm::ToUtf8(vm::ListAt(value, i));
    return texts;
  } else if constexpr (std::is_same_v<Result, Numbers>) {
    const auto bytes = vm::BytesOf(value);
    const auto* numbers = reinterpret_cast<const double*>(bytes.data());
    return Numbers(numbers, numbers + bytes.size() / sizeof(double));
  }
}

template <typename Row>
class Native;

template <typename Result, typename... Words>
class Native<Result(Words...)> {
  template <typename Word>
  using Given = std::conditional_t<
      std::is_same_v<Word, int> || std::is_same_v<Word, App>, Integer,
      std::conditional_t<std::is_same_v<Word, Text>, std::string_view, const Word&>>;
  static constexpr int kCount = (kSlots<Words> + ... + 0);

 public:
  auto operator()(Given<Words>... arguments) const {
    vm::Value values[kCount + 1];
    Slots slots(values);
    (slots.Put(arguments), ...);
    const vm::Value result = vm::CallFunction(function_.reference, {values, size_t{kCount}});
    if constexpr (!std::is_void_v<Result>) {
      return ReadResult<std::conditional_t<std::is_same_v<Result, int>, int64_t, Result>>(result);
    }
  }

  void Declare(vm::LibraryDeclaration& library, std::string name, std::string native_name) {
    const std::vector<vm::Type> any(kCount, vm::ProgramImage::Any());
    function_ =
        library.Native(std::move(name), {vm::ProgramImage::Any(), any}, std::move(native_name));
  }

 private:
  vm::FunctionRef function_;
};

// ---- The rows -------------------------------------------------------------------------------

#define CLASS(name)                   \
  struct name {                       \
    static inline vm::ClassRef klass; \
  };
#define NATIVE(...)
#define UNAVAILABLE(...)
#include "engine/ui/include/natives.inc"
#undef CLASS
#undef NATIVE
#undef UNAVAILABLE

#define CLASS(name)
#define NATIVE(owner, name, result, words) inline Native<result words> owner##_##name;
#define UNAVAILABLE(owner, name) inline Native<void()> owner##_##name;
#include "engine/ui/include/natives.inc"
#undef CLASS
#undef NATIVE
#undef UNAVAILABLE

// ---- The library ----------------------------------------------------------------------------

// What the engine calls. The first argument is the application's number, but for on_error,
// update_displays and on_object_leaked. Hooks that aren't given do nothing.
struct Hooks {
  vm::CompiledCode begin_frame = nullptr;  // target time in microseconds, frame number
  vm::CompiledCode draw_frame = nullptr;
  vm::CompiledCode dispatch_pointer_data_packet = nullptr;  // typed data with PointerData
  // As Metric has it.
  vm::CompiledCode update_window_metrics = nullptr;
  vm::CompiledCode report_timings = nullptr;             // typed data with FrameTiming
  vm::CompiledCode report_frame_rasterized = nullptr;    // number of the frame
  vm::CompiledCode dispatch_platform_message = nullptr;  // channel, bytes or null, response
  vm::CompiledCode on_error = nullptr;  // exception, stack trace; true: it has been dealt with
  vm::CompiledCode update_displays = nullptr;
  vm::CompiledCode update_locales = nullptr;
  vm::CompiledCode update_user_settings_data = nullptr;
  vm::CompiledCode update_initial_lifecycle_state = nullptr;
  vm::CompiledCode update_semantics_enabled = nullptr;
  vm::CompiledCode update_accessibility_features = nullptr;
  vm::CompiledCode dispatch_semantics_action = nullptr;
  vm::CompiledCode report_slow_runner_stack = nullptr;
  // Object, what keeps it alive, milliseconds of the collection, of the search, of the whole check.
  vm::CompiledCode on_object_leaked = nullptr;
};

inline vm::FunctionRef start_main_isolate;

// "dart:ui" with the natives and the hooks, and of "dart:isolate" what starts a program. All hooks
// can be replaced by an update.
inline void DeclareUiLibrary(vm::ProgramImage& b, const Hooks& hooks) {
  vm::LibraryDeclaration& library = b.Library("dart:ui");
#define CLASS(name) name::klass = library.Class(#name).NativeFields(1);
#define NATIVE(owner, name, result, words) \
  owner##_##name.Declare(library, #owner "_" #name, #owner "::" #name);
#define UNAVAILABLE(owner, name) NATIVE(owner, name, , )
#include "engine/ui/include/natives.inc"
#undef CLASS
#undef NATIVE
#undef UNAVAILABLE

  const auto takes = [&](size_t count) {
    return b.Returns(b.Any()).Takes(std::vector<vm::Type>(count, b.Any()));
  };
  const struct {
    const char* name;
    size_t argument_count;
    vm::CompiledCode code;
  } rows[] = {
      {"_onError", 2, hooks.on_error},
      {"_updateDisplays", 5, hooks.update_displays},
      {"_updateLocales", 2, hooks.update_locales},
      {"_updateUserSettingsData", 2, hooks.update_user_settings_data},
      {"_updateInitialLifecycleState", 2, hooks.update_initial_lifecycle_state},
      {"_updateSemanticsEnabled", 2, hooks.update_semantics_enabled},
      {"_updateAccessibilityFeatures", 2, hooks.update_accessibility_features},
      {"_dispatchPlatformMessage", 4, hooks.dispatch_platform_message},
      {"_dispatchPointerDataPacket", 2, hooks.dispatch_pointer_data_packet},
      {"_dispatchSemanticsAction", 4, hooks.dispatch_semantics_action},
      {"_beginFrame", 3, hooks.begin_frame},
      {"_drawFrame", 1, hooks.draw_frame},
      {"_reportSlowRunnerStack", 2, hooks.report_slow_runner_stack},
      {"_reportTimings", 2, hooks.report_timings},
      {"_reportFrameRasterized", 2, hooks.report_frame_rasterized},
      {"_onObjectLeaked", 5, hooks.on_object_leaked},
      {"_updateWindowMetrics", Metric::kCount, hooks.update_window_metrics},
  };
  const vm::CompiledCode nothing = [](const vm::Arguments&) { return vm::Value(); };
  for (const auto& row : rows) {
    library.Function(row.name, takes(row.argument_count), row.code ? row.code : nothing,
                     vm::kPatchable);
  }

  // Gets the application's number, the function below, the program's main and its arguments.
  library.Function("_runMain", takes(4), [](const vm::Arguments& arguments) {
    return vm::CallClosure(arguments[1], {arguments[2], arguments[3]});
  });
  vm::LibraryDeclaration& isolate = b.Library("dart:isolate");
  start_main_isolate = isolate.Function(
      "_startMainIsolate", takes(2),
      [](const vm::Arguments& a) { return vm::CallClosure(a[0], {a[1]}); }, vm::kPatchable);
  isolate.Function("_getStartMainIsolateFunction", takes(0),
                   [](const vm::Arguments&) { return start_main_isolate.Closure(); });
}

}  // namespace ui
