/*
 * Provides both sides for runtime tests: a host with a script thread and a framework whose table
 * writes each call into the log. Start goes through the exports in the order of a real launch,
 * first on the scripts' thread and then on the UI thread, and End takes everything down in
 * reverse. Tests then compare the log, where host, scripts and framework write side by side. The
 * doubles also check that they are called on the thread, or in the isolate, that they need.
 */
#include "tarnwell/runtime/tests/runtime_fixture.h"

#include <chrono>
#include <type_traits>

#include "tarnwell/base/waitable_event.h"
#include "tarnwell/renderer/dart_api_dl.h"

namespace tarnwell {

// --- The host ---

namespace {

// Says on which thread it is asked for what.
class ScriptsDouble : public Engine {
 public:
  ScriptsDouble(TaskRunners task_runners, std::shared_ptr<EventLog> log)
      : Engine(std::move(task_runners)), log_(std::move(log)) {}

  // Runs nothing: the log gets the name and the text of the script, as in "name: script".
  bool Run(const std::string& script, const std::string& name) override {
    ExpectScriptsThread();
    log_->Add(name, ": ", script);
    return true;
  }
  bool RunWorklet(const std::string&) override { return true; }
  bool Shutdown() override { return true; }
  int GetEngineType() const override { return 1; }

 private:
  bool Initialize(Runtime&, EngineInitializeParams) override {
    ExpectScriptsThread();
    return true;
  }
  void DropContext() override { ExpectScriptsThread(); }
  // Worklets belong to the UI thread, unlike the main context, which is made and dropped on the
  // scripts' thread.
  void InitializeWorklet(Runtime&) override { ExpectUIThread(); }
  void DropWorkletContext() override { ExpectUIThread(); }

  void ExpectScriptsThread() { EXPECT_TRUE(task_runners().js->RunsTasksOnCurrentThread()); }
  void ExpectUIThread() { EXPECT_TRUE(task_runners().ui->RunsTasksOnCurrentThread()); }

  const std::shared_ptr<EventLog> log_;
};

}  // namespace

void HostDouble::PostTaskForTime(base::Closure task, int64_t microseconds) {
  js_->PostTaskForTime(std::move(task),
                       base::TimePoint() + std::chrono::microseconds(microseconds));
}

void HostDouble::PostDelayedTask(base::Closure task, int64_t microseconds) {
  js_->PostDelayedTask(std::move(task), std::chrono::microseconds(microseconds));
}

std::shared_ptr<Engine> HostDouble::CreateEngine(const TaskRunners& task_runners) {
  return std::make_shared<ScriptsDouble>(task_runners, log_);
}

// The content of a file is its own path, so a test can see from the bytes which one was loaded.
// Only "missing" has none.
std::shared_ptr<const BufferWrap> HostDouble::LoadResource(const std::string& path) {
  const auto bytes = std::make_shared<std::string>();
  // The task owns copies and shares the string, so it needs nothing from the caller's stack.
  base::HostThreadWait::Run([bytes, path, on_load = on_load] {
    *bytes = path;
    if (on_load) on_load();
  });
  if (path == "missing") return nullptr;
  // The string is passed along as owner, for the buffer only points into it.
  return BufferWrap::CreateWithoutCopy(
      {reinterpret_cast<const uint8_t*>(bytes->data()), bytes->size()}, bytes);
}

void HostDouble::LoadResourceAsync(const std::string& path, Loaded done) {
  // Always posted, so the answer never comes inside the call. The status is 0 even for "missing",
  // whose buffer is null.
  js_->PostTask([this, path, done] { done(0, LoadResource(path)); });
}

void HostDouble::OnBootstrapDone(RuntimeDelegate& delegate) {
  runtime = &delegate;
  log_->Add("BootstrapDone");
}

// --- The framework ---

namespace {

// The table holds plain function pointers, which can't carry a log with them. All tables therefore
// write to the log given last.
EventLog* recorder;

void Write(std::ostream& line, const PageAttachment& page) {
  // Kept for tests that have to answer this attachment later.
  last_callback_id = page.callback_id;
  line << page.page_id << ", " << static_cast<int>(page.open_type);
}
template <typename T>
void Write(std::ostream& line, const T& value) {
  // Other types, such as handles, write nothing but keep their place: 1, a handle and 2 give "1, ,
  // 2".
  if constexpr (std::is_enum_v<T>) {
    line << static_cast<int>(value);
  } else if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, Utf8>) {
    line << value;
  }
}

template <Slot slot, typename Function>
struct Recording;
// Takes the signature apart, so that Call has exactly the type that callers of the slot expect
// behind the untyped pointer.
template <Slot slot, typename Result, typename... Parameters>
struct Recording<slot, Result (*)(Parameters...)> {
  static Result Call(Parameters... parameters) {
    EXPECT_TRUE(Dart_CurrentIsolate());
    std::ostringstream line;
    // Empty before the first parameter and a comma from then on. It is unused when there are no
    // parameters.
    [[maybe_unused]] const char* separator = "";
    ((line << std::exchange(separator, ", "), Write(line, parameters)), ...);
    recorder->Add(SlotOf<slot>::name, "(", line.str(), ")");
    // A zero Dart_Handle isn't a valid object, so Dart's null is returned instead. Result() below
    // does for the other types, void included.
    if constexpr (std::is_same_v<Result, Dart_Handle>) {
      return Dart_Null();
    } else {
      return Result();
    }
  }
};

}  // namespace

