#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/ffi_table.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/runtime_holder.h"
#include "tarnwell/runtime/task_runner_proxies.h"

namespace tarnwell {

// --- The host's ---

RuntimeHolder* CreateRuntime(std::unique_ptr<EmbedderDelegate> delegate) {
  return new RuntimeHolder(std::move(delegate));
}

void InstallJSEngine(RuntimeHolder* holder, void* isolate, void* context) {
  holder->InstallJSEngine({isolate, context});
}

void ShutdownJSEngine(RuntimeHolder* holder) { holder->ShutdownJSEngine(); }

void DestroyRuntime(RuntimeHolder* holder) {
  holder->Destroy();
  holder->Release();
}

// --- The framework's start ---

void SetCurrentDartIsolate(RuntimeHolder* holder) {
  holder->SetFrameworkIsolate(Dart_CurrentIsolate_DL());
}

void InitializeUITaskRunner(RuntimeHolder* holder) {
  if (auto runner = CreateUITaskRunnerProxy()) {
    holder->SetUITaskRunner(std::move(runner));
  } else {
    TARNWELL_LOG(kError) << "failed to get isolate data";
  }
}

void InstallJSEngineFromDart(RuntimeHolder* holder) { holder->InstallJSEngineFromDart(); }

void RuntimeHolderSetFfiTable(RuntimeHolder* holder, FfiTable* table) {
  holder->SetFfiTable(std::unique_ptr<FfiTable>(table));
}

void NotifyFlutterReady(RuntimeHolder* holder) { holder->NotifyFlutterReady(); }

RuntimeHandle* ShareRuntimeFromRuntimeShell(RuntimeHolder* holder, Object owner, Utf8 shell_name) {
  const base::RefPtr<Runtime> runtime = holder->runtime();
  if (!runtime) return nullptr;
  runtime->set_shell_name(std::string(shell_name));
  return NewHandle(owner, RuntimeHandle{runtime->GetWeakPtr()});
}

}  // namespace tarnwell
