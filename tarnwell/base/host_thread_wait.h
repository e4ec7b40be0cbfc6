#pragma once

#include <functional>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"

namespace tarnwell::base {

// The only way in which the host's thread (that of the scripts) waits for another one, and in which
// others wait for it. Two threads that wait for each other go on, for whoever waits here serves the
// other meanwhile:
//
//   HostThreadWait::Run([state] { state->bytes = Load(); });         // On the UI thread.
//   HostThreadWait::Wait([&](Closure done) { engine.Start(done); }); // On the host's.
//
// A process has one host thread.
class HostThreadWait {
 public:
  HostThreadWait() = delete;

  // Begins anew after End. None: nobody can run anything there.
  static void SetThread(RefPtr<TaskRunner> host);

  // Does nothing if another one has come since.
  static void ForgetThread(const RefPtr<TaskRunner>& host);

  // Any thread: returns when the host's thread has run the task, waiting or not. False: it didn't,
  // or End came while it ran. So what the task uses is shared with it, and no variable of the
  // caller's.
  static bool Run(Closure task);

  // Host's thread: until done() is called, on any thread. False, and nothing is started, inside a
  // task of Run, whose caller stands still.
  static bool Wait(const std::function<void(Closure done)>& start);

  // Host's thread, when the process ends, even inside a task of Run: whoever waits in Run goes on,
  // and it answers false from now on without running anything. Wait is never refused any more.
  static void End();
};

}  // namespace tarnwell::base
