/*
 * Writes the memory use of the process as JSON and passes it to the one callback that the embedder
 * may register. The callback has to be set before a report, or Dart_ReportMemoryUsage answers with
 * an error. Reading bytecode is refused here in every case.
 */
#include "engine_changes/runtime/vm/qp_stat.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "engine/vm/api_call.h"
#include "tarnwell/base/json_text.h"

namespace vm {
namespace {

std::atomic<Dart_ReportJSONCallback> report_json_callback = nullptr;

// `before` opens the key's quote and this closes it: ",\"", "VMSize" and 5 add ,"VMSize":5 to the
// text.
void Append(std::string& text, const char* before, const std::string& name, int64_t number) {
  text += before;
  text += name;
  text += "\":";
  text += std::to_string(number);
}

}  // namespace

// Returns null or a constant text that says what is wrong. A callback can't be replaced directly:
// it is cleared with null first.
const char* QPStat::SetReportJSONCallback(Dart_ReportJSONCallback callback) {
  const bool is_set = report_json_callback != nullptr;
  if (callback && is_set) {
    return "Dart_SetReportJSONCallback permits only one callback to be registered, please remove "
           "the existing callback and then add this callback";
  }
  if (!callback && !is_set) {
    return "Dart_SetReportJSONCallback expects 'report_json_callback' to be set before it is "
           "cleared.";
  }
  report_json_callback = callback;
  return nullptr;
}

bool QPStat::Report(const std::string& json) {
  // Read once, so that the test and the call see the same callback even if another thread clears
  // it in between.
  const Dart_ReportJSONCallback callback = report_json_callback;
  if (!callback) return false;
  // The text belongs to the caller of Report, so a callback that needs it later has to copy it.
  callback(json.c_str(), json.size(), CurrentIsolate("Dart_CurrentIsolateData").data);
  return true;
}

std::string QPStat::GetProcessMemoryUsage() {
  const int64_t zones = Zone::total_size();
  int64_t total = zones;
  std::string text = "{\"type\":\"MemoryUsage\",\"DartVM\":{";
  Append(text, "\"", "ZoneSize", zones);
  Append(text, ",\"", "SemiSpaceCacheSize", 0);  // there is no new space
  IsolateGroup::ForEach([&](const IsolateGroup& group) {
    // The name becomes part of keys, so it is escaped first; then "my-app 1" turns into
    // "my_app_1".
    std::string name = tarnwell::base::EscapedForJson(group.name);
    std::ranges::replace_if(
        name, [](char c) { return c == '-' || c == ' '; }, '_');
    const int64_t capacity = group.heap.capacity();
    const int64_t used = group.heap.used();
    text += ",\"IsolateGroup_";
    text += name;
    text += "\":{";
    Append(text, "\"DartHeapCapacity_", name, capacity);
    Append(text, ",\"DartHeapUsed_", name, used);
    Append(text, ",\"DartHeapFree_", name, capacity - used);
    Append(text, ",\"DartExternal_", name, group.heap.external());
    text += "}";
    // The total adds up zones and heap capacities. External memory is listed but not counted in.
    total += capacity;
  });
  Append(text, ",\"", "VMSize", total);
  return text + "}}";
}

}  // namespace vm

using namespace vm;

char* Dart_SetReportJSONCallback(Dart_ReportJSONCallback callback) {
  const char* problem = QPStat::SetReportJSONCallback(callback);
  // A copy from malloc, which the caller has to free; null means success.
  return problem ? strdup(problem) : nullptr;
}

// Only the error needs a scope.
Dart_Handle Dart_ReportMemoryUsage() {
  if (QPStat::Report(QPStat::GetProcessMemoryUsage())) return Dart_True();
  return Answer(ApiCall(__func__), [](const ApiCall& call) -> Value {
    call.Refuse("\"QPStat::GetMemoryUsage Fail.\"", "non-null");
  });
}

Dart_Handle Dart_ReadAllBytecode() {
  return Answer(ApiCall(__func__), [](const ApiCall& call) -> Value {
    RaiseApiError(std::string(call.function) + ": Cannot read bytecode on an AOT runtime.");
  });
}
