// The Node module brindle_ochre_css: compile, compileSync, compileSingle and compileSingleSync.

#include <node_api.h>

#include <cstdio>
#include <cstring>
#include <ctime>
#include <exception>
#include <memory>
#include <optional>

#include "addon/compile.h"

namespace ZTSS::BrindleOchreCSS {
namespace {

// Thrown when a JavaScript exception is pending or the environment is shutting down.
struct JsFailure {};

void check(napi_env env, napi_status status) {
  if (status == napi_ok) return;
  // The next call overwrites the message.
  const napi_extended_error_info* info = nullptr;
  napi_get_last_error_info(env, &info);
  std::string message = info && info->error_message ? info->error_message : "no error message";
  bool pending = false;
  napi_is_exception_pending(env, &pending);
  // An environment that is shutting down has nobody to tell.
  bool can_tell = status != napi_pending_exception && status != napi_cannot_run_js;
  if (!pending && can_tell) {
    fprintf(stderr, "napi_call error: %s", message.c_str());
    napi_throw_error(env, nullptr, message.c_str());
  }
  throw JsFailure();
}

// Calls a Node-API function whose last argument is its result.
template <class Result, class... Parameters, class... Arguments>
Result call(napi_env env, napi_status (*function)(napi_env, Parameters...),
            Arguments... arguments) {
  Result result{};
  check(env, function(env, arguments..., &result));
  return result;
}

// Runs the body of a function that JavaScript calls. No C++ exception may leave it.
template <class Body>
napi_value guarded(napi_env env, Body&& body) {
  try {
    return body();
  } catch (const JsFailure&) {
  } catch (const std::exception& error) {
    napi_throw_error(env, nullptr, error.what());
  }
  return nullptr;
}

// --- Reading options ---

napi_value first_argument(napi_env env, napi_callback_info info) {
  size_t count = 1;
  napi_value argument = nullptr;
  check(env, napi_get_cb_info(env, info, &count, &argument, nullptr, nullptr));
  return argument;
}

napi_value property(napi_env env, napi_value object, const char* name) {
  return call<napi_value>(env, napi_get_named_property, object, name);
}

std::string to_string(napi_env env, napi_value value) {
  size_t length = 0;
  check(env, napi_get_value_string_utf8(env, value, nullptr, 0, &length));
  std::string text(length, '\0');
  check(env, napi_get_value_string_utf8(env, value, text.data(), length + 1, &length));
  return text;
}

// An array stands for its strings one behind the other.
std::string to_joined_string(napi_env env, napi_value value) {
  if (!call<bool>(env, napi_is_array, value)) return to_string(env, value);
  std::string text;
  uint32_t length = call<uint32_t>(env, napi_get_array_length, value);
  for (uint32_t i = 0; i < length; ++i) {
    text += to_string(env, call<napi_value>(env, napi_get_element, value, i));
  }
  return text;
}

// The bytes of Buffers that are read in place, and the Buffers that they belong to.
struct BorrowedBuffers {
  napi_env env;
  std::vector<napi_value> values;

