// What plain syntax asks of the core library and of precompiled classes.
#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"

using testing::HasSubstr;

namespace {

using K = KernelAssembler;
using F = FunctionSpec;

// Both helpers only add to the assembler they are given, so they must be called before Load(k).
class SyntaxTest : public BytecodeTest {
 protected:
  // x is T
  static CodeAssembler& Is(K& k, CodeAssembler& c, const Bytes& type) {
    // Expects the value on the stack and leaves a bool in its place. The nulls fill the two places
    // for type arguments between value and type, which makes four arguments.
    c.PushNull().PushNull().PushConstant(k.Object(type));
    return c.DirectCall(k.Direct(k.CoreFunction("", "_isInstance"), k.Descriptor(4)), 4);
  }

  // abstract class Drink { toString(); operator ==(other); get hashCode; }
  // class Tea extends Drink { toString() => 'tea'; }
  // class Water extends Drink { inherited() => super.toString(); }
  static void AddDrinks(K& k) {
    auto& library = k.Library(kExtra);
    auto& drink = library.Class("Drink");
    drink.flags = 1;
    drink.Method("toString", F::kAbstract);
    drink.Method("==", F::kAbstract).signature.parameters = {{"other", {}}};
    drink.Method("get:hashCode", F::kAbstract | F::kGetter);
    for (const char* name : {"Tea", "Water"}) {
      library.Class(name).super_type = k.SimpleType(k.ClassOf(kExtra, "Drink"));
      F& make = library.Function(std::string("make") + name);
      make.code.EntryFixed(0, 0).Allocate(k.Object(k.ClassOf(kExtra, name))).ReturnTOS();
    }
    // Classes are found by the order in which they were added: Drink is 0, Tea 1 and Water 2. That
    // holds only if the library had no class before AddDrinks.
    F& text = library.classes[1].Method("toString");
    text.code.EntryFixed(1, 0).CheckStack(0).PushConstant(k.String("tea")).ReturnTOS();
    F& inherited = library.classes[2].Method("inherited");
    // The super call names Drink's own toString, which is abstract and has no body, so a search
    // further up has to find Object's.
    const Bytes super = k.Member(k.ClassOf(kExtra, "Drink"), "toString");
    inherited.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
    inherited.code.DirectCall(k.Direct(super, k.Descriptor(1)), 1).ReturnTOS();
  }
};

// '$count of $kinds'
TEST_F(SyntaxTest, TextsHaveValuesInThem) {
  K k;
  AddDrinks(k);
  F& f = k.Library(kExtra).Function("f", {{"count", {}}, {"kinds", {}}});
  f.code.EntryFixed(2, 1).CheckStack(0).PushNull().PushInt(3).CreateArrayTOS().PopLocal(0);
  f.code.Push(0).PushInt(0).Push(-6).StoreIndexedTOS();
  f.code.Push(0).PushInt(1).PushConstant(k.String(" of ")).StoreIndexedTOS();
  f.code.Push(0).PushInt(2).Push(-5).StoreIndexedTOS().PushNull().Push(0);
  f.code.DirectCall(k.Direct(k.CoreConstructor("String", "_fromLiteral"), k.Descriptor(2)), 2);
  f.code.ReturnTOS();
  const Dart_Handle extra = Load(k);
  const Dart_Handle tea = Call(extra, "makeTea"), water = Call(extra, "makeWater");
  EXPECT_EQ("2 of tea", Text(Call(extra, "f", {Int(2), tea})));
  EXPECT_EQ("null of Instance of 'Water'", Text(Call(extra, "f", {Dart_Null(), water})));

  // All elements of a list say what they are, also a list that contains itself.
  constexpr int kMany = 150;
  const Dart_Handle list = Dart_NewList(kMany);
  std::string expected = "1 of [[...]";
  // Element 0 is the list itself and is shown as [...]. The loop therefore starts at 1 and adds `,
  // tea` 149 times.
  Dart_ListSetAt(list, 0, list);
  for (int i = 1; i < kMany; ++i) {
    Dart_ListSetAt(list, i, tea);
    expected += ", tea";
  }
  EXPECT_EQ(expected + "]", Text(Call(extra, "f", {Int(1), list})));
}

TEST_F(SyntaxTest, AbstractMembersHideNothing) {
  K k;
  AddDrinks(k);
  const Dart_Handle extra = Load(k);
  // Two objects of the same class, because Object's == compares identity: `one` equals itself but
  // not `other`.
  const Dart_Handle one = Call(extra, "makeWater"), other = Call(extra, "makeWater");
  for (const char* name : {"toString", "inherited"}) {
    EXPECT_EQ("Instance of 'Water'", Text(Call(one, name)));
  }
  EXPECT_EQ("true false", Text(Call(one, "==", {one})) + " " + Text(Call(one, "==", {other})));
  EXPECT_EQ(Text(Dart_GetField(one, "hashCode")), Text(Dart_GetField(one, "hashCode")));
  const Dart_Handle list = Dart_NewList(1);
  // `contains` has to get to the same == from inside the core library.
  Dart_ListSetAt(list, 0, other);
  EXPECT_EQ("false", Text(Call(list, "contains", {one})));
}

// try { throw x; } on String { return x is int; }
TEST_F(SyntaxTest, HandlersHaveTypes) {
  K k;
  F& f = k.Library(kExtra).Function("f", {{"x", {}}});
  auto& c = f.code;
  const auto handler = c.NewLabel(), other = c.NewLabel();
  c.EntryFixed(1, 2).CheckStack(0).Try(handler);
  c.Push(-5).Throw(0).EndTry();
  // The handler is entered for every exception; the type after `on` is a test in its code. With
  // 'text' the test holds and `x is int` gives false. With 5 it jumps to `other`, which throws
  // again with the old stack trace.
  c.Bind(handler).MoveSpecial(0, 0).MoveSpecial(1, 1).Push(0);
  Is(k, c, k.Core("String")).JumpIfFalse(other).Push(-5);
  Is(k, c, k.Core("int")).ReturnTOS();
  c.Bind(other).Push(0).Push(1).Throw(1);
  const Dart_Handle extra = Load(k);
  EXPECT_EQ("false", Text(Call(extra, "f", {String("text")})));
  EXPECT_THAT(Text(Call(extra, "f", {Int(5)})), HasSubstr("Unhandled exception:\n5"));
}

// class Special extends Counter { Special() : super(); }
// class Failure extends Error { Failure(message) : super(message); }
TEST_F(SyntaxTest, PrecompiledClassesAreExtended) {
  K k;
  auto& library = k.Library(kExtra);
  const struct {
    const char* name;
    Bytes base;
    // Without the receiver, which is added as `1 +` wherever arguments are counted.
    int arguments;
  } kRows[] = {{"Special", k.ClassOf("package:app/objects.dart", "Counter"), 0},
               {"Failure", k.CoreClass("Error"), 1}};
  for (const auto& row : kRows) {
    const Bytes own = k.ClassOf(kExtra, row.name);
    auto& klass = library.Class(row.name);
    klass.super_type = k.SimpleType(row.base);
    F& constructor = klass.Method("", F::kConstructor);
    F& make = library.Function(std::string("make") + row.name);
    // The receiver comes first, so it moves down with each argument: -5 for Special, -6 for
    // Failure, whose `message` is then at -5.
    constructor.code.EntryFixed(1 + row.arguments, 0).CheckStack(0).Push(-5 - row.arguments);
    make.code.EntryFixed(row.arguments, 1)
        .CheckStack(0)
        .Allocate(k.Object(own))
        .PopLocal(0)
        .Push(0);
    if (row.arguments > 0) {
      constructor.signature.parameters = make.signature.parameters = {{"message", {}}};
      constructor.code.Push(-5);
      make.code.Push(-5);
    }
    const int count = 1 + row.arguments;
    constructor.code.DirectCall(k.Direct(k.ConstructorOf(row.base, ""), k.Descriptor(count)),
                                count);
    constructor.code.Drop1().PushNull().ReturnTOS();
    make.code.DirectCall(k.Direct(k.ConstructorOf(own, ""), k.Descriptor(count)), count);
    // What the constructor returns is only a null to be dropped; the object itself was kept in
    // local 0.
    make.code.Drop1().Push(0).ReturnTOS();
  }
  const Dart_Handle extra = Load(k);
  EXPECT_EQ("Instance of 'Special'", Text(Call(extra, "makeSpecial")));
  const Dart_Handle failure = Call(extra, "makeFailure", {String("too hot")});
  EXPECT_EQ("too hot", Text(Dart_GetField(failure, "message")));
}

TEST_F(SyntaxTest, OperatorsOfTheCoreLibrary) {
  const Dart_Handle list = Dart_NewList(1);
  const struct {
    Dart_Handle left;
    const char* name;
    Dart_Handle right;
    const char* expected;
  } kRows[] = {{Dart_True(), "&", Dart_False(), "false"},
               {Dart_True(), "|", Dart_False(), "true"},
               {Dart_True(), "^", Dart_True(), "false"},
               {Dart_True(), "&", Int(1), "1 isn't true or false."},
               {String("日a"), "*", Int(3), "日a日a日a"},
               {String("a"), "*", Int(-1), ""},
               {String("ab"), "*", Int(INT64_MAX), "The text would be too long."},
               {list, "+", list, "[null, null]"}};
  // Errors are rows like the others, since Text gives their message too. For 'ab' times INT64_MAX
  // the length can't be checked after multiplying: in 64 bits the product wraps round to -2.
  for (const auto& row : kRows) {
    EXPECT_THAT(Text(Call(row.left, row.name, {row.right})), HasSubstr(row.expected)) << row.name;
  }
  // `+` has to make a new list and leave its operands alone.
  EXPECT_EQ("[null]", Text(list));
}

// An async function that fails: fail(x).then(null).then(null, (error) => null), the same with
// onError: (error) => null, and fail(x) alone.
TEST_F(SyntaxTest, ErrorsThatNobodyWaitsForAreReported) {
  // Static, so that the handler can reach it without a capture, as a plain function pointer has
  // none. It outlives the test and is therefore cleared first.
  static std::string logged;
  logged.clear();
  Dart_SetLogHandler([](int, const char* text) { logged += text; });
  K k;
  AddDrinks(k);
  auto& library = k.Library(kExtra);
  F& fail = library.Function("fail", {{"x", {}}});
  fail.flags |= F::kAsync;
  // Throws before anything is awaited, with `x` in slot 1 because slot 0 is kept for the suspended
  // state.
  fail.code.EntrySuspendableOptional(1, 0, 0).CheckStack(0).Push(1).Throw(0);
  const std::pair<const char*, std::vector<std::string>> kHandlers[] = {
      {"handle", {}}, {"handleByName", {"onError"}}};
  for (const auto& [name, names] : kHandlers) {
    F& handle = library.Function(name, {{"x", {}}});
    auto& handler = handle.Closure();
    handler.signature.parameters = {{"error", {}}};
    // Two arguments, the closure itself and `error`.
    handler.code.EntryFixed(2, 0).CheckStack(0).PushNull().ReturnTOS();
    handle.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
    // The null is the first `then`'s callback. Given no onError, that one passes the error on to
    // the second.
    handle.code.DirectCall(k.Direct(k.FunctionOf(kExtra, "fail"), k.Descriptor(1)), 1).PushNull();
    handle.code.DynamicCall(k.Dynamic("then", k.Descriptor(2)), 2).PushNull();
    handle.code.AllocateClosure(k.ClosureFunction(0));
    // Three arguments with the receiver. Without names, the closure is the second by position;
    // with `onError` in `names`, the last one goes by that name.
    handle.code.DynamicCall(k.Dynamic("then", k.Descriptor(3, names)), 3).ReturnTOS();
  }
  const Dart_Handle extra = Load(k);
  for (const auto& [name, names] : kHandlers) {
    EXPECT_FALSE(Dart_IsError(Call(extra, name, {String("expected")}))) << name;
  }
  EXPECT_EQ("", logged);
  Call(extra, "fail", {Call(extra, "makeTea")});
  EXPECT_THAT(logged, HasSubstr("Unhandled exception:\ntea\n"));
  // The handler would otherwise stay for later tests.
  Dart_SetLogHandler(nullptr);
}

}  // namespace
