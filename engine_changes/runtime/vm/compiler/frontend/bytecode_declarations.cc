// Libraries, classes and signatures, and the reading of code when it is first needed.
#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/ffi.h"
#include "engine_changes/runtime/vm/kernel_class_loader.h"

using enum vm::KernelBytecode::Opcode;

namespace vm::kernel {

// ---- Libraries ------------------------------------------------------------------------------

void BytecodeReaderHelper::ReadLibraryDeclarations() {
  // The offsets kept in the component's slots are positions in the kernel binary itself, as the
  // start of the payload was added when the component was read. They can go to the reader as they
  // are.
  reader_.set_offset(Slot(kLibraryIndexOffset));
  for (int64_t left = Slot(kNumLibraries); left > 0; --left) {
    const Value url = ReadSymbol();
    const int64_t offset = Slot(kLibrariesOffset) + reader_.ReadUInt();
    // The count is taken before FindOrAddLibrary, since a list that didn't grow is how we know
    // that the library was there already. ReadLibraryDeclaration needs to know this to look for
    // classes that it can take over.
    const size_t libraries = group_.libraries.size();
    Library& library = FindOrAddLibrary(group_, info_, url);
    const bool existed = group_.libraries.size() == libraries;
    // Name and offset of the index entry have both been read by now, so skipping a loaded library
    // leaves the reader at the next entry.
    if (library.state == Library::State::kLoaded) continue;
    // The low bit marks a declaration in bytecode and the bits above it are the offset: offset 100
    // becomes 201. The word has 32 bits, which leaves 31 for the offset.
    library.declaration.word = static_cast<uint32_t>(offset << 1 | 1);
    // The declaration lies outside the index, so the reader goes there for the rest of this scope,
    // and the next round goes on in the index.
    const At at(*this, offset);
    ReadLibraryDeclaration(library, existed);
  }
}

// Gives the library its name and script and makes or finds an object for each class, with just a
// name and the place of its declaration. What a class contains is read later, through the word set
// here. The reader must stand at the declaration, and existed says whether the library was known
// before this component was read.
void BytecodeReaderHelper::ReadLibraryDeclaration(Library& library, bool existed) {
  enum Flag : uint32_t { kMirrors = 1, kFfi = 2, kExtensions = 4, kNonNullable = 8 };
  const uint32_t flags = reader_.ReadUInt();
  // Refused before anything of the library is changed.
  if (flags & kMirrors) RaiseUnsupportedImport("dart:mirrors");
  if (flags & kExtensions) KernelFatal(kUnreachableCode);
  library.is_non_nullable = flags & kNonNullable;
  library.name = ReadSymbol();
  library.script = Read<Script>("a script").value();
  library.used_scripts = Value();
  const bool is_evaluation = info_.evaluation_library == library.value();
  const bool is_native_wrappers = ToText(library.name, group_.classes) == "nativewrappers";
  // Marks the library while its classes are being set up. The native wrappers keep the state they
  // have until the end of this method.
  if (!is_native_wrappers) library.state = Library::State::kInProgress;

  std::vector<Class*> classes;
  const uint32_t count = reader_.ReadCount();
  for (uint32_t i = 0; i < count; ++i) {
    const Value name = ReadSymbol();
    const int64_t offset = Slot(kClassesOffset) + reader_.ReadUInt();
    Class* klass = nullptr;
    // The first entry is the top-level class, which the library refers to directly, so it isn't
    // looked up by name. If there is none yet, it is made below like the others.
    if (i == 0) {
      klass = As<Class>(library.top_level);
    } else if (existed) {
      // A library that was there before may have a class of this name. Taking the same object
      // keeps what already refers to it valid.
      klass = FindClass(group_, library, name);
    }
    if (!klass) {
      klass = &NewClass(group_, library, name);
      // The classes of an evaluation library are made but not entered in the library. They are
      // still completed below, through the list of classes.
      if (!is_evaluation) AddToLibrary(group_, library, *klass);
    }
    klass->script = library.script;
    klass->state = Class::State::kNamed;
    // Same form as the library's word. LoadClassDeclaration starts reading at this offset.
    klass->declaration.word = static_cast<uint32_t>(offset << 1 | 1);
    classes.push_back(klass);
  }
  // These classes aren't left for later. The loop comes after the one above, so that each class of
  // the library has its object, name and offset before the first one is completed.
  if (is_native_wrappers || is_evaluation) {
    for (Class* klass : classes) CompleteClass(group_, *klass);
  }
  // Set last, because ReadLibraryDeclarations skips a library in this state.
  library.state = Library::State::kLoaded;
}

// ---- Classes --------------------------------------------------------------------------------

void BytecodeReaderHelper::ReadClassDeclaration(Class& klass) {
  // Several of these bits tell which optional parts follow in the stream. A part whose bit is set
  // has to be read even if nobody wants it, or what comes after it would be read from the wrong
  // place.
  enum Flag : uint32_t {
    kAbstract = 1,
    kEnum = 2,
    kTypeParameters = 4,
    kPositions = 8,
    kAnnotations = 0x10,
    kPragma = 0x20,
    kAttributes = 0x40,
  };
  // The state changes before anything is read, since a bound or a supertype can lead back to this
  // class: ReadTypeParameterType asks ClassFinalizer::LoadDeclaration for the class that owns a
  // type parameter.
  klass.state = Class::State::kLoading;
  const uint32_t flags = reader_.ReadUInt();
  // A class taken over from a library that existed may have values here, and the parts that the
  // flags leave out wouldn't replace them.
  klass.own_type_parameters = 0;
  klass.type_parameters = klass.super_type = klass.migration_guide = Value();
  klass.is_const = false;
  klass.is_abstract = flags & kAbstract;
  klass.is_enum = flags & kEnum;
  klass.script = Read<Script>("a script").value();
  if (flags & kPositions) {
    reader_.ReadPosition();
    reader_.ReadPosition();
  }
  // The type parameters come before the supertype, which may use them, as in "class C<T> extends
  // B<T>". ReadTypeParameterType checks an index against own_type_parameters, which is set in this
  // call.
  if (flags & kTypeParameters) {
    klass.type_parameters = ReadTypeParameters(klass.value());
  }
  const Value super_type = ReadObject();
  const Class& object = *group_.classes[kObjectClass];
  const bool is_top_level = To<Library>(klass.library).top_level == klass.value();
  // With a supertype, the superclass is that type's class. Without one it is Object, while
  // super_type stays null. Object itself and the top-level class of a library are given no
  // superclass here.
  if (!super_type.IsNull()) {
    auto* type = As<TypeObject>(super_type);
    if (!type || type->kind != TypeKind::kClass) RaiseUnexpected(super_type, "a class");
    klass.super_type = super_type;
    klass.superclass = type->klass;
  } else if (!is_top_level && &klass != &object) {
    klass.superclass = object.value();
  }
  // All the interfaces are read and checked before the class gets its array, so it never holds one
  // with something other than a class type in it.
  const auto interfaces = ReadObjects(reader_.ReadCount());
  for (Value interface : interfaces) {
    auto* type = As<TypeObject>(interface);
    if (!type || type->kind != TypeKind::kClass) RaiseUnexpected(interface, "a class");
  }
  klass.interfaces = NewArrayOf(group_.heap, interfaces).value();
  if (flags & kAnnotations) {
    const int64_t offset = Slot(kAnnotationsOffset) + reader_.ReadUInt();
    if (flags & kPragma) klass.annotations = ReadAnnotations(offset);
  }
  // Read to get past it; the result isn't kept.
  if (flags & kAttributes) ReadObject();
  const int64_t members = Slot(kMembersOffset) + reader_.ReadUInt();
  // From here on the word leads to the members.
  klass.declaration.word = static_cast<uint32_t>(members << 1 | 1);
  // The word has lost the place of the declaration, so LoadClassDeclaration can't read this class
  // again unless ReadLibraryDeclaration sets the word anew.
  klass.state = Class::State::kLoaded;
}

// An Array with the columns of TypeParameters. The owner is a class, or null for a function.
Value BytecodeReaderHelper::ReadTypeParameters(Value owner) {
  const uint32_t count = reader_.ReadCount();
  Array& names = group_.heap.NewArray(count);
  Array& flags = group_.heap.NewArray(count);
  // Names and flags of all the parameters come before the first bound, since a bound may mention a
  // parameter that follows its own, as in "<T extends List<U>, U>".
  for (uint32_t i = 0; i < count; ++i) {
    names.data()[i] = ReadSymbol();
    // ForwardingChecks looks at the lowest bit and makes no check for a parameter that has it.
    flags.data()[i] = SmallInteger(reader_.ReadUInt());
  }
  Array& parameters = group_.heap.NewArray(TypeParameters::kColumns);
  parameters.data()[TypeParameters::kNames] = names.value();
  parameters.data()[TypeParameters::kFlags] = flags.value();
  // A bound may mention them, and the class.
  if (auto* klass = As<Class>(owner)) {
    klass->type_parameters = parameters.value();
    // The field has 16 bits. A count of 70000 becomes 65535 here, where a plain cast would give
    // 4464.
    klass->own_type_parameters = static_cast<uint16_t>(std::min<uint32_t>(count, UINT16_MAX));
  } else if (auto* function = As<Function>(owner)) {
    function->type_parameters = parameters.value();
    // Type parameters of functions are numbered from the outermost function inwards. With 1 from
    // outside and 2 of its own, outer is 1 and all is 3, and the function's own have the numbers 1
    // and 2.
    type_parameters_.outer = OuterTypeParameters(*function);
    type_parameters_.all = type_parameters_.outer + static_cast<int32_t>(count);
  } else {
    // A generic function type without a function goes inside the current scope. If 2 are visible
    // and it declares 1, outer becomes 2, all becomes 3, and its parameter has number 2.
    // ReadFunctionSignature puts the old scope back.
    type_parameters_.outer = type_parameters_.all;
    type_parameters_.all += static_cast<int32_t>(count);
  }
  std::vector<Value> bounds;
  std::vector<Value> defaults;
  // Bound and default of one parameter stand next to each other in the stream, but go to separate
  // columns.
  for (uint32_t i = 0; i < count; ++i) {
    bounds.push_back(Read<TypeObject>("a bound").value());
    defaults.push_back(Read<TypeObject>("a type").value());
  }
  // The array has been reachable through its owner since before the bounds were read. Its columns
  // of bounds and defaults are filled from here on.
  parameters.data()[TypeParameters::kBounds] = NewTypeArguments(group_, bounds);
  parameters.data()[TypeParameters::kDefaults] = NewTypeArguments(group_, defaults);
  return parameters.value();
}

// ---- Signatures -----------------------------------------------------------------------------

// Returns the function type, which the function gets too if there is one.
Value BytecodeReaderHelper::ReadFunctionSignature(const SignatureFlags& flags, Function* function,
                                                  bool nullable) {
  // Function types nest, and this method is called again for each one among the parameters and the
  // result. Each call has to leave the scope as it found it.
  const TypeParameterScope outside = type_parameters_;
  // A function starts from the type parameters of the functions around it and none of its own,
  // whatever was being read before. A function type without a function stays in the current scope.
  if (function) type_parameters_ = {OuterTypeParameters(*function), OuterTypeParameters(*function)};
  Value type_parameters;
  if (flags.type_parameters) {
    type_parameters = ReadTypeParameters(function ? function->value() : Value());
  }
  // Taken after the type parameters, because reading them may move the start of the scope.
  const int32_t outer = type_parameters_.outer;

  const uint32_t explicit_parameters = reader_.ReadCount();
  const bool has_optional = flags.optional_positional || flags.optional_named;
  // The number of required parameters is in the stream only if there are optional ones. Otherwise
  // all of them are required.
  const uint32_t required = has_optional ? reader_.ReadUInt() : explicit_parameters;
  constexpr uint32_t kMostParameters = 10000;
  // Keeps explicit_parameters - required from going below zero, and both counts within the 16 bits
  // that the function type has for them.
  if (required > explicit_parameters || explicit_parameters > kMostParameters) {
    RaiseCompilationError("A function's parameters are counted wrongly.");
  }
  std::vector<Value> types;
  std::vector<Value> names;  // of the named ones, each with whether it is required
  for (uint32_t i = 0; i < explicit_parameters; ++i) {
    const bool is_named = flags.optional_named && i >= required;
    // With all_names the positional parameters have names in the stream too. Those are read to get
    // past them, and just the named ones are kept.
    if (flags.all_names || is_named) {
      const Value name = ReadSymbol();
      // False holds the place until the parameter flags below say more. Without such flags it
      // stays, and the parameter isn't required.
      if (is_named) names.insert(names.end(), {name, Value::Boolean(false)});
    }
    types.push_back(Read<TypeObject>("a type").value());
  }
  if (flags.parameter_flags) {
    const uint32_t count = reader_.ReadCount();
    for (uint32_t i = 0; i < count; ++i) {
      const bool is_required = reader_.ReadUInt() & 1;
      // The flags are counted over all the parameters, the names over the named ones alone. With 2
      // required, parameter 3 is the second named one, and its mark is at 2 * (3 - 2) + 1 = 3.
      // Flags of other parameters are read and dropped.
      if (i >= required && 2 * (i - required) + 1 < names.size()) {
        names[2 * (i - required) + 1] = Value::Boolean(is_required);
      }
    }
  }
  Value name_list;
  if (!names.empty()) {
    name_list = group_.canonical.Canonicalize(NewArrayOf(group_.heap, names)).value();
  }
  const Value result = Read<TypeObject>("a type").value();
  // Named parameters aren't counted as optional here. They are known by the list of names, and
  // ForwardingChecks tells positional from named by this difference.
  const uint32_t optional = flags.optional_positional ? explicit_parameters - required : 0;
  const Value type =
      FunctionType(group_,
                   {.required = static_cast<uint16_t>(required),
                    .optional = static_cast<uint16_t>(optional),
                    .parameter_types = NewTypeArguments(group_, types),
                    .names = name_list,
                    .result = result,
                    .bounds = type_parameters.IsNull()
                                  ? Value()
                                  : To<Array>(type_parameters).data()[TypeParameters::kBounds],
                    .outer_type_parameters = outer,
                    .nullable = nullable})
          .value();
  if (function) function->signature = type;
  type_parameters_ = outside;
  return type;
}

// The offset is one in the kernel binary, with that of the section added by the caller. The caller
// goes on reading where it was.
Value BytecodeReaderHelper::ReadAnnotations(int64_t offset) {
  const At at(*this, offset);
  return ReadObject();
}

// ---- The entry points -----------------------------------------------------------------------

void BytecodeReader::LoadClassDeclaration(IsolateGroup& group, Class& klass) {
  BytecodeReaderHelper helper(group, InfoOf(klass));
  // Right as long as the word still holds what ReadLibraryDeclaration put there.
  // ReadClassDeclaration replaces it with the place of the members.
  helper.reader().set_offset(klass.declaration.offset());
  helper.ReadClassDeclaration(klass);
}

namespace {

// The internal instruction that does the whole work of a function made by the VM, or 0 if the
// function has to have code of its own.
int StubFor(const Function& function) {
  switch (function.kind) {
    case FunctionKind::kImplicitClosure:
      return kVMInternal_ImplicitClosureFunction;
    case FunctionKind::kImplicitGetter:
      return kVMInternal_ImplicitGetter;
    case FunctionKind::kImplicitSetter:
      return kVMInternal_ImplicitSetter;
    case FunctionKind::kImplicitStaticGetter: {
      const Field& field = To<Field>(function.data);
      // The getter of such a constant has code in the bytecode, which ReadFunctionBytecode then
      // reads. For any other static field the common instruction is enough.
      const bool has_code =
          field.declaration.is_in_bytecode() && field.is_const && field.has_nontrivial_initializer;
      return has_code ? 0 : kVMInternal_ImplicitStaticGetter;
    }
    case FunctionKind::kMethodExtractor:
      return kVMInternal_MethodExtractor;
    case FunctionKind::kNoSuchMethodDispatcher:
      return kVMInternal_NoSuchMethodDispatcher;
    case FunctionKind::kInvokeFieldDispatcher:
      // For the Closure class itself the receiver is what gets called, so no field has to be read
      // first.
      return To<Class>(function.owner).id == kClosureClass ? kVMInternal_InvokeClosure
                                                           : kVMInternal_InvokeField;
    case FunctionKind::kDynamicInvocationForwarder:
      return kVMInternal_ForwardDynamicInvocation;
    case FunctionKind::kFfiTrampoline:
      // A trampoline without a callback target calls from Dart into native code. One with a target
      // is entered from native code.
      return To<Array>(function.data).data()[FfiTrampoline::kCallbackTarget].IsNull()
                 ? kVMInternal_FfiTrampolineNative
                 : kVMInternal_FfiTrampolineCallback;
    case FunctionKind::kRecordFieldGetter:
      return kVMInternal_RecordFieldGetter;
    default:
      return 0;
  }
}

}  // namespace

// Gives a function its bytecode in one of three ways: a new piece for an implicit setter, a shared
// piece for the other functions that StubFor knows, or code read from the component. A function
// that has none is left as it is.
void BytecodeReader::ReadFunctionBytecode(IsolateGroup& group, Function& function) {
  const int stub = StubFor(function);
  if (stub == kVMInternal_ForwardDynamicInvocation) {
    Function& target = To<Function>(To<Array>(function.data).data()[0]);
    // The target's code has to be there first, because ForwardingChecks takes the default type
    // arguments from its object pool.
    if (target.bytecode.IsNull()) ReadFunctionBytecode(group, target);
    // The new array has the target at index 0 again, just where it was found above, so this may
    // run more than once for the same function.
    function.data = ForwardingChecks(group, target).value();
  }
  if (stub == kVMInternal_ImplicitSetter) {
    // One for each function.
    const Value pool = group.heap.NewArray(1).value();
    return AttachBytecode(group, function, CreateVMInternalBytecode(group, stub, pool));
  }
  // The pieces are stored in the order of their instructions, starting with
  // kVMInternal_ImplicitGetter at index 0. The opcodes that StubFor returns must keep matching
  // that array.
  if (stub != 0) {
    return AttachBytecode(group, function,
                          *InterpreterGroup::Of(group).stubs[stub - kVMInternal_ImplicitGetter]);
  }
  // Offset 0 stands for no code. ReadFunctions leaves an abstract function with it.
  if (!function.declaration.is_in_bytecode() || function.declaration.offset() == 0) return;
  BytecodeReaderHelper(group, InfoOf(function)).ReadCode(function, function.declaration.offset());
}

// Builds what the forwarder of a dynamic call works from: the target at index 0, its default type
// arguments or null at index 1, then a check for each type parameter and each parameter that needs
// one.
Array& BytecodeReader::ForwardingChecks(IsolateGroup& group, Function& target) {
  std::vector<Value> checks = {target.value(), Value()};
  // May be missing, and then the names and types of the target are enough, unless it is declared
  // in bytecode and its code hasn't been read.
  const Bytecode* bytecode = As<Bytecode>(target.bytecode);
  if (bytecode) {
    const int64_t defaults =
        BytecodeReaderHelper(group, InfoOf(target)).ReadDefaultTypeArgumentsIndex(target);
    Array& pool = To<Array>(bytecode->object_pool);
    // A negative index means that the target has no default type arguments, and the entry stays
    // null.
    if (defaults >= 0 && defaults < pool.length()) checks[1] = pool.data()[defaults];
  } else if (target.declaration.is_in_bytecode()) {
    return NewArrayOf(group.heap, checks);  // only the target
  }

  // The check is in the list before the caller has filled in the rest. The caller does that
  // through the reference it gets back.
  const auto new_check = [&](Value type, Value name) -> ParameterTypeCheck& {
    ParameterTypeCheck& check = group.heap.New<ParameterTypeCheck>();
    check.type_or_bound = type;
    check.name = name;
    checks.push_back(check.value());
    return check;
  };
  if (auto* parameters = As<Array>(target.type_parameters)) {
    Array& names = To<Array>(parameters->data()[TypeParameters::kNames]);
    Array& flags = To<Array>(parameters->data()[TypeParameters::kFlags]);
    const Value bounds = parameters->data()[TypeParameters::kBounds];
    for (int64_t i = 0; i < names.length(); ++i) {
      TypeObject& bound = TypeArgumentAt(group, bounds, i);
      // A top type as bound accepts any type argument, so there is nothing to check.
      if ((IntegerOf(flags.data()[i]) & 1) || IsTopType(bound)) continue;
      // The number counts the type parameters of the enclosing functions first: with 1 from
      // outside, the target's first one has number 1.
      new_check(bound.value(), names.data()[i]).param =
          TypeParameterType(group, Value(), static_cast<int32_t>(OuterTypeParameters(target) + i),
                            false)
              .value();
    }
  }

  const TypeObject& signature = To<TypeObject>(target.signature);
  const auto covariance = ReadParameterCovariance(group, target);
  const int64_t parameters = covariance.covariant.size();
  // These counts include the receiver, while the signature leaves it out. An instance method with
  // 1 required and 2 optional positional parameters has fixed 2 and positional 4.
  const int64_t fixed = target.has_receiver() + signature.required;
  const int64_t positional = fixed + signature.optional;
  const bool has_optional = parameters > fixed;
  // With a suspend state the locals start one higher.
  const int first = bytecode && *bytecode->instructions == kEntrySuspendableOptional;
  for (int64_t i = target.has_receiver(); i < parameters; ++i) {
    // The receiver isn't among the signature's types, so for an instance method parameter 1 has
    // the type at 0.
    TypeObject& type = TypeArgumentAt(group, signature.arguments, i - target.has_receiver());
    if (IsTopType(type) || covariance.covariant[i] || covariance.generic_covariant_impl[i]) {
      continue;
    }
    Value name = group.symbols.Symbol(group.heap, "<parameter>");
    // Without optional parameters the index is negative and counted from the end: the last
    // parameter gets -5 and the one before it -6, however many there are. With optional ones the
    // index is that of a local.
    int64_t index = has_optional ? i : i - 4 - parameters;
    if (i >= positional) {
      // Each name is followed by whether it is required, hence the 2.
      name = To<Array>(signature.names).data()[2 * (i - positional)];
      if (bytecode) {
        // The place of a named parameter is asked of the target's bytecode, not taken from its
        // place in the signature. The named ones start after the fixed ones.
        index = fixed + NamedParameterPosition(*bytecode, name, parameters - positional);
      }
    }
    ParameterTypeCheck& check = new_check(type.value(), name);
    check.index = has_optional ? index + first : index;
    // Each check has a cache to itself, as each one tests against a type of its own.
    check.cache = group.heap.New<SubtypeTestCache>().value();
  }
  return NewArrayOf(group.heap, checks);
}

}  // namespace vm::kernel
