// What everything in the machine uses: messages, flags, and memory that ends with a scope.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/vm/include/vm_api.h"

namespace vm {

// ---- Messages -------------------------------------------------------------------------------

enum class Stream : int { kOutput = 0, kError = 1 };

void SetLogHandler(Dart_LogHandler handler);
void Log(Stream stream, const std::string& text);

// Logs the message and ends the process.
[[noreturn]] void Fatal(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Their argument is the name of the function that was called.
inline constexpr char kNoIsolateMessage[] =
    "%s expects there to be a current isolate. Did you forget to call Dart_CreateIsolateGroup or "
    "Dart_EnterIsolate?";
inline constexpr char kNoScopeMessage[] =
    "%s expects to find a current scope. Did you forget to call Dart_EnterScope?";
inline constexpr char kOutOfMemoryMessage[] = "Out of memory.";

// ---- Flags ----------------------------------------------------------------------------------

// Written before the first isolate exists, only read afterwards. The rows: name, type, default,
// help.
#define VM_FLAGS(V)                                                                                \
  V(stress_collections, bool, false,                                                               \
    "Collect at every point where a collection is allowed and overwrite what is freed.")           \
  V(link_natives_lazily, bool, true, "Link native functions when they are first called.")          \
  V(enable_interpreter, bool, false, "Enable interpreting kernel bytecode.")                       \
  V(compilation_counter_threshold, int64_t, 10,                                                    \
    "Function's usage-counter value before interpreted function is compiled, -1 means never")      \
  V(trace_interpreter_after, uint64_t, UINT64_MAX,                                                 \
    "Trace interpreter execution after instruction count reached.")                                \
  V(interpreter_trace_file, const char*, nullptr, "File to write a dynamic instruction trace to.") \
  V(interpreter_trace_file_max_bytes, uint64_t, 100 << 20,                                         \
    "Maximum size in bytes of the interpreter trace file")                                         \
  V(dump_kernel_bytecode, bool, false, "Dump kernel bytecode")                                     \
  V(trace_reload, bool, false, "Trace isolate reloading")                                          \
  V(trace_reload_verbose, bool, false, "trace isolate reloading verbose")                          \
  V(identity_reload, bool, false, "Enable checks for identity reload.")                            \
  V(reload_force_rollback, bool, false, "Force all reloads to fail and rollback.")                 \
  V(gc_during_reload, bool, false, "Cause explicit GC during reload.")                             \
  V(print_stacktrace_at_throw, bool, false, "Log each exception when it is thrown.")               \
  V(show_internal_names, bool, false, "Show names as the machine knows them.")                     \
  V(sound_null_safety, bool, true, "Respect the nullability of types at runtime.")

struct Flags {
#define V(name, type, initial, help) type name = initial;
  VM_FLAGS(V)
#undef V
};
extern Flags flags;

// Each is "--name", "--no-name" or "--name=value". Returns what is wrong with them, or an empty
// string.
std::string SetFlags(const std::vector<std::string_view>& arguments);

// ---- Memory that ends with a scope ----------------------------------------------------------

class Zone {
 public:
  Zone() = default;
  Zone(Zone&& other) noexcept
      : blocks_(std::move(other.blocks_)), size_(std::exchange(other.size_, 0)) {}
  Zone& operator=(Zone&&) = delete;

  ~Zone() { total_size_ -= size_; }

  // A copy with a zero behind it.
  char* Copy(std::string_view bytes);

  // What all zones of the process hold.
  static int64_t total_size() { return total_size_; }

 private:
  static inline std::atomic<int64_t> total_size_ = 0;
  std::vector<std::unique_ptr<char[]>> blocks_;
  int64_t size_ = 0;
};

}  // namespace vm
