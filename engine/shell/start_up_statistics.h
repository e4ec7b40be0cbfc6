// How long the phases of a start take. Nothing is kept without a recorder; the host makes one
// before the engine starts and asks it for a report:
//
//   fml::stat::StatEventRecorder recorder;
//   ...
//   recorder.ToJsonString();   // {"type":"StartUp","DartVMInit":25,"SetupUI":18}
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#define ENGINE_EXPORT __attribute__((visibility("default")))

extern "C" {
ENGINE_EXPORT void StatEventBegin(const char* name);
ENGINE_EXPORT void StatEventEnd(const char* name);
ENGINE_EXPORT void StatEventInstant(const char* name);
}

namespace fml::stat {

enum Flutter_Stat_Event_Type : int32_t {
  Flutter_Stat_Event_Begin,
  Flutter_Stat_Event_End,
  Flutter_Stat_Event_Value,
  Flutter_Stat_Event_Instant,  // its value is the time in milliseconds
};

ENGINE_EXPORT void StatEvent(const char* name, long long value, Flutter_Stat_Event_Type type);

// Any thread. Where a name comes twice before a report, the first one counts.
class ENGINE_EXPORT StatEventRecorder {
 public:
  StatEventRecorder();  // hears all events if no other recorder does
  ~StatEventRecorder();
  StatEventRecorder(const StatEventRecorder&) = delete;
  StatEventRecorder& operator=(const StatEventRecorder&) = delete;

  void EventBegin(const char* name);
  void EventEnd(const char* name);
  void EventRecorder(const char* name, long long value);
  // What has ended since the last report.
  std::string ToJsonString();

 private:
  std::mutex mutex_;
  std::map<std::string, int64_t> pending_begins_;
  std::map<std::string, int64_t> results_;
};

}  // namespace fml::stat
