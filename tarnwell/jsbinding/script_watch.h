#pragma once

#include <v8.h>

#include <memory>
#include <mutex>

#include "tarnwell/jsbinding/isolate_data.h"

namespace tarnwell::qp {

// Ends scripts that run for more than 5 seconds, for all windows wait for their thread, and those
// that fill the memory, which would end the process. The developer hears where that was.
//
// V8 is asked once a second to look at what runs. The question waits until something does, so an
// isolate at rest isn't woken; and however long a script waits in our own code, that is one second.
class ScriptWatch : public std::enable_shared_from_this<ScriptWatch> {
 public:
  // Isolate's thread. This has to outlive the isolate.
  static std::shared_ptr<ScriptWatch> Start(IsolateData& data, v8::Platform& platform);
  // Before the isolate ends.
  void Stop();

 private:
  struct Question;

  ScriptWatch(IsolateData& data, v8::Platform& platform) : data_(data), platform_(platform) {}

  void Ask();  // Any thread.

  // In the midst of a script.
  void Look();
  size_t OnHeapFull(size_t limit, size_t initial_limit);
  void EndScript(const char* reason, bool for_good);

  IsolateData& data_;
  v8::Platform& platform_;
  uint64_t visit_ = 0;  // What `seconds_` are counted of.
  int seconds_ = 0;
  uint64_t full_visit_ = 0;  // The last one in which the heap was full.

  std::mutex mutex_;
  bool is_stopped_ = false;
};

}  // namespace tarnwell::qp
