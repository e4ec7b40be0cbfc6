/*
 * Runs an isolate of its own on one thread, with its own libuv loop, registered with the host's
 * platform. Create sets both up and starts a task that pumps once a second: foreground tasks
 * first, then the loop, then perhaps a collection. Terminate stops scripts, while the destructor
 * takes everything down in a fixed order.
 */
#include "tarnwell/jsbinding/js_engine.h"

#include <node.h>

#include <atomic>
#include <chrono>
#include <utility>

#include "tarnwell/jsbinding/script_watch.h"

namespace tarnwell::qp {

namespace {

std::atomic<node::MultiIsolatePlatform*> g_platform{nullptr};

// The task holds the engine weakly, so the chain ends at the first round after its destruction.
void PumpAgainAndAgain(const base::RefPtr<base::TaskRunner>& runner,
                       std::weak_ptr<JSEngine*> engine) {
  runner->PostDelayedTask(
      [runner, engine] {
        const auto living = engine.lock();
        if (!living) return;
        (*living)->Pump();
        PumpAgainAndAgain(runner, engine);
      },
      std::chrono::seconds(1));
}

}  // namespace

void JSEngine::SetPlatform(node::MultiIsolatePlatform* platform) { g_platform = platform; }

std::unique_ptr<JSEngine> JSEngine::Create(base::RefPtr<base::TaskRunner> runner) {
  std::unique_ptr<JSEngine> engine(new JSEngine());
  if (!g_platform || uv_loop_init(&engine->loop_) != 0) return nullptr;
  v8::Isolate* isolate = v8::Isolate::Allocate();
  engine->isolate_ = isolate;
  // Before Initialize, because V8 may ask the platform for this isolate's task runner while it
  // starts.
  g_platform.load()->RegisterIsolate(isolate, &engine->loop_);
  v8::Isolate::CreateParams params;
  params.array_buffer_allocator_shared.reset(v8::ArrayBuffer::Allocator::NewDefaultAllocator());
  v8::Isolate::Initialize(isolate, params);

  engine->lock_.emplace(isolate);
  const v8::Isolate::Scope isolate_scope(isolate);
  const v8::HandleScope scope(isolate);
  const v8::Local<v8::Context> context = v8::Context::New(isolate);
  const v8::Context::Scope context_scope(context);
  engine->data_ = base::RefPtr(&IsolateData::Create(context, /*in_node=*/false));
  engine->data_->SetRunner(runner);
  PumpAgainAndAgain(runner, engine->self_);
  return engine;
}

void JSEngine::EndRunaways() { watch_ = ScriptWatch::Start(*data_, *g_platform.load()); }

JSEngine::~JSEngine() {
  if (!isolate_) return;
  if (watch_) watch_->Stop();
  {
    const ScriptScope scope(*data_);
    data_->End();
  }
  // The locker's destructor still needs the isolate, so it goes before the disposal.
  lock_.reset();
#if V8_MAJOR_VERSION < 13
  g_platform.load()->UnregisterIsolate(isolate_);
  isolate_->Dispose();
#else
  // An isolate asks for its task runner until its end.
  isolate_->Deinitialize();
  g_platform.load()->UnregisterIsolate(isolate_);
  v8::Isolate::Free(isolate_);
#endif
  // Handles that are closing need further rounds; uv_loop_close refuses a loop that still has
  // some.
  while (uv_run(&loop_, UV_RUN_DEFAULT) != 0) {
  }
  uv_loop_close(&loop_);
}

void JSEngine::Pump() {
  if (!data_->runs_scripts()) return;
  const ScriptScope scope(*data_);
  g_platform.load()->FlushForegroundTasks(isolate_);
  uv_run(&loop_, UV_RUN_NOWAIT);
  CollectAtRest();
}

void JSEngine::CollectAtRest() {
  constexpr int kPatience = 10;  // Something may move for hours.
  v8::HeapStatistics heap;
  isolate_->GetHeapStatistics(&heap);
  const size_t size = heap.used_heap_size() + heap.used_global_handles_size();
  const bool rests = std::exchange(size_, size) == size;
  // With sizes 50, 50, 40, 40, 40 the second and fourth pumps collect, and the fifth finds nothing
  // new. If the size changes each time, the tenth pump collects anyway.
  if (size == collected_size_ || (!rests && ++pumps_in_motion_ < kPatience)) return;
  pumps_in_motion_ = 0;
  collected_size_ = size;
  isolate_->MemoryPressureNotification(v8::MemoryPressureLevel::kModerate);
}

void JSEngine::Terminate() {
  // The flag comes first, so that no new call follows the one being terminated.
  data_->StopScripts();
  isolate_->TerminateExecution();
}

}  // namespace tarnwell::qp
