// Classes, types, waiting and native calls of programs in bytecode.
#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"

using testing::HasSubstr;

namespace {

using K = KernelAssembler;
using F = FunctionSpec;

class ProgramInBytecodeTest : public BytecodeTest {};

// ---- Types ----------------------------------------------------------------------------------

TEST_F(ProgramInBytecodeTest, DynamicCallsCheckWhatTheyPass) {
  K k;
  auto& library = k.Library(kExtra);
  const Bytes box = k.ClassOf(kExtra, "Box");
  auto& generic = library.Class("Box");
  generic.type_parameters = {{"T", {}}};
  generic.Field("value", k.TypeParameter(box, 0));
  F& put = generic.Method("put");
  put.signature.parameters = {{"v", k.TypeParameter(box, 0)}};
  put.code.EntryFixed(2, 0).CheckStack(0).Push(-6).Push(-5);
  put.code.StoreFieldTOS(k.InstanceField(k.FieldOf(box, "value")));
  put.code.Push(-6).LoadFieldTOS(k.InstanceField(k.FieldOf(box, "value"))).ReturnTOS();
  library.Class("IntBox").super_type = k.Generic(box, {k.Core("int")});

  // Pair<A, B> extends Box<A>
  const Bytes pair = k.ClassOf(kExtra, "Pair");
  auto& pairs = library.Class("Pair");
  pairs.type_parameters = {{"A", {}}, {"B", {}}};
  pairs.super_type = k.Generic(box, {k.TypeParameter(pair, 0)});

  // Node extends Base<Node>
  library.Class("Base").type_parameters = {{"T", {}}};
  library.Class("Node").super_type =
      k.Generic(k.ClassOf(kExtra, "Base"), {k.SimpleType(k.ClassOf(kExtra, "Node"))});

  F& make = library.Function("make");
  make.code.EntryFixed(0, 0).PushConstant(k.Object(k.TypeArguments({k.Core("int")})));
  make.code.PushConstant(k.Object(box)).AllocateT().ReturnTOS();
  F& make_pair = library.Function("makePair");
  make_pair.code.EntryFixed(0, 0).PushConstant(
      k.Object(k.TypeArguments({k.Core("int"), k.Core("String")})));
  make_pair.code.PushConstant(k.Object(pair)).AllocateT().ReturnTOS();
  for (const char* name : {"IntBox", "Node"}) {
    F& f = library.Function(std::string("make") + name);
    f.code.EntryFixed(0, 0).Allocate(k.Object(k.ClassOf(kExtra, name))).ReturnTOS();
  }
  F& call = library.Function("call", {{"box", {}}, {"v", {}}});
  call.code.EntryFixed(2, 0).CheckStack(0).Push(-6).Push(-5);
  call.code.DynamicCall(k.Dynamic("put", k.Descriptor(2)), 2).ReturnTOS();
  F& set = library.Function("set", {{"box", {}}, {"v", {}}});
  set.code.EntryFixed(2, 0).CheckStack(0).Push(-6).Push(-5);
  set.code.DynamicCall(k.Dynamic("set:value", k.Descriptor(2)), 2).ReturnTOS();

  const Dart_Handle extra = Load(k);
  for (const char* maker : {"make", "makeIntBox", "makePair"}) {
    const Dart_Handle made = Call(extra, maker);
    EXPECT_EQ("5", Text(Call(extra, "call", {made, Int(5)}))) << maker;
    for (const char* way : {"call", "set"}) {
      EXPECT_THAT(Text(Call(extra, way, {made, String("text")})),
                  HasSubstr("type 'String' is not a subtype of type 'int'"))
          << maker << " " << way;
    }
  }
  EXPECT_EQ("Instance of 'Node'", Text(Call(extra, "makeNode")));
}

TEST_F(ProgramInBytecodeTest, AssertionsAndInterfaces) {
  K k;
  auto& library = k.Library(kExtra);
  library.Class("Shape").flags = 1;
  library.Class("Square").interfaces = {k.SimpleType(k.ClassOf(kExtra, "Shape"))};
  const Bytes shape = k.SimpleType(k.ClassOf(kExtra, "Shape"));
  F& check = library.Function("check", {{"x", {}}});
  check.code.EntryFixed(1, 0).CheckStack(0).Push(-5).PushNull().PushNull();
  check.code.PushConstant(k.Object(shape)).PushConstant(k.String("x")).AssertAssignable(0);
  check.code.Drop1().PushTrue().ReturnTOS();
  F& make = library.Function("make");
  make.code.EntryFixed(0, 0).Allocate(k.Object(k.ClassOf(kExtra, "Square"))).ReturnTOS();
  const Dart_Handle extra = Load(k);
  const Dart_Handle square = Call(extra, "make");
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ("true", Text(Call(extra, "check", {square})));
    EXPECT_THAT(Text(Call(extra, "check", {Int(5)})),
                HasSubstr("type 'int' is not a subtype of type 'Shape' of 'x'"));
    EXPECT_THAT(Text(Call(extra, "check", {Dart_Null()})), HasSubstr("type 'Null' is not"));
  }
}

