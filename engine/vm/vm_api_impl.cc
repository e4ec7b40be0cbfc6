// The embedding interface: handles, isolates, the program and the process.
#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "engine/vm/api_call.h"
#include "engine/vm/image_builder.h"
#include "engine/vm/lib/future.h"
#include "engine/vm/resolver.h"

using namespace vm;

// ---- Scopes and persistent handles ----------------------------------------------------------

void Dart_EnterScope() { CurrentIsolate(__func__).OpenScope(); }

void Dart_ExitScope() {
  Isolate& isolate = CurrentIsolate(__func__);
  if (isolate.scope_depth() <= isolate.scope_floor) Fatal(kNoScopeMessage, __func__);
  isolate.CloseScopes(isolate.scope_depth() - 1);
}

Dart_Handle Dart_HandleFromPersistent(Dart_PersistentHandle handle) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) { return call.Get(handle, "handle"); });
}

Dart_PersistentHandle Dart_NewPersistentHandle(Dart_Handle object) {
  const ApiCall call(__func__);
  if (!object) return nullptr;
  return reinterpret_cast<Dart_PersistentHandle>(
      call.group.persistent_handles.New(ValueOf(object)));
}

void Dart_SetPersistentHandle(Dart_PersistentHandle handle, Dart_Handle object) {
  const ApiCall call(__func__);
  Value* slot = call.group.persistent_handles.Find(reinterpret_cast<uintptr_t>(handle));
  if (!slot) return LogMisuse(__func__, "the handle isn't one of this isolate group.");
  *slot = ValueOf(object);
}

void Dart_DeletePersistentHandle(Dart_PersistentHandle handle) {
  PersistentHandles& handles = CurrentIsolate(__func__).group.persistent_handles;
  const uintptr_t number = reinterpret_cast<uintptr_t>(handle);
  if (!handles.Find(number)) LogMisuse(__func__, "the handle isn't one of this isolate group.");
  handles.Delete(number);
}

// ---- Weak and finalizable handles -----------------------------------------------------------

namespace {

uintptr_t NewWeakHandle(const ApiCall& call, Dart_Handle object, WeakHandle handle) {
  call.group.CollectIfNeeded(Thread::Current());
  handle.object = ValueOf(object);
  if (!handle.object.IsHeapObject() || handle.external_size < 0 ||
      handle.external_size > kLargestExternalSize) {
    return 0;
  }
  call.heap.AddExternal(handle.external_size);
  return call.group.weak_handles.New(handle);
}

void UpdateWeakHandle(IsolateGroup& group, uintptr_t number, intptr_t external_size,
                      const char* function) {
  WeakHandle* handle = group.weak_handles.Find(number);
  if (!handle || handle->object.IsNull()) return;
  if (external_size < 0 || external_size > kLargestExternalSize) {
    return LogMisuse(function, "the size is out of range.");
  }
  group.heap.AddExternal(external_size - handle->external_size);
  handle->external_size = external_size;
}

void DeleteWeakHandle(IsolateGroup& group, uintptr_t number) {
  const WeakHandle* handle = group.weak_handles.Find(number);
  if (!handle) return;
  group.heap.AddExternal(-handle->external_size);
  group.weak_handles.Delete(number);
}

}  // namespace

Dart_WeakPersistentHandle Dart_NewWeakPersistentHandle(Dart_Handle object, void* peer,
                                                       intptr_t external_size,
                                                       Dart_HandleFinalizer finalizer) {
  return reinterpret_cast<Dart_WeakPersistentHandle>(
      NewWeakHandle(ApiCall(__func__), object, {{}, peer, external_size, finalizer, false}));
}

Dart_Handle Dart_HandleFromWeakPersistent(Dart_WeakPersistentHandle handle) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    const WeakHandle* weak = call.group.weak_handles.Find(reinterpret_cast<uintptr_t>(handle));
    if (!weak) call.Refuse("handle", "a weak handle of this isolate group");
    return weak->object;
  });
}

