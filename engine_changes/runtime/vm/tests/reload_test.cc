// Updates of the running program: what they replace, convert, refuse and report.
#include "engine/vm/instance_printer.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/reload_reasons.h"
#include "engine_changes/runtime/vm/tests/reload_fixture.h"

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

using K = KernelAssembler;
using F = FunctionSpec;

// increment() adds `step`, which starts as 5.
void AddStep(K& k) {
  const Bytes counter = k.ClassOf(kObjects, "Counter");
  auto& klass = k.Library(kObjects).Class("Counter");
  klass.Field("value", k.Core("int"));
  klass.Field("step", k.Core("int"), 0, k.ConstantOf(2, SLEB128(5)));
  F& increment = klass.Method("increment", F::kReloadMark);
  const PoolEntry value = k.InstanceField(k.FieldOf(counter, "value"));
  increment.code.EntryFixed(1, 0).CheckStack(0).Push(-5).Push(-5).LoadFieldTOS(value);
  increment.code.Push(-5).LoadFieldTOS(k.InstanceField(k.FieldOf(counter, "step"))).AddInt();
  increment.code.StoreFieldTOS(value).Push(-5).LoadFieldTOS(value).ReturnTOS();
}

TEST_F(ReloadTest, AFunctionIsReplaced) {
  const Dart_Handle closure = Dart_GetField(App(), "greet");
  EXPECT_EQ("Hello Ada! Hello Ada!", GreetTwice());
  const std::string libraries = std::to_string(group().libraries.size());
  K k;
  AddGreet(k, "Bye");
  EXPECT_TRUE(Apply(k));
  EXPECT_EQ("Bye Bye", GreetTwice());
  const Dart_Handle name = String("Ada");
  EXPECT_EQ("Bye", Text(Dart_InvokeClosure(closure, 1, &name)));
  EXPECT_THAT(
      report,
      StartsWith("{\"type\":\"ReloadReport\",\"AOTReload\":{\"success\":2,\"finalLibraryCount\":" +
                 libraries +
                 ",\"receivedLibraryCount\":0,\"receivedLibrariesBytes\":0,"
                 "\"receivedClassesCount\":0,\"receivedProceduresCount\":0,\"savedLibraryCount\":" +
                 std::to_string(group().libraries.size() - 1) +
                 ",\"loadedLibraryCount\":1,\"reloadCost\":"));
  // Others of the library are as before; a second update is refused.
  EXPECT_THAT(Text(Call(App(), "fail", {String("no way")})), HasSubstr("no way"));
  K again;
  AddGreet(again, "Again");
  EXPECT_FALSE(Apply(again));
  EXPECT_EQ("Bye Bye", GreetTwice());
}

TEST_F(ReloadTest, WhatHasNoSlotStays) {
  const Dart_Handle counter = NewCounter(4);
  K k;
  auto& klass = k.Library(kObjects).Class("Counter");
  klass.Field("value", k.Core("int"), FieldSpec::kReloadMark);
  // A getter is replaced, a method isn't, and neither is one by a getter.
  const std::pair<const char*, uint32_t> members[] = {
      {"get:doubled", F::kGetter}, {"incrementTwice", 0}, {"get:increment", F::kGetter}};
  for (const auto& [name, kind] : members) {
    F& member = klass.Method(name, F::kReloadMark | kind);
    member.code.EntryFixed(1, 0).CheckStack(0).PushInt(77).ReturnTOS();
  }
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ("77", Text(Dart_GetField(counter, "doubled")));
  EXPECT_EQ("6", Text(Call(counter, "incrementTwice")));
  std::string expected;
  for (const char* name : {"incrementTwice", "increment"}) {
    expected += std::string("[halvex] Function \"Counter.") + name +
                "\" is marked as patched, but has not been instrumented\n";
  }
  EXPECT_EQ(expected, logged);
}

TEST_F(ReloadTest, WhatCannotRunReplacesNothing) {
  const Dart_Handle counter = NewCounter(4);
  K k;
  auto& klass = k.Library(kObjects).Class("Counter");
  klass.Field("value", k.Core("int"));
  klass.Method("increment", F::kReloadMark | F::kAbstract);
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ("5", Text(Call(counter, "increment")));
  EXPECT_THAT(logged, HasSubstr("but the update has no bytecode for it"));
}