// ---- Lists, maps and sets -------------------------------------------------------------------

// A function that makes a collection into its first local, works on it and returns something.
class CollectionCode {
 public:
  explicit CollectionCode(K& k, F& f) : k_(k), c_(f.code) { c_.EntryFixed(0, 2).CheckStack(0); }
  // A factory's first argument are the type arguments.
  CollectionCode& Make(const char* klass, const char* factory, std::vector<int> arguments = {},
                       std::vector<std::string> names = {}) {
    PushTypes();
    for (int argument : arguments) c_.PushInt(argument);
    for (size_t i = 0; i < names.size(); ++i) c_.PushTrue();
    Construct(klass, factory, 1 + static_cast<int>(arguments.size() + names.size()), names);
    return *this;
  }
  CollectionCode& Literal(const char* klass, const char* factory,
                          const std::vector<int>& elements) {
    PushTypes().PushInt(static_cast<int>(elements.size())).CreateArrayTOS().PopLocal(0);
    for (size_t i = 0; i < elements.size(); ++i) {
      c_.Push(0).PushInt(static_cast<int>(i)).PushInt(elements[i]).StoreIndexedTOS();
    }
    PushTypes().Push(0);
    Construct(klass, factory, 2, {});
    return *this;
  }
  CollectionCode& Call(const char* method, std::vector<int> arguments = {}) {
    Send(method, arguments).Drop1();
    return *this;
  }
  void Return() { c_.Push(0).ReturnTOS(); }
  void ReturnOf(const char* method, std::vector<int> arguments = {}) {
    Send(method, arguments).ReturnTOS();
  }

 private:
  CodeAssembler& PushTypes() {
    return c_.PushConstant(k_.Object(k_.TypeArguments({k_.Core("int"), k_.Core("int")})));
  }
  void Construct(const char* klass, const char* name, int count,
                 const std::vector<std::string>& names) {
    const Bytes factory = k_.CoreConstructor(klass, name);
    c_.DirectCall(k_.Direct(factory, k_.Descriptor(count, names)), count).PopLocal(0);
  }
  CodeAssembler& Send(const char* method, const std::vector<int>& arguments) {
    c_.Push(0);
    for (int argument : arguments) c_.PushInt(argument);
    const int count = 1 + static_cast<int>(arguments.size());
    return c_.DynamicCall(k_.Dynamic(method, k_.Descriptor(count)), count);
  }

  K& k_;
  CodeAssembler& c_;
};

