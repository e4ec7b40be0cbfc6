#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

#include "engine/text/font_collection.h"
#include "engine/ui/paragraph_preparer.h"
#include "engine/ui/snapshot_delegate.h"
#include "engine/ui/task_runners.h"
#include "engine/vm/include/vm_api.h"

namespace engine {

class PlatformConfiguration;
class QPExt;

// What belongs to one isolate: its threads, its applications, its microtasks and the objects that
// the engine holds in it. Dart_CurrentIsolateData() of an isolate is a std::shared_ptr to it. All
// of it is used on the UI thread, but for task_runners and fonts; references may be dropped
// anywhere.
class UIDartState : public std::enable_shared_from_this<UIDartState> {
 public:
  UIDartState(TaskRunners task_runners, std::shared_ptr<FontCollection> fonts,
              bool is_root_isolate);
  ~UIDartState();

  static UIDartState* Current();  // null without an isolate
  static UIDartState* FromIsolateData(void* isolate_data);
  // Outside a root isolate it throws in the program.
  static UIDartState& ThrowIfUIOperationsProhibited();

  const TaskRunners& task_runners() const { return task_runners_; }
  const std::shared_ptr<FontCollection>& fonts() const { return fonts_; }  // one in the process
  ParagraphPreparer& paragraph_preparer() { return paragraph_preparer_; }

  // ---- Applications ----
  // Null for a number that isn't registered.
  PlatformConfiguration* platform_configuration(int64_t application_id);
  // The one that is registered first under a number stays.
  void SetPlatformConfiguration(std::unique_ptr<PlatformConfiguration> configuration);
  void RemovePlatformConfiguration(int64_t application_id);

  std::weak_ptr<SnapshotDelegate> snapshot_delegate(int64_t application_id);
  void AddSnapshotDelegate(int64_t application_id, std::weak_ptr<SnapshotDelegate> delegate);
  void RemoveSnapshotDelegate(int64_t application_id);

  // ---- The isolate ----
  // From its creation on. Null again after Close.
  Dart_Isolate isolate() const { return isolate_; }
  // Any thread.
  bool is_shutting_down() const { return is_shutting_down_; }
  // Inside the isolate.
  void DidCreateIsolate(std::string debug_name);
  void SetDebugName(std::string name);
  const std::string& debug_name() const { return debug_name_; }
  // Gives up everything that is tied to the isolate, which has to be current: it may end then.
  void Close();

  // Persistent handles by number, so that none survives the isolate: they belong to its group.
  int64_t Keep(Dart_Handle object);
  Dart_Handle Kept(int64_t number) const;  // null for an unknown one
  void Release(int64_t number);

  // Runs in the isolate when the current task is done.
  void ScheduleMicrotask(base::Closure microtask);
  // Those, too, that they schedule.
  void FlushMicrotasksNow();

  // Offers the error to the first application's "_onError", else it is logged.
  void ReportUnhandledError(Dart_Handle error);
  static void LogError(Dart_Handle error);

  // Gets what the program prints; standard output if there is none.
  std::function<void(const std::string& text)> print;

  // Which of the two snapshot contracts holds: the switch "enable-impeller".
  bool impeller_enabled() const { return impeller_enabled_; }
  void set_impeller_enabled(bool enabled) { impeller_enabled_ = enabled; }

  // The program wants its frames more than collected garbage.
  bool is_in_latency_mode = false;

  // ---- The renderer's hooks ----
  std::function<void(base::TimePoint target)> begin_frame_callback;
  std::function<void(int64_t deadline_micros)> idle_callback;
  std::shared_ptr<QPExt> qp_ext;

 private:
  const TaskRunners task_runners_;
  const std::shared_ptr<FontCollection> fonts_;
  ParagraphPreparer paragraph_preparer_;
  const bool is_root_isolate_;
  Dart_Isolate isolate_ = nullptr;
  std::atomic<bool> is_shutting_down_ = false;
  std::string debug_name_;
  bool impeller_enabled_ = false;
  std::unordered_map<int64_t, std::unique_ptr<PlatformConfiguration>> configurations_;
  std::unordered_map<int64_t, std::weak_ptr<SnapshotDelegate>> snapshot_delegates_;
  std::unordered_map<int64_t, Dart_PersistentHandle> kept_;
  int64_t last_kept_ = 0;
  std::deque<base::Closure> microtasks_;
};

// Enters the state's isolate and a scope in it, and goes back to where the thread was. The isolate
// must not have ended.
class IsolateScope {
 public:
  explicit IsolateScope(UIDartState& state);
  ~IsolateScope();
  IsolateScope(const IsolateScope&) = delete;
  IsolateScope& operator=(const IsolateScope&) = delete;

 private:
  const Dart_Isolate previous_;
  const Dart_Isolate isolate_;
};

}  // namespace engine
