#include "engine_changes/runtime/vm/native_entry.h"

#include <cmath>

#include "engine/vm/exceptions.h"
#include "engine/vm/include/program_code.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/interpreter.h"

namespace vm {
namespace {

#define MATH(name, function) \
  Value name(const Arguments& a) { return NewDouble(function(ToDouble(a[0]))); }
MATH(MathSin, std::sin)
MATH(MathCos, std::cos)
MATH(MathTan, std::tan)
MATH(MathAsin, std::asin)
MATH(MathAcos, std::acos)
MATH(MathAtan, std::atan)
MATH(MathSqrt, std::sqrt)
MATH(MathExp, std::exp)
MATH(MathLog, std::log)
#undef MATH
Value MathAtan2(const Arguments& a) {
  return NewDouble(std::atan2(ToDouble(a[0]), ToDouble(a[1])));
}

constexpr RecognizedMethod kMethods[] = {
#define R(name, library, klass, member, arguments) {library, klass, member, arguments, name},
#include "engine_changes/runtime/vm/recognized_methods.inc"
#undef R
};

}  // namespace

uint8_t RecognizedKindOf(const IsolateGroup& group, const Function& function) {
  if (!function.is_external) return 0;
  const Class& klass = To<Class>(function.owner);
  const std::string library = ToText(To<Library>(klass.library).url, group.classes);
  if (!library.starts_with("dart:")) return 0;
  const std::string class_name = MemberText(klass.name);
  const std::string member = ToText(function.name, group.classes);
  for (const RecognizedMethod& method : kMethods) {
    if (method.member == member && method.library == library && method.klass == class_name) {
      return static_cast<uint8_t>(&method - kMethods + 1);
    }
  }
  return 0;
}

int NativeArgumentCount(const NativeCallData& native) {
  if (native.recognized) return kMethods[native.recognized - 1].arguments;
  return static_cast<int>(native.argument_count_tag & NativeCallData::kArgumentCountMask);
}

bool Activation::NativeCall(NativeCallData& native) {
  return Guard([&] {
    group.CollectIfNeeded(thread);
    const int count = NativeArgumentCount(native);
    const Value* first = sp - count + 1;
    Value result;
    if (native.recognized) {
      result = kMethods[native.recognized - 1].function({first, count});
    } else {
      // The first call links it.
      if (!native.function) native.function = ResolveNative(group, function(), count);
      isolate.OpenScope();
      const size_t depth = isolate.scope_depth() - 1;
      result = ValueOf(native.function({reinterpret_cast<const uint64_t*>(first), count}));
      isolate.CloseScopes(depth);
      if (IsErrorObject(result)) Raise(result);
    }
    sp -= count;
    Push(result);
  });
}

}  // namespace vm
