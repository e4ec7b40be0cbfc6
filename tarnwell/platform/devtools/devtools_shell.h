#pragma once

#include <uv.h>
#include <v8.h>

#include <array>
#include <map>
#include <memory>
#include <string>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/platform/devtools/embedder_devtools.h"
#include "tarnwell/platform/devtools/flutter_window.h"
#include "tarnwell/runtime/runtime_holder.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell {

// The host's, not one of its Workers.
bool IsMainThread();

// What the tool's script opens windows with, sends input and routes to, and gives its functions.
// There is one in the process, and it stays until the process ends. Scripts' thread.
class DevtoolsShell final : public qp::BindingBase {
 public:
  // Both are the host's.
  DevtoolsShell(v8::Isolate* isolate, uv_loop_t* loop);

  static const binding::ScriptClass kClass;
  const binding::ScriptClass* script_class() const override { return &kClass; }

  // Null if there is none.
  static DevtoolsShell* instance();
  // At the process's end: takes everything down that runs on other threads.
  void End();

  void SetCallback(HostCallback callback, binding::ScriptFunctionPtr function) {
    callbacks_[static_cast<size_t>(callback)] = std::move(function);
  }

  void CreateWindow(FlutterWindow::Params params, std::unique_ptr<SharedFrameBuffer> frames);
  void DestroyWindow(int32_t id);
  // Null, with a line in the log, if it isn't open.
  FlutterWindow* GetWindow(int32_t id) const;

  EmbedderDevtools& embedder() { return *embedder_; }

 private:
  std::optional<std::shared_ptr<const BufferWrap>> CallHost(
      HostCallback callback, const std::optional<binding::PlainJSValue>& argument) const;
  FlutterWindow* FindOpenWindow(int32_t id) const;

  uv_loop_t* const loop_;
  std::array<binding::ScriptFunctionPtr, 9> callbacks_;
  const std::shared_ptr<EmbedderDevtools> embedder_;
  const base::RefPtr<RuntimeHolder> runtime_holder_;
  // A closed one stays until the loop has let go of it; another one may have its id by then.
  std::multimap<int32_t, std::unique_ptr<FlutterWindow>> windows_;
  bool has_opened_window_ = false;
};

}  // namespace tarnwell
