// The engine's side of natives.inc: each row NATIVE(Canvas, drawRect, void, (Ref<Canvas>, Rect,
// Paint)) declares a function
//
//   void natives::Canvas_drawRect(Canvas& canvas, const Rect& rect, const PaintWords& paint);
//
// which is written in one of the files *_natives.cc. What arrives is checked before it is called:
// what doesn't fit raises an error in the program. So does vm::ThrowError inside.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "engine/ui/include/ui_data.h"
#include "engine/ui/platform_configuration.h"
#include "engine/ui/ui_dart_state.h"
#include "engine/ui/ui_objects.h"
#include "engine/vm/include/program_code.h"

namespace engine {

// A closure of the program that is called later. Copies share it. Used on the UI thread, dropped
// anywhere; once its isolate has ended a call does nothing.
class PersistentClosure {
 public:
  explicit PersistentClosure(Dart_Handle closure);
  // `make_arguments` runs in the isolate and returns a std::array of handles.
  template <typename MakeArguments>
  void Call(MakeArguments make_arguments) const {
    const auto state = kept_->state.lock();
    if (!state || !state->isolate()) return;
    const IsolateScope scope(*state);
    const auto arguments = make_arguments();
    Invoke(*state, arguments);
  }
  // When the running task is done: answers never come before their question has returned.
  template <typename MakeArguments>
  void CallLater(MakeArguments make_arguments) const {
    const auto state = kept_->state.lock();
    if (!state) return;
    state->task_runners().ui->PostTask(
        [closure = *this, make_arguments] { closure.Call(make_arguments); });
  }
  std::shared_ptr<UIDartState> state() const { return kept_->state.lock(); }

 private:
  struct Kept {
    std::weak_ptr<UIDartState> state;
    int64_t number;
    ~Kept();
  };
  void Invoke(UIDartState& state, std::span<const Dart_Handle> arguments) const;

  std::shared_ptr<const Kept> kept_;
};

namespace natives {

// ---- The words of a row ---------------------------------------------------------------------
// Where an object has another name than the program's class.

using Path = CanvasPath;
using PathMeasure = CanvasPathMeasure;
using Gradient = CanvasGradient;
using ColorFilter = CanvasColorFilter;
using ImageFilter = CanvasImageFilter;
using ImageShader = CanvasImageShader;
using Image = CanvasImage;
using ParagraphBuilder = UIParagraphBuilder;
using Paragraph = UIParagraph;

template <typename T>
struct Ref;
template <typename T>
using Span = std::span<T>;
using Text = std::string;
using Texts = std::vector<std::string>;
using Numbers = std::vector<double>;
using Colors = ColorStops;
using Paint = PaintWords;
using Closure = PersistentClosure;
using Any = Dart_Handle;
struct App;

// An instance that waits for its object.
template <typename T>
class New {
 public:
  explicit New(Dart_Handle instance) : instance_(instance) {}
  T& Attach(std::unique_ptr<T> object, size_t byte_size = 0) const {
    T& attached = *object;
    AttachPeer(instance_, std::move(object), byte_size);
    return attached;
  }
  T& Make() const { return Attach(std::make_unique<T>()); }

 private:
  Dart_Handle instance_;
};

// A new instance of the program's class, for a closure.
Any NewImage(std::shared_ptr<const DlImage> image);

// ---- Reading --------------------------------------------------------------------------------

[[noreturn]] void ThrowMissingObject();

// Numbers that name nothing count as `usual`.
template <typename Enum>
Enum ToEnum(int64_t number, Enum last, Enum usual = Enum()) {
  return number >= 0 && number <= static_cast<int64_t>(last) ? static_cast<Enum>(number) : usual;
}
inline DlBlendMode ToBlendMode(int64_t number) {
  return ToEnum(number, DlBlendMode::kLast, DlBlendMode::kSrcOver);
}

// Out of range it is the nearest float.
inline float ToFloat(double number) {
  constexpr double kLargest = std::numeric_limits<float>::max();
  return static_cast<float>(std::isfinite(number) ? std::clamp(number, -kLargest, kLargest)
                                                  : number);
}

// The two halves of a program's paint: a list of objects or null, and the words.
Paint ReadPaint(vm::Value objects, vm::Value data);

class ArgumentReader {
 public:
  explicit ArgumentReader(const Dart_NativeArguments& arguments) : arguments_(arguments) {}

