#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/ffi_table.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/embedder_delegate.h"
#include "tarnwell/runtime/engine.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/runtime_holder.h"
#include "tarnwell/runtime/script_events.h"
#include "tarnwell/runtime/tests/engine_double.h"

// A host on one thread, a framework on another, and the runtime between them.
namespace tarnwell {

// What happened, one line each: "AttachPage(7, 4)". Any thread.
class EventLog {
 public:
  template <typename... Parts>
  void Add(const Parts&... parts) {
    std::ostringstream line;
    (line << ... << parts);
    std::lock_guard lock(mutex_);
    lines_.push_back(line.str());
  }
  std::vector<std::string> Take() {
    std::lock_guard lock(mutex_);
    return std::exchange(lines_, {});
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> lines_;
};
using Lines = std::vector<std::string>;

class HostDouble : public EmbedderDelegate {
 public:
  HostDouble(std::shared_ptr<EventLog> log, base::RefPtr<base::TaskRunner> js)
      : log_(std::move(log)), js_(std::move(js)) {}

  void InitializeTaskRunner() override { EXPECT_TRUE(RunsTasksOnCurrentThread()); }
  void PostTask(base::Closure task) override { js_->PostTask(std::move(task)); }
  void PostTaskForTime(base::Closure task, int64_t microseconds) override;
  void PostDelayedTask(base::Closure task, int64_t microseconds) override;
  bool RunsTasksOnCurrentThread() override { return js_->RunsTasksOnCurrentThread(); }
  std::shared_ptr<Engine> CreateEngine(const TaskRunners& task_runners) override;
  // The path itself are the bytes; "missing" has none. `on_load` runs on the scripts' thread.
  std::shared_ptr<const BufferWrap> LoadResource(const std::string& path) override;
  void LoadResourceAsync(const std::string& path, Loaded done) override;
  void OnBootstrapDone(RuntimeDelegate& runtime) override;
  bool HasWindow(int32_t id) override { return id < 100; }
  void NotifyWindowReady(int32_t id) override { log_->Add("WindowReady ", id); }
  void NotifyWindowDestroy(int32_t id) override { log_->Add("WindowDestroy ", id); }

  RuntimeDelegate* runtime = nullptr;
  std::function<void()> on_load;

 private:
  const std::shared_ptr<EventLog> log_;
  const base::RefPtr<base::TaskRunner> js_;
};

// All slots, writing their calls down. Routes remember their number for the report.
inline uint32_t last_callback_id = 0;
FfiTable* NewRecordingTable(EventLog& log);

// An object of the framework that lives as long as its isolate. Inside that.
Dart_Handle NewOwner();

class RuntimeTest : public testing::Test {
 protected:
  RuntimeTest();
  ~RuntimeTest() override;

  // On the scripts' thread; waits for it.
  void OnScripts(const std::function<void()>& task);
  // On the UI thread, inside the isolate.
  void OnUI(const std::function<void()>& task) { engine_->Run(task); }

  // Host and framework meet: there is a runtime, and `handle_` names it.
  void Start();
  // Nobody keeps anything, once this has returned.
  void End();
  WindowHandle* CreateTestWindow(int32_t id, Size size = {375, 667}, EdgeInsets insets = {});

  base::RefPtr<Runtime> runtime() const { return holder_->runtime(); }

  const std::shared_ptr<EventLog> log_ = std::make_shared<EventLog>();
  std::unique_ptr<base::Thread> scripts_ = std::make_unique<base::Thread>("scripts");
  std::unique_ptr<EngineDouble> engine_ = std::make_unique<EngineDouble>();
  HostDouble* host_;
  std::weak_ptr<EmbedderDelegate> weak_host_;
  RuntimeHolder* holder_;
  RuntimeHandle* handle_ = nullptr;
};

// Of an object of the framework.
std::string BytesOf(Dart_Handle typed_data);

// A page whose root is there, as scripts push it.
PushedPage TestPage(int32_t id);

}  // namespace tarnwell
