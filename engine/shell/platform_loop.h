#pragma once

#include "engine/shell/engine_log.h"
#include "tarnwell/base/message_loop.h"

// The loop of the platform thread, for a host that has none of its own: it prepares the loop on its
// main thread and has it run its tasks by GetPlatformThreadLoop().loop()->FlushTasks().
namespace fml {

// Names the loop of a thread: the one that was prepared, or that of the calling thread.
class ENGINE_EXPORT MessageLoopDarwin {
 public:
  explicit MessageLoopDarwin(bool is_platform_thread);
  static MessageLoopDarwin GetPlatformThreadLoop();

  const tarnwell::base::RefPtr<tarnwell::base::MessageLoopImpl>& loop() const { return loop_; }

 private:
  tarnwell::base::RefPtr<tarnwell::base::MessageLoopImpl> loop_;
};

class ENGINE_EXPORT MessageLoopImpl {
 public:
  static MessageLoopDarwin GetPlatformThreadLoop();
  static void PrepareLoopForPlatformThread() {}
};

class ENGINE_EXPORT MessageLoop {
 public:
  // Takes the calling thread for the platform thread, at the first call. A loop that it has already
  // goes on with its tasks.
  static void PrepareLoopForPlatformThread();
  // Ends the process when none was prepared.
  static tarnwell::base::MessageLoop& GetPlatformThreadLoop();

  // Watches the tasks of the calling thread's loop in place of the monitor that it had; null:
  // nobody does. MessageMonitor is one.
  static void SetMonitor(std::unique_ptr<tarnwell::base::TaskMonitor> monitor);
  static tarnwell::base::TaskMonitor* GetMonitor();
};

}  // namespace fml
