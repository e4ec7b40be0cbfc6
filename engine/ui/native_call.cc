/*
 * Keeps closures of the program callable from the engine and turns the raw arguments of a native
 * call into checked C++ values. A closure is registered with the UI state under a number, and the
 * holder that its copies share gives the number back on the UI runner when the last copy goes. The
 * readers consume arguments strictly in order, some of them several per value, so the order of
 * their Next calls has to match the order in which the program passes them. Input of the wrong
 * shape ends in vm::ThrowError, which doesn't return.
 */
#include "engine/ui/native_call.h"

#include <algorithm>

namespace engine {

// ---- Closures -------------------------------------------------------------------------------

PersistentClosure::PersistentClosure(Dart_Handle closure) {
  UIDartState* state = UIDartState::Current();
  if (!state || !Dart_IsClosure(closure)) vm::ThrowError("A closure was expected.");
  // The state is held weakly, so a closure that is kept for long doesn't prolong the state's life.
  kept_ = std::shared_ptr<const Kept>(new Kept{state->weak_from_this(), state->Keep(closure)});
}

PersistentClosure::Kept::~Kept() {
  const auto owner = state.lock();
  if (!owner) return;
  // The task takes copies of the weak pointer and the number, because this Kept is gone when a
  // posted task runs. It locks again, as the state can end in between.
  base::TaskRunner::RunNowOrPostTask(owner->task_runners().ui, [state = state, number = number] {
    if (const auto owner = state.lock()) owner->Release(number);
  });
}

// Expects the isolate to be entered already, as Call does. An error raised by the closure goes to
// the state's report and not to the caller.
void PersistentClosure::Invoke(UIDartState& state, std::span<const Dart_Handle> arguments) const {
  const Dart_Handle result =
      Dart_InvokeClosure(state.Kept(kept_->number), arguments.size(), arguments.data());
  if (Dart_IsError(result)) state.ReportUnhandledError(result);
}

namespace natives {

// ---- Arguments ------------------------------------------------------------------------------

void ThrowMissingObject() {
  vm::ThrowError("A native was called without an object, or with one of another class.");
}

namespace {

// The object in a list of a paint, or none.
template <typename T>
T* PaintObject(vm::Value list, size_t index) {
  const vm::Value value = vm::ListAt(list, index);
  // An empty slot is allowed and means that the paint has no such object; an object of another
  // class raises an error.
  if (value.IsNull()) return nullptr;
  if (T* object = PeerOf<T>(vm::HandleOf(value))) return object;
  ThrowMissingObject();
}

}  // namespace

Paint ReadPaint(vm::Value objects, vm::Value data) {
  // Null data becomes an empty span, so the size check below refuses it like a list of the wrong
  // length.
  const std::span<uint8_t> bytes = data.IsNull() ? std::span<uint8_t>() : vm::BytesOf(data);
  if (bytes.size() != PaintWords::kCount * sizeof(uint32_t)) {
    vm::ThrowError("A paint is incomplete.");
  }
  const auto* words = reinterpret_cast<const uint32_t*>(bytes.data());
  Paint result =
      PaintWords::Read(std::span<const uint32_t, PaintWords::kCount>(words, PaintWords::kCount));
  if (objects.IsNull()) return result;
  if (const auto* shader = PaintObject<CanvasShader>(objects, 0)) {
    result.paint.shader = shader->shader;
  }
  if (const auto* filter = PaintObject<CanvasColorFilter>(objects, 1)) {
    result.paint.color_filter = filter->filter;
  }
  if (const auto* filter = PaintObject<CanvasImageFilter>(objects, 2)) {
    result.paint.image_filter = filter->filter;
  }
  return result;
}

Paint ArgumentReader::NextPaint() {
  // Fetched in a statement of its own: the order in which C++ evaluates function arguments isn't
  // fixed, so two Next calls inside one call could swap the halves.
  const vm::Value objects = Next();
  return ReadPaint(objects, Next());
}

RRect ArgumentReader::NextRRect() {
  const auto numbers = NextSpan<const float>();
  if (numbers.size() != 12) vm::ThrowError("A rounded rectangle is incomplete.");
  RRect result{{numbers[0], numbers[1], numbers[2], numbers[3]}, {}};
  for (int corner = 0; corner < 4; ++corner) {
    // The radii follow the four numbers of the rectangle as x, y pairs: corner 0 reads numbers 4
    // and 5, corner 3 reads 10 and 11.
    result.radii[corner] = {numbers[4 + 2 * corner], numbers[5 + 2 * corner]};
  }
  return result;
}

Matrix ArgumentReader::NextMatrix() {
  const auto numbers = NextSpan<const double>();
  Matrix result;
  // Null or an empty list gives the default Matrix instead of an error.
  if (numbers.empty()) return result;
  if (numbers.size() != 16) vm::ThrowError("A matrix is incomplete.");
  std::ranges::copy(numbers, &result.m[0][0]);
  return result;
}

Colors ArgumentReader::NextColors() {
  const auto colors = NextSpan<const uint32_t>();
  const auto places = NextSpan<const float>();
  const int64_t tile_mode = vm::ToInteger(Next());
  // Places may be left out altogether: three colours go with no places or with three, but not with
  // two.
  if (!places.empty() && places.size() != colors.size()) {
    vm::ThrowError("A gradient has to have as many places as colours.");
  }
  return {{colors.begin(), colors.end()},
          {places.begin(), places.end()},
          ToEnum(tile_mode, DlTileMode::kDecal)};
}

Texts ArgumentReader::NextTexts() {
  const vm::Value list = Next();
  Texts result(vm::ListLength(list));
  for (size_t i = 0; i < result.size(); ++i) result[i] = vm::ToUtf8(vm::ListAt(list, i));
  return result;
}

PlatformConfiguration& ArgumentReader::NextApplication() {
  UIDartState& state = UIDartState::ThrowIfUIOperationsProhibited();
  const int64_t application_id = vm::ToInteger(Next());
  if (auto* configuration = state.platform_configuration(application_id)) return *configuration;
  vm::ThrowError("No application " + std::to_string(application_id) + ".");
}

// ---- Results --------------------------------------------------------------------------------

vm::Value ToValue(const Numbers& numbers) {
  const auto bytes = std::as_bytes(std::span(numbers));
  return vm::NewTypedData(kDartFloat64,
                          {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

vm::Value ToValue(const Texts& texts) {
  const vm::Value list = vm::NewList({});
  for (const std::string& text : texts) vm::ListAdd(list, vm::NewString(text));
  return list;
}

}  // namespace natives
}  // namespace engine