void Dart_UpdateExternalSize(Dart_WeakPersistentHandle handle, intptr_t external_size) {
  UpdateWeakHandle(CurrentIsolate(__func__).group, reinterpret_cast<uintptr_t>(handle),
                   external_size, __func__);
}

void Dart_DeleteWeakPersistentHandle(Dart_WeakPersistentHandle handle) {
  DeleteWeakHandle(CurrentIsolate(__func__).group, reinterpret_cast<uintptr_t>(handle));
}

Dart_FinalizableHandle Dart_NewFinalizableHandle(Dart_Handle object, void* peer,
                                                 intptr_t external_size,
                                                 Dart_HandleFinalizer finalizer) {
  return reinterpret_cast<Dart_FinalizableHandle>(
      NewWeakHandle(ApiCall(__func__), object, {{}, peer, external_size, finalizer, true}));
}

void Dart_UpdateFinalizableExternalSize(Dart_FinalizableHandle handle, intptr_t external_size) {
  UpdateWeakHandle(CurrentIsolate(__func__).group, reinterpret_cast<uintptr_t>(handle),
                   external_size, __func__);
}

void Dart_DeleteFinalizableHandle(Dart_FinalizableHandle handle) {
  DeleteWeakHandle(CurrentIsolate(__func__).group, reinterpret_cast<uintptr_t>(handle));
}

// ---- Isolates -------------------------------------------------------------------------------

namespace {
char* CopyForCaller(const std::string& text) { return strdup(text.c_str()); }
}  // namespace

Dart_Isolate Dart_CreateIsolateGroup(const char* name, const vm::ProgramImage* image,
                                     void* group_data, void* isolate_data, char** error) {
  Thread& thread = Thread::Current();
  const char* const problem = !IsProcessInitialized() ? "Dart_Initialize hasn't been called."
                              : thread.isolate        ? "The thread already has a current isolate."
                              : !image                ? "There is no program image."
                                                      : nullptr;
  if (problem) {
    if (error) *error = CopyForCaller(problem);
    return nullptr;
  }
  // The last isolate to end deletes it.
  auto* group = new IsolateGroup(name ? name : "", group_data);
  ImageBuilder(*group, *image).Build();
  Isolate& isolate = group->NewIsolate(group->name, isolate_data);
  IsolateGroup::Enter(thread, &isolate, __func__);
  return reinterpret_cast<Dart_Isolate>(&isolate);
}

Dart_Isolate Dart_CreateIsolateInGroup(const char* name, void* isolate_data) {
  IsolateGroup& group = CurrentIsolate(__func__).group;
  return reinterpret_cast<Dart_Isolate>(&group.NewIsolate(name ? name : "", isolate_data));
}

void Dart_ShutdownIsolate() {
  CurrentIsolate(__func__);
  IsolateGroup::Shutdown(Thread::Current(), __func__);
}

void Dart_EnterIsolate(Dart_Isolate isolate) {
  IsolateGroup::Enter(Thread::Current(), reinterpret_cast<Isolate*>(isolate), __func__);
}

void Dart_ExitIsolate() {
  CurrentIsolate(__func__);
  IsolateGroup::Exit(Thread::Current());
}

Dart_Isolate Dart_CurrentIsolate() {
  return reinterpret_cast<Dart_Isolate>(Thread::Current().isolate);
}

void* Dart_CurrentIsolateData() { return CurrentIsolate(__func__).data; }
void* Dart_CurrentIsolateGroupData() { return CurrentIsolate(__func__).group.data; }
int64_t Dart_GetMainPortId() { return CurrentIsolate(__func__).main_port; }

intptr_t Dart_EnterGenerated() {
  CurrentIsolate(__func__);
  // Until the framework's function has made its own entry there is nobody to catch an error.
  return std::exchange(Thread::Current().may_raise, false);
}

void Dart_ExitGenerated(intptr_t token) {
  CurrentIsolate(__func__);
  Thread::Current().may_raise = token != 0;
}

// ---- The program ----------------------------------------------------------------------------