TEST_F(ReloadTest, ARollBackCanBeForced) {
  K k;
  AddGreet(k, "Bye");
  const std::string update = k.Build();
  vm::flags.reload_force_rollback = true;
  EXPECT_FALSE(Apply(update));
  vm::flags.reload_force_rollback = false;
  EXPECT_EQ(
      "{\"type\":\"ReloadReport\",\"AOTReload\":{\"success\":0,\"ReasonForCancelling\":{"
      "\"message\":\"Reload was forced to roll back.\"}}}",
      report);
  EXPECT_EQ("Hello Ada! Hello Ada!", GreetTwice());
  EXPECT_TRUE(Apply(update));
  EXPECT_EQ("Bye Bye", GreetTwice());
}

void CallMissing(K& k, F& f) {
  const PoolEntry missing = k.Direct(k.FunctionOf("dart:core", "missing"), k.Descriptor(0));
  f.code.Entry(0).CheckStack(0).DirectCall(missing, 0).ReturnTOS();
}

TEST_F(ReloadTest, WhatDoesntFitIsTakenBackWhole) {
  const auto state = [] {
    std::vector<size_t> counts = {group().classes.size(), group().initial_static_fields.size()};
    for (const vm::Library* library : group().libraries) {
      counts.push_back(vm::ElementsOf(library->classes).size());
    }
    return std::pair(GreetTwice(), counts);
  };
  const auto before = state();
  const std::pair<const char*, void (*)(K&)> kCases[] = {
      {"\"ClassReasonForCancelling\":{\"message\":\"Limitation: type parameters have changed for "
       "Counter\"}}}",
       [](K& k) {
         auto& counter = k.Library(kObjects).Class("Counter");
         counter.type_parameters = {{"T", {}}};
         counter.Field("value");
       }},
      {"Class cannot be redefined to be a enum class: Counter",
       [](K& k) { k.Library(kObjects).Class("Counter").flags = 2; }},
      {"Class 'Resettable' cannot be morphed safely",
       [](K& k) { k.Library(kObjects).Class("Resettable"); }},
      {"Unable to find class Missing in Library 'package:app/main.dart'",
       [](K& k) {
         k.Library(kObjects).Class("New").super_type = k.SimpleType(k.ClassOf(kMain, "Missing"));
       }},
      {"takes what isn't on the stack",
       [](K& k) {
         F& add = k.Library(kMain).Function("add", {{"a", {}}, {"b", {}}});
         add.flags |= F::kReloadMark;
         add.code.EntryFixed(2, 0).AddInt().ReturnTOS();
       }},
      // What replaces something may call what is new.
      {"Unable to find function missing",
       [](K& k) { CallMissing(k, k.Library(kMain).Function("helper")); }},
      {"Unable to find function missing",
       [](K& k) { CallMissing(k, k.Library(kMain).Class("New").Method("help")); }},
      {"New.help yields values: unimplemented code",
       [](K& k) {
         F& help = k.Library(kMain).Class("New").Method("help");
         help.code.EntrySuspendableOptional(1, 0, 0).PushNull().Suspend(1).ReturnTOS();
       }},
      {"The bytecode of New.help calls an abstract function",
       [](K& k) {
         auto& klass = k.Library(kMain).Class("New");
         klass.Method("help").code.EntryFixed(1, 0).CheckStack(0).Push(-5).DirectCall(
             k.Direct(k.Member(k.ClassOf(kMain, "New"), "missing"), k.Descriptor(1)), 1);
         klass.functions.back().code.ReturnTOS();
         klass.Method("missing", F::kAbstract);
       }},
  };
  for (const auto& [reason, change] : kCases) {
    K k;
    AddGreet(k, "Bye");
    k.Library(kMain).Class("Added").Field("x");
    k.Library(kMain).Variable("one");
    k.Library(kMain).Variable("two");
    change(k);
    EXPECT_FALSE(Apply(k)) << reason;
    EXPECT_THAT(report, StartsWith("{\"type\":\"ReloadReport\",\"AOTReload\":{\"success\":0,"));
    EXPECT_THAT(report, HasSubstr(reason));
    Dart_CollectGarbage();
    EXPECT_EQ(before, state()) << reason;
    EXPECT_EQ("42", Text(Call(NewCounter(40), "incrementTwice")));
  }
  K corrected;
  AddGreet(corrected, "Bye");
  EXPECT_TRUE(Apply(corrected));
  EXPECT_EQ("Bye Bye", GreetTwice());
}

