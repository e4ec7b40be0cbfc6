#include "tarnwell/renderer/flutter_engine.h"

#include <chrono>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/entered_isolate.h"
#include "tarnwell/runtime/task_runner_proxies.h"

namespace tarnwell {
namespace {

std::function<void(int64_t)> FromMicroseconds(std::function<void(base::TimePoint)> callback) {
  if (!callback) return nullptr;
  return [callback = std::move(callback)](int64_t microseconds) {
    callback(base::TimePoint() + std::chrono::microseconds(microseconds));
  };
}

}  // namespace

base::RefPtr<FlutterEngine> FlutterEngine::Current() {
  const Dart_Isolate isolate = Dart_CurrentIsolate_DL();
  void* isolate_data = isolate ? Dart_CurrentIsolateData_DL() : nullptr;
  if (!isolate_data) {
    TARNWELL_LOG(kError) << "failed to get isolate data";
    return nullptr;
  }
  return base::AdoptRef(new FlutterEngine(isolate_data, isolate));
}

void FlutterEngine::SetBeginFrameCallback(std::function<void(base::TimePoint)> callback) {
  extension_.SetBeginFrameCallback(FromMicroseconds(std::move(callback)));
}

void FlutterEngine::SetIdleCallback(std::function<void(base::TimePoint)> callback) {
  extension_.SetIdleCallback(FromMicroseconds(std::move(callback)));
}

bool FlutterEngine::RunInIsolate(const std::function<void()>& task) const {
  if (!extension_.is_alive()) return false;
  const EnteredIsolate scope(isolate_);
  task();
  return true;
}

KeptObject::KeptObject(Dart_Handle object)
    : engine_(FlutterEngine::Current()),
      runner_(CreateUITaskRunnerProxy()),
      handle_(Dart_NewPersistentHandle_DL(object)) {}

KeptObject::~KeptObject() {
  // Later: whoever lets it go may be a finalizer, which can't enter an isolate.
  runner_->PostTask([engine = engine_, handle = handle_] {
    engine->RunInIsolate([handle] { Dart_DeletePersistentHandle_DL(handle); });
  });
}

}  // namespace tarnwell
