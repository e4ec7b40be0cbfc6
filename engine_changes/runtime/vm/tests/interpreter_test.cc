// Code in bytecode: what its instructions do, and how it gets on with the precompiled program.
#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

using K = KernelAssembler;
using F = FunctionSpec;

constexpr char kMain[] = "package:app/main.dart";
constexpr char kObjects[] = "package:app/objects.dart";

class InterpreterTest : public BytecodeTest {};

void WriteSum(K&, F& f) {
  auto& c = f.code;
  const auto loop = c.NewLabel(), done = c.NewLabel();
  c.EntryFixed(1, 2).CheckStack(0).PushInt(0).PopLocal(0).PushInt(1).PopLocal(1).Bind(loop);
  c.CheckStack(0).Push(1).Push(-5).CompareIntGt().JumpIfTrue(done);
  c.Push(0).Push(1).AddInt().PopLocal(0).Push(1).PushInt(1).AddInt().PopLocal(1).Jump(loop);
  c.Bind(done).Push(0).ReturnTOS();
}

TEST_F(InterpreterTest, Loop) {
  EXPECT_EQ("5050", Run(WriteSum, {Int(100)}));
  EXPECT_EQ("0", Run(WriteSum, {Int(0)}));
  const auto write_wide = [](K& k, F& f) {
    f.code.always_wide = true;
    WriteSum(k, f);
  };
  EXPECT_EQ("5050", Run(write_wide, {Int(100)}));
  K k;
  F& f = k.Library(kExtra).Function("f", {{"n", {}}});
  WriteSum(k, f);
  const Dart_Handle two[] = {Int(1), Int(2)};
  const Dart_Handle error = Dart_Invoke(Load(k), "f", 2, two);
  EXPECT_THAT(Text(error), HasSubstr("f was called with 2 arguments, but takes 1."));
  EXPECT_TRUE(Dart_IsUnhandledExceptionError(error));
}

// ---- Both worlds ----------------------------------------------------------------------------

// a calls attempt or fail of the program with a closure of c, which throws.
TEST_F(InterpreterTest, ExceptionsCrossBothWays) {
  K k;
  k.line_starts = {0, 100, 200};
  auto& library = k.Library(kExtra);
  F& c = library.Function("c", {{"x", {}}});
  c.code.EntryFixed(1, 0).CheckStack(0).Push(-5).Position(112).Throw(0);

  // callHost calls its native, which calls c.
  F& a = library.Function("a", {{"x", {}}});
  const auto handler = a.code.NewLabel();
  a.code.EntryFixed(1, 1).CheckStack(0);
  a.code.Try(handler);
  a.code.Push(-5).DirectCall(k.Direct(k.FunctionOf(kMain, "callHost"), k.Descriptor(1)), 1);
  a.code.ReturnTOS();
  a.code.EndTry();
  a.code.Bind(handler).MoveSpecial(0, 0).Push(0).ReturnTOS();
  F& b = library.Function("b", {{"x", {}}});
  b.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
  b.code.Position(205).DirectCall(k.Direct(k.FunctionOf(kMain, "callHost"), k.Descriptor(1)), 1);
  b.code.ReturnTOS();

  const Dart_Handle extra = Load(k);
  Dart_SetNativeResolver(App(), [](const char*, uintptr_t) -> Dart_NativeFunction {
    return [](const Dart_NativeArguments& arguments) -> Dart_Handle {
      const Dart_Handle argument = arguments[0];
      if (Dart_IsString(argument)) {
        return Dart_Invoke(Dart_LookupLibrary(kExtra), "c", 1, &argument);
      }
      return Dart_NewApiError("refused");
    };
  });
  int64_t before = 0, after = 0;
  Dart_IntegerToInt64(Call(App(), "guardsDestroyed"), &before);
  EXPECT_EQ("x", Text(Call(extra, "a", {String("x")})));
  Dart_IntegerToInt64(Call(App(), "guardsDestroyed"), &after);
  EXPECT_EQ(before + 1, after);

  const Dart_Handle error = Call(extra, "b", {String("x")});
  EXPECT_TRUE(Dart_IsUnhandledExceptionError(error));
  EXPECT_EQ(
      "Unhandled exception:\nx\n#0  c (package:app/extra.dart:2:13)\n"
      "#1  hostCheck (package:app/main.dart)\n#2  callHost (package:app/main.dart)\n"
      "#3  b (package:app/extra.dart:3:6)\n",
      Text(error));
  // What isn't an exception passes every handler.
  EXPECT_EQ("refused", Text(Call(extra, "a", {Int(1)})));
  EXPECT_EQ("x", Text(Call(extra, "a", {String("x")})));
}