TEST_F(ReloadTest, NewVariablesHaveToStart) {
  K k;
  F initializer(k);
  CallMissing(k, initializer);
  constexpr uint32_t kFlags = FieldSpec::kStatic | FieldSpec::kNontrivialInitializer;
  k.Library(kMain).top_level.Field("added", {}, kFlags).initializer = &initializer;
  EXPECT_FALSE(Apply(k));
  EXPECT_THAT(report, HasSubstr("Unable to find function missing"));
}

// A compiler that builds piece by piece joins what it has built.
TEST_F(ReloadTest, AnUpdateMayHaveSeveralComponents) {
  K greeting, counting;
  AddGreet(greeting, "Bye");
  AddStep(counting);
  const std::string first = greeting.Build(), second = counting.Build();
  std::string damaged = first + second;
  damaged[first.size()] ^= 1;
  EXPECT_FALSE(Apply(damaged));
  EXPECT_THAT(report, HasSubstr("Failed to load kernel file: Invalid magic identifier"));
  EXPECT_EQ("Hello Ada! Hello Ada!", GreetTwice());

  ASSERT_TRUE(Apply(first + second)) << report;
  EXPECT_THAT(report, HasSubstr("\"loadedLibraryCount\":2"));
  EXPECT_EQ("Bye Bye", GreetTwice());
  EXPECT_EQ("6", Text(Call(NewCounter(1), "increment")));
}

TEST_F(ReloadTest, NoComponentHidesAnother) {
  K greeting, failing;
  AddGreet(greeting, "Bye");
  F& fail = failing.Library(kMain).Function("fail", {{"message", {}}});
  fail.flags |= F::kReloadMark;
  fail.code.EntryFixed(1, 0).PushNull().ReturnTOS();
  EXPECT_FALSE(Apply(greeting.Build() + failing.Build()));
  EXPECT_THAT(report, HasSubstr("The update declares package:app/main.dart twice."));
  EXPECT_EQ("Hello Ada! Hello Ada!", GreetTwice());
}

// Classes of an earlier kernel, of which nothing but the name has been read so far.
TEST_F(ReloadTest, UnreadClassesAreNoObstacle) {
  for (const bool again : {false, true}) {
    K earlier;
    auto& library = earlier.Library(kExtra);
    library.Class("Colour").flags = 2;
    library.Class("Box").type_parameters = {{"T", {}}};
    library.Class("Low").super_type = earlier.SimpleType(earlier.ClassOf(kObjects, "Counter"));
    library.Function("make")
        .code.Entry(0)
        .CheckStack(0)
        .Allocate(earlier.Object(earlier.ClassOf(kExtra, "Low")))
        .ReturnTOS();
    ASSERT_FALSE(Dart_IsError(Load(earlier)));
    K k;
    AddStep(k);
    if (again) k.Library(kExtra).Class("Box").type_parameters = {{"T", {}}};
    EXPECT_TRUE(Apply(k)) << report;
    EXPECT_EQ("5", Text(Dart_GetField(Call(Dart_LookupLibrary(kExtra), "make"), "step")));
    TearDown();
    SetUp();
  }
}