  std::string_view borrow(napi_value value) {
    void* data = nullptr;
    size_t length = 0;
    // Node 18 ends the process when it is asked for the bytes of anything else; no value at all is
    // the same error to every Node.
    if (!call<bool>(env, napi_is_buffer, value)) value = nullptr;
    check(env, napi_get_buffer_info(env, value, &data, &length));
    values.push_back(value);
    return {static_cast<const char*>(data), length};
  }
};

// Nothing if the option isn't a string.
std::optional<std::string> string_option(napi_env env, napi_value options, const char* name) {
  napi_value value = property(env, options, name);
  if (call<napi_valuetype>(env, napi_typeof, value) != napi_string) return std::nullopt;
  return to_string(env, value);
}

CompileOptions read_options(napi_env env, napi_value options) {
  CompileOptions result;
  std::string type = string_option(env, options, "outputType").value_or("bincode");
  if (type == "json") {
    result.output_type = OutputType::Json;
  } else if (type == "none") {
    result.output_type = OutputType::None;
  } else if (type != "bincode") {
    throw std::invalid_argument("Unknown outputType '" + type + "'");
  }
  if (auto prefix = string_option(env, options, "tagNamePrefix")) {
    result.tag_name_prefix = std::move(*prefix);
  }
  return result;
}

void read(napi_env env, napi_value options, BorrowedBuffers& buffers, CompileArgs& args) {
  napi_value sources = property(env, options, "src");
  napi_value paths = call<napi_value>(env, napi_get_property_names, sources);
  uint32_t count = call<uint32_t>(env, napi_get_array_length, paths);
  for (uint32_t i = 0; i < count; ++i) {
    napi_value path = call<napi_value>(env, napi_get_element, paths, i);
    napi_value source = call<napi_value>(env, napi_get_property, sources, path);
    args.sources[to_string(env, path)] = buffers.borrow(source);
  }
  args.options = read_options(env, options);
}

void read(napi_env env, napi_value options, BorrowedBuffers& buffers, CompileSingleArgs& args) {
  args.file_name = to_joined_string(env, property(env, options, "fileName"));
  args.file_content = buffers.borrow(property(env, options, "fileContent"));
  args.options = read_options(env, options);
}

// --- Building results ---

void set(napi_env env, napi_value object, const char* name, napi_value value) {
  check(env, napi_set_named_property(env, object, name, value));
}

napi_value to_js(napi_env env, const std::string& text) {
  return call<napi_value>(env, napi_create_string_utf8, text.data(), text.size());
}

napi_value to_js(napi_env env, OwnedBuffer buffer) {
  if (!buffer.data()) return call<napi_value>(env, napi_get_null);
  auto free_buffer = [](napi_env, void* data, void* size) {
    BOBufferFree(static_cast<uint8_t*>(data), reinterpret_cast<uint64_t>(size));
  };
  napi_value result = nullptr;
  napi_status status = napi_create_external_buffer(env, buffer.size(), buffer.data(), free_buffer,
                                                   reinterpret_cast<void*>(buffer.size()), &result);
  // When Node fails half-way, because the worker is being ended, it has the buffer all the same and
  // frees it.
  if (status == napi_ok || status == napi_generic_failure) buffer.release();
  check(env, status);
  return result;
}

// Makes warnings of their joined messages and four numbers for each. A sheet can have thousands of
// them: to build each with the functions of Node-API takes longer than to compile the sheet.
constexpr const char* warnings_script = R"((messages, places) =>
  messages.split('\0').map((message, i) => ({
    start: { line: places[4 * i], column: places[4 * i + 1] },
    end: { line: places[4 * i + 2], column: places[4 * i + 3] },
    message,
  })))";

napi_value to_js(napi_env env, const CompileWarnings& warnings) {
  if (warnings.places.empty()) return call<napi_value>(env, napi_create_array);
  const size_t size = warnings.places.size() * sizeof(CompileWarnings::Place);
  void* numbers = nullptr;
  napi_value buffer = nullptr;
  check(env, napi_create_arraybuffer(env, size, &numbers, &buffer));
  std::memcpy(numbers, warnings.places.data(), size);
  const napi_value arguments[] = {to_js(env, warnings.messages),
                                  call<napi_value>(env, napi_create_typedarray, napi_uint32_array,
                                                   size / sizeof(uint32_t), buffer, size_t(0))};
  void* maker = nullptr;
  check(env, napi_get_instance_data(env, &maker));
  const auto function =
      call<napi_value>(env, napi_get_reference_value, static_cast<napi_ref>(maker));
  return call<napi_value>(env, napi_call_function, function, function, size_t(2), arguments);
}

napi_value to_js(napi_env env, CompileSingleResult file) {
  napi_value result = call<napi_value>(env, napi_create_object);
  set(env, result, "content", to_js(env, std::move(file.content)));
  set(env, result, "warnings", to_js(env, file.warnings));
  return result;
}

napi_value to_js(napi_env env, CompileResult compiled) {
  napi_value files = call<napi_value>(env, napi_create_object);
  for (auto& [path, file] : compiled.files) {
    // Defined and not set: a file may have the name of something that every object inherits.
    napi_property_descriptor entry{};
    entry.name = to_js(env, path);
    entry.value = to_js(env, std::move(file));
    entry.attributes = napi_default_jsproperty;
    check(env, napi_define_properties(env, files, 1, &entry));
  }
  napi_value result = call<napi_value>(env, napi_create_object);
  set(env, result, "files", files);
  set(env, result, "importIndex", to_js(env, std::move(compiled.import_index)));
  return result;
}

// --- The functions ---

template <class Args>
napi_value compile_sync(napi_env env, napi_callback_info info) {
  return guarded(env, [&] {
    BorrowedBuffers buffers{env, {}};
    Args args;
    read(env, first_argument(env, info), buffers, args);
    return to_js(env, compile(args));
  });
}

// An asynchronous call, from its options to the end of its promise.
template <class Args>
class AsyncCompilationTask {
 public:
  explicit AsyncCompilationTask(napi_env env) : env_(env) {}
  AsyncCompilationTask(const AsyncCompilationTask&) = delete;
  AsyncCompilationTask& operator=(const AsyncCompilationTask&) = delete;
  // On the JavaScript thread. These calls work in an environment that is shutting down, too.
  ~AsyncCompilationTask() {
    for (napi_ref buffer : buffers_) napi_delete_reference(env_, buffer);
    if (work_) napi_delete_async_work(env_, work_);
  }

