/*
 * Gathers how long named phases take and gives them back as one JSON object. The C functions at
 * the end pass each event to StatEvent, which calls the current recorder under the global lock;
 * the recorder then takes its own lock for its two maps. A begin waits in the first map until its
 * end moves the elapsed time to the second, which a report writes out and empties.
 */
#include "engine/shell/start_up_statistics.h"

#include <atomic>

#include "tarnwell/base/json_text.h"
#include "tarnwell/base/time_point.h"

namespace fml::stat {
namespace {

// The recorder is called under the lock that swaps it, so that it can't end meanwhile. Without one
// an event costs the test of the flag.
std::atomic<bool> has_recorder = false;
std::mutex recorder_mutex;
StatEventRecorder* current_recorder = nullptr;

// Rounds down, so a phase from 1.9 ms to 2.1 ms counts as 1.
int64_t NowMilliseconds() { return tarnwell::base::TimePoint::Now().nanoseconds() / 1'000'000; }

}  // namespace

void StatEvent(const char* name, long long value, Flutter_Stat_Event_Type type) {
  // Relaxed is enough: the flag only saves taking the lock, and the pointer is read under it.
  if (!has_recorder.load(std::memory_order_relaxed)) return;
  const std::lock_guard lock(recorder_mutex);
  // The recorder may have ended between the test of the flag and the lock.
  if (!current_recorder) return;
  switch (type) {
    case Flutter_Stat_Event_Begin:
      return current_recorder->EventBegin(name);
    case Flutter_Stat_Event_End:
      return current_recorder->EventEnd(name);
    case Flutter_Stat_Event_Value:
    case Flutter_Stat_Event_Instant:
      return current_recorder->EventRecorder(name, value);
  }
}

StatEventRecorder::StatEventRecorder() {
  const std::lock_guard lock(recorder_mutex);
  if (!current_recorder) current_recorder = this;
  has_recorder = true;
}

StatEventRecorder::~StatEventRecorder() {
  const std::lock_guard lock(recorder_mutex);
  current_recorder = nullptr;
  has_recorder = false;
}

void StatEventRecorder::EventBegin(const char* name) {
  // Read before the lock, so that waiting for it doesn't move the start.
  const int64_t now = NowMilliseconds();
  const std::lock_guard lock(mutex_);
  pending_begins_.try_emplace(name, now);
}

void StatEventRecorder::EventEnd(const char* name) {
  const std::lock_guard lock(mutex_);
  // Takes the begin out, so an end without one, or a second end, adds nothing. A begin at 1000 and
  // an end at 1025 give 25.
  const auto begin = pending_begins_.extract(name);
  if (begin) results_.try_emplace(name, NowMilliseconds() - begin.mapped());
}

void StatEventRecorder::EventRecorder(const char* name, long long value) {
  const std::lock_guard lock(mutex_);
  results_.try_emplace(name, value);
}

std::string StatEventRecorder::ToJsonString() {
  const std::lock_guard lock(mutex_);
  std::string report = R"({"type":"StartUp")";
  for (const auto& [name, value] : results_) {
    // The type stands first, so each entry can bring its own comma. The map gives the names in
    // sorted order.
    report += ",\"" + tarnwell::base::EscapedForJson(name) + "\":" + std::to_string(value);
  }
  // Begins still pending are kept, so a phase that is open now shows up in a later report.
  results_.clear();
  return report + "}";
}

}  // namespace fml::stat

void StatEventBegin(const char* name) {
  fml::stat::StatEvent(name, 0, fml::stat::Flutter_Stat_Event_Begin);
}
void StatEventEnd(const char* name) {
  fml::stat::StatEvent(name, 0, fml::stat::Flutter_Stat_Event_End);
}
void StatEventInstant(const char* name) {
  fml::stat::StatEvent(name, fml::stat::NowMilliseconds(), fml::stat::Flutter_Stat_Event_Instant);
}
