// Native functions that the interpreter knows itself, and calls between bytecode and C.
#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>

#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/native_entry.h"
#include "engine_changes/runtime/vm/runtime_entries.h"
#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"
#include "tarnwell/base/tests/temporary_folder.h"

using testing::HasSubstr;

namespace {

using K = KernelAssembler;
using F = FunctionSpec;

// A test declares functions in a kernel, loads it, and only then can mark them with Recognize,
// which works on the loaded function. Calls from outside then go through the bytecode of Declare
// to the native function.
class NativeTest : public BytecodeTest {
 protected:
  // A function of the library that hands its arguments to a native one.
  static F& Declare(K& k, const char* library, const std::string& name, size_t arguments) {
    F& f = k.Library(library).Function(name);
    // Added with |=, so flags that the function has already are kept.
    f.flags |= F::kNative | F::kExternal;
    f.native_name = name;
    f.code.EntryFixed(static_cast<int>(arguments), 0).CheckStack(0);
    for (size_t i = 0; i < arguments; ++i) {
      f.signature.parameters.push_back({std::to_string(i), {}});
      // The last argument lies at -5 and earlier ones below it. With two arguments, i - arguments
      // is -2 and then -1, which gives -6 and -5. The difference wraps around as size_t, so the
      // cast has to come before the 4 is taken off.
      f.code.Push(static_cast<int>(i - arguments) - 4);
    }
    f.code.NativeCall(k.Native(name)).ReturnTOS();
    return f;
  }