TEST_F(ReloadTest, WithoutChangesNothingHappens) {
  K core;
  core.Library("dart:core");
  vm::flags.trace_reload = true;
  EXPECT_FALSE(Apply(core));
  vm::flags.trace_reload = false;
  EXPECT_EQ("---- SKIPPING RELOAD (No libraries were modified)\n", std::exchange(logged, ""));
  EXPECT_THAT(report, HasSubstr("\"success\":1"));
  EXPECT_THAT(report, HasSubstr("\"loadedLibraryCount\":0"));
  report.clear();
  EXPECT_FALSE(Apply("no kernel"));
  EXPECT_EQ("", report);
  EXPECT_EQ(
      "[halvex]: Can't load Kernel binary: File size is too small to be a valid kernel file.\n",
      logged);
  EXPECT_FALSE(Dart_ReloadKernel(nullptr, nullptr, 0, false));
  K k;
  AddGreet(k, "Bye");
  EXPECT_TRUE(Apply(k));
}

// Makes the value of an old Counter ten times as large.
void AddTenfoldGuide(K& k, bool throws_at_2 = false) {
  const Bytes counter = k.ClassOf(kObjects, "Counter");
  const PoolEntry value = k.InstanceField(k.FieldOf(counter, "value"));
  F& guide = k.Library(kObjects).classes[0].Method("migrate", F::kConstructor);
  guide.signature.parameters = {{"old", {}}};
  guide.annotations = k.List(
      {k.ConstantOf(1, k.Core("pragma") + UInt(1) + k.FieldOf(k.CoreClass("pragma"), "name") +
                           k.Name("vm:migration-guide"))});
  auto& c = guide.code;
  const auto fine = c.NewLabel();
  c.EntryFixed(2, 0).CheckStack(0).Push(-6).Push(-5).LoadFieldTOS(value).PushInt(10).MulInt();
  c.StoreFieldTOS(value);
  if (throws_at_2) {
    c.Push(-5).LoadFieldTOS(value).PushInt(2).JumpIfNeStrict(fine);
    c.PushConstant(k.String("not this one")).Throw(0).Bind(fine);
  }
  c.PushNull().ReturnTOS();
}

class MorphTest : public ReloadTest {
 protected:
  void MakeInstances() {
    for (int i = 0; i < 2; ++i) instances_[i] = Dart_NewPersistentHandle(NewCounter(i + 1));
    // No function of the program makes a Resettable.
    const Dart_Handle third =
        Dart_NewInstanceWithNativeFields(Dart_GetClass(Objects(), "Resettable"), 0, nullptr);
    for (const auto& [name, value] : {std::pair{"value", 3}, std::pair{"first", 77}}) {
      vm::Class& klass = vm::ClassOf(group(), vm::ValueOf(third));
      vm::WriteField(isolate(), *vm::FindField(group(), klass, name, vm::Side::kInstance),
                     vm::ValueOf(third), vm::SmallInteger(value));
    }
    instances_[2] = Dart_NewPersistentHandle(third);
  }
  std::string Increments() {
    std::string text;
    for (Dart_PersistentHandle instance : instances_) {
      text += Text(Call(Dart_HandleFromPersistent(instance), "increment"));
      text += ' ';
    }
    return text;
  }
  Dart_PersistentHandle instances_[3];
};

TEST_F(MorphTest, InstancesGetNewFields) {
  MakeInstances();
  K k;
  AddStep(k);
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ("6 7 8 ", Increments());
  EXPECT_EQ("9", Text(Call(NewCounter(4), "increment")));
  EXPECT_EQ("77", Text(Dart_GetField(Dart_HandleFromPersistent(instances_[2]), "first")));
  Dart_CollectGarbage();
  EXPECT_EQ("11 12 13 ", Increments());
}

// Resettable, between them and Counter, isn't in the update.
TEST_F(MorphTest, ClassesFartherBelowGetNewFieldsToo) {
  K k;
  AddStep(k);
  auto& library = k.Library(kMain);
  for (const auto& [name, base, own] :
       {std::tuple{"Lower", k.ClassOf(kMain, "Low"), "b"},  // in front of what it extends
        std::tuple{"Low", k.ClassOf(kObjects, "Resettable"), "a"}}) {
    auto& klass = library.Class(name);
    klass.super_type = k.SimpleType(base);
    klass.Field(own);
  }
  F& make = library.Function("makeLower");
  make.code.Entry(0).CheckStack(0).Allocate(k.Object(k.ClassOf(kMain, "Lower"))).ReturnTOS();
  ASSERT_TRUE(Apply(k)) << report;
  const Dart_Handle lower = Call(App(), "makeLower");
  vm::WriteField(isolate(),
                 *vm::FindField(group(), vm::ClassOf(group(), vm::ValueOf(lower)), "value",
                                vm::Side::kInstance),
                 vm::ValueOf(lower), vm::SmallInteger(1));
  EXPECT_EQ("6", Text(Call(lower, "increment")));
  EXPECT_EQ("null", Text(Dart_GetField(lower, "a")));
  EXPECT_EQ("null", Text(Dart_GetField(lower, "b")));
}

