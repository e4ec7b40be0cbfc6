#include <memory>
#include <string>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/external_data.h"
#include "tarnwell/renderer/flutter_engine.h"
#include "tarnwell/renderer/handles.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {
namespace {

using Buffer = std::shared_ptr<const BufferWrap>;

// Brings what has arrived on any thread to the window. `what` names the request in the log.
void Deliver(const WindowRef& window, const char* what, std::function<void(Window&)> task) {
  base::TaskRunner::RunNowOrPostTask(window.data->ui_runner(),
                                     [weak = window.window, what, task = std::move(task)] {
                                       if (const auto window = weak.lock()) {
                                         window->RunInIsolate(task);
                                       } else {
                                         TARNWELL_LOG(kWarning) << what << " fail: window is null";
                                       }
                                     });
}

}  // namespace

DataOrNull LoadResourceSync(RuntimeHandle* handle, Utf8 path) {
  const base::RefPtr<Runtime> runtime = handle ? handle->runtime.Lock() : nullptr;
  if (!runtime) {
    TARNWELL_LOG(kWarning) << "loadResource path:" << path << " fail";
    return Dart_Null_DL();
  }
  return NewExternalBytes(runtime->delegate()->LoadResource(std::string(path)));
}

void LoadResourceAsync(RuntimeHandle* handle, WindowHandle* window_handle, Utf8 path,
                       int32_t callback_id) {
  const WindowRef window = window_handle ? window_handle->window : WindowRef();
  const auto deliver = [window, callback_id](const Buffer& buffer) {
    if (!window.data) {
      TARNWELL_LOG(kWarning) << "loadResourceAsync fail: window is null";
      return;
    }
    Deliver(window, "loadResourceAsync", [callback_id, buffer](Window& window) {
      window.data()->slots.Call<Slot::kDeliverResource>(callback_id, NewExternalBytes(buffer));
    });
  };
  // The host holds only what it needs to answer: a load that never ends keeps nothing alive.
  if (const base::RefPtr<Runtime> runtime = handle ? handle->runtime.Lock() : nullptr) {
    runtime->delegate()->LoadResourceAsync(
        std::string(path), [deliver](int32_t, const Buffer& buffer) { deliver(buffer); });
  } else {
    TARNWELL_LOG(kWarning) << "loadResourceAsync path:" << path << " fail: runtime is null";
    deliver(nullptr);
  }
}

void ForwardHttpGet(RuntimeHandle* handle, WindowHandle* window_handle, Utf8 url, Object callback) {
  const auto window = window_handle ? window_handle->window.window.lock() : nullptr;
  if (!window) {
    TARNWELL_LOG(kWarning) << "forwardHttpGet fail: window is null";
    return;
  }
  const base::RefPtr<Runtime> runtime = handle ? handle->runtime.Lock() : nullptr;
  if (!runtime) {
    TARNWELL_LOG(kWarning) << "forwardHttpGet url:" << url << " fail: runtime is null";
    window->RunInIsolate([callback](Window& window) {
      window.data()->slots.Call<Slot::kDeliverHttpBody>(Dart_Null_DL(), callback);
    });
    return;
  }
  runtime->GetHttpClient()->Request(
      std::string(url), window,
      [ref = window_handle->window,
       kept = std::make_shared<KeptObject>(callback)](const Buffer& body) {
        Deliver(ref, "forwardHttpGet", [body, kept](Window& window) {
          window.data()->slots.Call<Slot::kDeliverHttpBody>(NewExternalBytes(body), kept->Get());
        });
      });
}

}  // namespace tarnwell
