// A Node add-on that contains the machine, as the renderer does, and lets JavaScript use a program.
#include <node_api.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "engine/vm/tests/test_program.h"

namespace {

std::string logged;
TestSlots slots;

// ---- Values ---------------------------------------------------------------------------------
// Numbers, strings, booleans and null are converted; every other object becomes an external that
// holds a persistent handle. Errors are thrown.

napi_value ToScript(napi_env env, Dart_Handle handle) {
  napi_value result = nullptr;
  const char* text;
  int64_t number;
  bool boolean;
  if (Dart_IsError(handle)) {
    napi_throw_error(env, nullptr, Dart_GetError(handle));
  } else if (Dart_IsNull(handle)) {
    napi_get_null(env, &result);
  } else if (Dart_IsString(handle)) {
    Dart_StringToCString(handle, &text);
    napi_create_string_utf8(env, text, NAPI_AUTO_LENGTH, &result);
  } else if (Dart_IsInteger(handle)) {
    Dart_IntegerToInt64(handle, &number);
    napi_create_int64(env, number, &result);
  } else if (Dart_IsBoolean(handle)) {
    Dart_BooleanValue(handle, &boolean);
    napi_get_boolean(env, boolean, &result);
  } else {
    napi_create_external(env, Dart_NewPersistentHandle(handle), nullptr, nullptr, &result);
  }
  return result;
}

std::string TextOf(napi_env env, napi_value value) {
  size_t length = 0;
  napi_get_value_string_utf8(env, value, nullptr, 0, &length);
  std::string text(length, '\0');
  napi_get_value_string_utf8(env, value, text.data(), length + 1, &length);
  return text;
}

Dart_Handle FromScript(napi_env env, napi_value value) {
  napi_valuetype type;
  int64_t number;
  void* external;
  napi_typeof(env, value, &type);
  switch (type) {
    case napi_string:
      return Dart_NewStringFromCString(TextOf(env, value).c_str());
    case napi_number:
      napi_get_value_int64(env, value, &number);
      return Dart_NewInteger(number);
    case napi_external:
      napi_get_value_external(env, value, &external);
      return Dart_HandleFromPersistent(static_cast<Dart_PersistentHandle>(external));
    default:
      return Dart_Null();
  }
}

std::vector<napi_value> ArgumentsOf(napi_env env, napi_callback_info info) {
  size_t count = 0;
  napi_get_cb_info(env, info, &count, nullptr, nullptr, nullptr);
  std::vector<napi_value> arguments(count);
  napi_get_cb_info(env, info, &count, arguments.data(), nullptr, nullptr);
  return arguments;
}

// `body` gets the arguments, handles for those from `first_value` on, and returns a handle.
template <typename Body>
napi_value InScope(napi_env env, napi_callback_info info, size_t first_value, Body body) {
  Dart_EnterScope();
  const auto arguments = ArgumentsOf(env, info);
  std::vector<Dart_Handle> values;
  for (size_t i = first_value; i < arguments.size(); ++i) {
    values.push_back(FromScript(env, arguments[i]));
  }
  const napi_value result = ToScript(env, body(arguments, values));
  Dart_ExitScope();
  return result;
}

// ---- Calls into the program -----------------------------------------------------------------

// start(path of the program) returns its root library.
napi_value Start(napi_env env, napi_callback_info info) {
  char* error = nullptr;
  const std::string path = TextOf(env, ArgumentsOf(env, info)[0]);
  const vm::ProgramImage* image = Dart_OpenProgramImage(path.c_str(), &error);
  if (image) error = Dart_Initialize(nullptr);
  if (error || !Dart_CreateIsolateGroup("host", image, nullptr, nullptr, &error)) {
    napi_throw_error(env, nullptr, error);
    std::free(error);
    return nullptr;
  }
  Dart_SetLogHandler([](int, const char* text) { logged += text; });
  Dart_EnterScope();
  Dart_SetNativeResolver(Dart_RootLibrary(), [](const char*, uintptr_t) -> Dart_NativeFunction {
    return [](const Dart_NativeArguments& arguments) {
      return Dart_IsString(arguments[0]) ? Dart_ThrowException(arguments[0]) : arguments[0];
    };
  });
  const Dart_Handle address = Dart_NewInteger(reinterpret_cast<int64_t>(&slots));
  Dart_Invoke(Dart_RootLibrary(), "register", 1, &address);
  return ToScript(env, Dart_RootLibrary());
}

napi_value Library(napi_env env, napi_callback_info info) {  // (url)
  return InScope(env, info, 1, [&](const auto& arguments, const auto&) {
    return Dart_LookupLibrary(TextOf(env, arguments[0]).c_str());
  });
}

napi_value Class(napi_env env, napi_callback_info info) {  // (library, name)
  return InScope(env, info, 0, [&](const auto& arguments, const auto& values) {
    return Dart_GetClass(values[0], TextOf(env, arguments[1]).c_str());
  });
}

napi_value Get(napi_env env, napi_callback_info info) {  // (container, name)
  return InScope(env, info, 0, [&](const auto& arguments, const auto& values) {
    return Dart_GetField(values[0], TextOf(env, arguments[1]).c_str());
  });
}

napi_value Invoke(napi_env env, napi_callback_info info) {  // (target, name, ...arguments)
  return InScope(env, info, 0, [&](const auto& arguments, const auto& values) {
    return Dart_Invoke(values[0], TextOf(env, arguments[1]).c_str(), values.size() - 2,
                       values.data() + 2);
  });
}

napi_value Apply(napi_env env, napi_callback_info info) {  // (closure, ...arguments)
  return InScope(env, info, 0, [&](const auto&, const auto& values) {
    return Dart_InvokeClosure(values[0], values.size() - 1, values.data() + 1);
  });
}

// ---- The program's function pointers --------------------------------------------------------

napi_value Check(napi_env env, napi_callback_info info) {  // (fail)
  bool fail = false;
  napi_value result;
  napi_get_value_bool(env, ArgumentsOf(env, info)[0], &fail);
  napi_get_boolean(env, slots.check(fail), &result);
  return result;
}

// callBack(function): the program calls it and adds 1 to the number that it returns.
napi_value CallBack(napi_env env, napi_callback_info info) {
  struct Callback {
    napi_env env;
    napi_value function;
  } callback = {env, ArgumentsOf(env, info)[0]};
  const int64_t number = slots.call_handler(
      [](void* peer) -> int64_t {
        const auto [env, function] = *static_cast<Callback*>(peer);
        napi_value global, result;
        int64_t number = 0;
        napi_get_global(env, &global);
        if (napi_call_function(env, global, function, 0, nullptr, &result) == napi_ok) {
          napi_get_value_int64(env, result, &number);
        }
        return number;
      },
      &callback);
  napi_value result;
  napi_create_int64(env, number, &result);
  return result;
}

napi_value TakeLog(napi_env env, napi_callback_info) {
  napi_value text;
  napi_create_string_utf8(env, logged.data(), logged.size(), &text);
  logged.clear();
  return text;
}

napi_value Stop(napi_env, napi_callback_info) {
  Dart_ExitScope();
  Dart_ShutdownIsolate();
  return nullptr;
}

}  // namespace

NAPI_MODULE_INIT() {
  static constexpr struct {
    const char* name;
    napi_callback function;
  } kFunctions[] = {{"start", Start}, {"library", Library},   {"class", Class},
                    {"get", Get},     {"invoke", Invoke},     {"apply", Apply},
                    {"check", Check}, {"callBack", CallBack}, {"takeLog", TakeLog},
                    {"stop", Stop}};
  for (const auto& [name, function] : kFunctions) {
    napi_value value;
    napi_create_function(env, name, NAPI_AUTO_LENGTH, function, nullptr, &value);
    napi_set_named_property(env, exports, name, value);
  }
  return exports;
}
