/*
 * Connects functions with their bytecode and keeps the objects that this takes for each isolate
 * group. An InterpreterGroup is made at the first request for it and holds two code objects, one
 * for functions still to be read and one for those that the interpreter runs, besides shared stubs
 * and empty tables. AttachBytecode moves a function from the first code object to the second.
 * Errors in a kernel either end the process or are raised, depending on a flag of the thread and
 * on the group's state.
 */
#include "engine_changes/runtime/vm/bytecode.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/interpreter.h"

using enum vm::KernelBytecode::Opcode;

namespace vm {
namespace {

thread_local bool kernel_errors_are_raised = false;

constexpr int kFirstInternal = kVMInternal_ImplicitGetter;
constexpr int kInternals = 14;

// The programs of CreateVMInternalBytecode.
constexpr auto kInternalPrograms = [] {
  std::array<std::array<uint8_t, 2>, kInternals> programs{};
  for (int i = 0; i < kInternals; ++i) {
    programs[i] = {static_cast<uint8_t>(kFirstInternal + i), kReturnTOS};
  }
  return programs;
}();

// Takes the empty tables from `data`, which must be set by then.
Bytecode& NewInternalBytecode(Heap& heap, const InterpreterGroup& data, int program, Value pool) {
  Bytecode& bytecode = heap.New<Bytecode>();
  bytecode.instructions = kInternalPrograms[program].data();
  bytecode.instructions_size = 2;
  bytecode.instructions_binary_offset = -1;
  bytecode.greatest_depth = 1;
  bytecode.object_pool = pool;
  bytecode.exception_handlers = data.empty_handlers;
  bytecode.pc_descriptors = data.empty_descriptors;
  return bytecode;
}

}  // namespace

void KernelFatal(const char* format, ...) {
  // A longer text is cut off after 1023 characters.
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  const Isolate* isolate = Thread::Current().isolate;
  // There may be no isolate on this thread, and then only the thread's flag counts.
  if (kernel_errors_are_raised || (isolate && isolate->group.reload_attempted)) {
    RaiseCompilationError(text);
  }
  Fatal("%s", text);
}

KernelErrorsAreRaised::KernelErrorsAreRaised()
    : before_(std::exchange(kernel_errors_are_raised, true)) {}
KernelErrorsAreRaised::~KernelErrorsAreRaised() { kernel_errors_are_raised = before_; }

// ---- What a group keeps ---------------------------------------------------------------------

InterpreterGroup& InterpreterGroup::Of(IsolateGroup& group) {
  // Until the constructor has returned the pointer is still empty, so a call of Of from within the
  // constructor would start another one. That is why the constructor hands itself to
  // NewInternalBytecode instead of using CreateVMInternalBytecode.
  if (!group.interpreter_data) {
    group.interpreter_data = std::make_shared<InterpreterGroup>(group);
  }
  return *static_cast<InterpreterGroup*>(group.interpreter_data.get());
}

InterpreterGroup::InterpreterGroup(IsolateGroup& group) : group_(group) {
  const auto new_code = [&](CompiledCode entry) {
    Code& code = group.heap.New<Code>();
    code.entry = entry;
    return &code;
  };
  lazy_compile = new_code(LazyCompile);
  interpret_call = new_code(InterpretCall);
  // Also serves as the empty list of handlers and of descriptors, and as the pool of the stubs.
  empty_pool = group.heap.NewArray(0).value();
  ExceptionHandlers& handlers = group.heap.New<ExceptionHandlers>();
  handlers.entries = empty_pool;
  empty_handlers = handlers.value();
  PcDescriptors& descriptors = group.heap.New<PcDescriptors>();
  descriptors.entries = empty_pool;
  empty_descriptors = descriptors.value();
  call_name = group.symbols.Symbol(group.heap, "call");
  equality_name = group.symbols.Symbol(group.heap, "==");

  // Nothing has collected so far; from here on the group holds them.
  std::vector<Value> objects = {lazy_compile->value(), interpret_call->value(), empty_pool,
                                empty_handlers, empty_descriptors};
  for (int i = 0; i < kInternals; ++i) {
    // The place of the setter stays null, and whoever walks through `stubs` has to expect that.
    if (kFirstInternal + i == kVMInternal_ImplicitSetter) continue;
    stubs[i] = &NewInternalBytecode(group.heap, *this, i, empty_pool);
    objects.push_back(stubs[i]->value());
  }
  // The members are plain pointers and values; this array, referred to by the group, is what holds
  // the objects.
  group.interpreter_objects = NewArrayOf(group.heap, objects).value();
}

Function& InterpreterGroup::ResumeFunction() {
  Class& klass = *group_.classes[kSuspendStateClass];
  Function& resume = CurrentVersion(
      group_, *FindFunction(group_, klass, "_internalBytecodeResume", Side::kInstance));
  // An update that was taken back may have taken this with it.
  if (resume.bytecode.IsNull()) {
    // Must come before AttachBytecode, which switches a function to the interpreter only if it
    // finds lazy_compile in its slot.
    resume.code = lazy_compile->value();
    AttachBytecode(group_, resume, *stubs[kVMInternal_Resume - kFirstInternal]);
  }
  return resume;
}

// ---- Bytecode -------------------------------------------------------------------------------

Bytecode& CreateVMInternalBytecode(IsolateGroup& group, int opcode, Value object_pool) {
  // Beyond these 14 opcodes the index into the table of programs would be out of range.
  if (opcode < kFirstInternal || opcode >= kFirstInternal + kInternals) Fatal(kUnreachableCode);
  return NewInternalBytecode(group.heap, InterpreterGroup::Of(group), opcode - kFirstInternal,
                             object_pool);
}

void AttachBytecode(IsolateGroup& group, Function& function, Bytecode& bytecode) {
  const InterpreterGroup& data = InterpreterGroup::Of(group);
  // A stub is shared between functions, so it doesn't get one as its owner.
  if (std::ranges::find(data.stubs, &bytecode) == data.stubs.end()) {
    bytecode.function = function.value();
  }
  function.bytecode = bytecode.value();
  if (!flags.enable_interpreter) return;
  // A function with other code in its slot keeps that and only gets the bytecode noted.
  if (function.code == data.lazy_compile->value()) function.code = data.interpret_call->value();
}

std::string BytecodeToCString(IsolateGroup& group, const Bytecode& bytecode) {
  if (auto* function = As<Function>(bytecode.function)) {
    return "Bytecode([Bytecode] " + QualifiedName(*function) + ")";
  }
  // Two of the stubs have no name of their own.
  const auto& stubs = InterpreterGroup::Of(group).stubs;
  for (int i = 0; i < kInternals; ++i) {
    const int opcode = kFirstInternal + i;
    if (stubs[i] != &bytecode || opcode == kVMInternal_NoSuchMethodDispatcher ||
        opcode == kVMInternal_ForwardDynamicInvocation) {
      continue;
    }
    return "Bytecode([Bytecode Stub] " + std::string(KernelBytecode::kInstructions[opcode].name) +
           ")";
  }
  return "Bytecode([unknown stub])";
}

// ---- Native calls ---------------------------------------------------------------------------

Value NewNativeCallData(IsolateGroup& group, const NativeCallData& data) {
  TypedData& typed_data = NewTypedDataOfLength(group.heap, kDartUint8, sizeof(data));
  std::memcpy(typed_data.data, &data, sizeof(data));
  return typed_data.value();
}

// Tells by type and length, 32 bytes, whether this is such data, so it also serves as a test. The
// pointer leads into the object itself: what is written through it stays there for later calls.
NativeCallData* NativeCallDataAt(Value value) {
  auto* data = As<TypedData>(value);
  return data && data->type() == kDartUint8 && data->length == sizeof(NativeCallData)
             ? reinterpret_cast<NativeCallData*>(data->data)
             : nullptr;
}

}  // namespace vm