  // As if the function had been declared where this kind is.
  static void Recognize(Dart_Handle library, const std::string& name, const char* kind) {
    // Functions outside of classes belong to the library's top-level class.
    vm::Class& functions = vm::To<vm::Class>(vm::To<vm::Library>(vm::ValueOf(library)).top_level);
    // Has to come before the search, which looks through the functions of the completed class. The
    // result is used without a check, so the name must have been declared.
    vm::CompleteClass(group(), functions);
    vm::Function& function = *vm::FindFunction(group(), functions, name, vm::Side::kStatic);
    function.recognized = vm::RecognizedKindNamed(kind);
    // Zero means that no kind has this name, so a misspelled row fails here. The assertion leaves
    // only this helper, and the test goes on.
    ASSERT_NE(0, function.recognized) << kind;
  }
};

// Each row becomes a function of its own, named by its index because kinds occur more than once.
// The rows run in order on the same 16 bytes, so a row that loads can check what the row before it
// has stored.
TEST_F(NativeTest, RecognizedKinds) {
  // The first eight bytes are -2 as a little-endian number of 64 bits: 0xFE is -2 or 254 when read
  // alone, and the four bytes from 4 on give 4294967295. The zeros behind them are room for the
  // stores.
  uint8_t bytes[] = {0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0};
  // Each call makes another object over the same array, so what is stored through one is seen
  // through the next.
  const auto memory = [&] { return Dart_NewExternalTypedData(kDartUint8, bytes, sizeof(bytes)); };
  const auto address = [&] { return Int(reinterpret_cast<intptr_t>(bytes)); };
  // The list is made while the entry is alive, and Return gives it out as a handle.
  const auto list = [] {
    vm::ProgramEntry entry;
    return entry.Return(vm::NewList({vm::SmallInteger(1), vm::SmallInteger(2)}));
  };
  const auto map = [] {
    vm::ProgramEntry entry;
    return entry.Return(vm::NewMap(group()).value());
  };
  const Dart_Handle null = Dart_Null();
  // Errors are expected as well as values, since Text gives the message of an error. Bounds count
  // in bytes: 4 bytes from 13 on would end at 17, and 5 elements of Int32 need 20. The stored
  // 65535 + 258 is 0x10101, of which 16 bits keep 0x0101, so the byte at 8 reads as 1. A stored
  // pointer is read back as an integer and has to equal the address of the array.
  const struct {
    const char* kind;
    std::vector<Dart_Handle> arguments;
    std::string expected;
  } kRows[] = {
      {"ClassIDgetID", {Int(1)}, std::to_string(vm::kIntegerClass)},
      {"Has63BitSmis", {}, "true"},
      {"ReachabilityFence", {Int(1)}, "null"},
      {"ObjectEquals", {Int(1), Dart_NewDouble(1)}, "true"},
      {"ObjectArrayAllocate", {null, Int(2)}, "[null, null]"},
      {"ObjectArrayAllocate", {null, Int(-1)}, "Nothing can have -1 elements."},
      {"ObjectArrayLength", {list()}, "2"},
      {"ObjectArrayLength", {Int(5)}, "5 isn't a list."},
      {"GrowableArrayLength", {list()}, "2"},
      {"GrowableArrayCapacity", {list()}, "2"},
      {"StringBaseLength", {String("abc")}, "3"},
      {"StringBaseIsEmpty", {String("")}, "true"},
      {"SuspendState_resume", {null, null, null, null}, "Only a function that waits can go on."},
      {"LinkedHashBase_getUsedData", {map()}, "0"},
      {"LinkedHashBase_setUsedData", {map(), Int(2)}, "Nothing can have 2 elements."},
      {"LinkedHashBase_setData", {map(), Int(2)}, "2 isn't a list of fixed length."},
      {"TypedData_Int16Array_factory", {Int(3)}, "Instance of 'Int16List'"},
      {"TypedData_Float64x2Array_factory", {Int(-1)}, "Nothing can have -1 elements."},
      {"TypedListBaseLength", {memory()}, "16"},
      {"TypedDataViewOffsetInBytes", {memory()}, "0"},
      {"MathAtan2", {Int(0), Int(1)}, "0.0"},
      {"FfiLoadInt8", {memory(), Int(0)}, "-2"},
      {"FfiLoadUint8", {memory(), Int(0)}, "254"},
      {"FfiLoadInt64", {memory(), Int(0)}, "-2"},
      {"FfiLoadUint32", {memory(), Int(4)}, "4294967295"},
      {"FfiLoadInt32", {memory(), Int(13)}, "There are 16 bytes, not 4 from 13 on."},
      {"FfiLoadInt32", {memory(), Int(-1)}, "There are 16 bytes, not 4 from -1 on."},
      {"FfiLoadInt32", {null, Int(8)}, "Nothing lies behind a null pointer."},
      {"FfiStoreInt16", {memory(), Int(8), Int(65535 + 258)}, "null"},
      {"FfiLoadUint8", {memory(), Int(8)}, "1"},
      {"FfiStoreFloat", {memory(), Int(8), Dart_NewDouble(0.5)}, "null"},
      {"FfiLoadFloat", {memory(), Int(8)}, "0.5"},
      {"FfiStoreDouble", {memory(), Int(8), Int(3)}, "null"},
      {"FfiLoadDouble", {memory(), Int(8)}, "3.0"},
      {"FfiFromAddress", {address()}, "Instance of 'Pointer'"},
      {"FfiGetAddress", {memory()}, Text(address())},
      {"FfiStorePointer", {memory(), Int(8), memory()}, "null"},
      {"FfiLoadInt64", {memory(), Int(8)}, Text(address())},
      {"FfiLoadAbiSpecificInt", {null, memory(), Int(0)}, "names no integer of C"},
      {"FfiAsExternalTypedDataInt32", {memory(), Int(4)}, "Instance of 'Int32List'"},
      {"FfiAsExternalTypedDataInt32", {memory(), Int(5)}, "There are 16 bytes, not 20 from 0 on."},
  };
  K k;
  // The functions have to be in the kernel before it is loaded, hence a loop of its own. The row
  // is taken by reference, or its distance from kRows would not be the index.
  for (const auto& row : kRows) {
    Declare(k, kExtra, std::to_string(&row - kRows), row.arguments.size());
  }
  const Dart_Handle extra = Load(k);
  for (const auto& row : kRows) {
    const std::string name = std::to_string(&row - kRows);
    Recognize(extra, name, row.kind);
    const Dart_Handle result =
        Dart_Invoke(extra, name.c_str(), row.arguments.size(), row.arguments.data());
    EXPECT_THAT(Text(result), HasSubstr(row.expected)) << row.kind;
  }
}

// Makes a view over a list, drops every handle to the list, and checks that new lists don't get
// its memory.
TEST_F(NativeTest, ViewsKeepTheMemoryThatTheyLieIn) {
  K k;
  Declare(k, kExtra, "list", 1);
  Declare(k, kExtra, "view", 2);
  const Dart_Handle extra = Load(k);
  Recognize(extra, "list", "TypedData_Int32Array_factory");
  Recognize(extra, "view", "FfiAsExternalTypedDataInt32");
  // Gives the raw address of the data, to be compared but not kept as a reference that the
  // collector knows.
  const auto memory_of = [](Dart_Handle data) {
    return vm::To<vm::TypedData>(vm::ValueOf(data)).data;
  };
  // The handle to the list ends with this scope, while the persistent one keeps the view. After
  // that, only the view can keep the list's memory.
  Dart_EnterScope();
  const Dart_PersistentHandle view =
      Dart_NewPersistentHandle(Call(extra, "view", {Call(extra, "list", {Int(4)}), Int(4)}));
  Dart_ExitScope();
  for (int collections = 0; collections < 2; ++collections) Dart_CollectGarbage();
  const uint8_t* const memory = memory_of(Dart_HandleFromPersistent(view));
  // Had the memory been freed, one of many lists of the same 16 bytes would probably get it again.
  for (int i = 0; i < 10000; ++i) ASSERT_NE(memory, memory_of(Call(extra, "list", {Int(4)})));
}

// Damaged code may call a method with any receiver. Each call has a result or an error.
TEST_F(NativeTest, CoreMembersTakeWhateverTheyGet) {
  K k;
  std::vector<std::string> names;
  // Makes a function that passes its one parameter on as every argument of the member, the
  // receiver included. The number of arguments need not suit the member.
  const auto declare = [&](const Bytes& member, int arguments) {
    names.push_back(std::to_string(names.size()));
    F& f = k.Library(kExtra).Function(names.back(), {{"x", {}}});
    f.code.EntryFixed(1, 0).CheckStack(0);
    for (int i = 0; i < arguments; ++i) f.code.Push(-5);
    f.code.DirectCall(k.Direct(member, k.Descriptor(arguments)), arguments).ReturnTOS();
  };
  // Goes through the classes that exist before those of programs, and writes a reference to each
  // of their functions as a kernel would.
  for (uint32_t id = 1; id < vm::kFirstProgramClass; ++id) {
    const vm::Class& klass = *group().classes[id];
    const std::string name = vm::MemberText(klass.name);
    // A kernel refers to a class by library and name. If that search leads elsewhere, a reference
    // would not reach this class, so it is left out.
    if (&klass != vm::FindClass(group(), vm::To<vm::Library>(klass.library), klass.name)) continue;
    for (vm::Value element : vm::ElementsOf(klass.functions)) {
      const vm::Function& function = vm::To<vm::Function>(element);
      const std::string member = vm::ToText(function.name, group().classes);
      const std::string text = vm::MemberText(function.name);
      // A constructor is referred to by what follows the dot: "List.filled" gives "filled". Other
      // names lose what begins with '@'; without one, find gives npos and substr keeps the whole
      // text.
      const Bytes reference = function.kind == vm::FunctionKind::kConstructor
                                  ? k.CoreConstructor(name, text.substr(text.find('.') + 1))
                                  : k.CoreFunction(name, member.substr(0, member.find('@')));
      const int count = vm::To<vm::TypeObject>(function.signature).required;
      // has_receiver() adds 1 or 0, so methods are also called with one argument more. For
      // functions without a receiver both counts are equal, and the same call is declared twice.
      for (int arguments : {count, count + function.has_receiver()}) declare(reference, arguments);
    }
  }
  // Those that are made on demand, too.
  for (const char* member : {"call", "get:call"}) {
    // With 0 arguments there is not even a receiver.
    for (int arguments : {0, 1, 2}) declare(k.Member(k.CoreClass("Function"), member), arguments);
  }
  // If the loops found next to nothing, the calls below would pass without testing much.
  EXPECT_GT(names.size(), 100u);

  const Dart_Handle extra = Load(k);
  // make runs inside, so that the object comes into being while the entry is alive.
  const auto new_object = [](auto make) {
    vm::ProgramEntry entry;
    return entry.Return(make());
  };
  // One value for each kind of receiver that members may mistake for their own, among them an
  // integer that needs all 64 bits and data without memory.
  const Dart_Handle values[] = {
      Dart_Null(),
      Int(1),
      Int(INT64_MIN),
      Dart_NewDouble(0.5),
      String("text"),
      new_object([] { return vm::NewList({vm::SmallInteger(1)}); }),
      new_object([] { return vm::NewMap(group()).value(); }),
      new_object([] { return vm::NewSet(group()).value(); }),
      Dart_GetField(App(), "greet"),
      Dart_NewExternalTypedData(kDartUint8, nullptr, 0),
      Call(Dart_GetClass(Dart_LookupLibrary("dart:core"), "Future"), "value", {Int(1)})};
  int errors = 0;
  for (const std::string& name : names) {
    // The main point is that each call comes back. Counting the errors shows that members do
    // refuse receivers of the wrong kind.
    for (Dart_Handle value : values) errors += Dart_IsError(Call(extra, name.c_str(), {value}));
  }
  EXPECT_GT(errors, 500);
}

// ---- Flags ----------------------------------------------------------------------------------

class FlagsTest : public NativeTest {
 protected:
  // The flags are global and would reach the next test. They are put back first, so the fixture is
  // torn down with the values it was set up with.
  void TearDown() override {
    vm::flags = before_;
    NativeTest::TearDown();
  }
  // These are five instructions with Entry, and the trace test counts on that.
  static void WriteFour(K&, F& f) { f.code.Entry(0).PushNull().Drop1().PushNull().ReturnTOS(); }

