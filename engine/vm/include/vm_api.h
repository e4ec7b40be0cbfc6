// The embedding interface of the virtual machine: everything that code outside the machine may
// call. The renderer reaches it through the table of Dart_GetApiData, the engine and the framework
// by name.
//
// How to use it:
//   - A thread makes an isolate current (Dart_CreateIsolateGroup, Dart_EnterIsolate), opens a scope
//     (Dart_EnterScope) and then works with local handles. Closing the scope ends them.
//   - What has to outlive the scope goes into a persistent handle. Weak and finalizable handles
//     don't keep their object alive.
//   - A function that can fail returns an error handle: test with Dart_IsError, read with
//     Dart_GetError. A null pointer given as a handle, a deleted handle and a value of the wrong
//     type are such errors too.
//   - Calling without a current isolate, or without a scope where local handles are involved, ends
//     the process with a message that names the function. Functions marked [any thread] need
//     neither; those marked [isolate] need no scope.
//   - Every function that makes an object may collect garbage before it does anything else.
#pragma once

#include <cstdint>

#define VM_EXPORT __attribute__((visibility("default")))
#define VM_API extern "C" VM_EXPORT

namespace vm {
class ProgramImage;
}

// ---- Handles --------------------------------------------------------------------------------

// A local handle, valid until its scope is closed.
using Dart_Handle = struct Dart_LocalHandleSlot*;
// Holds its object until it is deleted. Belongs to the isolate group.
using Dart_PersistentHandle = struct Dart_PersistentHandleSlot*;
// Reads as null once its object has been collected; lives until it is deleted.
using Dart_WeakPersistentHandle = struct Dart_WeakPersistentHandleSlot*;
// Watches its object and ends with it.
using Dart_FinalizableHandle = struct Dart_FinalizableHandleSlot*;

// Runs once, after the collection that found the object dead, or when the group is shut down. No
// isolate is current and no lock is held meanwhile: post a task for anything beyond releasing
// `peer`. `group_data` is what the group was created with.
using Dart_HandleFinalizer = void (*)(void* group_data, void* peer);

VM_API void Dart_EnterScope();  // [isolate]
VM_API void Dart_ExitScope();   // [isolate]

VM_API Dart_Handle Dart_HandleFromPersistent(Dart_PersistentHandle handle);
VM_API Dart_Handle Dart_HandleFromWeakPersistent(Dart_WeakPersistentHandle handle);

VM_API Dart_PersistentHandle Dart_NewPersistentHandle(Dart_Handle object);
VM_API void Dart_SetPersistentHandle(Dart_PersistentHandle handle, Dart_Handle object);
VM_API void Dart_DeletePersistentHandle(Dart_PersistentHandle handle);  // [isolate]

// `external_size` is the number of bytes outside the heap that die with the object; it counts in
// the decision when to collect. Null, booleans and small integers can't be watched: null pointer.
VM_API Dart_WeakPersistentHandle Dart_NewWeakPersistentHandle(Dart_Handle object, void* peer,
                                                              intptr_t external_size,
                                                              Dart_HandleFinalizer finalizer);
VM_API void Dart_UpdateExternalSize(Dart_WeakPersistentHandle handle,
                                    intptr_t external_size);                    // [isolate]
VM_API void Dart_DeleteWeakPersistentHandle(Dart_WeakPersistentHandle handle);  // [isolate]

VM_API Dart_FinalizableHandle Dart_NewFinalizableHandle(Dart_Handle object, void* peer,
                                                        intptr_t external_size,
                                                        Dart_HandleFinalizer finalizer);
// Both do nothing when the object is already gone. Deleting a handle never runs its finalizer.
VM_API void Dart_UpdateFinalizableExternalSize(Dart_FinalizableHandle handle,
                                               intptr_t external_size);   // [isolate]
VM_API void Dart_DeleteFinalizableHandle(Dart_FinalizableHandle handle);  // [isolate]

// ---- Values ---------------------------------------------------------------------------------

