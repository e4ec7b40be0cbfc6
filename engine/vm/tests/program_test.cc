// Calls between an embedder and a program, and the errors that cross.
#include <gmock/gmock.h>

#include "engine/vm/lib/string.h"
#include "engine/vm/tests/test_program.h"
#include "engine/vm/tests/vm_fixture.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

std::string logged;

class ProgramTest : public VmTest {
 protected:
  void SetUp() override {
    VmTest::SetUp();
    logged.clear();
    Dart_SetLogHandler(
        [](int stream, const char* text) { logged += std::to_string(stream) + ":" + text; });
  }
  void TearDown() override {
    Dart_SetLogHandler(nullptr);
    VmTest::TearDown();
  }

  static int64_t GuardsDestroyed() {
    int64_t count = 0;
    Dart_IntegerToInt64(Call(App(), "guardsDestroyed"), &count);
    return count;
  }
  static TestSlots Slots() {
    TestSlots slots{};
    EXPECT_EQ("null", Text(Call(App(), "register", {Int(reinterpret_cast<int64_t>(&slots))})));
    return slots;
  }
};

TEST_F(ProgramTest, MembersOfEveryKindAreReachedByName) {
  EXPECT_EQ("Hello Ada! Hello Ada!", Text(Call(App(), "greetTwice", {String("Ada")})));
  EXPECT_EQ("Library 'package:app/main.dart'", Text(Dart_RootLibrary()));

  const Dart_Handle counter_class = Dart_GetClass(Objects(), "Counter");
  const Dart_Handle counter = Call(counter_class, "from", {Int(40)});
  EXPECT_EQ("Instance of 'Counter'", Text(counter));
  EXPECT_EQ("42", Text(Call(counter, "incrementTwice")));
  EXPECT_EQ("42", Text(Dart_GetField(counter, "value")));
  EXPECT_EQ("84", Text(Dart_GetField(counter, "doubled")));
  EXPECT_EQ("1002", Text(Dart_GetField(Objects(), "total")));
  // A function taken out of its instance keeps it.
  EXPECT_EQ("43", Text(Dart_InvokeClosure(Dart_GetField(counter, "increment"), 0, nullptr)));

  const Dart_Handle adder = Call(App(), "makeAdder", {Int(INT64_MAX - 5)});
  EXPECT_TRUE(Dart_IsClosure(adder));
  const Dart_Handle five = Int(5);
  EXPECT_EQ("9223372036854775807", Text(Dart_InvokeClosure(adder, 1, &five)));
}

TEST_F(ProgramTest, WrongCallsAreErrors) {
  const Dart_Handle greet = Dart_GetField(App(), "greet");
  const struct {
    Dart_Handle result;
    const char* text;
  } kCases[] = {
      {Call(App(), "greet"), "greet was called with 0 arguments, but takes 1."},
      {Call(App(), "greet", {Int(5)}), "Argument 1 of greet can't be 5."},
      {Call(App(), "greet", {nullptr}), "expects argument 'arguments' to be non-null."},
      {Dart_InvokeClosure(greet, 1, nullptr), "expects argument 'arguments' to be non-null."},
      {Dart_InvokeClosure(Int(5), 0, nullptr), "expects argument 'closure' to be a closure."},
      {Call(App(), "missing"), "Library 'package:app/main.dart' has no member 'missing'."},
      {Dart_GetField(String("text"), "value"), "text has no member 'value'."},
      {Dart_GetClass(App(), "Counter"), "Library 'package:app/main.dart' has no class 'Counter'."},
      {Dart_LookupLibrary("nowhere"), "There is no library 'nowhere'."},
      // An error that is given on comes back unchanged.
      {Call(Dart_LookupLibrary("nowhere"), "greet"), "There is no library 'nowhere'."},
  };
  for (const auto& row : kCases) {
    EXPECT_TRUE(Dart_IsError(row.result)) << row.text;
    EXPECT_THAT(Text(row.result), HasSubstr(row.text));
  }
}

