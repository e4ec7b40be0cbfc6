/*
 * Keeps the simulator's windows and joins the host's script to the runtime. What the renderer
 * wants comes through the embedder to CallHost(), which enters the script; the script's own wishes
 * come in as CreateWindow() and DestroyWindow(). A window leaves the map only after libuv has
 * closed its handle, so lookups have to tell open entries from closed ones. End() undoes the
 * constructor's links first and stops the UI engine's threads last.
 */
#include "tarnwell/platform/devtools/devtools_shell.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <utility>

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/base/waitable_event.h"
#include "tarnwell/css/developer_log.h"
#include "tarnwell/jsbinding/isolate_data.h"
#include "tarnwell/jsbinding/js_call.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/platform/devtools/devtools_v8_engine.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {

using binding::PlainJSValue;
using binding::ScriptError;

namespace {
DevtoolsShell* g_devtools_shell = nullptr;
}

// On Linux the first thread's id equals the process id; each further thread has an id of its own.
bool IsMainThread() { return getpid() == syscall(SYS_gettid); }

DevtoolsShell* DevtoolsShell::instance() { return g_devtools_shell; }

DevtoolsShell::DevtoolsShell(v8::Isolate* isolate, uv_loop_t* loop)
    : loop_(loop),
      embedder_(std::make_shared<EmbedderDevtools>(
          loop,
          [this](auto callback, const auto& argument) { return CallHost(callback, argument); },
          [this](int32_t id) { return FindOpenWindow(id) != nullptr; })),
      runtime_holder_(base::MakeRefCounted<RuntimeHolder>(embedder_)) {
  g_devtools_shell = this;
  runtime_holder_->InstallJSEngine({.isolate = isolate});
  qp::IsolateData::Of(isolate)->SetRunner(embedder_->task_runner());
  engine::FlutterDesktopSetHostRunner(embedder_->task_runner());
  // The handler holds a plain pointer to the embedder, so End() has to take it out again.
  css::SetDeveloperLogHandler([embedder = embedder_.get()](auto level, const std::string& text) {
    embedder->Tell(HostCallback::kSendLog, PlainJSValue::Object{{"type", level}, {"log", text}});
  });
}

// Short functions return whatever their last call gave them, which may lead to half of the process:
// nobody looks at more than bytes.
std::optional<std::shared_ptr<const BufferWrap>> DevtoolsShell::CallHost(
    HostCallback callback, const std::optional<PlainJSValue>& argument) const {
  // A copy, so that a script which sets another function during the call doesn't take this one
  // away while it runs.
  const binding::ScriptFunctionPtr function = callbacks_[static_cast<size_t>(callback)];
  if (!function) return std::nullopt;
  const auto& companion = static_cast<const qp::JSCompanion&>(*function);
  const qp::ScriptScope scope(companion.data());
  constexpr auto kGlobal = binding::ScriptFunction::This::kGlobal;
  const auto answer =
      argument ? companion.CallInScope({*argument}, kGlobal) : companion.CallInScope({}, kGlobal);
  v8::Local<v8::Value> value;
  // No value means that the function threw. Tell() then treats it like a missing function, while
  // an answer that isn't bytes still counts as heard.
  if (!answer.ToLocal(&value)) return std::nullopt;
  return qp::GetBytes(value);
}

// --- Windows ---

void DevtoolsShell::CreateWindow(FlutterWindow::Params params,
                                 std::unique_ptr<SharedFrameBuffer> frames) {
  if (params.device_pixel_ratio != 2) throw ScriptError{"device_pixel_ratio must be 2"};
  for (const int32_t side : {params.width, params.height}) {  // Others end the process.
    if (side < 1 || side > 8192) throw ScriptError{"width and height must be 1 to 8192"};
  }
  // Asks for open windows only: an id is free again as soon as its window is closed, even if the
  // old entry is still in the map.
  if (FindOpenWindow(params.id)) {
    throw ScriptError{"window_id: " + std::to_string(params.id) + " exists"};
  }
  params.runtime_holder = reinterpret_cast<uintptr_t>(runtime_holder_.get());
  // Stays true after a failed attempt, because the flag is set only once a window is open.
  params.is_first = !has_opened_window_;
  // The entry goes in empty, so lookups during the window's construction must skip the null
  // pointer. Multimap iterators stay valid while other entries come and go, which lets the
  // callbacks keep `place`.
  const auto place = windows_.emplace(params.id, nullptr);
  place->second = std::make_unique<FlutterWindow>(loop_, params, std::move(frames));
  if (!place->second->is_open()) {
    // Even a window that didn't open has a loop handle, and erasing the entry has to wait until
    // that is closed.
    place->second->Close([this, place] { windows_.erase(place); });
    throw ScriptError{"can't open a window with the bundle " + params.bundle};
  }
  has_opened_window_ = true;
}

FlutterWindow* DevtoolsShell::FindOpenWindow(int32_t id) const {
  // If window 3 is closed and opened again before the loop has turned, two entries have the id 3,
  // and only the second is open.
  const auto [begin, end] = windows_.equal_range(id);
  for (auto entry = begin; entry != end; ++entry) {
    if (entry->second && entry->second->is_open()) return entry->second.get();
  }
  return nullptr;
}

FlutterWindow* DevtoolsShell::GetWindow(int32_t id) const {
  FlutterWindow* window = FindOpenWindow(id);
  if (!window) TARNWELL_LOG(kError) << "GetFlutterWindow error id=" << id << "\n";
  return window;
}

void DevtoolsShell::DestroyWindow(int32_t id) {
  FlutterWindow* window = FindOpenWindow(id);
  if (!window) throw ScriptError{"window_id: " + std::to_string(id) + " not found"};
  RuntimeDelegate* runtime = embedder_->runtime();
  if (!runtime) throw ScriptError{"DestroyWindow: no window is ready yet"};
  runtime->DestroyWindow(id);
  // Goes by the pointer, since the first entry with this id may be a closed one. The window was
  // found in this range, so the search ends.
  auto entry = windows_.lower_bound(id);
  while (entry->second.get() != window) ++entry;
  window->Close([this, entry] { windows_.erase(entry); });
  runtime->ForgetWindow(id);
  embedder_->TakeReadyWindow(id);  // Nobody waits for it any more.
  TARNWELL_LOG(kInfo) << "destroy window id : " << id;
}

// --- The end ---

void DevtoolsShell::End() {
  css::SetDeveloperLogHandler({});
  embedder_->End();
  // Without a runtime there is no engine either. The cast relies on CreateEngine(), which makes
  // this type.
  if (const auto runtime = runtime_holder_->runtime()) {
    std::static_pointer_cast<DevtoolsV8Engine>(runtime->engine())->TerminateWorklets();
  }
  base::HostThreadWait::End();
  // The entries stay in the map, as the callbacks do nothing. For a window that was closed before,
  // Close() finds only null members and returns.
  for (auto& [id, window] : windows_) {
    if (window) window->Close([] {});
  }
  runtime_holder_->ShutdownJSEngine();
  runtime_holder_->Destroy();

  // Lives on this stack and is used by the callback, so the function must not go on before the
  // signal.
  base::AutoResetWaitableEvent ended;
  engine::FlutterDesktopEndThreads([&ended] { ended.Signal(); });
  ended.Wait();
  engine::FlutterDesktopTerminate();
}

}  // namespace tarnwell
