// Isolate groups, isolates, and the threads that run in them.
//
// A group is one program with its heap. One thread at a time runs in a group: it holds the group's
// lock from entering one of the isolates until it leaves, so whoever collects is alone. An isolate
// that has been left keeps its frames and handles; they are roots as before.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/vm/base.h"
#include "engine/vm/canonical.h"
#include "engine/vm/handles.h"
#include "engine/vm/heap.h"
#include "engine/vm/symbols.h"

namespace vm {

class Isolate;
class IsolateGroup;
struct Frame;
struct ArgumentsDescriptor;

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
Isolate& CurrentIsolate(const char* caller, const Thread& thread = Thread::Current());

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
  std::deque<Value> microtasks;      // closures to call when nothing else runs

  std::atomic<Thread*> thread = nullptr;  // the one that has entered it

 private:
  struct Scope {
    HandleStack::Mark handles;
    Zone zone;
  };
  std::vector<Scope> scopes_;
};

// What describes the program of a group. An update that is taken back leaves all of it as it was.
struct ProgramTables {
  ClassTable classes;
  std::vector<Library*> libraries;  // the first is the root library
  // Functions and fields by patch slot. Calls look here each time, so a replacement takes effect at
  // once.
  std::vector<Value> patch_table;
  std::vector<Value> initial_static_fields;  // absent where an initializer tells
  CanonicalTable canonical;
};

class IsolateGroup : public ProgramTables {
 public:
  IsolateGroup(std::string name, void* data);
  ~IsolateGroup();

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
  void VisitRoots(RootVisitor& marker) const;

  // ---- Updates ----
  // One at most takes effect.
  bool reload_attempted = false;
  bool reloaded = false;
  // While an update changes the program nobody else may run in it, so finalizers wait.
  void BeginReload() { is_reloading_ = true; }
  void EndReload(Thread& thread);
  bool is_reloading() const { return is_reloading_; }
  // Puts back what an update has changed.
  void RestoreOriginalClassTable(const ProgramTables& original);  // and the other tables
  const std::vector<std::unique_ptr<Isolate>>& isolates() const { return isolates_; }

  // All groups of the process, in the order in which they were made. Other threads may run in them.
  static void ForEach(const std::function<void(const IsolateGroup&)>& visit);

  // ---- The program ----
  uint32_t image_classes = 0;     // how many of the classes the program image declares
  uint32_t image_references = 0;  // and of the patch slots

  // What a loaded kernel brings. Whoever adds or replaces members calls ProgramChanged afterwards.
  void AddClass(Class& klass);
  void AddLibrary(Library& library);  // and gives it its private key
  int64_t AddStaticField(Value initial);
  void ProgramChanged() { ++program_version; }
  uint32_t program_version = 0;  // what was found in an earlier version has to be looked up again

  // Reads the members of a class declared in bytecode and lays out its instances. Set by whoever
  // loads the first such class.
  void (*complete_class)(IsolateGroup& group, Class& klass) = nullptr;
  // The class that one of an update replaces, or null.
  void set_old_classes(std::function<const Class*(const Class&)> old_classes) {
    old_class_of = std::move(old_classes);
  }
  std::function<const Class*(const Class&)> old_class_of;

  // Where names stand in long lists of members, see FromFirstNamed. Forgotten at each collection,
  // for another list may get the address then.
  struct NameIndex {
    size_t covered = 0;                            // how many members have been entered
    std::unordered_map<uintptr_t, size_t> places;  // by name, of the first that has it
  };
  std::unordered_map<uintptr_t, NameIndex> name_indexes;

  // For calls with `count` positional arguments and nothing else.
  const ArgumentsDescriptor& PlainDescriptor(int64_t count);

  uint32_t first_reference = 0;  // of the program image; slot 0 and the first program class
  // What the interpreter keeps for the group, and the part of it that lies in the heap.
  std::shared_ptr<void> interpreter_data;
  Value interpreter_objects;

 private:
  struct Finalizer {
    Dart_HandleFinalizer function;
    void* peer;
  };

  // The finalizers of handles whose objects aren't marked.
  std::vector<Finalizer> ClearWeakHandles();
  void RunFinalizers(const std::vector<Finalizer>& finalizers) const;
  // As if the thread had left its isolate: others may run in the group meanwhile.
  void RunFinalizersOutside(Thread& thread, const std::vector<Finalizer>& finalizers);

  std::mutex lock_;  // held by the thread that runs in the group
  std::vector<std::unique_ptr<Isolate>> isolates_;
  std::vector<const ArgumentsDescriptor*> plain_descriptors_;
  int64_t last_private_key_ = 0;
  bool is_reloading_ = false;
  std::vector<Finalizer> waiting_finalizers_;
  int64_t last_collection_micros_ = 0;  // how long it took
};

int64_t TimelineMicros();

}  // namespace vm