VM_API Dart_Handle Dart_Null();   // [any thread]
VM_API Dart_Handle Dart_True();   // [any thread]
VM_API Dart_Handle Dart_False();  // [any thread]
VM_API bool Dart_IsNull(Dart_Handle object);
VM_API bool Dart_IsBoolean(Dart_Handle object);
VM_API bool Dart_IsInteger(Dart_Handle object);
VM_API bool Dart_IsDouble(Dart_Handle object);
VM_API bool Dart_IsNumber(Dart_Handle object);
VM_API bool Dart_IsString(Dart_Handle object);
VM_API bool Dart_IsList(Dart_Handle object);
VM_API bool Dart_IsClosure(Dart_Handle object);
VM_API bool Dart_IsTypedData(Dart_Handle object);

VM_API Dart_Handle Dart_BooleanValue(Dart_Handle boolean, bool* value);

VM_API Dart_Handle Dart_NewInteger(int64_t value);
// An error above the largest signed 64-bit integer.
VM_API Dart_Handle Dart_NewIntegerFromUint64(uint64_t value);
VM_API Dart_Handle Dart_IntegerToInt64(Dart_Handle integer, int64_t* value);

VM_API Dart_Handle Dart_NewDouble(double value);
// Takes integers too.
VM_API Dart_Handle Dart_DoubleValue(Dart_Handle number, double* value);

// Malformed UTF-8 is an error. Half a surrogate pair passes, for scripts cut texts anywhere.
VM_API Dart_Handle Dart_NewStringFromCString(const char* text);
VM_API Dart_Handle Dart_NewStringFromUTF8(const uint8_t* text, intptr_t length);
// The bytes live until the scope is closed. A string with a zero character inside is an error for
// the first; the second's bytes have no zero behind them.
VM_API Dart_Handle Dart_StringToCString(Dart_Handle string, const char** text);
VM_API Dart_Handle Dart_StringToUTF8(Dart_Handle string, uint8_t** text, intptr_t* length);

// Lists of fixed length, filled with null. The readers take growable lists as well.
VM_API Dart_Handle Dart_NewList(intptr_t length);
VM_API Dart_Handle Dart_ListLength(Dart_Handle list, intptr_t* length);
VM_API Dart_Handle Dart_ListGetAt(Dart_Handle list, intptr_t index);
VM_API Dart_Handle Dart_ListSetAt(Dart_Handle list, intptr_t index, Dart_Handle value);
// Copies `length` bytes from `offset` on, out of a list of integers or a typed data.
VM_API Dart_Handle Dart_ListGetAsBytes(Dart_Handle list, intptr_t offset, uint8_t* bytes,
                                       intptr_t length);

// Growable lists are held by persistent handles. `element` is a persistent handle when
// `is_persistent` is set, else a local one.
enum : int32_t { kDartGenericNull = 0, kDartGenericPersistent = 1, kDartGenericWeak = 2 };
struct Dart_GenericHandle {
  int32_t kind;
  const void* handle;  // persistent, or weak or finalizable, as `kind` says
};
static_assert(sizeof(Dart_GenericHandle) == 16);
VM_API Dart_Handle Dart_NewGrowableListOfGenericHandles(const Dart_GenericHandle* elements,
                                                        intptr_t length);
VM_API Dart_Handle Dart_GrowableListGetLength(Dart_PersistentHandle list, intptr_t* length);
VM_API Dart_Handle Dart_GrowableListGetAt(Dart_PersistentHandle list, intptr_t index);
VM_API Dart_Handle Dart_GrowableListSetAt(Dart_PersistentHandle list, intptr_t index,
                                          const void* element, bool is_persistent);
// An index equal to the length appends; any other index outside the list is an error.
VM_API Dart_Handle Dart_GrowableListInsert(Dart_PersistentHandle list, intptr_t index,
                                           const void* element, bool is_persistent);
VM_API Dart_Handle Dart_GrowableListRemoveAt(Dart_PersistentHandle list, intptr_t index);

enum Dart_TypedDataType : int32_t {
  kDartByteData,
  kDartInt8,
  kDartUint8,
  kDartInt16,
  kDartUint16,
  kDartInt32,
  kDartUint32,
  kDartInt64,
  kDartUint64,
  kDartFloat32,
  kDartFloat64,
  kDartUint8Clamped,
  kDartFloat32x4,
  kDartInt32x4,
  kDartFloat64x2,
  kDartTypedDataTypes,
};
// A view of `length` elements at `data`, which has to live as long as the object. The second form
// owns it: `finalizer` gets `peer` when the object dies. If it returns an error the finalizer never
// runs and `peer` still belongs to the caller.
VM_API Dart_Handle Dart_NewExternalTypedData(Dart_TypedDataType type, void* data, intptr_t length);
VM_API Dart_Handle Dart_NewExternalTypedDataWithFinalizer(Dart_TypedDataType type, void* data,
                                                          intptr_t length, void* peer,
                                                          intptr_t external_size,
                                                          Dart_HandleFinalizer finalizer);