TEST_F(ProgramTest, ErrorsOfTheProgramComeBackWithItsDestructorsRun) {
  const int64_t before = GuardsDestroyed();
  const Dart_Handle error = Call(App(), "fail", {String("no way")});
  EXPECT_EQ(before + 1, GuardsDestroyed());
  EXPECT_TRUE(Dart_IsUnhandledExceptionError(error));
  EXPECT_EQ("Unhandled exception:\nno way\n#0  fail (package:app/main.dart)\n", Text(error));
  EXPECT_EQ("no way", Text(Dart_ErrorGetException(error)));

  EXPECT_THAT(Text(Call(App(), "fail", {String("C++")})), HasSubstr("a C++ exception"));
  // The thread sanitizer knows 65,536 frames at most, and the whole stack has room for more.
  uintptr_t& limit = vm::Thread::Current().stack_limit;
  const uintptr_t own_limit = limit;
  limit = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - (1 << 20);
  EXPECT_THAT(Text(Call(App(), "recurse", {Int(1)})), HasSubstr("Stack overflow."));
  limit = own_limit;
  EXPECT_THAT(Text(Call(App(), "attempt", {Dart_GetField(App(), "fail"), String("caught me")})),
              StartsWith("caught Unhandled exception:\ncaught me"));
}

TEST_F(ProgramTest, ErrorsOfTheEmbedderPassThroughTheProgram) {
  const Dart_Handle arguments[] = {Int(7)};
  EXPECT_THAT(Text(Call(App(), "callHost", {Int(7)})),
              HasSubstr("Failed to resolve native function 'Host::check' in 'hostCheck'"));

  Dart_SetNativeResolver(App(), [](const char* name, uintptr_t count) -> Dart_NativeFunction {
    EXPECT_STREQ("Host::check", name);
    EXPECT_EQ(1u, count);
    return [](const Dart_NativeArguments& arguments) -> Dart_Handle {
      Dart_EnterScope();  // left open by the error
      if (Dart_IsString(arguments[0])) return Dart_PropagateError(Dart_NewApiError("refused"));
      if (Dart_IsNull(arguments[0])) return Dart_ThrowException(Dart_True());
      if (Dart_IsBoolean(arguments[0])) return Dart_NewApiError("returned");
      return arguments[0];
    };
  });
  const int64_t before = GuardsDestroyed();
  const size_t depth = isolate().scope_depth();
  EXPECT_EQ("7", Text(Call(App(), "callHost", {arguments[0]})));
  EXPECT_EQ("refused", Text(Call(App(), "callHost", {String("text")})));
  EXPECT_EQ("returned", Text(Call(App(), "callHost", {Dart_True()})));
  EXPECT_EQ("true", Text(Dart_ErrorGetException(Call(App(), "callHost", {Dart_Null()}))));
  EXPECT_EQ(before + 4, GuardsDestroyed());
  EXPECT_EQ(depth, isolate().scope_depth());

  EXPECT_THAT(Text(Dart_PropagateError(Dart_NewApiError("from outside"))),
              HasSubstr("expects to be called from a native function"));
}

TEST_F(ProgramTest, ErrorsDontLeaveFunctionPointers) {
  const TestSlots slots = Slots();
  EXPECT_EQ("Hello Ada!", Text(slots.greet(String("Ada"))));
  EXPECT_TRUE(slots.check(false));
  EXPECT_EQ("", logged);

  const int64_t before = GuardsDestroyed();
  EXPECT_FALSE(slots.check(true));
  EXPECT_EQ(before + 1, GuardsDestroyed());
  EXPECT_EQ("1:Unhandled exception:\nThe check failed.\n", logged);

  // Out through a handler, in again, and the inner error ends there.
  const auto handler = [](void* peer) -> int64_t {
    EXPECT_TRUE(
        Dart_IsApiError(Dart_PropagateError(Dart_NewApiError("no program to raise it in"))));
    const intptr_t token = Dart_EnterGenerated();
    const bool result = static_cast<const TestSlots*>(peer)->check(true);
    Dart_ExitGenerated(token);
    return result ? 1 : 41;
  };
  EXPECT_EQ(42, slots.call_handler(handler, const_cast<TestSlots*>(&slots)));
}

