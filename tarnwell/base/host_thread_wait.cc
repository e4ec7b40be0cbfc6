/*
 * Lets other threads have a task run on one host thread and stand still until it is done, even
 * while that host thread is itself blocked in Wait. Run queues a call, wakes a waiting host and
 * also posts RunAll; whichever gets there first takes the call. One mutex guards the queue and the
 * results, and one condition variable announces every change. SetThread has to come before Run,
 * and End turns away the calls still open.
 */
#include "tarnwell/base/host_thread_wait.h"

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

namespace tarnwell::base {
namespace {

struct Call {
  explicit Call(Closure task) : task(std::move(task)) {}

  Closure task;  // The host's thread, once the call has left the queue.
  enum { kWaiting, kRun, kRefused } result = kWaiting;
};

struct State {
  std::mutex mutex;
  std::condition_variable changed;
  RefPtr<TaskRunner> host;
  std::deque<std::shared_ptr<Call>> calls;
  std::shared_ptr<Call> running;  // Whose caller stands still.
  bool ended = false;
};

State& TheState() {
  static State& state = *new State;  // Threads may still use it while the process ends.
  return state;
}

// Takes the first call out of the queue and runs it. Unlocks meanwhile.
void RunFirst(State& state, std::unique_lock<std::mutex>& lock) {
  std::shared_ptr<Call> call = std::move(state.calls.front());
  state.calls.pop_front();
  state.running = call;
  lock.unlock();
  call->task();
  // Releases what the task captured on this thread and outside the lock, before the caller is
  // woken.
  call->task = nullptr;
  lock.lock();
  state.running = nullptr;
  // End may have refused the call while it ran, and that result stays.
  if (call->result == Call::kWaiting) call->result = Call::kRun;
  state.changed.notify_all();
}

void RunAll() {
  State& state = TheState();
  std::unique_lock lock(state.mutex);
  while (!state.calls.empty()) RunFirst(state, lock);
}

}  // namespace

void HostThreadWait::SetThread(RefPtr<TaskRunner> host) {
  State& state = TheState();
  std::lock_guard lock(state.mutex);
  std::swap(state.host, host);
  state.ended = false;
}

void HostThreadWait::ForgetThread(const RefPtr<TaskRunner>& host) {
  State& state = TheState();
  RefPtr<TaskRunner> forgotten;  // Goes behind the lock.
  std::lock_guard lock(state.mutex);
  if (state.host == host) std::swap(state.host, forgotten);
}

bool HostThreadWait::Run(Closure task) {
  State& state = TheState();
  std::unique_lock lock(state.mutex);
  const RefPtr<TaskRunner> host = state.host;
  if (state.ended || !host) return false;
  if (host->RunsTasksOnCurrentThread()) {
    lock.unlock();
    task();
    return true;
  }
  const auto call = std::make_shared<Call>(std::move(task));
  state.calls.push_back(call);
  state.changed.notify_all();
  lock.unlock();
  host->PostTask(RunAll);  // If it waits already, it has done the work when this comes.
  lock.lock();
  state.changed.wait(lock, [&] { return call->result != Call::kWaiting; });
  return call->result == Call::kRun;
}

bool HostThreadWait::Wait(const std::function<void(Closure done)>& start) {
  State& state = TheState();
  {
    std::lock_guard lock(state.mutex);
    // The caller behind the running task stands still, so waiting here could block both; start
    // isn't called then. After End that caller has been let go.
    if (state.running && !state.ended) return false;
  }
  // Shared, because the closure may be kept longer than this call lasts.
  const auto is_done = std::make_shared<bool>(false);
  start([&state, is_done] {
    std::lock_guard lock(state.mutex);
    *is_done = true;
    state.changed.notify_all();
  });
  std::unique_lock lock(state.mutex);
  // Checked again after each call and each wake-up, spurious ones included. Calls left over are
  // for the RunAll posted with them. End doesn't break this loop; only the closure does.
  while (!*is_done) {
    if (state.calls.empty()) {
      state.changed.wait(lock);
    } else {
      RunFirst(state, lock);
    }
  }
  return true;
}

void HostThreadWait::End() {
  State& state = TheState();
  // Declared before the lock, so the refused tasks and the host are released after it is unlocked.
  std::deque<std::shared_ptr<Call>> refused;
  RefPtr<TaskRunner> host;
  std::lock_guard lock(state.mutex);
  state.ended = true;
  std::swap(refused, state.calls);
  std::swap(host, state.host);
  for (const auto& call : refused) call->result = Call::kRefused;
  // Its caller gets false although the task has already begun.
  if (state.running) state.running->result = Call::kRefused;
  state.changed.notify_all();
}

}  // namespace tarnwell::base
