/*
 * Runs a message loop on a new thread and ends it with a task posted to that loop. The constructor
 * returns once the thread has set runner_, so GetRunner needs no lock.
 */
#include "tarnwell/base/thread.h"

#include <pthread.h>

#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/waitable_event.h"

namespace tarnwell::base {
namespace {

void SetCurrentThreadName(const std::string& name) {
  constexpr size_t kLongestName = 15;  // The system refuses longer ones.
  if (!name.empty()) pthread_setname_np(pthread_self(), name.substr(0, kLongestName).c_str());
}

thread_local const std::atomic<bool>* is_awaited = nullptr;  // null on threads of others

}  // namespace

Thread::Thread(const std::string& name) {
  AutoResetWaitableEvent loop_exists;
  thread_ = std::thread([this, &loop_exists, name] {
    SetCurrentThreadName(name);
    is_awaited = &joined_;
    MessageLoop::EnsureInitializedForCurrentThread();
    MessageLoop& loop = MessageLoop::GetCurrent();
    runner_ = loop.GetRunner();
    loop_exists.Signal();
    loop.Run();
  });
  loop_exists.Wait();
}

void Thread::Join() {
  // Makes a second call, such as the destructor's, do nothing. The flag is set before the task is
  // posted, so tasks still queued already see IsAwaited.
  if (joined_.exchange(true)) return;
  runner_->PostTask([] { MessageLoop::GetCurrent().loop()->TerminateLoop(); });
  thread_.join();
}

bool Thread::IsAwaited() { return is_awaited && *is_awaited; }

}  // namespace tarnwell::base
