#pragma once

#include <atomic>
#include <string>
#include <thread>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"

namespace tarnwell::base {

// A thread that runs a message loop until it is joined.
class Thread {
 public:
  explicit Thread(const std::string& name);
  ~Thread() { Join(); }
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

  const RefPtr<TaskRunner>& GetRunner() const { return runner_; }

  // Ends the loop and waits for it: what is due by then still runs, later tasks are dropped. Not to
  // be called on the thread itself.
  void Join();
  // Whether somebody waits for the end of the current thread: what takes long may ask, and give up.
  static bool IsAwaited();

 private:
  RefPtr<TaskRunner> runner_;
  std::atomic<bool> joined_{false};
  std::thread thread_;
};

}  // namespace tarnwell::base