FfiTable* NewRecordingTable(EventLog& log) {
  recorder = &log;
  FfiTable* table = AllocateFfiTable();
// The list of slots is expanded into one Register call per slot, so a slot added there is recorded
// without a change here.
#define SLOT(number, key, name, ...) \
  Register(                          \
      table, key,                    \
      reinterpret_cast<void*>(&Recording<Slot::k##name, SlotOf<Slot::k##name>::Function>::Call));
#include "tarnwell/renderer/ffi_slots.inc"
  return table;
}

Dart_Handle NewOwner() {
  const Dart_Handle owner = Dart_NewList(0);
  Dart_NewPersistentHandle(owner);  // Until the isolate ends.
  // The caller gets the local handle, which is valid only in the current scope; the persistent one
  // keeps the object alive.
  return owner;
}

// --- Both ---

RuntimeTest::RuntimeTest() {
  // The functions ending in _DL are pointers that this call fills in. It has to come before
  // anything that uses them.
  EXPECT_EQ(InitDartAPIDLTarnwell(Dart_GetApiData()), 0);
  auto host = std::make_unique<HostDouble>(log_, scripts_->GetRunner());
  host_ = host.get();
  holder_ = CreateRuntime(std::move(host));
  weak_host_ = holder_->delegate();
}

RuntimeTest::~RuntimeTest() {
  // A test may have called End itself to look at what is left.
  if (holder_) End();
}

void RuntimeTest::OnScripts(const std::function<void()>& task) {
  // Must not be called on the scripts' thread, which would then wait for a task queued behind
  // itself.
  base::AutoResetWaitableEvent done;
  scripts_->GetRunner()->PostTask([&] {
    task();
    done.Signal();
  });
  done.Wait();
}

void RuntimeTest::Start() {
  OnScripts([&] { InstallJSEngine(holder_, nullptr, nullptr); });
  OnUI([&] {
    // The isolate comes before the readiness, for starting the application enters it. The table
    // precedes it for the same reason: it is what gets called.
    SetCurrentDartIsolate(holder_);
    InitializeUITaskRunner(holder_);
    RuntimeHolderSetFfiTable(holder_, NewRecordingTable(*log_));
    NotifyFlutterReady(holder_);
    handle_ = ShareRuntimeFromRuntimeShell(holder_, NewOwner(), "s");
  });
}

void RuntimeTest::End() {
  OnScripts([&] {
    ShutdownJSEngine(holder_);
    // The member is null from here on, which keeps the destructor from ending it twice.
    DestroyRuntime(std::exchange(holder_, nullptr));
  });
  // Ends the isolate first, while the scripts' thread still runs and can take what that releases.
  engine_ = nullptr;
  OnScripts([] {});  // What the UI thread has handed over.
  scripts_ = nullptr;
  // Fails if anything still holds the host after both threads have ended.
  EXPECT_TRUE(weak_host_.expired());
}

WindowHandle* RuntimeTest::CreateTestWindow(int32_t id, Size size, EdgeInsets insets) {
  return CreateWindow(handle_, id, NewRecordingTable(*log_), NewOwner(), size, insets, 2);
}

std::string BytesOf(Dart_Handle typed_data) {
  Dart_TypedDataType type;
  void* data = nullptr;
  intptr_t length = 0;
  EXPECT_FALSE(Dart_IsError(Dart_TypedDataAcquireData(typed_data, &type, &data, &length)));
  // Copied before the release, because the pointer is valid only while the data is acquired.
  std::string bytes(static_cast<const char*>(data), length);
  Dart_TypedDataReleaseData(typed_data);
  return bytes;
}

PushedPage TestPage(int32_t id) {
  // The page object is made when it is asked for, since a handle made here would depend on the
  // scope of the caller.
  return {.id = id,
          .window_id = 1,
          .number = 0,
          .is_tab = false,
          .route_config = {},
          .page = [] { return Dart_NewList(0); },
          .host = nullptr,
          .on_attached = nullptr};
}

}  // namespace tarnwell