TEST_F(MorphTest, AGuideConvertsInstances) {
  for (const bool throws : {false, true}) {
    MakeInstances();
    K k;
    AddStep(k);
    AddTenfoldGuide(k, throws);
    ASSERT_TRUE(Apply(k)) << report;
    EXPECT_EQ(throws ? "15 7 35 " : "15 25 35 ", Increments());
    EXPECT_EQ(throws, logged.starts_with("[halvex] Unhandled exception:\nnot this one"));
    TearDown();
    SetUp();
  }
}

// What the update itself has made is new already.
TEST_F(MorphTest, AGuideLeavesNewConstantsAlone) {
  const Dart_Handle old = NewCounter(4);
  K k;
  AddStep(k);
  AddTenfoldGuide(k);
  const Bytes counter = k.ClassOf(kObjects, "Counter");
  F& greet = k.Library(kMain).Function("greet", {{"name", {}}});
  greet.flags |= F::kReloadMark;
  greet.code.EntryFixed(1, 0).CheckStack(0);
  greet.code
      .PushConstant(
          k.Object(k.ConstantOf(1, k.SimpleType(counter) + UInt(1) + k.FieldOf(counter, "value") +
                                       k.ConstantOf(2, SLEB128(4)))))
      .ReturnTOS();
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ("40", Text(Dart_GetField(old, "value")));
  EXPECT_EQ("4", Text(Dart_GetField(Call(App(), "greet", {String("")}), "value")));
}

// Others run in the group only when the update is complete.
TEST_F(MorphTest, AFinalizerInAnotherIsolateFindsEverythingConverted) {
  if (vm::flags.stress_collections) GTEST_SKIP() << "It would run before the update.";
  struct Seen {
    Dart_Isolate isolate;
    Dart_PersistentHandle counter;
    std::string increment;
  } seen{Dart_CreateIsolateInGroup("other", nullptr), Dart_NewPersistentHandle(NewCounter(1)), {}};
  Dart_EnterScope();
  Dart_NewWeakPersistentHandle(NewCounter(2), &seen, 0, [](void*, void* peer) {
    Seen& seen = *static_cast<Seen*>(peer);
    Dart_EnterIsolate(seen.isolate);
    Dart_EnterScope();
    seen.increment = Text(Call(Dart_HandleFromPersistent(seen.counter), "increment"));
    Dart_ExitScope();
    Dart_ShutdownIsolate();
  });
  Dart_ExitScope();
  K k;
  AddStep(k);
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ("6", seen.increment);
}

// The value is shared by C++ and bytecode; who hasn't read it yet starts with the update's.
TEST_F(ReloadTest, VariablesKeepTheirValue) {
  Call(NewCounter(1), "incrementTwice");
  const Dart_Isolate own = Dart_CurrentIsolate();
  const Dart_Isolate other = Dart_CreateIsolateInGroup("other", nullptr);
  K k;
  auto& library = k.Library(kObjects);
  library.Variable("total", k.Core("int"), k.ConstantOf(2, SLEB128(7)));
  F& add = library.Function("addToTotal", {{"x", {}}});
  const PoolEntry total = k.Object(k.FieldOf(k.ClassOf(kObjects, ""), "total"));
  add.code.EntryFixed(1, 0).CheckStack(0).LoadStatic(total).Push(-5).AddInt().StoreStaticTOS(total);
  add.code.LoadStatic(total).ReturnTOS();
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ("1002", Text(Dart_GetField(Objects(), "total")));
  EXPECT_EQ("1010", Text(Call(Objects(), "addToTotal", {Int(8)})));
  Call(NewCounter(1), "increment");
  EXPECT_EQ("1011", Text(Dart_GetField(Objects(), "total")));

  Dart_ExitIsolate();
  Dart_EnterIsolate(other);
  Dart_EnterScope();
  EXPECT_EQ("7", Text(Dart_GetField(Objects(), "total")));
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  Dart_EnterIsolate(own);
}

