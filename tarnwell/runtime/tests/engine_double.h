#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "engine/vm/include/vm_api.h"
#include "tarnwell/base/thread.h"

namespace tarnwell {

// The engine behind an isolate, without windows: frames and idle times are fired by hand. The real
// machine runs on its thread. Stands in for engine::TarnwellExt, too.
class EngineDouble {
 public:
  EngineDouble();
  ~EngineDouble();  // Ends the isolate and its thread.

  const base::RefPtr<base::TaskRunner>& runner() const { return thread_.GetRunner(); }
  Dart_Isolate isolate() const { return state_->isolate; }

  // On its thread, inside isolate and scope; waits for it.
  void Run(const std::function<void()>& task);

  // On its thread.
  void Frame(int64_t microseconds);
  void Idle(int64_t deadline_microseconds);
  int frames_asked() const { return state_->frames_asked; }
  void EndIsolate();

  struct State {
    base::RefPtr<base::TaskRunner> runner;
    Dart_Isolate isolate = nullptr;  // Null again when it has ended.
    std::function<void(int64_t)> begin_frame, idle;
    std::atomic<int> frames_asked{0};
  };

 private:
  base::Thread thread_{"ui"};
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace tarnwell
