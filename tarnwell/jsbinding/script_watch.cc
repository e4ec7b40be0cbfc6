#include "tarnwell/jsbinding/script_watch.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "tarnwell/css/developer_log.h"
#include "tarnwell/jsbinding/value_conversion.h"

namespace tarnwell::qp {

using css::DeveloperLogLevel;

constexpr char kFilledMemory[] = "filled the memory";

struct ScriptWatch::Question final : v8::Task {
  explicit Question(std::weak_ptr<ScriptWatch> watch) : watch(std::move(watch)) {}
  void Run() override {
    if (const auto living = watch.lock()) living->Ask();
  }
  const std::weak_ptr<ScriptWatch> watch;
};

std::shared_ptr<ScriptWatch> ScriptWatch::Start(IsolateData& data, v8::Platform& platform) {
  const std::shared_ptr<ScriptWatch> watch(new ScriptWatch(data, platform));
  data.isolate()->AddNearHeapLimitCallback(
      [](void* self, size_t limit, size_t initial_limit) {
        return static_cast<ScriptWatch*>(self)->OnHeapFull(limit, initial_limit);
      },
      watch.get());
  data.isolate()->AutomaticallyRestoreInitialHeapLimit(0.9);
  watch->Ask();
  return watch;
}

void ScriptWatch::Stop() {
  std::lock_guard lock(mutex_);
  is_stopped_ = true;
}

void ScriptWatch::Ask() {
  std::lock_guard lock(mutex_);
  if (is_stopped_) return;
  data_.isolate()->RequestInterrupt(
      [](v8::Isolate*, void* self) { static_cast<ScriptWatch*>(self)->Look(); }, this);
}

void ScriptWatch::Look() {
  constexpr int kPatience = 5;
  if (std::exchange(visit_, data_.visits) != data_.visits) seconds_ = 0;
  if (++seconds_ > kPatience) EndScript("didn't return within 5 seconds", true);
  // The heap's limit doesn't count the bytes of arrays. Those that others have left are no fault of
  // this script.
  constexpr int64_t kMostBytes = 512 << 20;
  if (data_.BytesBesideHeap() - data_.bytes_before_visit > kMostBytes) {
    EndScript(kFilledMemory, true);
  }
  platform_.CallDelayedOnWorkerThread(std::make_unique<Question>(weak_from_this()), 1);
}

// The answer is a higher limit, for the script goes on until it hears of its end.
size_t ScriptWatch::OnHeapFull(size_t limit, size_t initial_limit) {
  v8::Isolate* isolate = data_.isolate();
  if (std::exchange(full_visit_, data_.visits) != data_.visits) {
    isolate->RequestInterrupt(
        [](v8::Isolate*, void* self) {
          auto& watch = *static_cast<ScriptWatch*>(self);
          // One that has just begun may have met what others have left there.
          const bool runs_long = watch.visit_ == watch.data_.visits && watch.seconds_ > 1;
          watch.EndScript(kFilledMemory, runs_long);
        },
        this);
    // Those that were ended before have left more and more there, and it is still in use.
    if (limit > initial_limit * 2) {
      css::TellDeveloper(DeveloperLogLevel::kError,
                         "Worklets keep more than their memory holds, so none runs any more");
      data_.StopScripts();
    }
  }
  v8::HeapStatistics heap;
  isolate->GetHeapStatistics(&heap);
  return std::max(limit, heap.total_heap_size()) + initial_limit / 4;
}

void ScriptWatch::EndScript(const char* reason, bool for_good) {
  v8::Isolate* isolate = data_.isolate();
  std::ostringstream text;
  text << "A worklet " << reason << " and was ended: ";
  const auto stack = v8::StackTrace::CurrentStackTrace(isolate, 1);
  if (stack->GetFrameCount() > 0) {
    const auto frame = stack->GetFrame(isolate, 0);
    if (const auto name = frame->GetScriptName(); !name.IsEmpty()) text << ToUtf8(isolate, name);
    text << ":" << frame->GetLineNumber();
  }
  css::TellDeveloper(DeveloperLogLevel::kError, text.str());
  data_.EndRunningScript(for_good);
}

}  // namespace tarnwell::qp