// The data stays in its place as long as the object lives; hold the handle until the release. Each
// of the three results may be null.
VM_API Dart_Handle Dart_TypedDataAcquireData(Dart_Handle object, Dart_TypedDataType* type,
                                             void** data, intptr_t* length);
VM_API Dart_Handle Dart_TypedDataReleaseData(Dart_Handle object);

// ---- Errors ---------------------------------------------------------------------------------

VM_API bool Dart_IsError(Dart_Handle handle);
VM_API bool Dart_IsApiError(Dart_Handle handle);
VM_API bool Dart_IsUnhandledExceptionError(Dart_Handle handle);
VM_API bool Dart_IsCompilationError(Dart_Handle handle);
VM_API bool Dart_IsFatalError(Dart_Handle handle);
// The text lives until the scope is closed; empty for a handle that is no error.
VM_API const char* Dart_GetError(Dart_Handle handle);
VM_API bool Dart_ErrorHasException(Dart_Handle handle);
VM_API Dart_Handle Dart_ErrorGetException(Dart_Handle handle);
VM_API Dart_Handle Dart_ErrorGetStackTrace(Dart_Handle handle);
VM_API Dart_Handle Dart_NewApiError(const char* message);
VM_API Dart_Handle Dart_NewCompilationError(const char* message);
VM_API Dart_Handle Dart_NewUnhandledExceptionError(Dart_Handle exception);

// Only from a native function that program code called: both leave it by a C++ exception, so its
// destructors run, and the error goes on in the program code. They return, with an error handle,
// only when they can't do that.
VM_API Dart_Handle Dart_PropagateError(Dart_Handle error);
VM_API Dart_Handle Dart_ThrowException(Dart_Handle exception);

// ---- Isolates -------------------------------------------------------------------------------

using Dart_Isolate = struct Dart_IsolateRecord*;

// A group shares one program and one heap, and one thread at a time runs in it: entering an isolate
// waits for the thread that is in another isolate of the group. The new group's first isolate is
// made current, on a thread that has none. On failure the result is null and `error`, if given, the
// reason: free() it. [any thread]
VM_API Dart_Isolate Dart_CreateIsolateGroup(const char* name, const vm::ProgramImage* image,
                                            void* group_data, void* isolate_data, char** error);
// Another isolate in the group of the current one, which stays current. [isolate]
VM_API Dart_Isolate Dart_CreateIsolateInGroup(const char* name, void* isolate_data);
// Ends the current isolate; the last one takes the group with it, and every finalizer that hasn't
// run yet runs then. [isolate]
VM_API void Dart_ShutdownIsolate();

// Leaving an isolate keeps its scopes and handles for the next time; it may be left in the middle
// of a call and has to be entered again before that call goes on.
VM_API void Dart_EnterIsolate(Dart_Isolate isolate);  // [any thread]
VM_API void Dart_ExitIsolate();                       // [isolate]
VM_API Dart_Isolate Dart_CurrentIsolate();            // [any thread] null when there is none
VM_API void* Dart_CurrentIsolateData();               // [isolate]
VM_API void* Dart_CurrentIsolateGroupData();          // [isolate]
VM_API int64_t Dart_GetMainPortId();                  // [isolate] a number unique in the process

// Brackets direct calls of the framework's functions from outside the machine: the first saves the
// thread's execution state, the second restores it. [isolate]
VM_API intptr_t Dart_EnterGenerated();
VM_API void Dart_ExitGenerated(intptr_t token);

// ---- The program ----------------------------------------------------------------------------

// Opens the shared object that holds a precompiled program and lets it describe itself; the image
// stays loaded for good, and opening it again gives the same one. Makes the exports of the object
// that contains the machine visible first, since the program is linked against nothing.
// [any thread] Null on failure, with the reason in `error` (free() it).
VM_API const vm::ProgramImage* Dart_OpenProgramImage(const char* path, char** error);

