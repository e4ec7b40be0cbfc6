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

}  // namespace fml