  static napi_value start(napi_env env, napi_callback_info info) {
    return guarded(env, [&] {
      auto task = std::make_unique<AsyncCompilationTask>(env);
      BorrowedBuffers buffers{env, {}};
      read(env, first_argument(env, info), buffers, task->args_);
      for (napi_value buffer : buffers.values) {
        task->buffers_.push_back(call<napi_ref>(env, napi_create_reference, buffer, 1u));
      }
      napi_value name =
          to_js(env, "brindle_ochre_css_async_compilation_" + std::to_string(time(nullptr)));
      check(env, napi_create_async_work(env, nullptr, name, on_execute, on_complete, task.get(),
                                        &task->work_));
      napi_value promise = nullptr;
      check(env, napi_create_promise(env, &task->deferred_, &promise));
      check(env, napi_queue_async_work(env, task->work_));
      task.release();  // on_complete owns it
      return promise;
    });
  }

 private:
  // On a thread of the pool. Without a result the promise will be rejected.
  static void on_execute(napi_env, void* data) {
    auto* task = static_cast<AsyncCompilationTask*>(data);
    try {
      task->result_.emplace(compile(task->args_));
    } catch (const std::exception&) {
    }
  }

  static void on_complete(napi_env env, napi_status, void* data) {
    std::unique_ptr<AsyncCompilationTask> task(static_cast<AsyncCompilationTask*>(data));
    napi_value value = nullptr;
    if (task->result_) {
      value = guarded(env, [&] { return to_js(env, std::move(*task->result_)); });
    }
    if (value) {
      napi_resolve_deferred(env, task->deferred_, value);
      return;
    }
    // A promise can't be settled while an exception is pending.
    napi_value ignored = nullptr;
    napi_get_and_clear_last_exception(env, &ignored);
    napi_value undefined = nullptr;
    napi_get_undefined(env, &undefined);
    napi_reject_deferred(env, task->deferred_, undefined);
  }

  using Result = decltype(compile(Args()));

  napi_env env_;
  std::vector<napi_ref> buffers_;  // keep the sources alive
  Args args_;
  std::optional<Result> result_;
  napi_async_work work_ = nullptr;
  napi_deferred deferred_ = nullptr;
};

napi_value create_exports(napi_env env) {
  return guarded(env, [&] {
    napi_value result = call<napi_value>(env, napi_create_object);
    auto add = [&](const char* name, napi_callback function) {
      set(env, result, name,
          call<napi_value>(env, napi_create_function, name, NAPI_AUTO_LENGTH, function, nullptr));
    };
    add("compileSync", compile_sync<CompileArgs>);
    add("compile", AsyncCompilationTask<CompileArgs>::start);
    add("compileSingleSync", compile_sync<CompileSingleArgs>);
    add("compileSingle", AsyncCompilationTask<CompileSingleArgs>::start);
    // One function for all calls: V8 compiles it once it is warm.
    const auto make_warnings =
        call<napi_value>(env, napi_run_script, to_js(env, std::string(warnings_script)));
    check(env,
          napi_set_instance_data(env, call<napi_ref>(env, napi_create_reference, make_warnings, 1u),
                                 nullptr, nullptr));
    return result;
  });
}

}  // namespace
}  // namespace ZTSS::BrindleOchreCSS

NAPI_MODULE_INIT(/* napi_env env, napi_value exports */) {
  (void)exports;
  return ZTSS::BrindleOchreCSS::create_exports(env);
}
