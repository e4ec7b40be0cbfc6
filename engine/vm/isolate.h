// Isolate groups, isolates, and the threads that run in them.
//
// A group is one program with its heap. One thread at a time runs in a group: it holds the group's
// lock from entering one of the isolates until it leaves, so whoever collects is alone. An isolate
// that has been left keeps its frames and handles; they are roots as before.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/vm/base.h"
#include "engine/vm/handles.h"
#include "engine/vm/heap.h"
#include "engine/vm/symbols.h"

namespace vm {

class Isolate;
class IsolateGroup;
struct Frame;

// What the machine knows of an operating-system thread.
struct Thread {
  static Thread& Current();

  bool known = false;  // has been asked for before
  Isolate* isolate = nullptr;
  // Whether an error may leave the running C++ function as an exception, that is, whether one of
  // the machine's own functions waits below to catch it.
  bool may_raise = false;
  uintptr_t stack_limit = 0;  // program code doesn't go below this address
  bool started = false;       // has been in an isolate before
};

// Once, before the first isolate; false when it isn't the first time. `thread_start`, or null, is
// called on each thread before it enters an isolate for the first time.
bool InitializeProcess(void (*thread_start)());
bool IsProcessInitialized();

// Ends the process with a message that names `caller` when the thread has no isolate.
Isolate& CurrentIsolate(const char* caller);

class Isolate {
 public:
  Isolate(IsolateGroup& group, std::string name, void* data);

  IsolateGroup& group;
  const std::string name;
  void* const data;
  const int64_t main_port;

  // ---- Local handles and what else ends with a scope ----

  HandleStack handles;
  void OpenScope() { scopes_.push_back({handles.mark(), {}}); }
  void CloseScopes(size_t depth);  // until `depth` are left
  size_t scope_depth() const { return scopes_.size(); }
  Zone& scope_zone() { return scopes_.back().zone; }
  // The scopes below this depth belong to the callers of the running function, which can't close
  // them.
  size_t scope_floor = 0;

  // ---- The program's state ----

  Frame* top_frame = nullptr;        // the innermost running function
  std::vector<Value> static_fields;  // absent until they are initialized

  std::atomic<Thread*> thread = nullptr;  // the one that has entered it

 private:
  struct Scope {
    HandleStack::Mark handles;
    Zone zone;
  };
  std::vector<Scope> scopes_;
};

class IsolateGroup {
 public:
  IsolateGroup(std::string name, void* data);

  const std::string name;
  void* const data;

  // ---- Isolates ----

  // For the thread that runs in the group, or creates it.
  Isolate& NewIsolate(std::string name, void* data);
  // Waits until no other thread runs in the group. The process ends with a message that names
  // `caller` when the isolate doesn't exist (any more), when it has been entered already, or when
  // the thread is in another one.
  static void Enter(Thread& thread, Isolate* isolate, const char* caller);
  static void Exit(Thread& thread);
  // Ends the thread's isolate, and with the last one the group.
  static void Shutdown(Thread& thread, const char* caller);

  // ---- The heap ----
  Heap heap;
  SymbolTable symbols;
  PersistentHandles persistent_handles;
  WeakHandles weak_handles;

  // Called where a collection is allowed: every value that is still needed is in a handle or among
  // the arguments of a frame.
  void CollectIfNeeded(Thread& thread) {
    if (heap.wants_collection() || flags.stress_collections) Collect(thread);
  }
  void Collect(Thread& thread);
  void NotifyIdle(Thread& thread, int64_t deadline);

  // ---- The program ----
  ClassTable classes;
  std::vector<Library*> libraries;  // the first is the root library
  // Functions and fields by patch slot. Calls look here each time, so a replacement takes effect at
  // once.
  std::vector<Value> patch_table;
  uint32_t first_reference = 0;  // of the program image; slot 0 and the first program class
  size_t static_field_count = 0;

 private:
  struct Finalizer {
    Dart_HandleFinalizer function;
    void* peer;
  };

  void VisitRoots(Heap::Marker& marker) const;
  // Of the handles whose objects aren't marked.
  std::vector<Finalizer> ClearWeakHandles();
  void RunFinalizers(const std::vector<Finalizer>& finalizers) const;

  std::mutex lock_;  // held by the thread that runs in the group
  std::vector<std::unique_ptr<Isolate>> isolates_;
  int64_t last_collection_micros_ = 0;  // how long it took
};

int64_t TimelineMicros();

}  // namespace vm