TEST_F(ProgramInBytecodeTest, CollectionsAreMadeFilledAndRead) {
  using C = CollectionCode;
  const std::pair<void (*)(C&), const char*> kRows[] = {
      {[](C& c) {
         c.Literal("List", "_fromLiteral", {10, 20}).Call("add", {30}).Call("remove", {10});
         c.Call("[]=", {0, 21}).Call("insert", {1, 25}).Return();
       },
       "[21, 25, 30]"},
      {[](C& c) { c.Literal("List", "_fromLiteral", {}).Call("add", {1}).ReturnOf("[]", {0}); },
       "1"},
      {[](C& c) {
         c.Literal("_GrowableList", "_literal", {1, 2}).Call("removeLast").Return();
       },
       "[1]"},
      {[](C& c) {
         c.Make("_GrowableList", "_literal3", {1, 2, 3}).Call("add", {4}).Return();
       },
       "[1, 2, 3, 4]"},
      {[](C& c) { c.Make("_GrowableList", "", {0}).Call("add", {4}).Return(); }, "[4]"},
      {[](C& c) {
         c.Make("List", "filled", {3, 7}).Return();
       },
       "[7, 7, 7]"},
      {[](C& c) {
         c.Make("List", "filled", {3, 7}).Call("add", {1}).Return();
       },
       "growable"},
      {[](C& c) {
         c.Make("List", "filled", {1, 7}, {"growable"}).Call("add", {1}).Return();
       },
       "[7, 1]"},
      {[](C& c) {
         c.Make("List", "filled", {-1, 7}).Return();
       },
       "can't have -1 elements"},
      {[](C& c) { c.Make("List", "filled", {1}).Return(); }, "with 2 arguments, but takes 3."},
      {[](C& c) {
         c.Make("List", "filled", {1, 7, 1}).Return();
       },
       "with 4 arguments, but takes 3."},
      {[](C& c) { c.Make("List", "empty", {}, {"fixed"}).Return(); }, "takes no argument 'fixed'"},
      {[](C& c) {
         c.Literal("List", "_fromLiteral", {5, 6}).ReturnOf("get:last");
       },
       "6"},
      {[](C& c) { c.Literal("List", "_fromLiteral", {}).ReturnOf("get:first"); }, "no element"},
      {[](C& c) { c.Literal("List", "_fromLiteral", {5}).ReturnOf("removeAt", {1}); }, "none at 1"},
      {[](C& c) {
         c.Make("Map", "").Call("[]=", {1, 10}).Call("[]=", {2, 20}).Call("[]=", {1, 11});
         c.Call("remove", {2}).Return();
       },
       "{1: 11}"},
      {[](C& c) {
         c.Literal("Map", "_fromLiteral", {1, 10, 2, 20}).ReturnOf("get:keys");
       },
       "[1, 2]"},
      {[](C& c) {
         c.Literal("Map", "_fromLiteral", {1, 10, 2, 20}).ReturnOf("[]", {2});
       },
       "20"},
      {[](C& c) {
         c.Literal("Map", "_fromLiteral", {1, 10}).Call("clear").Return();
       },
       "{}"},
      {[](C& c) { c.Make("Set", "").Call("add", {1}).Call("add", {2}).Call("add", {1}).Return(); },
       "{1, 2}"},
      {[](C& c) {
         c.Literal("Set", "of", {3, 3, 4}).Call("remove", {3}).Return();
       },
       "{4}"},
      {[](C& c) { c.Make("Set", "").ReturnOf("get:isEmpty"); }, "true"},
      {[](C& c) { c.Make("Map", "").ReturnOf("get:runtimeType"); }, "Map<int, int>"},
  };
  K k;
  const auto name_of = [&](const auto& row) { return 'f' + std::to_string(&row - kRows); };
  for (const auto& row : kRows) {
    C code(k, k.Library(kExtra).Function(name_of(row)));
    row.first(code);
  }
  const Dart_Handle extra = Load(k);
  for (const auto& row : kRows) {
    EXPECT_THAT(Text(Call(extra, name_of(row).c_str())), HasSubstr(row.second)) << name_of(row);
  }
}

