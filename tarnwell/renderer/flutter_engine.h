#pragma once

#include <functional>
#include <memory>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ext.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/renderer/dart_api_dl.h"

namespace tarnwell {

// The UI engine behind an isolate: its frames, its idle time, its end. UI thread.
class FlutterEngine : public base::RefCountedThreadSafe<FlutterEngine> {
 public:
  // That of the current isolate. Null, with an error line, without one.
  static base::RefPtr<FlutterEngine> Current();

  void ScheduleFrame() const { extension_.ScheduleFrame(); }
  // Empty callbacks take the old ones away.
  void SetBeginFrameCallback(std::function<void(base::TimePoint)> callback);
  void SetIdleCallback(std::function<void(base::TimePoint deadline)> callback);

  // Of what has gone, in this process. Takes some milliseconds.
  void FreeMemory() const {
    RunInIsolate([this] { extension_.FreeMemory(); });
  }
  // Inside, slots may be called. False: the isolate has ended, nothing is run.
  bool RunInIsolate(const std::function<void()>& task) const;

 private:
  FlutterEngine(void* isolate_data, Dart_Isolate isolate)
      : extension_(isolate_data), isolate_(isolate) {}

  engine::TarnwellExt extension_;
  const Dart_Isolate isolate_;
};

// Keeps an object of the framework alive. Made inside the isolate; may go on any thread, and may
// outlive the isolate.
class KeptObject {
 public:
  explicit KeptObject(Dart_Handle object);
  ~KeptObject();
  KeptObject(const KeptObject&) = delete;
  KeptObject& operator=(const KeptObject&) = delete;

  Dart_Handle Get() const { return Dart_HandleFromPersistent_DL(handle_); }  // Inside the isolate.

 private:
  const base::RefPtr<FlutterEngine> engine_;
  const base::RefPtr<base::TaskRunner> runner_;
  const Dart_PersistentHandle handle_;
};

}  // namespace tarnwell
