// Updates applied to the test program, with what they report and log.
#pragma once

#include <cstdlib>
#include <cstring>

#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"

inline constexpr char kMain[] = "package:app/main.dart";
inline constexpr char kObjects[] = "package:app/objects.dart";

class ReloadTest : public BytecodeTest {
 protected:
  static inline std::string report;
  static inline std::string logged;

  void SetUp() override {
    BytecodeTest::SetUp();
    report.clear();
    logged.clear();
    free(Dart_SetReportJSONCallback([](const char* json, intptr_t length, void* isolate_data) {
      EXPECT_EQ(&VmTest::isolate_data, isolate_data);
      report = std::string(json, length);
    }));
    Dart_SetLogHandler([](int, const char* text) { logged += text; });
  }
  void TearDown() override {
    free(Dart_SetReportJSONCallback(nullptr));
    Dart_SetLogHandler(nullptr);
    BytecodeTest::TearDown();
  }

  static bool Apply(const std::string& kernel) {
    auto* bytes = static_cast<uint8_t*>(malloc(kernel.size()));
    std::memcpy(bytes, kernel.data(), kernel.size());
    return Dart_ReloadKernel(nullptr, bytes, kernel.size(), false);
  }
  static bool Apply(KernelAssembler& k) { return Apply(k.Build()); }

  // A marked greet(name) that returns a text.
  static void AddGreet(KernelAssembler& k, const char* text) {
    FunctionSpec& greet = k.Library(kMain).Function("greet", {{"name", {}}});
    greet.flags |= FunctionSpec::kReloadMark;
    greet.code.EntryFixed(1, 0).CheckStack(0).PushConstant(k.String(text)).ReturnTOS();
  }
  static std::string GreetTwice() { return Text(Call(App(), "greetTwice", {String("Ada")})); }
  static Dart_Handle NewCounter(int64_t value) {
    return Call(Dart_GetClass(Objects(), "Counter"), "from", {Int(value)});
  }
};