TEST_F(InterpreterTest, ObjectsOfBothWorlds) {
  K k;
  auto& klass = k.Library(kExtra).Class("Named");
  klass.super_type = k.SimpleType(k.ClassOf(kObjects, "Counter"));
  klass.Field("name", k.Core("String", 1), 0, k.Null());
  F& describe = klass.Method("describe");
  // name + value + increment()
  auto& c = describe.code;
  c.EntryFixed(1, 0).CheckStack(0);
  c.Push(-5).LoadFieldTOS(k.InstanceField(k.FieldOf(k.ClassOf(kExtra, "Named"), "name")));
  c.Push(-5).DynamicCall(k.Dynamic("get:value", k.Descriptor(1)), 1);
  c.Push(-5).DynamicCall(k.Dynamic("increment", k.Descriptor(1)), 1);
  c.AddInt().DynamicCall(k.Dynamic("toString", k.Descriptor(1)), 1);
  c.DynamicCall(k.Dynamic("+", k.Descriptor(2)), 2).ReturnTOS();

  F& make = k.Library(kExtra).Function("make", {{"name", {}}, {"value", {}}});
  auto& m = make.code;
  m.EntryFixed(2, 1).CheckStack(0).Allocate(k.Object(k.ClassOf(kExtra, "Named"))).PopLocal(0);
  m.Push(0).Push(-6).StoreFieldTOS(k.InstanceField(k.FieldOf(k.ClassOf(kExtra, "Named"), "name")));
  m.Push(0).Push(-5).DynamicCall(k.Dynamic("set:value", k.Descriptor(2)), 2).Drop1();
  m.Push(0).ReturnTOS();

  const Dart_Handle made = Call(Load(k), "make", {String("n"), Int(41)});
  EXPECT_EQ("Instance of 'Named'", Text(made));
  EXPECT_EQ("41", Text(Dart_GetField(made, "value")));
  EXPECT_EQ("n", Text(Dart_GetField(made, "name")));
  EXPECT_EQ("n83", Text(Call(made, "describe")));
  EXPECT_EQ("84", Text(Dart_GetField(made, "doubled")));
}

// ---- Arguments ------------------------------------------------------------------------------

