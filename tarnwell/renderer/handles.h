#pragma once

#include <type_traits>
#include <utility>

#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/script_events.h"

// How the exports find what the framework speaks of.
namespace tarnwell {

struct RuntimeHandle {
  base::WeakPtr<Runtime> runtime;
};
struct WindowHandle {
  WindowRef window;
};

// Lives as long as `owner`, an object of the framework.
template <typename Handle>
Handle* NewHandle(Dart_Handle owner, Handle value) {
  const auto release = [](void*, void* peer) { delete static_cast<Handle*>(peer); };
  auto* handle = new Handle(std::move(value));
  Dart_NewFinalizableHandle_DL(owner, handle, 0, release);
  return handle;
}

// Calls with the runtime, held for the call. Without one the answer is an empty one.
template <typename Function>
auto WithRuntime(const RuntimeHandle* handle, const Function& function) {
  const base::RefPtr<Runtime> runtime = handle ? handle->runtime.Lock() : nullptr;
  using Result = std::invoke_result_t<Function, Runtime&>;
  return runtime ? function(*runtime) : Result();
}

// Calls on the scripts' thread with those who listen there, if there are any.
template <typename Function>
void TellScripts(const RuntimeHandle* handle, Function function) {
  WithRuntime(handle, [&](Runtime& runtime) {
    runtime.RunOnScriptsThread([function = std::move(function)](Runtime& runtime) {
      if (ScriptEvents* events = runtime.script_events()) function(*events);
    });
  });
}

template <typename Function>
void WithWindow(const WindowHandle* handle, const Function& function) {
  const std::shared_ptr<Window> window = handle ? handle->window.window.lock() : nullptr;
  if (window) function(*window);
}

}  // namespace tarnwell