// for (final x in collection) sum += x;
TEST_F(ProgramInBytecodeTest, CollectionsAreGoneThrough) {
  K k;
  F& f = k.Library(kExtra).Function("sum", {{"collection", {}}});
  auto& c = f.code;
  const auto next = c.NewLabel(), end = c.NewLabel();
  const auto call = [&](const char* klass, const char* member) {
    c.InterfaceCall(k.Interface(k.Member(k.CoreClass(klass), member), k.Descriptor(1)), 1);
  };
  c.EntryFixed(1, 2).CheckStack(0).PushInt(0).PopLocal(0).Push(-5);
  call("Iterable", "get:iterator");
  c.PopLocal(1).Bind(next).Push(1);
  call("Iterator", "moveNext");
  c.JumpIfFalse(end).Push(0).Push(1);
  call("Iterator", "get:current");
  c.AddInt().PopLocal(0).Jump(next).Bind(end).Push(0).ReturnTOS();
  const Dart_Handle extra = Load(k);
  const auto sum = [&](auto make) {
    const Dart_Handle collection = [&] {
      vm::ProgramEntry entry;
      return entry.Return(make());
    }();
    return Text(Call(extra, "sum", {collection}));
  };
  EXPECT_EQ("3", sum([] { return vm::NewList({vm::SmallInteger(1), vm::SmallInteger(2)}); }));
  EXPECT_EQ("12", sum([] {
              vm::HashedCollection& set = vm::NewSet(group());
              for (int i : {3, 4, 5, 4}) vm::Put(group(), set, vm::SmallInteger(i));
              return set.value();
            }));
}

// ---- Members by name ------------------------------------------------------------------------

TEST_F(ProgramInBytecodeTest, WhatIsMissingIsAskedFor) {
  K k;
  auto& library = k.Library(kExtra);
  auto& klass = library.Class("Any");
  F& answer = klass.Method("noSuchMethod");
  answer.signature.parameters = {{"i", {}}};
  answer.code.EntryFixed(2, 0).CheckStack(0).Push(-5);
  answer.code.DynamicCall(k.Dynamic("get:positionalArguments", k.Descriptor(1)), 1).ReturnTOS();
  F& f = library.Function("f");
  f.code.EntryFixed(0, 0).CheckStack(0).Allocate(k.Object(k.ClassOf(kExtra, "Any")));
  f.code.PushInt(1).PushInt(2).DynamicCall(k.Dynamic("foo", k.Descriptor(3)), 3).ReturnTOS();
  F& g = library.Function("g", {{"x", {}}});
  g.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
  g.code.DynamicCall(k.Dynamic("foo", k.Descriptor(1)), 1).ReturnTOS();
  const Dart_Handle extra = Load(k);
  EXPECT_EQ("[1, 2]", Text(Call(extra, "f")));
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(Text(Call(extra, "g", {Int(1)})),
                HasSubstr("Class 'int' has no instance method 'foo'."));
    EXPECT_THAT(Text(Call(extra, "g", {Dart_Null()})),
                HasSubstr("The method 'foo' was called on null."));
  }
}

TEST_F(ProgramInBytecodeTest, WhatIsMissingIsToldAsCodeWritesIt) {
  K k;
  auto& library = k.Library(kExtra);
  F& answer = library.Class("Any").Method("noSuchMethod");
  answer.signature.parameters = {{"i", {}}};
  answer.code.EntryFixed(2, 0).CheckStack(0).Push(-5);
  answer.code.DynamicCall(k.Dynamic("get:memberName", k.Descriptor(1)), 1).ReturnTOS();
  const struct {
    const char* selector;
    int arguments;
    const char* symbol;
  } kRows[] = {{"foo", 2, "foo"}, {"get:foo", 1, "foo"}, {"set:foo", 2, "foo="}};
  for (const auto& row : kRows) {
    F& f = library.Function("f" + std::to_string(&row - kRows));
    const auto other = f.code.NewLabel();
    f.code.EntryFixed(0, 0).CheckStack(0).Allocate(k.Object(k.ClassOf(kExtra, "Any")));
    if (row.arguments > 1) f.code.PushNull();
    f.code.DynamicCall(k.Dynamic(row.selector, k.Descriptor(row.arguments)), row.arguments);
    f.code.PushConstant(k.Object(k.ConstantOf(9, k.Name(row.symbol)))).JumpIfNeStrict(other);
    f.code.PushTrue().ReturnTOS().Bind(other).PushFalse().ReturnTOS();
  }
  const Dart_Handle extra = Load(k);
  for (const auto& row : kRows) {
    const std::string name = "f" + std::to_string(&row - kRows);
    EXPECT_EQ("true", Text(Call(extra, name.c_str()))) << row.selector;
  }
}

