// What every isolate may do: print, go on later, hand a closure out as a number.
#include <array>
#include <cstdio>
#include <map>
#include <mutex>

#include "engine/ui/dart_ui_table.h"
#include "engine/ui/native_call.h"

namespace engine::natives {

// A print function in the state takes the text as it is, without a line end. Otherwise the text
// goes to stdout with a newline and is flushed, so that it shows at once even when stdout is a
// pipe.
void DartRuntimeHooks_Logger_PrintString(const Text& text) {
  const UIDartState* state = UIDartState::Current();
  if (state && state->print) return state->print(text);
  std::fputs((text + "\n").c_str(), stdout);
  std::fflush(stdout);
}
void DartRuntimeHooks_Logger_PrintDebugString(const Text& text) {
  DartRuntimeHooks_Logger_PrintString(text);
}

// The microtask holds a copy of the closure, since the caller's reference may be gone when it
// runs. It is queued in the state that the closure belongs to.
void DartRuntimeHooks_ScheduleMicrotask(const Closure& closure) {
  closure.state()->ScheduleMicrotask(
      [closure] { closure.Call([] { return std::array<Dart_Handle, 0>(); }); });
}

// The number stands for the closure until the isolate ends.
Any DartRuntimeHooks_GetCallbackHandle(Any closure) {
  UIDartState* state = UIDartState::Current();
  // Anything but a closure gives null and uses up no number.
  if (!state || !Dart_IsClosure(closure)) return nullptr;
  return vm::HandleOf(vm::NewInteger(state->Keep(closure)));
}
Any DartRuntimeHooks_GetCallbackFromHandle(int64_t number) {
  UIDartState* state = UIDartState::Current();
  return state ? state->Kept(number) : nullptr;
}

// ---- Names of ports, one list for all isolates ----------------------------------------------

namespace {

// Guards ports. Isolates can run on different threads at once, so every access below takes it
// first.
std::mutex ports_mutex;
std::map<std::string, int64_t> ports;

}  // namespace

Any IsolateNameServerNatives_LookupPortByName(const Text& name) {
  const std::lock_guard lock(ports_mutex);
  const auto found = ports.find(name);
  return found == ports.end() ? nullptr : vm::HandleOf(vm::NewInteger(found->second));
}
bool IsolateNameServerNatives_RegisterPortWithName(int64_t port, const Text& name) {
  const std::lock_guard lock(ports_mutex);
  // The first registration wins: after "a" is given port 5, registering "a" with port 7 returns
  // false and a lookup still finds 5. The name must be removed before it can get another port.
  return ports.emplace(name, port).second;
}
bool IsolateNameServerNatives_RemovePortNameMapping(const Text& name) {
  const std::lock_guard lock(ports_mutex);
  return ports.erase(name) > 0;
}

}  // namespace engine::natives

// For callers in C++. The handle is wrapped in a PersistentClosure because a local handle ends
// with its scope, before the microtask runs.
void engine::ScheduleMicrotask(Dart_Handle closure) {
  natives::DartRuntimeHooks_ScheduleMicrotask(PersistentClosure(closure));
}