 private:
  // Copied when the fixture is constructed, before the test's body can change anything.
  const vm::Flags before_ = vm::flags;
};

TEST_F(FlagsTest, InstructionsAreTracedFromTheGivenOneOn) {
  // Of five instructions the first two, Entry and PushNull, are skipped, which leaves three lines,
  // beginning with Drop1.
  vm::flags.trace_interpreter_after = 2;
  testing::internal::CaptureStdout();
  EXPECT_EQ("null", Run(WriteFour));
  const std::string lines = testing::internal::GetCapturedStdout();
  EXPECT_EQ(3, std::ranges::count(lines, '\n')) << lines;
  EXPECT_THAT(lines, HasSubstr("Drop1"));

  const tarnwell::base::TemporaryFolder folder;
  // The flag holds just the pointer from c_str(), so this string has to outlive the run.
  const std::string path = folder.path() + "/trace";
  vm::flags.interpreter_trace_file = path.c_str();
  vm::flags.interpreter_trace_file_max_bytes = 100;
  Run(WriteFour);
  // Read right after the run, so the trace must have reached the file by then.
  std::ifstream file(path);
  const std::string written(std::istreambuf_iterator<char>(file), {});
  EXPECT_THAT(written, HasSubstr("Entry"));
  EXPECT_LE(written.size(), 100u);
}

TEST_F(FlagsTest, NativesMayHaveToBeThereWhenCodeIsRead) {
  // Has to be set before Load, since it decides what happens when the code is read.
  vm::flags.link_natives_lazily = false;
  K k;
  Declare(k, kExtra, "missing", 1);
  EXPECT_THAT(Text(Call(Load(k), "missing", {Int(1)})),
              HasSubstr("native function 'missing' (1 arguments) cannot be found"));
}

TEST_F(FlagsTest, WithoutTheInterpreterBytecodeIsNoCode) {
  // A regular expression, hence the escaped parentheses and bars.
  constexpr char kNoCode[] =
      "expected: Function::HasCode\\(function\\) \\|\\| Function::HasBytecode";
  vm::flags.compilation_counter_threshold = 0;
  EXPECT_DEATH(Run(WriteFour), kNoCode);
  // Back above zero, so that the second death can come only from enable_interpreter. Each death
  // happens in a child process, and the test itself goes on.
  vm::flags.compilation_counter_threshold = 10;
  vm::flags.enable_interpreter = false;
  EXPECT_DEATH(Run(WriteFour), kNoCode);
}

// ---- C --------------------------------------------------------------------------------------

double Mix(int8_t a, uint16_t b, float c, const char* text, double (*f)(int32_t, double)) {
  // Every argument changes the sum, so one that arrives with the wrong width, sign or place shows
  // in the result. With -3, 65535, 0.25 and "four" the part before f is 65536.25.
  return a + b + c + static_cast<double>(std::strlen(text)) + f(a, b);
}

// Goes from Dart to C and back: mix turns the address of Mix into a function, whose last argument
// is a pointer that fromFunction made of a Dart function.
TEST_F(NativeTest, CallsOfCAndFromThere) {
  constexpr char kFfi[] = "dart:ffi";
  K k;
  const auto type = [&](const char* name) { return k.SimpleType(k.ClassOf(kFfi, name)); };
  // The types below refer to these classes by name, so the kernel has to declare them, though they
  // stay empty.
  for (const char* name : {"Int8", "Uint16", "Int32", "Long", "Float", "Double", "Pointer"}) {
    k.Library(kFfi).Class(name);
  }
  // These need no Recognize, as they have their own names in the library where they belong.
  Declare(k, kFfi, "fromAddress", 1);
  Declare(k, kFfi, "asFunction", 2);
  Declare(k, kFfi, "fromFunction", 3);
  Declare(k, kFfi, "loadAbiSpecificIntAtIndex", 4);
  // The number of parameters, the parameters and the result follow each other without separators,
  // so the number has to be right.
  const auto function_type = [&](const std::vector<Bytes>& parameters, const Bytes& result) {
    Bytes bytes = UInt(0) + UInt(parameters.size());
    for (const Bytes& parameter : parameters) bytes += parameter;
    return k.Object(k.TypeOf(7, bytes + result));
  };
  // One count serves the descriptor and the instruction, so the two can't differ.
  const auto call = [&](CodeAssembler& c, const char* name, int count) {
    c.DirectCall(k.Direct(k.FunctionOf(kFfi, name), k.Descriptor(count)), count);
  };

  auto& library = k.Library(kExtra);
  F& mix = library.Function("mix", {{"address", {}}});
  mix.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
  call(mix.code, "fromAddress", 1);
  // The pointer from fromAddress is still on the stack and becomes the first argument of
  // asFunction, the type the second.
  mix.code.PushConstant(
      function_type({type("Int8"), type("Uint16"), type("Float"), type("Pointer"), type("Pointer")},
                    type("Double")));
  call(mix.code, "asFunction", 2);
  mix.code.ReturnTOS();

  F& product = library.Function("product", {{"a", {}}, {"b", {}}});
  // -6 is a and -5 is b, so a is the receiver of the multiplication.
  product.code.EntryFixed(2, 0).CheckStack(0).Push(-6);
  product.code.Push(-5).DynamicCall(k.Dynamic("*", k.Descriptor(2)), 2).ReturnTOS();
  F& broken = library.Function("broken", {{"a", {}}, {"b", {}}});
  broken.code.EntryFixed(2, 0).CheckStack(0).PushConstant(k.String("broken")).Throw(0);
  for (const char* name : {"product", "broken"}) {
    F& f = library.Function(std::string(name) + "ForC");
    f.code.EntryFixed(0, 0).CheckStack(0);
    f.code.PushConstant(k.Object(k.ConstantOf(7, k.FunctionOf(kExtra, name))));
    f.code.PushConstant(function_type({type("Int32"), type("Double")}, type("Double")));
    // C gets this value when the Dart function throws, as an exception can't pass through C.
    f.code.PushConstant(k.Double(-1000));
    call(f.code, "fromFunction", 3);
    f.code.ReturnTOS();
  }
  F& wrong = library.Function("wrong");
  wrong.code.EntryFixed(0, 0).CheckStack(0).PushNull();
  // String is a class of Dart and not a type of C, and the error is expected to name it although
  // the pointer is null, too.
  wrong.code.PushConstant(function_type({k.Core("String")}, type("Double")));
  call(wrong.code, "asFunction", 2);
  wrong.code.ReturnTOS();
  F& second = library.Function("second", {{"longs", {}}});
  second.code.EntryFixed(1, 0).CheckStack(0);
  // The type argument comes first, then the data, the offset 0 and the index 1. The size of Long
  // depends on the platform, so the array in the test is one of C's long.
  second.code.PushConstant(k.Object(k.TypeArguments({type("Long")}))).Push(-5).PushInt(0);
  second.code.PushInt(1);
  call(second.code, "loadAbiSpecificIntAtIndex", 4);
  second.code.ReturnTOS();

  const Dart_Handle extra = Load(k);
  const Dart_Handle function = Call(extra, "mix", {Int(reinterpret_cast<intptr_t>(Mix))});
  // sizeof counts the terminating zero, too, which strlen in Mix needs to find the end.
  char text[] = "four";
  const Dart_Handle text_data = Dart_NewExternalTypedData(kDartUint8, text, sizeof(text));
  const auto call_mix = [&](const char* callback) {
    const Dart_Handle arguments[] = {Int(-3), Int(65535), Dart_NewDouble(0.25), text_data,
                                     Call(extra, callback)};
    return Text(Dart_InvokeClosure(function, 5, arguments));
  };
  EXPECT_EQ("-131068.75", call_mix("productForC"));  // 65536.25 - 3 * 65535
  // The function threw, so f gave -1000: 65536.25 - 1000.
  EXPECT_EQ("64536.25", call_mix("brokenForC"));
  // Once more after the exception, which must not have left anything behind that disturbs later
  // calls.
  EXPECT_EQ("-131068.75", call_mix("productForC"));
  // The wrong number of arguments has to end in an error.
  EXPECT_THAT(Text(Dart_InvokeClosure(function, 0, nullptr)), HasSubstr("with 0 arguments"));
  EXPECT_THAT(Text(Call(extra, "wrong")), HasSubstr("C has no type like 'String'."));
  long longs[] = {1, -5};
  EXPECT_EQ("-5", Text(Call(extra, "second",
                            {Dart_NewExternalTypedData(kDartUint8, longs, sizeof(longs))})));
}

}  // namespace
