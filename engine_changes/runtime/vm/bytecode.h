// The bytecode of functions: what is kept for a group, how a function gets its bytecode, and the
// ready-made bytecode of functions that the machine makes itself.
//
// A function's code slot decides how it is called. Two C++ functions stand there for bytecode:
// InterpretCall runs it, LazyCompile first has it read.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/vm/isolate.h"
#include "engine_changes/runtime/vm/constants_kbc.h"

namespace vm {

// For texts with which reading a kernel ends the process. While an update is applied they are
// errors, which the update's report tells.
[[noreturn]] void KernelFatal(const char* format, ...) __attribute__((format(printf, 1, 2)));
class KernelErrorsAreRaised {
 public:
  KernelErrorsAreRaised();
  ~KernelErrorsAreRaised();

 private:
  const bool before_;
};
inline constexpr char kUnreachableCode[] = "unreachable code";
inline constexpr char kUnimplementedCode[] = "unimplemented code";

// Which function a call of a name reaches, by receiver's class, name and arguments. What was found
// in an earlier version of the program counts as empty.
class LookupCache {
 public:
  struct Entry {
    uint32_t class_id = 0;
    uint32_t version = 0;
    Value selector;
    const ArgumentsDescriptor* descriptor = nullptr;
    Function* target = nullptr;  // null: the class has no such method
  };
  static constexpr size_t kEntries = 16384;

  LookupCache() : entries_(kEntries) {}

  const Entry* Find(uint32_t class_id, uint32_t version, Value selector,
                    const ArgumentsDescriptor* descriptor) const {
    const size_t hash = HashOf(class_id, selector, descriptor);
    for (const Entry* entry : {&entries_[hash % kEntries], &entries_[(hash >> 3) % kEntries]}) {
      if (entry->class_id == class_id && entry->version == version && entry->selector == selector &&
          entry->descriptor == descriptor) {
        return entry;
      }
    }
    return nullptr;
  }
  void Insert(const Entry& entry) {
    const size_t hash = HashOf(entry.class_id, entry.selector, entry.descriptor);
    Entry& first = entries_[hash % kEntries];
    Entry& second = entries_[(hash >> 3) % kEntries];
    const auto is_free = [&](const Entry& known) {
      return known.class_id == 0 || known.version != entry.version;
    };
    (!is_free(first) && is_free(second) ? second : first) = entry;
  }

 private:
  static size_t HashOf(uint32_t class_id, Value selector, const ArgumentsDescriptor* descriptor) {
    return reinterpret_cast<uintptr_t>(descriptor) ^ selector.bits() ^ class_id;
  }
  std::vector<Entry> entries_;
};

// What the interpreter keeps for an isolate group.
struct InterpreterGroup {
  static InterpreterGroup& Of(IsolateGroup& group);
  explicit InterpreterGroup(IsolateGroup& group);

  Code* lazy_compile;
  Code* interpret_call;
  // By opcode, from VMInternal_ImplicitGetter on. Implicit setters have one each.
  std::array<Bytecode*, 14> stubs{};
  Value empty_pool;
  Value empty_handlers;
  Value empty_descriptors;
  Value call_name;      // "call"
  Value equality_name;  // "=="

  // With a waiting function's SuspendState as its receiver it goes on with it. Its arguments are
  // those of whoever listens to a future: the value, or the error and its stack trace.
  Function& ResumeFunction();

  LookupCache lookup_cache;
  // Those that are still to be read, see ClassFinalizer::LoadMentioned.
  std::vector<std::pair<Class*, int64_t>> mentioned_classes;
  // The functions that C code can call, see ffi.cc.
  std::map<std::array<uintptr_t, 5>, std::shared_ptr<void>> native_callbacks;

 private:
  IsolateGroup& group_;
};

// Two instructions: this one, then ReturnTOS.
Bytecode& CreateVMInternalBytecode(IsolateGroup& group, int opcode, Value object_pool);

// Routes calls of a function that has no code of its own to the interpreter, if that is enabled.
void AttachBytecode(IsolateGroup& group, Function& function, Bytecode& bytecode);

std::string BytecodeToCString(IsolateGroup& group, const Bytecode& bytecode);

// What a NativeCall refers to.
struct NativeCallData {
  // How to call the function. These two are null until the first call has linked them.
  Value (*trampoline)(Isolate& isolate, Dart_NativeFunction function, const Arguments& arguments);
  Dart_NativeFunction function;
  uint64_t argument_count_tag;  // the lower 24 bits: how many values it takes
  int32_t recognized;           // Function::recognized of the one that it calls
  int32_t padding;
  static constexpr uint64_t kArgumentCountMask = 0xFFFFFF;
};
static_assert(sizeof(NativeCallData) == 32);
Value NewNativeCallData(IsolateGroup& group, const NativeCallData& data);
NativeCallData* NativeCallDataAt(Value value);  // null when it is something else

}  // namespace vm
