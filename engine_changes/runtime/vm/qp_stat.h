// The one channel by which the machine reports about itself, as JSON.
#pragma once

#include <string>

#include "engine/vm/isolate.h"

namespace vm {

class QPStat {
 public:
  // Null, or what is wrong.
  static const char* SetReportJSONCallback(Dart_ReportJSONCallback callback);
  // False when nobody listens.
  static bool Report(const std::string& json);

  static std::string GetProcessMemoryUsage();
};

}  // namespace vm
