#include "tarnwell/css/developer_log.h"

#include <mutex>
#include <unordered_set>
#include <utility>

#include "tarnwell/base/logging.h"

namespace tarnwell::css {

namespace {

struct DeveloperLog {
  std::mutex mutex;
  std::unordered_set<std::string> reported;
  DeveloperLogHandler handler;
};

DeveloperLog& Log() {
  static DeveloperLog& log = *new DeveloperLog();
  return log;
}

}  // namespace

void ReportUnsupported(std::string_view text, const char* file, int32_t line) {
  const std::string report(text);
  DeveloperLogHandler handler;
  {
    std::lock_guard lock(Log().mutex);
    if (!Log().reported.insert(report).second) return;
    handler = Log().handler;
  }
  base::LogMessage(base::LogSeverity::kWarning, file, line).stream() << report;
  if (handler) handler(report);
}

void SetDeveloperLogHandler(DeveloperLogHandler handler) {
  std::lock_guard lock(Log().mutex);
  Log().handler = std::move(handler);
}

}  // namespace tarnwell::css
