// Updates without bytecode: they change constants, variables and declarations.
#include "engine_changes/runtime/vm/tests/plain_kernel.h"

#include <functional>

#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/tests/reload_fixture.h"

using testing::HasSubstr;

namespace {

using P = PlainKernel;

class PlainKernelTest : public ReloadTest {
 protected:
  static bool Apply(P& k) { return ReloadTest::Apply(k.Build()); }
  static constexpr int kConst = P::kStaticField | P::kConstField | P::kFinalField;

  void Restart() {
    TearDown();
    SetUp();
  }
};

TEST_F(PlainKernelTest, AMarkedConstantReachesPrecompiledCode) {
  for (const bool marked : {true, false}) {
    EXPECT_EQ("old", Text(Call(App(), "heading")));
    P k;
    k.Library(kMain).fields.push_back(
        {"title", k.Core("String"), kConst, marked, k.Constant(k.Text("new"))});
    ASSERT_TRUE(Apply(k)) << report << logged;
    EXPECT_THAT(report, HasSubstr("\"success\":2"));
    EXPECT_EQ(marked ? "new" : "old", Text(Call(App(), "heading")));
    EXPECT_EQ("new", Text(Dart_GetField(App(), "title")));
    EXPECT_EQ("Hello Ada! Hello Ada!", GreetTwice());
    Restart();
  }
}

// What the kernel means by a constant, as text.
TEST_F(PlainKernelTest, Constants) {
  using Encode = std::function<Bytes(P&)>;
  const auto number = [](P& k, int n) { return k.Constant(P::Integer(n)); };
  const auto box = [&](P& k) {
    return k.Instance(k.ClassName(kMain, "Box"),
                      {{k.Name({kMain, "Box", "@fields", "value"}), number(k, 5)}});
  };
  const std::pair<const char*, Encode> kCases[] = {
      {"null", [](P&) { return P::Tag(0); }},
      {"true", [](P&) { return P::Tag(1) + P::Tag(1); }},
      {"false", [](P&) { return P::Tag(1) + P::Tag(2); }},
      {"300", [](P&) { return P::Integer(300); }},
      {"-7", [](P&) { return P::Tag(2) + P::Tag(56) + UInt(0) + UInt(7); }},
      {"4611686018427387904",
       [](P& k) { return P::Tag(2) + P::Tag(57) + UInt(0) + k.String("4611686018427387904"); }},
      {"-3", [](P&) { return P::Tag(2) + P::Tag(240) + UInt(0); }},
      {"4", [](P&) { return P::Tag(2) + P::Tag(247) + UInt(0); }},
      {"1.5", [](P&) { return P::Tag(3) + Bytes("\0\0\0\0\0\0\xF8\x3F", 8); }},
      {"text", [](P& k) { return k.Text("text"); }},
      {"Symbol(\"s\")", [](P& k) { return P::Tag(5) + UInt(0) + k.String("s"); }},
      {"{1: 2, 3: 4}",
       [&](P& k) {
         Bytes map = P::Tag(6) + k.Core("int") + k.Core("int") + UInt(2);
         for (int n : {1, 2, 3, 4}) map += UInt(number(k, n));
         return map;
       }},
      {"[8, 9]",
       [&](P& k) {
         const Bytes elements = UInt(number(k, 8)) + UInt(number(k, 9));
         return P::Tag(7) + k.Core("int") + UInt(2) + elements;
       }},
      {"{8}", [&](P& k) { return P::Tag(13) + k.Core("int") + UInt(1) + UInt(number(k, 8)); }},
      {"[]", [](P& k) { return P::Tag(7) + k.Core("int") + UInt(0); }},
      {"Instance of 'Box'", box},
      {"(1, name: 2)",
       [&](P& k) {
         return P::Tag(17) + UInt(1) + UInt(number(k, 1)) + UInt(1) + k.String("name") +
                UInt(number(k, 2));
       }},
      {"Closure 'greet'",
       [](P& k) {
         return P::Tag(10) + k.Name({kMain, "@methods", "greet"});
       }},
      {"Closure 'greet'",
       [](P& k) {
         const int greet = k.Constant(P::Tag(10) + k.Name({kMain, "@methods", "greet"}));
         return P::Tag(9) + UInt(greet) + P::List({k.Core("int")});
       }},
      {"Closure 'greet'",
       [](P& k) {
         return P::Tag(16) + k.Name({kMain, "@methods", "greet"});
       }},
      {"List<int?>",
       [](P& k) {
         return P::Tag(11) + P::Tag(93) + P::Tag(0) + k.ClassName("dart:core", "List") +
                P::List({k.Core("int", 1)});
       }},
      {"List",  // with nothing but dynamic it is the plain type
       [](P& k) {
         return P::Tag(11) + P::Tag(93) + P::Tag(0) + k.ClassName("dart:core", "List") +
                P::List({P::Dynamic()});
       }},
      {"(String, [bool?]) => int",
       [](P& k) {
         return P::Tag(11) + P::Tag(94) + P::Tag(0) + UInt(0) + UInt(1) + UInt(2) +
                P::List({k.Core("String"), k.Core("bool", 1)}) + UInt(0) + k.Core("int");
       }},
      {"Object", [](P& k) { return P::Tag(11) + P::Tag(107) + P::Tag(0) + k.Core("Object"); }},
      {"String",  // what represents an extension type
       [](P& k) {
         return P::Tag(11) + P::Tag(103) + P::Tag(0) + k.ClassName(kMain, "Box") + UInt(0) +
                k.Core("String");
       }},
  };
  P k;
  auto& library = k.Library(kExtra);
  auto& main = k.Library(kMain);
  main.classes.push_back({.name = "Box", .fields = {{"value"}}});
  const auto name = [](int i) { return std::string(1, static_cast<char>('A' + i)); };
  int i = 0;
  for (const auto& [text, encode] : kCases) {
    library.fields.push_back({name(i++), {}, kConst, false, k.Constant(encode(k))});
  }
  // Only one of the libraries can be new.
  ASSERT_TRUE(Apply(k)) << report;
  const Dart_Handle extra = Dart_LookupLibrary(kExtra);
  i = 0;
  for (const auto& [text, encode] : kCases) {
    EXPECT_EQ(text, Text(Dart_GetField(extra, name(i++).c_str())));
  }
  EXPECT_EQ("5", Text(Dart_GetField(Dart_GetField(extra, name(15).c_str()), "value")));
}

// Each is refused with its reason, and the program stays as it was.
TEST_F(PlainKernelTest, WhatIsRefused) {
  const auto add_constant = [](P& k, const Bytes& constant) {
    k.Library(kMain).fields.push_back({"title", {}, kConst, true, k.Constant(constant)});
  };
  const std::pair<const char*, std::function<void(P&)>> kCases[] = {
      {"Cannot lazily read constant: unexpected kernel tag (12)",
       [&](P& k) { add_constant(k, P::Tag(12)); }},
      {"Cannot lazily read integer: unexpected kernel tag ConstantExpression (58)",
       [&](P& k) { add_constant(k, P::Tag(2) + P::Tag(58)); }},
      {"whose references class Gone is not loaded yet.",
       [&](P& k) { add_constant(k, k.Instance(k.ClassName(kMain, "Gone"), {})); }},
      {"Lookup failed: gone in @fields in Counter in package:app/objects.dart",
       [&](P& k) {
         add_constant(k, k.Instance(k.ClassName(kObjects, "Counter"),
                                    {{k.Name({kObjects, "Counter", "@fields", "gone"}), 0}}));
       }},
      {"Unbound type parameter found in",
       [&](P& k) { add_constant(k, P::Tag(11) + P::Tag(95) + P::Tag(0) + UInt(0)); }},
      {"package:app/update.dart:2:6: Unexpected tag 20 (Unknown) in ?, expected expression",
       [](P& k) {
         P::Field field{"title"};
         field.expression = P::Tag(20);
         k.Library(kMain).fields.push_back(field);
       }},
      {"was compiled without sound null safety (in weak mode) and it cannot be used with "
       "--sound-null-safety at runtime",
       [](P& k) { k.Library(kMain).flags = 0; }},
      {"was compiled in an unsupported mixed mode",
       [](P& k) { k.Library(kMain).flags = P::kMixed; }},
      {"import of dart:mirrors is not supported in the current Dart runtime",
       [](P& k) { k.Library(kMain).imports = {"dart:mirrors"}; }},
      {"Limitation: type parameters have changed for Counter",
       [](P& k) {
         k.Library(kObjects).classes.push_back({.name = "Counter", .type_parameters = {{"T", {}}}});
       }},
  };
  for (const auto& [reason, change] : kCases) {
    P k;
    change(k);
    EXPECT_FALSE(Apply(k)) << reason;
    EXPECT_THAT(report, HasSubstr(reason));
    EXPECT_EQ("old", Text(Call(App(), "heading")));
  }
  P agnostic;
  agnostic.Library(kMain).flags = P::kAgnostic;
  EXPECT_TRUE(Apply(agnostic)) << report;
}

TEST_F(PlainKernelTest, WithoutSoundNullSafety) {
  vm::flags.sound_null_safety = false;
  P strong;
  strong.Library(kMain);
  EXPECT_FALSE(Apply(strong));
  EXPECT_THAT(report, HasSubstr("it requires --sound-null-safety option at runtime"));

  // The types of constants take null then, but for those that are constants themselves.
  P k;
  auto& library = k.Library(kMain);
  library.flags = P::kAgnostic;
  library.fields = {
      {"list", {}, kConst, false, k.Constant(P::Tag(7) + k.Core("int") + UInt(0))},
      {"type", {}, kConst, false, k.Constant(P::Tag(11) + k.Core("int"))},
  };
  EXPECT_TRUE(Apply(k)) << report;
  vm::flags.sound_null_safety = true;
  const vm::Value list = vm::ValueOf(Dart_GetField(App(), "list"));
  EXPECT_EQ("List<int?>", vm::TypeText(vm::TypeOf(group(), list)));
  EXPECT_EQ("int", Text(Dart_GetField(App(), "type")));
}

TEST_F(PlainKernelTest, FunctionsAreDeclaredAlone) {
  P k;
  auto& library = k.Library(kMain);
  const int name = k.Constant(k.Text("Host::check"));
  library.procedures = {
      {"greet", {{"name", k.Core("String")}}, P::kStaticProcedure, true, {}, {}},
      {"fresh", {}, P::kStaticProcedure, false, {}, {}},
      {"check",
       {{"x", {}}},
       P::kStaticProcedure | P::kExternalProcedure,
       false,
       {k.Pragma("vm:prefer-inline"), k.Pragma("vm:external-name", name)},
       {}},
  };
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_EQ(
      "[halvex] Function \"greet\" is marked as patched, but the update has no bytecode for it\n",
      logged);
  EXPECT_EQ("Hello Ada! Hello Ada!", GreetTwice());
  EXPECT_THAT(
      Text(Call(App(), "fresh")),
      HasSubstr("expected: Function::HasCode(function) || Function::HasBytecode(function)"));
  Dart_SetNativeResolver(App(), [](const char* name, size_t) -> Dart_NativeFunction {
    if (std::string_view(name) != "Host::check") return nullptr;
    return [](const Dart_NativeArguments&) { return Dart_NewInteger(17); };
  });
  EXPECT_EQ("17", Text(Call(App(), "check", {Int(1)})));
}

// A native function can't check by itself what a dynamic call passes, unless it says that it does.
TEST_F(PlainKernelTest, DynamicCallsOfNativesCheckWhatTheyPass) {
  constexpr char kCaller[] = "package:app/caller.dart";
  constexpr struct {
    const char* method;
    int parameter_flags;
  } kCases[] = {{"checked", 0}, {"covariant", 0x80}, {"genericCovariantImpl", 0x10}};
  P plain;
  const int native = plain.Constant(plain.Text("Meter::put"));
  auto& meter = plain.Library(kExtra).classes.emplace_back(P::Class{.name = "Meter"});
  KernelAssembler k;
  for (const auto& [method, flags] : kCases) {
    meter.procedures.push_back({.name = method,
                                .parameters = {{"x", plain.Core("int")}},
                                .flags = P::kExternalProcedure,
                                .annotations = {plain.Pragma("vm:external-name", native)},
                                .first_parameter_flags = flags});
    FunctionSpec& call = k.Library(kCaller).Function(method, {{"x", {}}});
    call.code.EntryFixed(1, 0).CheckStack(0).Allocate(k.Object(k.ClassOf(kExtra, "Meter")));
    call.code.Push(-5).DynamicCall(k.Dynamic(method, k.Descriptor(2)), 2).ReturnTOS();
  }
  Dart_SetNativeResolver(Load(plain.Build()), [](const char*, size_t) -> Dart_NativeFunction {
    return [](const Dart_NativeArguments&) { return Dart_NewInteger(17); };
  });
  const Dart_Handle caller = Load(k.Build(), kCaller);
  for (const auto& [method, flags] : kCases) {
    EXPECT_EQ("17", Text(Call(caller, method, {Int(1)})));
    EXPECT_THAT(Text(Call(caller, method, {String("text")})),
                HasSubstr(flags ? "17" : "type 'String' is not a subtype of type 'int'"));
  }
}

TEST_F(PlainKernelTest, InferredTypes) {
  P k;
  k.Library(kExtra).procedures = {
      {.name = "Counter", .inferred_type = k.ClassName(kObjects, "Counter") + P::Tag(0)},
      {.name = "any?", .inferred_type = k.ClassName("dart:core", "Function") + P::Tag(1)},
      {.name = "any", .inferred_type = UInt(0) + P::Tag(8) + UInt(0)},
  };
  vm::Class& klass = vm::To<vm::Class>(vm::To<vm::Library>(vm::ValueOf(Load(k.Build()))).top_level);
  vm::CompleteClass(group(), klass);
  const vm::kernel::TranslationHelper names(
      group(), vm::To<vm::KernelProgramInfo>(vm::To<vm::Script>(klass.script).info));
  vm::kernel::InferredTypeMetadataHelper types(names);
  const auto text = [&](int64_t node) {
    const auto [inferred, is_nullable] = types.GetInferredType(node);
    return (inferred ? vm::MemberText(inferred->name) : "any") + (is_nullable ? "?" : "");
  };
  for (vm::Value member : vm::ElementsOf(klass.functions)) {
    const vm::Function& function = vm::To<vm::Function>(member);
    EXPECT_EQ(vm::MemberText(function.name), text(function.declaration.offset()));
  }
  EXPECT_EQ("any?", text(klass.declaration.offset()));  // of which the kernel says nothing
}

// Neither form of kernels needs a level of the stack for each class.
TEST_F(PlainKernelTest, ClassesStandAboveEachOtherInAnyNumber) {
  constexpr int kLevels = 20000;
  P plain;
  KernelAssembler bytecode;
  auto& plain_classes = plain.Library(kExtra).classes;
  auto& library = bytecode.Library("package:app/bytecode.dart");
  for (int i = 0; i < kLevels; ++i) {
    const std::string name = std::to_string(i), above = std::to_string(i + 1);
    const bool is_top = i + 1 == kLevels;
    plain_classes.push_back(
        {.name = name,
         .super_type = is_top ? Bytes() : plain.SimpleType(plain.ClassName(kExtra, above))});
    if (!is_top)
      library.Class(name).super_type = bytecode.SimpleType(bytecode.ClassOf(library.url, above));
  }
  library.Class(std::to_string(kLevels - 1));
  for (const Dart_Handle loaded :
       {Load(plain.Build()), Load(bytecode.Build(), library.url.c_str())}) {
    const Dart_Handle lowest = Dart_GetClass(loaded, "0");
    ASSERT_FALSE(Dart_IsError(lowest)) << Text(lowest);
    vm::CompleteClass(group(), vm::To<vm::Class>(vm::ValueOf(lowest)));
  }
}

// A class gains a field and keeps its functions; a force-patchable one marks its members.
TEST_F(PlainKernelTest, ClassesGainFields) {
  const Dart_Handle counter = NewCounter(3);
  P k;
  k.Library(kObjects).classes.push_back(
      {.name = "Counter",
       .force_patchable = true,
       .fields = {{"value", k.Core("int")},
                  {"step", k.Core("int"), 0, false, k.Constant(P::Integer(5))}},
       .procedures = {{"increment", {}, 0, false, {}, {}}}});
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_THAT(logged, HasSubstr("Function \"Counter.increment\" is marked as patched"));
  EXPECT_EQ("5", Text(Dart_GetField(counter, "step")));
  EXPECT_EQ("4", Text(Call(counter, "increment")));
  EXPECT_EQ("5", Text(Dart_GetField(NewCounter(1), "step")));
}

// A constant factory says as much of its class as a constant constructor.
TEST_F(PlainKernelTest, AConstantFactoryKeepsItsClassConstant) {
  KernelAssembler earlier;
  FunctionSpec& constructor = earlier.Library(kExtra).Class("Colour").Method(
      "", FunctionSpec::kConstructor | FunctionSpec::kConst);
  constructor.code.EntryFixed(1, 0).CheckStack(0).PushNull().ReturnTOS();
  ASSERT_FALSE(Dart_IsError(Load(earlier)));
  P k;
  k.Library(kExtra).classes.push_back(
      {.name = "Colour",
       .procedures = {{.name = "red", .flags = P::kConstProcedure, .is_factory = true}}});
  EXPECT_TRUE(Apply(k)) << report;
}

// An update needn't repeat what is known of a script.
TEST_F(PlainKernelTest, ScriptsAreTakenFromEarlierKernels) {
  for (const bool is_part : {false, true}) {
    P earlier;
    auto& library = earlier.Library(kExtra);
    if (is_part) {
      earlier.scripts = {"package:app/extra.dart", "package:app/update.dart"};
      library.used_scripts = {0, 1};
    }
    ASSERT_FALSE(Dart_IsError(Load(earlier.Build())));
    P k;
    k.has_lines = false;
    P::Field field{"title"};
    field.expression = P::Tag(20);
    k.Library(kMain).fields.push_back(field);
    EXPECT_FALSE(Apply(k));
    EXPECT_THAT(report, HasSubstr("package:app/update.dart:2:6: Unexpected tag 20"));
    Restart();
  }
}

TEST_F(PlainKernelTest, MembersAreCountedOnce) {
  P k;
  for (const char* url : {kMain, kObjects}) {
    auto& library = k.Library(url);
    for (const char* name : {"A", "B", "C"}) library.classes.push_back({name});
    library.procedures.push_back({"f"});
  }
  const std::string kernel = k.Build();
  const auto found = vm::kernel::KernelLoader::FindModifiedLibraries(
      group(), *vm::kernel::Program::ReadFrom(BytesOf(kernel)));
  EXPECT_EQ(2u, found.libraries.size());
  EXPECT_EQ(6, found.classes);
  EXPECT_EQ(2, found.procedures);
}

TEST_F(PlainKernelTest, NoLibraryHidesAnother) {
  P k;
  for (const char* name : {"A", "B"}) k.Library(kExtra).classes.push_back({name});
  EXPECT_FALSE(Apply(k));
  EXPECT_THAT(report, HasSubstr("The update declares package:app/extra.dart twice."));
}

// Who imports a changed library counts as changed, and so does who imports that one.
TEST_F(PlainKernelTest, ImportersCountAsModified) {
  P first;
  first.Library("package:app/a.dart").imports = {kObjects};
  first.Library("package:app/b.dart").imports = {"package:app/a.dart", "dart:absent"};
  first.Library("package:app/c.dart").imports = {kMain};
  ASSERT_FALSE(Dart_IsError(Load(first.Build(), "package:app/b.dart")));
  const size_t libraries = group().libraries.size();
  P k;
  k.Library(kObjects).fields.push_back({"added", {}, P::kStaticField});
  ASSERT_TRUE(Apply(k)) << report;
  EXPECT_THAT(report, HasSubstr("\"savedLibraryCount\":" + std::to_string(libraries - 3) +
                                ",\"loadedLibraryCount\":3,"));
}

}  // namespace
