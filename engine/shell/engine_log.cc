/*
 * Keeps one log handler for the whole process behind a mutex and passes it what the Dart machine
 * prints, which is dropped while none is set.
 */
#include "engine/shell/engine_log.h"

#include <mutex>

#include "tarnwell/base/logging.h"

namespace fml {
namespace {
std::mutex mutex;
EngineLogHandler current_handler;
}  // namespace

void SetEngineLogHandler(EngineLogHandler handler) {
  TARNWELL_LOG(kInfo) << "SetEngineLogHandler:" << (handler ? 1 : 0);
  const std::lock_guard lock(mutex);
  // Swapped, so that the old handler is destroyed with the parameter, after the lock is released.
  current_handler.swap(handler);
}

EngineLogHandler GetEngineLogHandler() {
  const std::lock_guard lock(mutex);
  return current_handler;
}

}  // namespace fml

void DartLogHandler(int stream, const char* text) {
  constexpr int kStandardError = 1, kErrorSeverity = 2;
  // Called outside the lock, for it may log by itself.
  if (const auto handler = fml::GetEngineLogHandler()) {
    handler(stream == kStandardError ? kErrorSeverity : stream, "DartVM", text);
  }
}