TEST_F(InterpreterTest, Arguments) {
  K k;
  auto& library = k.Library(kExtra);
  const auto body = [&](CodeAssembler& c, int first) -> CodeAssembler& {
    c.CheckStack(0).Push(first).PushInt(100).MulInt().Push(first + 1).PushInt(10).MulInt();
    return c.AddInt().Push(first + 2).AddInt().ReturnTOS();
  };
  F& named = library.Function("named", {{"a", {}}, {"b", {}}, {"c", {}}});
  named.signature.required = 1;
  named.signature.named = true;
  named.code.EntryOptional(1, 0, 2);
  for (const auto& [name, value] : {std::pair{"b", 2}, std::pair{"c", 3}}) {
    named.code.LoadConstant(1, named.code.Constant(k.Object(k.Name(name))));
    named.code.LoadConstant(1, named.code.Constant(k.Int(value)));
  }
  body(named.code, 0);

  F& optional = library.Function("optional", {{"a", {}}, {"b", {}}, {"c", {}}});
  optional.signature.required = 1;
  optional.code.EntryOptional(1, 2, 0);
  optional.code.LoadConstant(1, optional.code.Constant(k.Int(2)));
  optional.code.LoadConstant(2, optional.code.Constant(k.Int(3)));
  body(optional.code, 0);

  // Tells its type argument.
  F& generic = library.Function("generic", {{"a", {}}});
  generic.signature.type_parameters = {{"T", {}}};
  const Bytes g = k.FunctionOf(kExtra, "generic");
  generic.code.EntryFixed(1, 1).CheckFunctionTypeArgs(1, 0).PushNull().Push(0);
  generic.code.InstantiateType(k.Object(k.TypeParameter(g, 0))).ReturnTOS();
  F& with_type = library.Function("gInt");
  with_type.code.EntryFixed(0, 0).CheckStack(0);
  with_type.code.PushConstant(k.Object(k.TypeArguments({k.Core("int")}))).PushInt(1);
  with_type.code.DirectCall(k.Direct(g, k.Descriptor(1, {}, 1)), 2).ReturnTOS();
  // A closure that remembers it.
  F& instantiated = library.Function("instantiated");
  const Bytes tear_off = k.ConstantOf(7, g);
  instantiated.code.EntryFixed(0, 0).PushConstant(
      k.Object(k.ConstantOf(10, tear_off + k.TypeArguments({k.Core("String")}))));
  instantiated.code.ReturnTOS();

  const auto caller = [&](const char* name, const Bytes& function, const std::vector<int>& values,
                          const std::vector<std::string>& names) {
    F& f = library.Function(name);
    f.code.EntryFixed(0, 0).CheckStack(0);
    for (int value : values) f.code.PushInt(value);
    const int count = static_cast<int>(values.size());
    f.code.DirectCall(k.Direct(function, k.Descriptor(count, names)), count).ReturnTOS();
  };
  const Bytes n = k.FunctionOf(kExtra, "named"), o = k.FunctionOf(kExtra, "optional");
  caller("n1", n, {1}, {});
  caller("n19", n, {1, 9}, {"c"});
  caller("n198", n, {1, 9, 8}, {"c", "b"});
  caller("nd", n, {1, 9}, {"d"});
  caller("nn", n, {1, 9}, {});
  caller("g1", g, {1}, {});
  caller("o1", o, {1}, {});
  caller("o14", o, {1, 4}, {});
  caller("o145", o, {1, 4, 5}, {});
  caller("o1456", o, {1, 4, 5, 6}, {});
  caller("ob", o, {1, 4}, {"b"});

  const Dart_Handle extra = Load(k);
  for (const auto& [function, expected] :
       std::initializer_list<std::pair<const char*, const char*>>{{"n1", "123"},
                                                                  {"n19", "129"},
                                                                  {"n198", "189"},
                                                                  {"g1", "dynamic"},
                                                                  {"gInt", "int"},
                                                                  {"o1", "123"},
                                                                  {"o14", "143"},
                                                                  {"o145", "145"}}) {
    EXPECT_EQ(expected, Text(Call(extra, function))) << function;
  }
  const Dart_Handle closure = Call(extra, "instantiated");
  const Dart_Handle one = Int(1);
  EXPECT_EQ("String", Text(Dart_InvokeClosure(closure, 1, &one)));
  {
    vm::ProgramEntry entry;
    const vm::Value result = vm::CallClosure(vm::ValueOf(closure), {vm::SmallInteger(1)});
    EXPECT_EQ("String", vm::ToText(result, group().classes));
  }
  for (const auto& [function, expected] :
       std::initializer_list<std::pair<const char*, const char*>>{
           {"nd", "named was called with 1 arguments and 'd', but takes 1."},
           {"nn", "named was called with 2 arguments, but takes 1."},
           {"o1456", "optional was called with 4 arguments, but takes 1 to 3."},
           {"ob", "optional was called with 1 arguments and 'b', but takes 1 to 3."}}) {
    EXPECT_THAT(Text(Call(extra, function)), HasSubstr(expected)) << function;
  }
}