// ---- Leaks ----------------------------------------------------------------------------------

TEST_F(ReloadTest, WhatKeepsAnObjectAlive) {
  K k;
  k.line_starts = {0, 10};
  auto& library = k.Library(kExtra);
  library.Variable("kept").position = 12;
  F& keep = library.Function("keep", {{"x", {}}});
  keep.code.EntryFixed(1, 0).CheckStack(0).Push(-5);
  keep.code.StoreStaticTOS(k.Object(k.FieldOf(k.ClassOf(kExtra, ""), "kept")));
  keep.code.PushNull().ReturnTOS();
  // A map {"key": x}
  F& wrap = library.Function("wrap", {{"x", {}}, {"map", {}}});
  wrap.code.EntryFixed(2, 0).CheckStack(0).Push(-5).PushConstant(k.String("key")).Push(-6);
  wrap.code.DynamicCall(k.Dynamic("[]=", k.Descriptor(3)), 3).ReturnTOS();
  const Dart_Handle extra = Load(k);

  const auto slot = [&](Dart_Handle path, int element, int index) {
    return Text(Dart_ListGetAt(Dart_ListGetAt(path, element), index));
  };
  const auto report_for = [&](auto hold) {
    Dart_EnterScope();
    const Dart_Handle object = NewCounter(1);
    const auto weak = Dart_NewWeakPersistentHandle(object, nullptr, 0, nullptr);
    hold(object);
    Dart_ExitScope();
    return Dart_ReportObjectLeaked(Dart_HandleFromWeakPersistent(weak));
  };

  Dart_Handle path = report_for([&](Dart_Handle object) {
    const Dart_Handle list = Dart_NewList(3);
    Dart_ListSetAt(list, 2, object);
    Call(extra, "keep", {list});
  });
  EXPECT_EQ("user global", Text(Dart_ListGetAt(path, 0)));
  EXPECT_EQ("Counter", slot(path, 1, 8));
  EXPECT_EQ("2", slot(path, 2, 5));
  EXPECT_EQ("kept", slot(path, 3, 2));
  EXPECT_EQ("2", slot(path, 3, 3));
  EXPECT_EQ("3", slot(path, 3, 4));

  path = report_for([&](Dart_Handle object) {
    const Dart_Handle map = isolate().handles.New(vm::NewMap(group()).value());
    Call(extra, "wrap", {object, map});
    Call(extra, "keep", {map});
  });
  EXPECT_EQ("key", slot(path, 2, 6));

  // A Cell, held by a C++ object, held by another one, whose instance is kept.
  Dart_Handle cell = Call(Objects(), "makeRing", {Int(3)});
  Call(extra, "keep", {Dart_GetField(cell, "next")});
  path = Dart_ReportObjectLeaked(cell);
  for (int i : {2, 3}) {
    EXPECT_EQ("8", slot(path, i, 7));
    EXPECT_EQ("Node", slot(path, i, 8));
  }

  Dart_PersistentHandle persistent;
  path = report_for([&](Dart_Handle object) { persistent = Dart_NewPersistentHandle(object); });
  EXPECT_EQ("persistent handle", Text(Dart_ListGetAt(path, 0)));
  Dart_DeletePersistentHandle(persistent);
  EXPECT_EQ(nullptr, report_for([](Dart_Handle) {}));
}

TEST_F(ReloadTest, ExceptionsInDetail) {
  const Dart_Handle cell =
      Dart_NewInstanceWithNativeFields(Dart_GetClass(Objects(), "Cell"), 0, nullptr);
  vm::WriteField(
      isolate(),
      *vm::FindField(group(), vm::ClassOf(group(), vm::ValueOf(cell)), "next", vm::Side::kInstance),
      vm::ValueOf(cell), vm::ValueOf(cell));
  char address[32];
  std::snprintf(address, sizeof(address), "(%p)",
                static_cast<void*>(vm::ObjectAt(vm::ValueOf(cell))));
  const std::string p = address;
  EXPECT_EQ(p + "Cell {\n\tnext: \n\t\t" + p + " (duplicated)\n\n}",
            vm::ToCStringWithFields(group(), vm::ValueOf(cell), 0));
}

