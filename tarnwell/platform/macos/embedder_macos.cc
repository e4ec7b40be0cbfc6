#include "tarnwell/platform/macos/embedder_macos.h"

#include <chrono>
#include <thread>
#include <utility>

#include "tarnwell/base/backtrace.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/platform/devtools/devtools_v8_engine.h"
#include "tarnwell/renderer/exports.h"

namespace tarnwell {

namespace {

void LogNotImplemented(const char* operation) {
  TARNWELL_LOG(kError) << "Not implemented in: virtual void tarnwell::EmbedderMacOS::" << operation;
}

}  // namespace

EmbedderMacOS::EmbedderMacOS() : thread_(std::make_unique<base::Thread>("tarnwell.js")) {}

EmbedderMacOS::~EmbedderMacOS() {
  // The runtime ends on the scripts' thread and may be the last to hold this. No thread can wait
  // for itself.
  if (RunsTasksOnCurrentThread()) {
    std::thread([thread = std::move(thread_)] { thread->Join(); }).detach();
  }
}

void EmbedderMacOS::PostTask(base::Closure task) {
  thread_->GetRunner()->PostTask(std::move(task));
}

void EmbedderMacOS::PostTaskForTime(base::Closure task, int64_t microseconds) {
  thread_->GetRunner()->PostTaskForTime(
      std::move(task), base::TimePoint() + std::chrono::microseconds(microseconds));
}

void EmbedderMacOS::PostDelayedTask(base::Closure task, int64_t microseconds) {
  thread_->GetRunner()->PostDelayedTask(std::move(task), std::chrono::microseconds(microseconds));
}

bool EmbedderMacOS::RunsTasksOnCurrentThread() {
  return thread_->GetRunner()->RunsTasksOnCurrentThread();
}

std::shared_ptr<Engine> EmbedderMacOS::CreateEngine(const TaskRunners& task_runners) {
  return std::make_shared<DevtoolsV8Engine>(task_runners);
}

std::shared_ptr<const BufferWrap> EmbedderMacOS::LoadResource(const std::string& /*path*/) {
  static constexpr uint8_t kNothing[1] = {};
  return BufferWrap::CreateWithoutCopy(std::span(kNothing, 0), nullptr);
}

void EmbedderMacOS::NotifyWindowReady(int32_t) { LogNotImplemented("NotifyWindowReady(int)"); }
void EmbedderMacOS::NotifyWindowDestroy(int32_t) { LogNotImplemented("NotifyWindowDestroy(int)"); }
void EmbedderMacOS::NotifyRouteDone(int32_t) { LogNotImplemented("NotifyRouteDone(int)"); }
void EmbedderMacOS::NavigateBack(int32_t, int32_t) { LogNotImplemented("NavigateBack(int, int)"); }
void EmbedderMacOS::NavigateBackDone(int32_t, int32_t) {
  LogNotImplemented("NavigateBackDone(int, int)");
}

RuntimeHolder* CreateRuntimeHolder() {
  RuntimeHolder* holder = CreateRuntime(std::make_unique<EmbedderMacOS>());
  base::AttachSignalHandlers(true);
  return holder;
}

}  // namespace tarnwell
