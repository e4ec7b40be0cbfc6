// The test program of the machine, with kernels loaded into it.
#pragma once

#include <gmock/gmock.h>

#include "engine/vm/tests/vm_fixture.h"
#include "engine_changes/runtime/vm/kernel_loader.h"
#include "engine_changes/runtime/vm/tests/kernel_assembler.h"

class BytecodeTest : public VmTest {
 protected:
  static constexpr char kExtra[] = "package:app/extra.dart";

  static std::span<const uint8_t> BytesOf(const std::string& kernel) {
    return {reinterpret_cast<const uint8_t*>(kernel.data()), kernel.size()};
  }

  // The library, or an error.
  static Dart_Handle Load(const std::string& kernel, const char* url = kExtra);
  static Dart_Handle Load(KernelAssembler& k) { return Load(k.Build()); }

  // A function "f" with this code, called.
  template <typename Write>
  static std::string Run(Write write, std::initializer_list<Dart_Handle> arguments = {}) {
    KernelAssembler k;
    FunctionSpec& f = k.Library(kExtra).Function("f");
    for (size_t i = 0; i < arguments.size(); ++i) {
      f.signature.parameters.push_back({std::to_string(i), {}});
    }
    write(k, f);
    return Text(Call(Load(k), "f", arguments));
  }
};