VM_API Dart_Handle Dart_RootLibrary();
VM_API Dart_Handle Dart_LookupLibrary(const char* url);
VM_API Dart_Handle Dart_GetClass(Dart_Handle library, const char* name);
// `container` is a library, a class or an instance. A function comes back as a closure.
VM_API Dart_Handle Dart_GetField(Dart_Handle container, const char* name);
VM_API Dart_Handle Dart_Invoke(Dart_Handle target, const char* name, intptr_t argument_count,
                               const Dart_Handle* arguments);
VM_API Dart_Handle Dart_InvokeClosure(Dart_Handle closure, intptr_t argument_count,
                                      const Dart_Handle* arguments);

// Native fields hold words of the embedder's. The count has to be that of the class.
VM_API Dart_Handle Dart_NewInstanceWithNativeFields(Dart_Handle klass, intptr_t count,
                                                    const intptr_t* values);
VM_API Dart_Handle Dart_GetNativeInstanceField(Dart_Handle instance, intptr_t index,
                                               intptr_t* value);
VM_API Dart_Handle Dart_SetNativeInstanceField(Dart_Handle instance, intptr_t index,
                                               intptr_t value);

// The native functions of a library are looked up by name, each at its first call. A native runs
// in a scope of its own and returns the result, or an error handle, which is raised in the caller.
struct Dart_NativeArguments {
  const uint64_t* slots;
  intptr_t count;
  Dart_Handle operator[](intptr_t index) const {
    return reinterpret_cast<Dart_Handle>(const_cast<uint64_t*>(slots + index));
  }
};
using Dart_NativeFunction = Dart_Handle (*)(const Dart_NativeArguments& arguments);
using Dart_NativeResolver = Dart_NativeFunction (*)(const char* name, uintptr_t argument_count);
VM_API Dart_Handle Dart_SetNativeResolver(Dart_Handle library, Dart_NativeResolver resolver);

// ---- The process ----------------------------------------------------------------------------

// "--stress_collections" collects at every point where a collection is allowed and overwrites what
// is freed. An unknown flag is an error unless "--ignore-unrecognized-flags" is among them. Returns
// null, or a text to free(). [any thread]
VM_API char* Dart_SetVMFlags(int count, const char* const* flags);

// Once in the process, behind the flags and before the first isolate. `thread_start`, if given, is
// called on every thread that enters an isolate, before its first one. Returns null, or a text to
// free(). [any thread]
VM_API char* Dart_Initialize(void (*thread_start)());

// Gets every text that the machine would print: stream 0 is standard output, 1 standard error.
// Null prints again. [any thread]
using Dart_LogHandler = void (*)(int stream, const char* text);
VM_API void Dart_SetLogHandler(Dart_LogHandler handler);

// Gets each closure that the program wants to have called, without arguments, when nothing else of
// it runs. Without a handler they run when the outermost call of the program ends. [any thread]
VM_API void Dart_SetMicrotaskHandler(void (*handler)(Dart_Handle closure));

VM_API void Dart_CollectGarbage();  // [isolate]
// The thread has nothing to do until `deadline` on the clock of Dart_TimelineGetMicros: collects
// when it is worth it and the time suffices. [isolate]
VM_API void Dart_NotifyIdle(int64_t deadline);
// In latency mode the heap may grow twice as far between collections. Returns the mode before.
// [any thread]
enum Dart_PerformanceMode : int32_t { kDartPerformanceDefault, kDartPerformanceLatency };
VM_API Dart_PerformanceMode Dart_SetPerformanceMode(Dart_PerformanceMode mode);
// Microseconds on the system's one clock, that of tarnwell::base::TimePoint. [any thread]
VM_API int64_t Dart_TimelineGetMicros();

// Bytes of the current isolate's group: in live and not yet collected objects, and taken from the
// system. [isolate]
VM_API int64_t Dart_GetCurrentIsolateUsedMemory();
VM_API int64_t Dart_GetCurrentIsolateAllocatedMemory();

// ---- Updates and reports --------------------------------------------------------------------
// Defined by the interpreter of bytecode, in engine_changes/runtime/vm.

// Applies an update kernel to the program of the current isolate's group. `kernel` comes from
// malloc() and belongs to the machine from now on. True when the program has changed, which happens
// once at most; the first and last argument have no effect. [isolate]
VM_API bool Dart_ReloadKernel(void* reserved, uint8_t* kernel, intptr_t size, bool reserved_flag);
VM_API bool Dart_IsReloadEnabled();  // true
VM_API bool Dart_IsReloading();      // false

