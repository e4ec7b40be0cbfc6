/*
 * Tells the developer of a page about problems, on standard error and to a handler that the host
 * may set. A text first has to be new to the set of reported ones, then its level sends it to
 * LogMessage or WriteLine, and the handler gets it last. One mutex guards both the set and the
 * handler.
 */
#include "tarnwell/css/developer_log.h"

#include <cstdio>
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

// Allocated at the first use and never freed, so a thread that still tells something while the
// process exits finds it intact.
DeveloperLog& Log() {
  static DeveloperLog& log = *new DeveloperLog();
  return log;
}

// What LogMessage has no severity for, or would end the process with.
void WriteLine(DeveloperLogLevel level, const char* file, int32_t line, const std::string& text) {
  const auto number = static_cast<int32_t>(level);
  const bool is_fatal = level == DeveloperLogLevel::kFatal;
  // -2 becomes VERBOSE2. The negation takes 64 bits because the smallest int32_t has no positive
  // counterpart.
  const std::string name = is_fatal     ? "FATAL"
                           : number < 0 ? "VERBOSE" + std::to_string(-int64_t{number})
                                        : "UNKNOWN";
  std::string_view path = file;
  if (number < 0) path.remove_prefix(path.rfind('/') + 1);
  while (path.starts_with("../")) path.remove_prefix(3);
  std::fprintf(stderr, "%s[%s:%.*s(%d)] %s\x1B[0m\n", is_fatal ? "\x1B[0;31m" : "", name.c_str(),
               static_cast<int>(path.size()), path.data(), line, text.c_str());
}

}  // namespace

void TellDeveloper(DeveloperLogLevel level, std::string_view text, const char* file, int32_t line) {
  const std::string report(text);
  DeveloperLogHandler handler;
  {
    std::lock_guard lock(Log().mutex);
    if (!Log().reported.insert(report).second) return;
    // Copied so that it can run without the lock: a handler that calls TellDeveloper itself would
    // otherwise wait forever.
    handler = Log().handler;
  }
  if (level >= DeveloperLogLevel::kInfo && level < DeveloperLogLevel::kFatal) {
    base::LogMessage(static_cast<base::LogSeverity>(level), file, line).stream() << report;
  } else {
    WriteLine(level, file, line, report);
  }
  if (handler) handler(level, report);
}

void SetDeveloperLogHandler(DeveloperLogHandler handler) {
  std::lock_guard lock(Log().mutex);
  Log().handler = std::move(handler);
}

}  // namespace tarnwell::css