  Dart_Handle NextHandle() {
    if (next_ == arguments_.count) vm::ThrowError("A native was called with too few arguments.");
    return arguments_[next_++];
  }
  vm::Value Next() { return vm::ValueOf(NextHandle()); }
  double NextNumber() { return vm::ToDouble(Next()); }
  float NextFloat() { return ToFloat(NextNumber()); }
  // In place, as long as the call runs. Null stands for nothing.
  template <typename T>
  std::span<T> NextSpan() {
    const vm::Value value = Next();
    if (value.IsNull()) return {};
    const std::span<uint8_t> bytes = vm::BytesOf(value);
    return {reinterpret_cast<T*>(bytes.data()), bytes.size() / sizeof(T)};
  }
  Point NextPoint() {
    const float x = NextFloat();
    return {x, NextFloat()};
  }
  Rect NextRect() {
    const Point corner = NextPoint(), opposite = NextPoint();
    return {corner.x, corner.y, opposite.x, opposite.y};
  }
  Paint NextPaint();
  RRect NextRRect();
  Matrix NextMatrix();
  Colors NextColors();
  Texts NextTexts();
  PlatformConfiguration& NextApplication();

 private:
  const Dart_NativeArguments& arguments_;
  intptr_t next_ = 0;
};

// What a word reads, and how the function gets it.
template <typename Word>
struct Argument;

#define READS(Word, Gets, expression)                                                       \
  template <>                                                                               \
  struct Argument<Word> {                                                                   \
    using Parameter = Gets;                                                                 \
    static std::remove_cvref_t<Gets> Read(ArgumentReader& arguments) { return expression; } \
  };
READS(double, double, arguments.NextNumber())
READS(int, int64_t, vm::ToInteger(arguments.Next()))
READS(bool, bool, vm::ToBoolean(arguments.Next()))
READS(Any, Dart_Handle, arguments.NextHandle())
READS(Point, Point, arguments.NextPoint())
READS(Rect, const Rect&, arguments.NextRect())
READS(Text, const Text&, vm::ToUtf8(arguments.Next()))
READS(Texts, const Texts&, arguments.NextTexts())
READS(RRect, const RRect&, arguments.NextRRect())
READS(Matrix, const Matrix&, arguments.NextMatrix())
READS(Colors, const Colors&, arguments.NextColors())
READS(Paint, const Paint&, arguments.NextPaint())
READS(Closure, const Closure&, Closure(arguments.NextHandle()))
#undef READS

template <typename Record>
requires requires(Record& record) { ::ui::MembersOf(record); }
struct Argument<Record> {
  using Parameter = const Record&;
  static Record Read(ArgumentReader& reader) {
    Record record;
    if (!::ui::RecordReader(reader.NextSpan<const uint8_t>()).Read(record)) {
      vm::ThrowError("A text style is incomplete.");
    }
    return record;
  }
};
template <typename T>
struct Argument<Span<T>> {
  using Parameter = std::span<T>;
  static std::span<T> Read(ArgumentReader& reader) { return reader.NextSpan<T>(); }
};
template <typename T>
struct Argument<New<T>> {
  using Parameter = New<T>;
  static New<T> Read(ArgumentReader& reader) { return New<T>(reader.NextHandle()); }
};
template <typename T>
struct Argument<Ref<T>> {
  using Parameter = T&;
  static T& Read(ArgumentReader& reader) {
    if (T* object = PeerOf<T>(reader.NextHandle())) return *object;
    ThrowMissingObject();
  }
};
template <>
struct Argument<App> {
  using Parameter = PlatformConfiguration&;
  static PlatformConfiguration& Read(ArgumentReader& reader) { return reader.NextApplication(); }
};

// ---- Results --------------------------------------------------------------------------------

vm::Value ToValue(const Numbers& numbers);
vm::Value ToValue(const Texts& texts);
inline vm::Value ToValue(double number) { return vm::NewDouble(number); }
inline vm::Value ToValue(int64_t number) { return vm::NewInteger(number); }
inline vm::Value ToValue(bool value) { return vm::Value::Boolean(value); }
inline vm::Value ToValue(const Text& text) { return vm::NewString(text); }

template <typename Word>
using ResultOf = std::conditional_t<std::is_same_v<Word, int>, int64_t, Word>;

// ---- Calling --------------------------------------------------------------------------------

template <typename Row>
struct Declared;
template <typename Result, typename... Words>
struct Declared<Result(Words...)> {
  using Function = ResultOf<Result>(typename Argument<Words>::Parameter...);

  template <Function* function>
  static Dart_Handle Call(const Dart_NativeArguments& arguments) {
    [[maybe_unused]] ArgumentReader reader(arguments);
    // Braces read from left to right.
    std::tuple<decltype(Argument<Words>::Read(reader))...> values{Argument<Words>::Read(reader)...};
    if constexpr (std::is_void_v<Result>) {
      std::apply(function, values);
      return nullptr;
    } else if constexpr (std::is_same_v<Result, Any>) {
      return std::apply(function, values);
    } else {
      return vm::HandleOf(ToValue(std::apply(function, values)));
    }
  }
};

#define CLASS(name)
#define UNAVAILABLE(...)
#define NATIVE(owner, name, result, words) Declared<result words>::Function owner##_##name;
#include "engine/ui/include/natives.inc"
#undef CLASS
#undef NATIVE
#undef UNAVAILABLE

}  // namespace natives
}  // namespace engine
