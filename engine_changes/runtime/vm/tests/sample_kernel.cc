/*
 * Puts together one kernel in memory: a small program whose functions between them use classes,
 * loops, calls, exceptions, closures, records, collections, natives and suspension. Declarations
 * go into the library for `url`, and each body is appended instruction by instruction to its
 * function's own `code`, while names, types and constants are encoded through the shared `k`. The
 * bodies are stack code, so the order of the pushes is the order of the operands. Build turns
 * everything collected in `k` into the returned string.
 */
#include "engine_changes/runtime/vm/tests/sample_kernel.h"

std::string SampleKernel(const std::string& url, bool marked) {
  using F = FunctionSpec;
  KernelAssembler k;
  k.line_starts = {0, 10, 500};
  auto& library = k.Library(url);
  const Bytes box = k.ClassOf(url, "Box");
  const Bytes top = k.ClassOf(url, "");
  const auto mark = [&](F& f) -> F& {
    if (marked) f.flags |= F::kReloadMark;
    return f;
  };

  // ---- Classes ----
  auto& generic = library.Class("Box");
  generic.type_parameters = {{"T", k.Core("Object", 1)}};
  generic.Field("value", k.TypeParameter(box, 0));
  generic.Field("count", k.Core("int"), 0, k.ConstantOf(2, SLEB128(7)));
  generic.Field("later", {}, FieldSpec::kLate);
  F& put = mark(generic.Method("put"));
  put.signature.parameters = {{"v", k.TypeParameter(box, 0)}};
  // Arguments lie below the frame, argument i of n at i - n - 4. With two of them the receiver is
  // at -6 and `v` at -5; with one, the only argument is at -5.
  put.code.EntryFixed(2, 0).CheckStack(0).Push(-6).Push(-5);
  put.code.StoreFieldTOS(k.InstanceField(k.FieldOf(box, "value")));
  put.code.Push(-6).LoadFieldTOS(k.InstanceField(k.FieldOf(box, "value"))).ReturnTOS();
  auto& child = library.Class("IntBox");
  child.super_type = k.Generic(box, {k.Core("int")});
  child.interfaces = {k.Core("Object")};
  library.Variable("total", k.Core("int"), k.ConstantOf(2, SLEB128(3)));

  // ---- Loops, variables, calls ----
  F& sum = mark(library.Function("sum", {{"n", {}}}));
  {
    auto& c = sum.code;
    const auto loop = c.NewLabel(), done = c.NewLabel();
    const PoolEntry total = k.Object(k.FieldOf(top, "total"));
    // Local 0 is the running sum and local 1 counts down from 9 to 0, so the result is 9 + 8 + ...
    // + 1 = 45 whatever `n` is.
    c.EntryFixed(1, 2).CheckStack(0).PushInt(0).PopLocal(0).PushInt(9).PopLocal(1).Bind(loop);
    c.CheckStack(0).Push(1).PushInt(0).CompareIntLe().JumpIfTrue(done);
    // StoreLocal leaves the sum on the stack, where it is also added to `total`. The nine sums 9,
    // 17, 24 up to 45 make 285, so the first call takes `total` from 3 to 288.
    c.Push(0).Push(1).AddInt().StoreLocal(0).LoadStatic(total).AddInt().StoreStaticTOS(total);
    c.Push(1).PushInt(1).SubInt().PopLocal(1).Jump(loop).Bind(done).Push(0).ReturnTOS();
  }

  // ---- Objects, dynamic calls, exceptions ----
  F& objects = mark(library.Function("objects", {{"x", {}}}));
  {
    auto& c = objects.code;
    const auto handler = c.NewLabel();
    c.EntryFixed(1, 2).CheckStack(0).PushConstant(k.Object(k.TypeArguments({k.Core("int")})));
    c.PushConstant(k.Object(box)).AllocateT().PopLocal(0);
    c.Try(handler);
    c.Position(20).Push(0).Push(-5).DynamicCall(k.Dynamic("put", k.Descriptor(2)), 2).Drop1();
    c.Push(0).DynamicCall(k.Dynamic("get:later", k.Descriptor(1)), 1).ReturnTOS();
    c.EndTry();
    // The exception goes to local 0 and its stack trace to local 1. Throw(1) takes both, so the
    // error goes on with the trace it had.
    c.Bind(handler).MoveSpecial(0, 0).MoveSpecial(1, 1).Push(0).Push(1).Throw(1);
  }

  // ---- Closures, named parameters, records ----
  F& named = mark(library.Function("named", {{"a", {}}, {"b", {}}, {"c", {}}}));
  named.signature.required = 1;
  named.signature.named = true;
  named.code.EntryOptional(1, 0, 2);
  // For each named parameter the entry is followed by a pair of loads, first the name and then the
  // default value. Nothing may come between them and the entry.
  for (const char* name : {"b", "c"}) {
    named.code.LoadConstant(1, named.code.Constant(k.Object(k.Name(name))));
    named.code.LoadConstant(1, named.code.Constant(k.Double(2.5)));
  }
  named.code.CheckStack(0).Push(1).Push(2).AddDouble().ReturnTOS();

  F& closures = mark(library.Function("closures", {{"x", {}}}));
  {
    const Bytes context =
        UInt(6 | 0x20) + k.CoreClass("Function") + k.PrivateName("dart:core", "_context");
    auto& inner = closures.Closure();
    inner.signature.type_parameters = {{"S", {}}};
    // The closure itself is the argument at -5. Its type arguments go to local 1 and its context
    // to local 0, and StoreLocal leaves the context on the stack for the load of variable 0, the
    // captured `x`.
    inner.code.EntryFixed(1, 2).CheckFunctionTypeArgs(1, 1).CheckStack(0).Push(-5);
    inner.code.LoadFieldTOS(k.InstanceField(context)).StoreLocal(0).LoadContextVar(0, 0);
    inner.code.ReturnTOS();
    auto& c = closures.code;
    c.EntryFixed(1, 2).CheckStack(0).AllocateContext(0, 2).PopLocal(0);
    c.Push(0).Push(-5).StoreContextVar(0, 0).AllocateClosure(k.ClosureFunction(0)).PopLocal(1);
    // The context has to be in the closure before the call, because the inner function reads it
    // from there. Then the closure is pushed twice, once as the argument and once as what is
    // called.
    c.Push(1).Push(0).StoreFieldTOS(k.InstanceField(context)).Push(1).Push(1);
    c.UncheckedClosureCall(k.Object(k.Descriptor(1)), 1).Drop1();
    c.PushInt(4).DirectCall(k.Direct(k.FunctionOf(url, "named"), k.Descriptor(1)), 1).Drop1();
    const Bytes type = k.TypeOf(9, UInt(1) + UInt(2) + k.Core("int") + k.Name("a") + k.Core("int") +
                                       k.Name("b") + k.Core("int"));
    const int index = c.Constant(k.Object(type));
    c.Constant({KernelAssembler::Tagged(4, UInt(index) + k.List({k.Name("b"), k.Name("a")})), 1});
    c.PushInt(1).PushInt(2).PushInt(3).AllocateRecordAt(index);
    c.DynamicCall(k.Dynamic("get:b", k.Descriptor(1)), 1).ReturnTOS();
  }

  // ---- Constants and types ----
  F& constants = mark(library.Function("constants", {{"x", {}}}));
  {
    const auto integer = [&](int64_t n) { return k.ConstantOf(2, SLEB128(n)); };
    const Bytes map =
        k.Shared(k.ConstantOf(6, k.Core("int") + k.Core("int") + UInt(2) + integer(1) +
                                     integer(10) + integer(2) + integer(20)));
    auto& c = constants.code;
    c.EntryFixed(1, 0).CheckStack(0).PushConstant(k.Object(map)).Push(-5);
    c.DynamicCall(k.Dynamic("[]", k.Descriptor(2)), 2).PushNull().PushNull();
    c.PushConstant(k.Object(k.Core("int", 1))).PushConstant(k.String("x")).AssertAssignable(0);
    // An IntBox whose inherited `count` is 9, not the 7 of the declaration. It stays under the
    // operands of the store below, so it is what the function returns.
    c.Drop1().PushConstant(
        k.Object(k.ConstantOf(1, k.SimpleType(k.ClassOf(url, "IntBox")) + UInt(1) +
                                     k.FieldOf(box, "count") + integer(9))));
    c.PushConstant(k.Object(k.ConstantOf(4, k.Core("int") + UInt(1) + integer(5)))).PushInt(0);
    c.PushInt(1).StoreIndexedTOS().ReturnTOS();
  }

  // ---- Lists, maps and sets ----
  F& collections = mark(library.Function("collections", {{"x", {}}}));
  {
    auto& c = collections.code;
    // A factory constructor takes the type arguments as its first argument, so they count: Map's
    // has 1 although nothing else is passed.
    const auto make = [&](const char* klass, const char* name, int arguments) {
      const Bytes factory = k.CoreConstructor(klass, name);
      c.DirectCall(k.Direct(factory, k.Descriptor(arguments)), arguments);
    };
    const auto call = [&](const char* member, int arguments) {
      c.DynamicCall(k.Dynamic(member, k.Descriptor(arguments)), arguments);
    };
    const PoolEntry types = k.Object(k.TypeArguments({k.Core("int"), k.Core("int")}));
    const auto next = c.NewLabel(), end = c.NewLabel();
    c.EntryFixed(1, 2).CheckStack(0).PushConstant(types).PushInt(2).CreateArrayTOS().PopLocal(0);
    c.Push(0).PushInt(1).Push(-5).StoreIndexedTOS().PushConstant(types).Push(0);
    make("List", "_fromLiteral", 2);
    c.PopLocal(0).Push(0).Push(0);
    call("addAll", 2);
    c.Drop1().PushConstant(types);
    make("Map", "", 1);
    c.StoreLocal(1).PushInt(3).Push(0);
    call("[]=", 3);
    c.Drop1().PushConstant(types).Push(0);
    // The set is a collection of its own, so the loop can remove elements from the list while it
    // iterates over the set.
    make("Set", "of", 2);
    call("get:iterator", 1);
    c.PopLocal(1).Bind(next).CheckStack(0).Push(1);
    call("moveNext", 1);
    c.JumpIfFalse(end).Push(0).Push(1);
    call("get:current", 1);
    call("remove", 2);
    c.Drop1().Jump(next).Bind(end).Push(0);
    call("get:length", 1);
    c.ReturnTOS();
  }

  // ---- Texts, types and constructors of the core library ----
  F& texts = mark(library.Function("texts", {{"x", {}}}));
  {
    auto& c = texts.code;
    const auto other = c.NewLabel();
    const auto call = [&](const Bytes& function, int arguments) {
      c.DirectCall(k.Direct(function, k.Descriptor(arguments)), arguments);
    };
    c.EntryFixed(1, 1).CheckStack(0).PushNull().PushInt(2).CreateArrayTOS().PopLocal(0);
    c.Push(0).PushInt(0).Push(-5).StoreIndexedTOS().Push(0).PushInt(1).Push(0).StoreIndexedTOS();
    c.Push(-5).PushNull().PushNull().PushConstant(k.Object(k.Core("int")));
    call(k.CoreFunction("", "_isInstance"), 4);
    c.JumpIfFalse(other).PushNull().Push(0);
    call(k.CoreConstructor("String", "_fromLiteral"), 2);
    c.PushInt(3).DynamicCall(k.Dynamic("*", k.Descriptor(2)), 2).ReturnTOS();
    c.Bind(other).Push(-5).Push(0);
    call(k.CoreConstructor("Error", ""), 2);
    c.ReturnTOS();
  }

  // ---- Direct calls and native functions ----
  F& natives = mark(library.Function("natives", {{"x", {}}}));
  {
    auto& collections = k.Library("dart:collection").Class("LinkedHashBase");
    // Gives `f` a body that pushes all its arguments in order and hands them to the native
    // function. The method is static, so the receiver is spelled out as the first parameter and
    // counted in `arguments`: 1 for a getter, 2 for a setter.
    const auto native = [&](F& f, int arguments) -> F& {
      f.flags |= F::kStatic | F::kNative | F::kExternal;
      f.native_name = "native";
      f.code.EntryFixed(arguments, 0).CheckStack(0);
      for (int i = 0; i < arguments; ++i) {
        f.signature.parameters.push_back({"a", {}});
        f.code.Push(i - arguments - 4);
      }
      f.code.NativeCall(k.Native("native")).ReturnTOS();
      return f;
    };
    const Bytes base = k.ClassOf("dart:collection", "LinkedHashBase");
    native(collections.Method("get:data"), 1);
    native(collections.Method("set:data"), 2);
    native(collections.Method("set:usedData"), 2);
    native(collections.Method("set:deletedKeys"), 2);
    auto& c = natives.code;
    const auto handler = c.NewLabel();
    c.EntryFixed(1, 2).CheckStack(0);
    const Bytes none = k.ConstantOf(6, k.Core("int") + k.Core("int") + UInt(0));
    c.PushConstant(k.Object(none))
        .DirectCall(k.Direct(k.Member(base, "get:data"), k.Descriptor(1)), 1);
    c.PopLocal(0).Try(handler);
    c.Push(0).Push(0).DirectCall(k.Direct(k.Member(base, "set:data"), k.Descriptor(2)), 2).Drop1();
    c.EndTry();
    c.Push(0).DirectCall(k.Direct(k.Member(k.CoreClass("List"), "get:length"), k.Descriptor(1)), 1);
    c.ReturnTOS().Bind(handler).PushConstant(k.Object(none)).PushInt(0);
    c.DirectCall(k.Direct(k.Member(base, "set:usedData"), k.Descriptor(2)), 2).Drop1();
    c.Push(-5).DirectCall(k.Direct(k.Member(k.CoreClass("Function"), "call"), k.Descriptor(1)), 1);
    c.ReturnTOS();
  }

  // ---- Waiting ----
  F& waits = mark(library.Function("waits", {{"x", {}}}));
  waits.flags |= F::kAsync;
  {
    auto& c = waits.code;
    const auto handler = c.NewLabel();
    // Slot 0 is kept for the suspended state, so `x` is in slot 1 and Frame(1) adds slot 2 for the
    // exception.
    c.EntrySuspendableOptional(1, 0, 0).Frame(1).CheckStack(0);
    c.Try(handler);
    // The awaited value comes back on the stack and gets 1 added. The wait is inside the try, so
    // if it fails, the handler returns the error as an ordinary result.
    c.Push(1).Suspend(0).PushInt(1).AddInt().SuspendableReturnTOS(0);
    c.EndTry();
    c.Bind(handler).MoveSpecial(0, 2).Push(2).SuspendableReturnTOS(0);
  }
  return k.Build();
}
