/*
 * Moves threads in and out of isolates and collects the heap that the isolates of a group share.
 * Enter looks an isolate up in a process-wide set, claims it for the thread and then waits for the
 * group's lock; Exit gives these back in the opposite order. Under that lock Collect marks from
 * VisitRoots, clears weak handles and sweeps, and lets the lock go only to run finalizers.
 * Shutdown ends one isolate, and with the last one empties the heap and deletes the group.
 */
#include "engine/vm/isolate.h"

#include <pthread.h>

#include <algorithm>
#include <unordered_set>

#include "engine/vm/lib/string.h"
#include "engine/vm/vm_entry.h"
#include "tarnwell/base/time_point.h"

namespace vm {
namespace {

// Program code stops this far above the end of the stack; errors and handlers need room too.
constexpr size_t kStackReserve = 256 * 1024;

std::atomic<bool> is_initialized = false;
std::atomic<void (*)()> thread_start_hook = nullptr;

// Which isolates exist, so that entering one that is gone ends in a message.
struct LiveIsolates {
  std::mutex mutex;
  std::unordered_set<const Isolate*> isolates;
};
LiveIsolates& live() {
  static auto& live = *new LiveIsolates;  // threads may outlast the static objects
  return live;
}

struct AllGroups {
  std::mutex mutex;
  std::vector<const IsolateGroup*> groups;
};
AllGroups& all_groups() {
  static auto& all_groups = *new AllGroups;
  return all_groups;
}

// The stack grows downwards, so the limit is its lowest address plus a reserve. A small stack
// gives up half instead: of 8 MiB the reserve is 256 KiB, of 128 KiB it is 64 KiB. When the
// attributes can't be read the limit is 0, and no address lies below that.
uintptr_t FindStackLimit() {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
  void* lowest = nullptr;
  size_t size = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  return reinterpret_cast<uintptr_t>(lowest) + std::min(kStackReserve, size / 2);
}

// Counts from 1. Threads in different groups share no lock when they make isolates, hence the
// atomic.
int64_t NextPort() {
  static std::atomic<int64_t> last_port = 0;
  return ++last_port;
}

uint32_t NextTableMark() {
  static std::atomic<uint32_t> last_mark = 0;
  return ++last_mark;
}

}  // namespace

// ---- Threads --------------------------------------------------------------------------------

namespace {

// Has no destructor: other things that end with the thread may still ask for it. The faster
// "initial-exec" would need room that a process has little of, and no add-on loads without it.
constinit thread_local Thread current_thread;

// LastExit is an object of its own because Thread has no destructor. It is destroyed when the
// thread ends and leaves the isolate the thread is still in; otherwise the group's lock would stay
// held and the other threads would wait for ever.
[[gnu::noinline]] Thread& FirstSeen(Thread& thread) {
  struct LastExit {
    Thread& thread;
    ~LastExit() {
      if (thread.isolate) IsolateGroup::Exit(thread);
    }
  };
  static thread_local LastExit last_exit{thread};
  thread.stack_limit = FindStackLimit();
  thread.known = true;
  return thread;
}

}  // namespace

// Stays a function of its own: older C libraries spoil the caller's vector registers at the first
// look-up in a thread.
[[gnu::noinline]] Thread& Thread::Current() {
  Thread& thread = current_thread;
  return thread.known ? thread : FirstSeen(thread);
}

bool InitializeProcess(void (*thread_start)()) {
  // The exchange lets one caller through even when two come at once. Later calls leave the first
  // hook in place.
  if (is_initialized.exchange(true)) return false;
  thread_start_hook = thread_start;
  return true;
}

bool IsProcessInitialized() { return is_initialized; }

Isolate& CurrentIsolate(const char* caller, const Thread& thread) {
  if (!thread.isolate) Fatal(kNoIsolateMessage, caller);
  return *thread.isolate;
}

int64_t TimelineMicros() { return tarnwell::base::TimePoint::Now().nanoseconds() / 1000; }

// ---- Isolates -------------------------------------------------------------------------------

Isolate::Isolate(IsolateGroup& group, std::string name, void* data)
    : group(group), name(std::move(name)), data(data), main_port(NextPort()) {}

// Handles are one stack, so going back to the mark of the outermost scope to be closed also drops
// those of the scopes within it. With three scopes and a depth of 1, the mark is that of
// scopes_[1], and scopes_[0] stays. The mark is read before resize destroys it together with the
// zones.
void Isolate::CloseScopes(size_t depth) {
  if (scopes_.size() <= depth) return;
  handles.Release(scopes_[depth].handles);
  scopes_.resize(depth);
}

IsolateGroup::IsolateGroup(std::string name, void* data)
    : name(std::move(name)),
      data(data),
      // Each table recognises its own handles.
      persistent_handles(NextTableMark()),
      weak_handles(NextTableMark()) {
  const std::lock_guard guard(all_groups().mutex);
  all_groups().groups.push_back(this);
}

// The body runs before the members are destroyed, so ForEach can't come upon a group that is half
// gone.
IsolateGroup::~IsolateGroup() {
  const std::lock_guard guard(all_groups().mutex);
  std::erase(all_groups().groups, this);
}

// The lock is held during the visits, so no group can begin or end meanwhile. For the same reason
// `visit` mustn't make or delete a group itself: that would lock the mutex a second time.
void IsolateGroup::ForEach(const std::function<void(const IsolateGroup&)>& visit) {
  const std::lock_guard guard(all_groups().mutex);
  for (const IsolateGroup* group : all_groups().groups) visit(*group);
}

Isolate& IsolateGroup::NewIsolate(std::string name, void* data) {
  Isolate& isolate =
      *isolates_.emplace_back(std::make_unique<Isolate>(*this, std::move(name), data));
  isolate.static_fields = initial_static_fields;
  std::lock_guard guard(live().mutex);
  live().isolates.insert(&isolate);
  return isolate;
}

void IsolateGroup::Enter(Thread& thread, Isolate* isolate, const char* caller) {
  if (thread.isolate) {
    Fatal(
        "%s expects a thread without a current isolate, but '%s' is. Did you forget to call "
        "Dart_ExitIsolate?",
        caller, thread.isolate->name.c_str());
  }
  {
    // `isolate` may point to something deleted, so it is only compared with the set until it is
    // found there. Shutdown takes it out of the set under the same mutex, which is why the claim
    // below has to happen before this lock is released.
    std::lock_guard guard(live().mutex);
    if (!live().isolates.contains(isolate)) {
      Fatal("%s expects an isolate that exists. Has it been shut down?", caller);
    }
    Thread* nobody = nullptr;
    if (!isolate->thread.compare_exchange_strong(nobody, &thread)) {
      Fatal("%s can't enter isolate '%s': another thread has entered it.", caller,
            isolate->name.c_str());
    }
  }
  // The flag is set before the call, so a hook that enters an isolate itself isn't called again.
  // The group's lock isn't held yet.
  if (!thread.started) {
    thread.started = true;
    if (auto* hook = thread_start_hook.load()) hook();
  }
  // The lock on the live isolates has to be released before this wait. Shutdown takes that one
  // while it holds the group's lock, so a thread waiting here with it would block Shutdown, and
  // each would wait for the other.
  isolate->group.lock_.lock();
  thread.isolate = isolate;
}

void IsolateGroup::Exit(Thread& thread) {
  // The caller makes sure that there is an isolate to leave, as LastExit does.
  Isolate& isolate = *std::exchange(thread.isolate, nullptr);
  std::mutex& lock = isolate.group.lock_;
  lock.unlock();
  // Last, for from here on another thread may enter the isolate and end it.
  isolate.thread = nullptr;
}

void IsolateGroup::Shutdown(Thread& thread, const char* caller) {
  Isolate& isolate = *thread.isolate;
  IsolateGroup& group = isolate.group;
  if (isolate.top_frame || isolate.scope_floor != 0) {
    Fatal("%s can't end isolate '%s': its code is still running.", caller, isolate.name.c_str());
  }
  {
    // Comes before anything is taken apart: from here on, a thread that tries to enter the isolate
    // ends in a message.
    std::lock_guard guard(live().mutex);
    live().isolates.erase(&isolate);
  }
  if (group.isolates_.size() > 1) {
    // Cleared before the isolate is destroyed, so that the thread never points to a deleted one.
    // The list belongs to all isolates of the group and is changed under the lock.
    thread.isolate = nullptr;
    std::erase_if(group.isolates_, [&](const auto& member) { return member.get() == &isolate; });
    group.lock_.unlock();
    return;
  }
  // Their destructors may still call the embedding interface, so the heap has to be whole.
  isolate.OpenScope();
  // The isolate is still the current one here. Handles that the destructors make go into the scope
  // opened above, and CloseScopes(0) drops it along with the scopes the program left open.
  group.heap.TakeOwnedObjects().clear();
  isolate.CloseScopes(0);
  // Without roots everything is garbage.
  const std::vector<Finalizer> finalizers = group.ClearWeakHandles();
  group.heap.Sweep().clear();
  thread.isolate = nullptr;
  group.lock_.unlock();
  // Finalizers receive the group's `data`, so they run before the group is deleted, but with the
  // lock free and the thread outside the isolate.
  group.RunFinalizers(finalizers);
  // This needs a group that was made with `new`. The last isolate is destroyed with it, as a
  // member of isolates_.
  delete &group;
}

// ---- The program ----------------------------------------------------------------------------

void IsolateGroup::AddClass(Class& klass) {
  // A class's id is its index in the table, so the size is read before the class is added: the
  // fourth class gets 3.
  klass.id = static_cast<uint32_t>(classes.size());
  classes.push_back(&klass);
}

void IsolateGroup::AddLibrary(Library& library) {
  std::string key = "@";
  // Keys run "@1", "@2" and so on. The counter isn't part of ProgramTables, so restoring these
  // doesn't give out a key a second time.
  key += std::to_string(++last_private_key_);
  library.private_key = NewString(heap, key).value();
  libraries.push_back(&library);
}

int64_t IsolateGroup::AddStaticField(Value initial) {
  initial_static_fields.push_back(initial);
  // Isolates that exist already get the slot too, while NewIsolate copies the whole list, so the
  // returned index means the same field in each isolate.
  for (const auto& isolate : isolates_) isolate->static_fields.push_back(initial);
  return initial_static_fields.size() - 1;
}

const ArgumentsDescriptor& IsolateGroup::PlainDescriptor(int64_t count) {
  const auto make = [&](int64_t arguments) -> const ArgumentsDescriptor* {
    ArgumentsDescriptor& descriptor = heap.New<ArgumentsDescriptor>();
    descriptor.count = descriptor.positional = static_cast<int32_t>(arguments);
    return static_cast<ArgumentsDescriptor*>(&canonical.Canonicalize(descriptor));
  };
  // Smaller counts are kept in a list without gaps: a first call for 3 makes those for 0, 1, 2 and
  // 3. VisitRoots doesn't visit this list, so its objects rely on the canonical table to stay
  // alive.
  constexpr int64_t kKept = 32;
  if (count >= kKept) return *make(count);
  while (static_cast<int64_t>(plain_descriptors_.size()) <= count) {
    plain_descriptors_.push_back(make(plain_descriptors_.size()));
  }
  return *plain_descriptors_[count];
}

void IsolateGroup::RestoreOriginalClassTable(const ProgramTables& original) {
  // Replaces just the ProgramTables part of the group. The heap, the handles and the isolates stay
  // as they are.
  static_cast<ProgramTables&>(*this) = original;
  plain_descriptors_.clear();  // some of them may not be in the table any more
  name_indexes.clear();
}

// ---- Collecting -----------------------------------------------------------------------------

void IsolateGroup::Collect(Thread& thread) {
  const int64_t start = TimelineMicros();
  Heap::Marker marker(heap);
  VisitRoots(marker);
  // The order matters. ClearWeakHandles asks which objects are marked, so marking has to be
  // complete, and it has to ask before the sweep frees the others.
  marker.Finish();
  name_indexes.clear();
  const std::vector<Finalizer> finalizers = ClearWeakHandles();
  heap.Sweep().clear();
  // Taken before the finalizers run, since NotifyIdle uses it to guess how long the next
  // collection holds up the thread.
  last_collection_micros_ = TimelineMicros() - start;

  if (is_reloading_) {
    waiting_finalizers_.insert(waiting_finalizers_.end(), finalizers.begin(), finalizers.end());
  } else if (!finalizers.empty()) {
    RunFinalizersOutside(thread, finalizers);
  }
}

void IsolateGroup::EndReload(Thread& thread) {
  is_reloading_ = false;
  // Emptied while the lock is still held, because other threads get into the group while the
  // finalizers run.
  const auto finalizers = std::exchange(waiting_finalizers_, {});
  if (!finalizers.empty()) RunFinalizersOutside(thread, finalizers);
}

void IsolateGroup::RunFinalizersOutside(Thread& thread, const std::vector<Finalizer>& finalizers) {
  // Unlike Exit, this leaves the isolate claimed by the thread: another thread may run in a
  // different isolate of the group, but can't enter this one.
  Isolate* isolate = std::exchange(thread.isolate, nullptr);
  // An exception passing through here would skip taking the lock again and putting the isolate
  // back, so none may be raised meanwhile.
  const bool may_raise = std::exchange(thread.may_raise, false);
  lock_.unlock();
  RunFinalizers(finalizers);
  lock_.lock();
  thread.may_raise = may_raise;
  thread.isolate = isolate;
}

void IsolateGroup::VisitRoots(RootVisitor& marker) const {
  symbols.VisitRoots(marker);
  canonical.VisitRoots(marker);
  marker.Visit(interpreter_objects);
  for (Value value : initial_static_fields) marker.Visit(value);
  for (const Class* klass : classes) {
    if (klass) marker.Visit(klass->value());
  }
  for (const Library* library : libraries) marker.Visit(library->value());
  for (Value member : patch_table) marker.Visit(member);
  // The kind holds for all visits that follow until it is set again, so the loop sets it anew for
  // each isolate; the second would otherwise start with the kind of the first one's stack.
  marker.kind = RootKind::kPersistentHandle;
  persistent_handles.ForEach([&](Value value) { marker.Visit(value); });
  for (const auto& isolate : isolates_) {
    marker.kind = RootKind::kLocalHandle;
    isolate->handles.VisitRoots(marker);
    marker.kind = RootKind::kUnknown;
    for (Value value : isolate->static_fields) marker.Visit(value);
    for (Value closure : isolate->microtasks) marker.Visit(closure);
    marker.kind = RootKind::kStack;
    WalkFrames(*isolate, [&](const Frame& frame) {
      marker.Visit(frame.function.value());
      marker.Visit(frame.arguments.values, frame.arguments.values + frame.arguments.count);
      if (frame.interpreted) frame.interpreted->VisitRoots(marker);
      return true;
    });
  }
}

std::vector<IsolateGroup::Finalizer> IsolateGroup::ClearWeakHandles() {
  std::vector<Finalizer> finalizers;
  weak_handles.Filter([&](WeakHandle& handle) {
    if (Heap::IsMarked(handle.object)) return true;
    if (handle.finalizer) finalizers.push_back({handle.finalizer, handle.peer});
    heap.AddExternal(-handle.external_size);
    // Read before the handle is reset, like the finalizer and the size above. A handle that
    // doesn't end with its object stays in the table, emptied.
    const bool stays = !handle.ends_with_object;
    handle = {};
    return stays;
  });
  return finalizers;
}

void IsolateGroup::RunFinalizers(const std::vector<Finalizer>& finalizers) const {
  for (const Finalizer& finalizer : finalizers) finalizer.function(data, finalizer.peer);
}

void IsolateGroup::NotifyIdle(Thread& thread, int64_t deadline) {
  constexpr int64_t kWorthIt = 4 << 20;  // bytes; less than that would hardly be noticed
  // The last collection's duration serves as the estimate, and `deadline` is on the clock of
  // TimelineMicros. If that took 3000 and it is 10000 now, a deadline of 13000 is enough and 12999
  // isn't. Before the first collection the estimate is 0.
  if (flags.stress_collections || (heap.allocated_since_collection() >= kWorthIt &&
                                   TimelineMicros() + last_collection_micros_ <= deadline)) {
    Collect(thread);
  }
}

}  // namespace vm
