// Whether an object that the program has let go of is gone some time later, and if not, why.
#include <chrono>

#include "engine/ui/native_call.h"
#include "tarnwell/base/logging.h"

namespace engine::natives {
namespace {

// Copied from stage to stage, since each stage runs as a task of its own. The weak handle travels
// along and is deleted by the stage at which the check ends.
struct LeakCheck {
  std::weak_ptr<UIDartState> state;
  Dart_WeakPersistentHandle object;
  int64_t check_ms;
  int64_t collection_ms = 0;
};

int64_t MillisecondsSince(base::TimePoint start) {
  // The count is taken as nanoseconds and the remainder is dropped: 2'500'000 gives 2.
  return (base::TimePoint::Now() - start).count() / 1'000'000;
}

// The scope ends before anything is collected: a handle that was made for the question would keep
// the object alive.
bool IsAlive(Dart_WeakPersistentHandle object) {
  Dart_EnterScope();
  const bool alive = !Dart_IsNull(Dart_HandleFromWeakPersistent(object));
  Dart_ExitScope();
  return alive;
}

void Report(UIDartState& state, const LeakCheck& check) {
  const base::TimePoint start = base::TimePoint::Now();
  const Dart_Handle object = Dart_HandleFromWeakPersistent(check.object);
  const Dart_Handle report = Dart_ReportObjectLeaked(object);
  const int64_t report_ms = MillisecondsSince(start);
  // Without a report, or with an error in its place, the program isn't called and only the time is
  // logged.
  if (report && !Dart_IsError(report)) {
    const Dart_Handle library = Dart_LookupLibrary("dart:ui");
    if (Dart_IsError(library)) {
      TARNWELL_LOG(kError) << "Unable to find leaked callback";
    } else {
      TARNWELL_LOG(kInfo) << "Calling onObjectLeaked";
      const Dart_Handle arguments[] = {object, report, Dart_NewInteger(check.collection_ms),
                                       Dart_NewInteger(report_ms), Dart_NewInteger(check.check_ms)};
      const Dart_Handle result =
          Dart_Invoke(library, "_onObjectLeaked", std::size(arguments), arguments);
      if (Dart_IsError(result)) state.ReportUnhandledError(result);
    }
  }
  TARNWELL_LOG(kInfo) << "CheckObjectLeakAfterGC takes " << report_ms << "ms";
}

// Calls `body` in the isolate, if there still is one. The weak handle dies with it.
template <typename Body>
void InIsolateOf(const LeakCheck& check, Body body) {
  const auto state = check.state.lock();
  if (!state || !state->isolate()) {
    TARNWELL_LOG(kError) << "Dart state is expired";
    return;
  }
  const IsolateScope scope(*state);
  if (IsAlive(check.object)) {
    body(*state);
  } else {
    // The object is gone, so no further stage is posted and the handle has to be deleted here.
    Dart_DeleteWeakPersistentHandle(check.object);
  }
}

// Each of the two stages waits half the time, rounded down: 5001 ms gives 2500 before the
// collection and 2500 after it. The task holds its own copy of the check, because the caller's may
// not live that long.
void PostHalfWay(UIDartState& state, const LeakCheck& check, void (*stage)(const LeakCheck&)) {
  state.task_runners().ui->PostDelayedTask([check, stage] { stage(check); },
                                           std::chrono::milliseconds(check.check_ms / 2));
}

void CheckAfterCollection(const LeakCheck& check) {
  InIsolateOf(check, [&](UIDartState& state) {
    Report(state, check);
    // This is the last stage, so the handle is deleted once Report no longer needs it.
    Dart_DeleteWeakPersistentHandle(check.object);
  });
}

void CheckAndCollect(const LeakCheck& check) {
  // Tested before InIsolateOf, which would pass the handle to the VM.
  if (!check.object) {
    TARNWELL_LOG(kError) << "Invalid weak handle";
    return;
  }
  InIsolateOf(check, [&](UIDartState& state) {
    const base::TimePoint start = base::TimePoint::Now();
    Dart_CollectGarbage();
    // The check is const, so the time of the collection goes into a copy, from which Report reads
    // it later.
    LeakCheck next = check;
    next.collection_ms = MillisecondsSince(start);
    PostHalfWay(state, next, CheckAfterCollection);
  });
}

}  // namespace

void DartRuntimeHooks_CheckObjectLeak(Any object, int64_t check_ms) {
  UIDartState* state = UIDartState::Current();
  if (!state || !state->task_runners().ui) return;
  constexpr int64_t kLongest = int64_t{1} << 40;
  // A negative wait becomes 0, and both stages are then posted without delay. The upper bound of
  // 2^40 ms is about 1.1e18 ns, which still fits in 64 bits.
  check_ms = std::clamp<int64_t>(check_ms, 0, kLongest);
  TARNWELL_LOG(kInfo) << "start checking object in " << check_ms;
  // Being weak, the handle doesn't keep the object alive during the wait. The callback only logs;
  // deleting the handle is left to the stages.
  const Dart_WeakPersistentHandle weak = Dart_NewWeakPersistentHandle(
      object, nullptr, 0, [](void*, void*) { TARNWELL_LOG(kInfo) << "WeakCallback"; });
  PostHalfWay(*state, {state->weak_from_this(), weak, check_ms}, CheckAndCollect);
}

}  // namespace engine::natives