bool CallNothing() {
  vm::FunctionRef()();
  return true;
}

TEST_F(ProgramTest, EveryLoggedErrorHasItsOwnLine) {
  EXPECT_FALSE(vm::HandOut<CallNothing>()());
  EXPECT_THAT(logged, StartsWith("1:A reference of the program"));
  EXPECT_THAT(logged, EndsWith(".\n"));
}

// A closure of the renderer's may run in the isolate of its window while another one is in a call.
TEST_F(ProgramTest, ACallGoesOnAfterAVisitToAnotherIsolate) {
  static TestSlots slots;
  static Dart_Isolate other;
  slots = Slots();
  other = Dart_CreateIsolateInGroup("other", nullptr);
  Dart_SetNativeResolver(App(), [](const char*, uintptr_t) -> Dart_NativeFunction {
    return [](const Dart_NativeArguments& arguments) -> Dart_Handle {
      const Dart_Isolate own = Dart_CurrentIsolate();
      Dart_ExitIsolate();
      Dart_EnterIsolate(other);
      Dart_EnterScope();
      const intptr_t token = Dart_EnterGenerated();
      EXPECT_EQ("Hello window!", Text(slots.greet(String("window"))));
      Dart_CollectGarbage();
      EXPECT_FALSE(slots.check(true));
      Dart_ExitGenerated(token);
      Dart_ExitScope();
      Dart_ExitIsolate();
      Dart_EnterIsolate(own);
      return arguments[0];
    };
  });
  EXPECT_EQ("mine", Text(Call(App(), "callHost", {String("mine")})));
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  Dart_EnterIsolate(other);
  Dart_EnterScope();
}

TEST_F(ProgramTest, AnErrorBringsBackTheIsolateThatWasLeft) {
  const TestSlots slots = Slots();
  const Dart_Isolate own = Dart_CurrentIsolate();
  static Dart_Isolate other;
  other = Dart_CreateIsolateInGroup("other", nullptr);
  Dart_SetNativeResolver(App(), [](const char*, uintptr_t) -> Dart_NativeFunction {
    return [](const Dart_NativeArguments&) -> Dart_Handle {
      Dart_ExitIsolate();
      Dart_EnterIsolate(other);
      Dart_EnterScope();
      return Dart_PropagateError(Dart_NewApiError("lost"));
    };
  });
  EXPECT_EQ("lost", Text(Call(App(), "callHost", {Int(1)})));
  EXPECT_EQ(own, Dart_CurrentIsolate());

  Dart_ExitIsolate();
  Dart_EnterIsolate(other);
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  Dart_EnterIsolate(own);
  EXPECT_TRUE(slots.check(false));
}

// What an update does: whoever holds the old function calls the new one.
TEST_F(ProgramTest, APatchableFunctionIsLookedUpOnEveryCall) {
  const Dart_Handle closure = Dart_GetField(App(), "greet");
  const Dart_Handle name = String("Ada");
  EXPECT_EQ("Hello Ada!", Text(Dart_InvokeClosure(closure, 1, &name)));

  vm::Function& old = vm::To<vm::Function>(vm::To<vm::Closure>(vm::ValueOf(closure)).function);
  vm::Function& replacement = group().heap.New<vm::Function>();
  vm::Code& code = group().heap.New<vm::Code>();
  replacement = old;
  code.entry = [](const vm::Arguments&) { return vm::NewString("patched"); };
  replacement.code = code.value();
  group().patch_table[old.patch_slot] = replacement.value();

  EXPECT_EQ("patched", Text(Dart_InvokeClosure(closure, 1, &name)));
  EXPECT_EQ("patched", Text(Call(App(), "greet", {name})));
  EXPECT_EQ("patched patched", Text(Call(App(), "greetTwice", {name})));
}

}  // namespace