// ---- Memory ---------------------------------------------------------------------------------

// Another group, whose name can't stand in a key as it is.
TEST_F(ReloadTest, MemoryReport) {
  const Dart_Isolate own = Dart_CurrentIsolate();
  Dart_ExitIsolate();
  Dart_CreateIsolateGroup("my app-1", TestImage(), &group_data, &isolate_data, nullptr);
  Dart_EnterScope();
  EXPECT_EQ("true", Text(Dart_ReportMemoryUsage()));
  const auto group_text = [](const std::string& name) {
    return "\"IsolateGroup_" + name + "\":\\{\"DartHeapCapacity_" + name +
           "\":[0-9]+,\"DartHeapUsed_" + name + "\":[0-9]+,\"DartHeapFree_" + name +
           "\":[0-9]+,\"DartExternal_" + name + "\":[0-9]+\\},";
  };
  EXPECT_THAT(report, MatchesRegex("\\{\"type\":\"MemoryUsage\",\"DartVM\":\\{\"ZoneSize\":[0-9]+,"
                                   "\"SemiSpaceCacheSize\":0," +
                                   group_text("test") + group_text("my_app_1") +
                                   "\"VMSize\":[0-9]+\\}\\}"));
  // All that the sum is made of.
  int64_t sum = 0;
  for (const char* key :
       {"ZoneSize\":", "DartHeapCapacity_test\":", "DartHeapCapacity_my_app_1\":"}) {
    sum += std::stoll(report.substr(report.find(key) + std::strlen(key)));
  }
  const int64_t total = std::stoll(report.substr(report.find("VMSize\":") + 8));
  EXPECT_EQ(sum, total);
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  Dart_EnterIsolate(own);
}

TEST_F(ReloadTest, AMemoryReportNeedsNoScope) {
  Dart_ExitScope();
  Dart_ReportMemoryUsage();
  Dart_EnterScope();
  EXPECT_THAT(report, StartsWith("{\"type\":\"MemoryUsage\""));
}

TEST_F(ReloadTest, OneListenerAtATime) {
  const auto problem = [](Dart_ReportJSONCallback callback) {
    const std::unique_ptr<char, decltype(&free)> text(Dart_SetReportJSONCallback(callback), free);
    return std::string(text ? text.get() : "");
  };
  const Dart_ReportJSONCallback listener = [](const char*, intptr_t, void*) {};
  EXPECT_THAT(problem(listener), HasSubstr("permits only one callback to be registered"));
  EXPECT_EQ("", problem(nullptr));
  EXPECT_THAT(Text(Dart_ReportMemoryUsage()),
              HasSubstr("expects argument '\"QPStat::GetMemoryUsage Fail.\"' to be non-null."));
  EXPECT_THAT(problem(nullptr), HasSubstr("to be set before it is cleared."));
  EXPECT_EQ("", problem(listener));
}

// The machine knows where the parts of their instances lie.
TEST_F(ReloadTest, PrefinalizedClasses) {
  const vm::ProgramReloadContext context(group());
  const auto reason_for = [&](vm::Class& replacement) {
    const auto reason =
        vm::CheckReplacement(group(), context, *group().classes[vm::kErrorClass], replacement);
    return reason ? reason->ToString() : "";
  };
  EXPECT_EQ("Original class ('Error') is prefinalized and replacement class ('Counter') is not ",
            reason_for(vm::To<vm::Class>(vm::ValueOf(Dart_GetClass(Objects(), "Counter")))));
  EXPECT_EQ("Instance size mismatch between 'Error' (16) and replacement 'pragma' ( 24)",
            reason_for(*group().classes[vm::kPragmaClass]));
  EXPECT_EQ("", reason_for(*group().classes[vm::kErrorClass]));
}

}  // namespace