// ---- Closures -------------------------------------------------------------------------------

// Each closure of counter() counts for itself.
TEST_F(InterpreterTest, ClosuresKeepTheirContext) {
  K k;
  auto& library = k.Library(kExtra);
  F& counter = library.Function("counter");
  auto& closure = counter.Closure();
  closure.code.EntryFixed(1, 1).CheckStack(0).Push(-5);
  const Bytes context =
      UInt(6 | 0x20) + k.CoreClass("Function") + k.PrivateName("dart:core", "_context");
  closure.code.LoadFieldTOS(k.InstanceField(context)).PopLocal(0);
  closure.code.Push(0).Push(0).LoadContextVar(0, 0).PushInt(1).AddInt().StoreContextVar(0, 0);
  closure.code.Push(0).LoadContextVar(0, 0).ReturnTOS();
  auto& c = counter.code;
  c.EntryFixed(0, 3).CheckStack(0).AllocateContext(0, 1).PopLocal(0);
  c.Push(0).PushInt(10).StoreContextVar(0, 0);
  c.AllocateClosure(k.ClosureFunction(0)).PopLocal(1);
  c.Push(1).Push(0).StoreFieldTOS(k.InstanceField(context));
  // Returns a copy, which counts on with the same variable.
  c.AllocateClosure(k.ClosureFunction(0)).PopLocal(2).Push(2);
  c.Push(1).LoadFieldTOS(k.InstanceField(context)).StoreFieldTOS(k.InstanceField(context));
  c.Push(1).Push(1).UncheckedClosureCall(k.Object(k.Descriptor(1)), 1).Drop1().Push(2).ReturnTOS();

  F& twice = library.Function("twice", {{"f", {}}});
  for (int i = 0; i < 2; ++i) {
    if (i == 0) twice.code.EntryFixed(1, 0).CheckStack(0);
    twice.code.Push(-5).Push(-5).UncheckedClosureCall(k.Object(k.Descriptor(1)), 1);
  }
  twice.code.AddInt().ReturnTOS();

  const Dart_Handle extra = Load(k);
  const Dart_Handle first = Call(extra, "counter");
  const Dart_Handle second = Call(extra, "counter");
  EXPECT_EQ("12", Text(Dart_InvokeClosure(first, 0, nullptr)));
  Dart_CollectGarbage();
  EXPECT_EQ("27", Text(Call(extra, "twice", {first})));  // 13 + 14
  EXPECT_EQ("12", Text(Dart_InvokeClosure(second, 0, nullptr)));
  // Precompiled ones, with and without something bound.
  EXPECT_THAT(Text(Call(extra, "twice", {Dart_GetField(App(), "greet")})),
              HasSubstr("greet was called with 0 arguments, but takes 1."));
  const Dart_Handle object = Call(Dart_GetClass(Objects(), "Counter"), "from", {Int(1)});
  EXPECT_EQ("5", Text(Call(extra, "twice", {Dart_GetField(object, "increment")})));
  EXPECT_THAT(Text(Call(extra, "twice", {Dart_Null()})),
              HasSubstr("The method 'call' was called on null."));
}

// ---- Numbers --------------------------------------------------------------------------------