// Equality that asks the superclass ends there.
TEST_F(ProgramInBytecodeTest, OwnOperatorsFallBackToThoseOfObject) {
  K k;
  auto& klass = k.Library(kExtra).Class("Own");
  F& equals = klass.Method("==");
  equals.signature.parameters = {{"other", {}}};
  equals.code.EntryFixed(2, 0).CheckStack(0).Push(-6).Push(-5);
  equals.code.DirectCall(k.Direct(k.Member(k.CoreClass("Object"), "=="), k.Descriptor(2)), 2);
  equals.code.ReturnTOS();
  F& hash = klass.Method("get:hashCode", F::kGetter);
  hash.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
  hash.code.DirectCall(k.Direct(k.Member(k.CoreClass("Object"), "get:hashCode"), k.Descriptor(1)),
                       1);
  hash.code.ReturnTOS();
  F& make = k.Library(kExtra).Function("make");
  make.code.EntryFixed(0, 0).Allocate(k.Object(k.ClassOf(kExtra, "Own"))).ReturnTOS();
  const Dart_Handle extra = Load(k);
  const Dart_Handle one = Call(extra, "make");
  EXPECT_EQ("true", Text(Call(one, "==", {one})));
  EXPECT_EQ("false", Text(Call(one, "==", {Call(extra, "make")})));
  EXPECT_EQ(Text(Dart_GetField(one, "hashCode")), Text(Dart_GetField(one, "hashCode")));
}

TEST_F(ProgramInBytecodeTest, RecordsKeepTheirShape) {
  const auto write = [](const char* field) {
    return [=](K& k, F& f) {
      // Given as (1, b: 2, a: 3).
      const Bytes type = k.TypeOf(9, UInt(1) + UInt(2) + k.Core("int") + k.Name("a") +
                                         k.Core("int") + k.Name("b") + k.Core("int"));
      f.code.EntryFixed(0, 0).CheckStack(0);
      const int index = f.code.Constant(k.Object(type));
      f.code.Constant({"\x04" + UInt(index) + k.List({k.Name("b"), k.Name("a")}), 1});
      f.code.PushInt(1).PushInt(2).PushInt(3).AllocateRecordAt(index);
      if (*field) f.code.DynamicCall(k.Dynamic(field, k.Descriptor(1)), 1);
      f.code.ReturnTOS();
    };
  };
  const std::pair<const char*, const char*> kCases[] = {{"", "(1, a: 3, b: 2)"},
                                                        {"get:$1", "1"},
                                                        {"get:b", "2"},
                                                        {"get:c", "no instance method 'c'"}};
  for (const auto& [field, expected] : kCases) {
    EXPECT_THAT(Run(write(field)), HasSubstr(expected));
    Dart_ExitScope();
    Dart_ShutdownIsolate();
    SetUp();
  }
}

// ---- Fields ---------------------------------------------------------------------------------

TEST_F(ProgramInBytecodeTest, VariablesStartWhenTheyAreRead) {
  K k;
  auto& library = k.Library(kExtra);
  F initializer(k);
  initializer.code.EntryFixed(0, 0).CheckStack(0).PushInt(42).ReturnTOS();
  library.top_level.Field("late", {}, FieldSpec::kStatic | FieldSpec::kNontrivialInitializer)
      .initializer = &initializer;
  auto& klass = library.Class("C");
  klass.Field("count", k.Core("int"), 0, k.ConstantOf(2, SLEB128(7)));
  klass.Field("later", {}, FieldSpec::kLate);
  F& make = library.Function("make");
  make.code.EntryFixed(0, 0).Allocate(k.Object(k.ClassOf(kExtra, "C"))).ReturnTOS();
  const Dart_Handle extra = Load(k);
  EXPECT_EQ("42", Text(Dart_GetField(extra, "late")));
  const Dart_Handle object = Call(extra, "make");
  EXPECT_EQ("7", Text(Dart_GetField(object, "count")));
  EXPECT_THAT(Text(Dart_GetField(object, "later")),
              HasSubstr("LateInitializationError: Field 'later' has not been initialized."));
}

