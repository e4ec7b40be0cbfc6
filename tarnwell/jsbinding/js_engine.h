#pragma once

#include <uv.h>
#include <v8.h>

#include <memory>
#include <optional>

#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/jsbinding/isolate_data.h"

namespace node {
class MultiIsolatePlatform;
}

namespace tarnwell::qp {

class ScriptWatch;

// An isolate of our own beside the host's, with one context, for the thread that makes it. It is
// entered for each call by a ScriptScope.
class JSEngine {
 public:
  // The host's, when the add-on is loaded. Without it there are no engines.
  static void SetPlatform(node::MultiIsolatePlatform* platform);

  // Null if it can't start.
  static std::unique_ptr<JSEngine> Create(base::RefPtr<base::TaskRunner> runner);
  ~JSEngine();
  JSEngine(const JSEngine&) = delete;
  JSEngine& operator=(const JSEngine&) = delete;

  IsolateData& data() const { return *data_; }

  // From now on scripts that never return are ended; see ScriptWatch.
  void EndRunaways();

  // What V8 leaves to this thread; by itself once a second.
  void Pump();
  // Any thread: what runs there ends, and nothing runs any more.
  void Terminate();

 private:
  JSEngine() = default;
  // To V8 a function of another isolate is a few bytes, though it may hold a whole page there: it
  // would wait for more. So it looks once nothing runs here any more, in small steps, and again as
  // long as that has freed something.
  void CollectAtRest();

  v8::Isolate* isolate_ = nullptr;
  // All the time: whenever a thread takes an isolate anew, V8 forgets what it was asked to do.
  std::optional<v8::Locker> lock_;
  uv_loop_t loop_;
  base::RefPtr<IsolateData> data_;
  std::shared_ptr<ScriptWatch> watch_;  // Null without EndRunaways.
  // Bytes of the heap and its handles, at the last pump and when it was collected.
  size_t size_ = 0, collected_size_ = 0;
  int pumps_in_motion_ = 0;
  std::shared_ptr<JSEngine*> self_ = std::make_shared<JSEngine*>(this);  // For delayed tasks.
};

}  // namespace tarnwell::qp
