#include "engine/shell/platform_loop.h"

#include "tarnwell/base/logging.h"

namespace fml {
namespace {
tarnwell::base::MessageLoop* g_platform_thread_loop = nullptr;
}  // namespace

MessageLoopDarwin::MessageLoopDarwin(bool is_platform_thread) {
  if (is_platform_thread) {
    loop_ = MessageLoop::GetPlatformThreadLoop().loop();
  } else {
    tarnwell::base::MessageLoop::EnsureInitializedForCurrentThread();
    loop_ = tarnwell::base::MessageLoop::GetCurrent().loop();
  }
}

MessageLoopDarwin MessageLoopDarwin::GetPlatformThreadLoop() { return MessageLoopDarwin(true); }
MessageLoopDarwin MessageLoopImpl::GetPlatformThreadLoop() { return MessageLoopDarwin(true); }

void MessageLoop::PrepareLoopForPlatformThread() {
  if (g_platform_thread_loop) return;
  TARNWELL_LOG(kInfo) << "start create platform thread message loop";
  tarnwell::base::MessageLoop::EnsureInitializedForCurrentThread();
  g_platform_thread_loop = &tarnwell::base::MessageLoop::GetCurrent();
  TARNWELL_LOG(kInfo) << "create platform thread message loop end";
  TARNWELL_LOG(kInfo) << "platform thread loop set to thread local message loop";
}

tarnwell::base::MessageLoop& MessageLoop::GetPlatformThreadLoop() {
  TARNWELL_CHECK(g_platform_thread_loop != nullptr);
  return *g_platform_thread_loop;
}

void MessageLoop::SetMonitor(std::unique_ptr<tarnwell::base::TaskMonitor> monitor) {
  tarnwell::base::MessageLoop::EnsureInitializedForCurrentThread();
  tarnwell::base::MessageLoop::GetCurrent().SetMonitor(std::move(monitor));
}
tarnwell::base::TaskMonitor* MessageLoop::GetMonitor() {
  using Loop = tarnwell::base::MessageLoop;
  return Loop::HasCurrent() ? Loop::GetCurrent().GetMonitor() : nullptr;
}

}  // namespace fml