const vm::ProgramImage* Dart_OpenProgramImage(const char* path, char** error) {
  static std::mutex mutex;
  static auto& images = *new std::map<void*, ProgramImage>;  // by library
  const std::lock_guard lock(mutex);
  const auto fail = [&](const std::string& reason) {
    if (error) *error = CopyForCaller(reason);
    return nullptr;
  };

  if (!path) return fail("There is no path to the program image.");
  void* library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  if (!library) return fail(dlerror());
  if (const auto found = images.find(library); found != images.end()) return &found->second;
  auto* describe = reinterpret_cast<decltype(&DescribeProgram)>(dlsym(library, "DescribeProgram"));
  if (!describe) return fail(std::string(path) + " is no program image: it has no DescribeProgram");
  ProgramImage& image = images[library];
  describe(image);
  return &image;
}

Dart_Handle Dart_RootLibrary() {
  const ApiCall call(__func__);
  return call.Return(call.group.libraries.front()->value());
}

Dart_Handle Dart_LookupLibrary(const char* url) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("url", url);
    const Library* library = FindLibrary(call.group, url);
    if (!library) RaiseApiError(std::string("There is no library '") + url + "'.");
    return library->value();
  });
}

Dart_Handle Dart_GetClass(Dart_Handle library, const char* name) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("name", name);
    Library& container = call.Get<Library>(library, "library", "a library");
    const Class* klass = FindClass(call.group, container, name);
    if (!klass) {
      RaiseApiError(ToText(container.value(), call.group.classes) + " has no class '" + name +
                    "'.");
    }
    return klass->value();
  });
}

namespace {

[[noreturn]] void RaiseNoMember(const ApiCall& call, Value container, const char* name) {
  RaiseApiError(ToText(container, call.group.classes) + " has no member '" + name + "'.");
}

std::vector<Value> GetArguments(const ApiCall& call, intptr_t count, const Dart_Handle* handles,
                                Value receiver = Value::Absent()) {
  if (count < 0) call.Refuse("argument_count", "at least 0");
  if (count > 0) call.CheckPointer("arguments", handles);
  std::vector<Value> values;
  values.reserve(count + 1);
  if (!receiver.IsAbsent()) values.push_back(receiver);
  for (intptr_t i = 0; i < count; ++i) values.push_back(call.Get(handles[i], "arguments"));
  return values;
}

}  // namespace

Dart_Handle Dart_GetField(Dart_Handle container, const char* name) {
  return CallProgram(ApiCall(__func__), [&](const ApiCall& call, Thread& thread) {
    call.CheckPointer("name", name);
    const Value owner = call.Get(container, "container");
    const Value member = GetMember(thread, owner, name);
    if (member.IsAbsent()) RaiseNoMember(call, owner, name);
    return member;
  });
}

Dart_Handle Dart_Invoke(Dart_Handle target, const char* name, intptr_t argument_count,
                        const Dart_Handle* arguments) {
  return CallProgram(ApiCall(__func__), [&](const ApiCall& call, Thread& thread) {
    call.CheckPointer("name", name);
    const Value owner = call.Get(target, "target");
    const auto [klass, side] = MembersOf(call.group, owner);
    Function* function = FindFunction(call.group, klass, name, side);
    if (!function) RaiseNoMember(call, owner, name);
    const Value receiver = side == Side::kStatic ? Value::Absent() : owner;
    return CallChecked(thread, *function, GetArguments(call, argument_count, arguments, receiver));
  });
}

Dart_Handle Dart_InvokeClosure(Dart_Handle closure, intptr_t argument_count,
                               const Dart_Handle* arguments) {
  return CallProgram(ApiCall(__func__), [&](const ApiCall& call, Thread& thread) {
    return CallClosureChecked(thread, call.Get<Closure>(closure, "closure", "a closure"),
                              GetArguments(call, argument_count, arguments));
  });
}