TEST_F(InterpreterTest, Numbers) {
  using C = CodeAssembler;
  const struct {
    int64_t left, right;
    C& (C::*operation)();
    const char* expected;
  } kRows[] = {
      {7, 0, &C::TruncDivInt, "IntegerDivisionByZeroException"},
      {INT64_MIN, -1, &C::TruncDivInt, "-9223372036854775808"},
      {-7, 2, &C::TruncDivInt, "-3"},
      {-7, 3, &C::ModInt, "2"},
      {-7, -3, &C::ModInt, "2"},
      {(int64_t{1} << 62) - 1, 1, &C::AddInt, "4611686018427387904"},
      {INT64_MAX, 1, &C::AddInt, "-9223372036854775808"},
      {int64_t{1} << 40, int64_t{1} << 40, &C::MulInt, "0"},
      {3, -5, &C::MulInt, "-15"},
      {1, 64, &C::ShlInt, "0"},
      {1, 62, &C::ShlInt, "4611686018427387904"},
      {-1, 70, &C::ShrInt, "-1"},
      {1, -1, &C::ShlInt, "A number can't be shifted by -1."},
      {int64_t{1} << 62, int64_t{1} << 62, &C::CompareIntEq, "true"},
  };
  for (const auto& row : kRows) {
    const std::string result = Run([&](K& k, F& f) {
      f.code.EntryFixed(0, 0).CheckStack(0).PushConstant(k.Int(row.left));
      f.code.PushConstant(k.Int(row.right));
      (f.code.*row.operation)().ReturnTOS();
    });
    EXPECT_THAT(result, HasSubstr(row.expected)) << row.left << " " << row.right;
    Dart_ExitScope();
    Dart_ShutdownIsolate();
    SetUp();
  }
  EXPECT_THAT(
      Run([](K&, F& f) { f.code.EntryFixed(0, 0).PushNull().PushInt(1).AddInt().ReturnTOS(); }),
      HasSubstr("The method '+' was called on null."));
}

// ---- The stack ------------------------------------------------------------------------------

// Counts how deep it gets until the overflow is caught.
TEST_F(InterpreterTest, StackOverflowsAreCaught) {
  K k;
  auto& library = k.Library(kExtra);
  library.Variable("depth", {}, k.ConstantOf(2, SLEB128(0)));
  const auto count = [&](CodeAssembler& c) {
    const PoolEntry depth = k.Object(k.FieldOf(k.ClassOf(kExtra, ""), "depth"));
    c.LoadStatic(depth).PushInt(1).AddInt().StoreStaticTOS(depth);
  };
  F& deep = library.Function("deep");
  deep.code.EntryFixed(0, 0);
  count(deep.code);
  deep.code.DirectCall(k.Direct(k.FunctionOf(kExtra, "deep"), k.Descriptor(0)), 0).ReturnTOS();
  // With C++ in between.
  F& mixed = library.Function("mixed", {{"x", {}}});
  mixed.code.EntryFixed(1, 0).CheckStack(0);
  count(mixed.code);
  mixed.code.PushConstant(k.Object(k.ConstantOf(7, k.FunctionOf(kExtra, "mixed")))).PushNull();
  mixed.code.DirectCall(k.Direct(k.FunctionOf(kMain, "attempt"), k.Descriptor(2)), 2).ReturnTOS();

  F& measure = library.Function("measure");
  auto& c = measure.code;
  const auto handler = c.NewLabel();
  const PoolEntry depth = k.Object(k.FieldOf(k.ClassOf(kExtra, ""), "depth"));
  c.EntryFixed(0, 0).CheckStack(0).PushInt(0).StoreStaticTOS(depth);
  c.Try(handler);
  c.DirectCall(k.Direct(k.FunctionOf(kExtra, "deep"), k.Descriptor(0)), 0).ReturnTOS();
  c.EndTry();
  c.Bind(handler).LoadStatic(depth).ReturnTOS();

  const Dart_Handle extra = Load(k);
  const std::string first = Text(Call(extra, "measure"));
  EXPECT_GT(std::stoi(first), 10000);
  EXPECT_EQ(first, Text(Call(extra, "measure")));
  EXPECT_THAT(Text(Call(extra, "deep")), HasSubstr("Stack overflow."));
  // Collections at every depth would take minutes.
  if (!vm::flags.stress_collections) {
    EXPECT_THAT(Text(Call(extra, "mixed", {Dart_Null()})), HasSubstr("Stack overflow."));
  }
  EXPECT_EQ(first, Text(Call(extra, "measure")));
}

}  // namespace