// Gets the reports of updates and memory as JSON, with the current isolate's data. Returns null, or
// a text to free(): a callback has to be removed by null before another one is set. [any thread]
using Dart_ReportJSONCallback = void (*)(const char* json, intptr_t length, void* isolate_data);
VM_API char* Dart_SetReportJSONCallback(Dart_ReportJSONCallback callback);
// Reports the memory of the whole process; true, or an error without a callback. [isolate]
VM_API Dart_Handle Dart_ReportMemoryUsage();
// What keeps an object alive, as a list: the kind of root, then an array for each object on the way
// from it. A null pointer when only a weak handle refers to it. [isolate]
VM_API Dart_Handle Dart_ReportObjectLeaked(Dart_Handle object);
VM_API Dart_Handle Dart_ReadAllBytecode();  // always an error: code is read when it is needed

// ---- The table ------------------------------------------------------------------------------

// How code that isn't linked against the machine finds it: the array ends with a null name, and a
// name that isn't served isn't in it.
inline constexpr int32_t kDartApiMajorVersion = 2;
inline constexpr int32_t kDartApiMinorVersion = 0;
struct Dart_ApiEntry {
  const char* name;
  void (*function)();
};
struct Dart_ApiData {
  int32_t major;
  int32_t minor;
  const Dart_ApiEntry* functions;
};
VM_API const Dart_ApiData* Dart_GetApiData();  // [any thread]

// Every function of the table: decltype(&NAME) is its type.
#define VM_API_TABLE(V)                   \
  V(Dart_IsError)                         \
  V(Dart_IsApiError)                      \
  V(Dart_IsUnhandledExceptionError)       \
  V(Dart_IsCompilationError)              \
  V(Dart_IsFatalError)                    \
  V(Dart_GetError)                        \
  V(Dart_ErrorHasException)               \
  V(Dart_ErrorGetException)               \
  V(Dart_ErrorGetStackTrace)              \
  V(Dart_NewApiError)                     \
  V(Dart_NewCompilationError)             \
  V(Dart_NewUnhandledExceptionError)      \
  V(Dart_PropagateError)                  \
  V(Dart_HandleFromPersistent)            \
  V(Dart_HandleFromWeakPersistent)        \
  V(Dart_NewPersistentHandle)             \
  V(Dart_SetPersistentHandle)             \
  V(Dart_DeletePersistentHandle)          \
  V(Dart_NewWeakPersistentHandle)         \
  V(Dart_DeleteWeakPersistentHandle)      \
  V(Dart_UpdateExternalSize)              \
  V(Dart_NewFinalizableHandle)            \
  V(Dart_DeleteFinalizableHandle)         \
  V(Dart_UpdateFinalizableExternalSize)   \
  V(Dart_CurrentIsolate)                  \
  V(Dart_ExitIsolate)                     \
  V(Dart_EnterIsolate)                    \
  V(Dart_EnterScope)                      \
  V(Dart_ExitScope)                       \
  V(Dart_IsNull)                          \
  V(Dart_NewList)                         \
  V(Dart_ListSetAt)                       \
  V(Dart_ListGetAt)                       \
  V(Dart_NewGrowableListOfGenericHandles) \
  V(Dart_GrowableListGetLength)           \
  V(Dart_GrowableListSetAt)               \
  V(Dart_GrowableListGetAt)               \
  V(Dart_GrowableListInsert)              \
  V(Dart_GrowableListRemoveAt)            \
  V(Dart_Null)                            \
  V(Dart_NewStringFromCString)            \
  V(Dart_NewStringFromUTF8)               \
  V(Dart_NewDouble)                       \
  V(Dart_NewInteger)                      \
  V(Dart_NewIntegerFromUint64)            \
  V(Dart_StringToCString)                 \
  V(Dart_StringToUTF8)                    \
  V(Dart_NewExternalTypedData)            \
  V(Dart_TypedDataAcquireData)            \
  V(Dart_TypedDataReleaseData)            \
  V(Dart_ListGetAsBytes)                  \
  V(Dart_IsTypedData)                     \
  V(Dart_CurrentIsolateData)              \
  V(Dart_EnterGenerated)                  \
  V(Dart_ExitGenerated)                   \
  V(Dart_TimelineGetMicros)