Dart_Handle Dart_NewInstanceWithNativeFields(Dart_Handle klass, intptr_t count,
                                             const intptr_t* values) {
  return Make(ApiCall(__func__), [&](const ApiCall& call) {
    Class& description = call.Get<Class>(klass, "klass", "a class");
    if (description.id < kFirstProgramClass || description.stands_for_objects) {
      call.Refuse("klass", "a class whose instances the embedder can make");
    }
    if (count != description.native_fields) {
      call.Refuse("count", "the " + std::to_string(description.native_fields) +
                               " native fields of the class, not " + std::to_string(count));
    }
    if (count > 0) call.CheckPointer("values", values);
    HeapObject& instance = NewInstance(call.group, description);
    std::transform(values, values + count, instance.words() + 1,
                   [](intptr_t value) { return Value::FromBits(value); });
    return instance.value();
  });
}

namespace {
Value& GetNativeField(const ApiCall& call, Dart_Handle instance, intptr_t index) {
  const Value value = call.Get(instance, "instance");
  if (!IsProgramInstance(value)) call.Refuse("instance", "an instance with native fields");
  call.CheckRange("index", index, ClassOf(call.group, value).native_fields);
  return ObjectAt(value)->words()[1 + index];
}
}  // namespace

Dart_Handle Dart_GetNativeInstanceField(Dart_Handle instance, intptr_t index, intptr_t* value) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.CheckPointer("value", value);
    *value = GetNativeField(call, instance, index).bits();
    return Value();
  });
}

Dart_Handle Dart_SetNativeInstanceField(Dart_Handle instance, intptr_t index, intptr_t value) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    Value& field = GetNativeField(call, instance, index);
    if (index == 0 && NativeObjectOf(ValueOf(instance))) {
      call.Refuse("index", "above 0, for the first field belongs to the program");
    }
    field = Value::FromBits(value);
    return Value();
  });
}

Dart_Handle Dart_SetNativeResolver(Dart_Handle library, Dart_NativeResolver resolver) {
  return Answer(ApiCall(__func__), [&](const ApiCall& call) {
    call.Get<Library>(library, "library", "a library").native_resolver = resolver;
    return Value();
  });
}

// ---- The process ----------------------------------------------------------------------------

char* Dart_SetVMFlags(int count, const char* const* flags) {
  const std::string problem = IsProcessInitialized()
                                  ? "Flags can't be changed after Dart_Initialize."
                                  : SetFlags({flags, flags + count});
  return problem.empty() ? nullptr : CopyForCaller(problem);
}

char* Dart_Initialize(void (*thread_start)()) {
  return InitializeProcess(thread_start) ? nullptr
                                         : CopyForCaller("Dart_Initialize was called before.");
}

void Dart_SetLogHandler(Dart_LogHandler handler) { SetLogHandler(handler); }

void Dart_SetMicrotaskHandler(void (*handler)(Dart_Handle closure)) {
  SetMicrotaskHandler(handler);
}

void Dart_CollectGarbage() { CurrentIsolate(__func__).group.Collect(Thread::Current()); }

void Dart_NotifyIdle(int64_t deadline) {
  CurrentIsolate(__func__).group.NotifyIdle(Thread::Current(), deadline);
}

Dart_PerformanceMode Dart_SetPerformanceMode(Dart_PerformanceMode mode) {
  return Heap::favors_latency.exchange(mode == kDartPerformanceLatency) ? kDartPerformanceLatency
                                                                        : kDartPerformanceDefault;
}

int64_t Dart_TimelineGetMicros() { return TimelineMicros(); }

int64_t Dart_GetCurrentIsolateUsedMemory() {
  return Zone::total_size() + CurrentIsolate(__func__).group.heap.used();
}
int64_t Dart_GetCurrentIsolateAllocatedMemory() {
  return Zone::total_size() + CurrentIsolate(__func__).group.heap.capacity();
}

// ---- The table ------------------------------------------------------------------------------

const Dart_ApiData* Dart_GetApiData() {
  static const Dart_ApiEntry kFunctions[] = {
#define V(name) {#name, reinterpret_cast<void (*)()>(&name)},
      VM_API_TABLE(V)
#undef V
          {nullptr, nullptr},
  };
  static const Dart_ApiData kData = {kDartApiMajorVersion, kDartApiMinorVersion, kFunctions};
  return &kData;
}