// A class declared anew over an old one: what stays keeps its word, what is new lies behind.
TEST_F(ProgramInBytecodeTest, AReplacedClassKeepsTheWordsOfItsInstances) {
  K k;
  const Bytes counter = k.ClassOf("package:app/objects.dart", "Counter");
  auto& klass = k.Library("package:app/objects.dart").Class("Counter");
  klass.Field("value", k.Core("int"));
  klass.Field("step", k.Core("int"), 0, k.ConstantOf(2, SLEB128(5)));

  vm::Library& objects = vm::To<vm::Library>(vm::ValueOf(Objects()));
  vm::Class& old = *vm::FindClass(group(), objects, "Counter");
  static const vm::Class* old_class;
  old_class = &old;
  const int64_t word = vm::FindField(group(), old, "value", vm::Side::kInstance)->index;
  objects.state = vm::Library::State::kAllocated;
  group().set_old_classes(
      [](const vm::Class& klass) { return &klass == old_class ? old_class : nullptr; });
  ASSERT_FALSE(Dart_IsError(Load(k.Build(), "package:app/objects.dart")));
  const Dart_Handle made = Call(Dart_GetClass(Objects(), "Counter"), "from", {Int(3)});
  EXPECT_EQ(word, vm::FindField(group(), old, "value", vm::Side::kInstance)->index);
  vm::Field& step = *vm::FindField(group(), old, "step", vm::Side::kInstance);
  EXPECT_TRUE(step.is_virtual);
  EXPECT_EQ("3", Text(Dart_GetField(made, "value")));
  EXPECT_EQ("5", Text(Dart_GetField(made, "step")));
  vm::WriteField(isolate(), step, vm::ValueOf(made), vm::SmallInteger(6));
  EXPECT_EQ("6", Text(Dart_GetField(made, "step")));
  EXPECT_EQ("3", Text(Dart_GetField(made, "value")));
  EXPECT_EQ("6", Text(Dart_GetField(made, "doubled")));
}

// ---- Waiting --------------------------------------------------------------------------------

// 10 + await a; then await b in a try block, whose error is caught; the sum is the result.
TEST_F(ProgramInBytecodeTest, AFunctionWaits) {
  K k;
  auto& library = k.Library(kExtra);
  const auto write = [&](const char* name, bool catches) {
    F& f = library.Function(name, {{"a", {}}, {"b", {}}});
    f.flags |= F::kAsync;
    auto& c = f.code;
    const auto handler = c.NewLabel();
    c.EntrySuspendableOptional(2, 0, 0).Frame(2).CheckStack(0);
    c.PushInt(10).Push(1).Suspend(0).AddInt().PopLocal(3);
    if (catches) c.Try(handler);
    c.Push(2).Suspend(0).Push(3).AddInt().SuspendableReturnTOS(0);
    if (catches) {
      c.EndTry();
      c.Bind(handler).MoveSpecial(0, 4).Push(4).Push(3).AddInt().SuspendableReturnTOS(0);
    }
  };
  write("patient", true);
  write("plain", false);
  F& own_state = library.Function("ownState");
  own_state.flags |= F::kAsync;
  own_state.code.EntrySuspendableOptional(0, 0, 0).CheckStack(0).PushNull().Suspend(0).Drop1();
  own_state.code.Push(0).SuspendableReturnTOS(0);
  // Functions that yield wait with other operands.
  F& generator = library.Function("generator");
  generator.code.EntrySuspendableOptional(0, 0, 0).PushNull().Suspend(1).ReturnTOS();

  const Dart_Handle extra = Load(k);
  const Dart_Handle future = Dart_GetClass(Dart_LookupLibrary("dart:core"), "Future");
  const auto state_of = [&](Dart_Handle result) {
    const auto& completed = vm::To<vm::Future>(vm::ValueOf(result));
    return std::to_string(static_cast<int>(completed.state)) + " " +
           vm::ToText(completed.result, group().classes);
  };
  const Dart_Handle one = Call(future, "value", {Int(1)});
  const Dart_Handle broken = Call(future, "error", {Int(500)});
  EXPECT_EQ("1 511", state_of(Call(extra, "patient", {one, broken})));
  EXPECT_EQ("1 13", state_of(Call(extra, "plain", {one, Int(2)})));
  EXPECT_EQ("2 500", state_of(Call(extra, "plain", {one, broken})));
  const Dart_Handle ended = [&] {
    const Dart_Handle result = Call(extra, "ownState");
    vm::ProgramEntry entry;
    return entry.Return(vm::To<vm::Future>(vm::ValueOf(result)).result);
  }();
  EXPECT_THAT(Text(Call(ended, "_internalBytecodeResume", {Int(1)})),
              HasSubstr("Only a function that waits can go on."));
  EXPECT_DEATH(Call(extra, "generator"), "unimplemented code");
}

// ---- Native calls ---------------------------------------------------------------------------

TEST_F(ProgramInBytecodeTest, NativeFunctions) {
  K k;
  F& native = k.Library(kExtra).Function("triple", {{"x", {}}});
  native.flags |= F::kNative | F::kExternal;
  native.native_name = "triple";
  native.code.EntryFixed(1, 0).CheckStack(0).Push(-5).NativeCall(k.Native("triple")).ReturnTOS();
  F& sine = k.Library("dart:math").Function("sin", {{"x", {}}});
  sine.flags |= F::kNative | F::kExternal;
  sine.native_name = "Math_sin";
  sine.code.EntryFixed(1, 0).CheckStack(0).Push(-5).NativeCall(k.Native("Math_sin")).ReturnTOS();

  const Dart_Handle extra = Load(k);
  EXPECT_THAT(Text(Call(extra, "triple", {Int(5)})),
              HasSubstr("Failed to resolve native function 'triple' in 'triple'"));
  Dart_SetNativeResolver(extra, [](const char*, uintptr_t count) -> Dart_NativeFunction {
    EXPECT_EQ(1u, count);
    return [](const Dart_NativeArguments& arguments) -> Dart_Handle {
      int64_t value = 0;
      const Dart_Handle error = Dart_IntegerToInt64(arguments[0], &value);
      return Dart_IsError(error) ? error : Dart_NewInteger(3 * value);
    };
  });
  EXPECT_EQ("15", Text(Call(extra, "triple", {Int(5)})));
  EXPECT_THAT(Text(Call(extra, "triple", {Dart_True()})), HasSubstr("to be an integer"));
  EXPECT_EQ("0.0", Text(Call(Dart_LookupLibrary("dart:math"), "sin", {Int(0)})));
}

// Its handles would stay until the function in bytecode returns.
TEST_F(ProgramInBytecodeTest, NativeFunctionsThatThrowLeaveNoScopeOpen) {
  K k;
  F& f = k.Library(kExtra).Function("f", {{"x", {}}});
  f.flags |= F::kNative | F::kExternal;
  f.native_name = "f";
  const auto handler = f.code.NewLabel();
  f.code.EntryFixed(1, 0).CheckStack(0);
  f.code.Try(handler);
  f.code.Push(-5).NativeCall(k.Native("f")).ReturnTOS();
  f.code.EndTry();
  f.code.Bind(handler).PushNull().NativeCall(k.Native("f")).ReturnTOS();

  const Dart_Handle extra = Load(k);
  Dart_SetNativeResolver(extra, [](const char*, uintptr_t) -> Dart_NativeFunction {
    return [](const Dart_NativeArguments& arguments) -> Dart_Handle {
      if (Dart_IsString(arguments[0])) return Dart_ThrowException(arguments[0]);
      return Dart_NewInteger(vm::CurrentIsolate("f").scope_depth());
    };
  });
  EXPECT_EQ(Text(Call(extra, "f", {Int(1)})), Text(Call(extra, "f", {String("x")})));
}

}  // namespace
