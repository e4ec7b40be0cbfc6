/*
 * Checks the exact text of log lines, the end of the process after a failed check, and the
 * lifetime of log handlers.
 */
#include "tarnwell/base/logging.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace tarnwell::base {
namespace {

TEST(Logging, WritesWholeLines) {
  struct Case {
    LogSeverity severity;
    const char* file;
    const char* condition;
    std::string line;
  };
  // Info lines name just the file. The others keep the path without its leading "../" parts; one
  // further inside stays, as in "tarnwell/../b.cc".
  const Case cases[] = {
      {LogSeverity::kInfo, "../../tarnwell/a/b.cc", nullptr,
       "\033[0;36m[INFO:b.cc(7)] text\033[0m\n"},
      {LogSeverity::kInfo, "b.cc", nullptr, "\033[0;36m[INFO:b.cc(7)] text\033[0m\n"},
      {LogSeverity::kWarning, "../../tarnwell/../b.cc", nullptr,
       "\033[1;33m[WARNING:tarnwell/../b.cc(7)] text\033[0m\n"},
      {LogSeverity::kError, "tarnwell/b.cc", "a == b",
       "\033[0;31m[ERROR:tarnwell/b.cc(7)] Check failed: a == b. text\033[0m\n"},
  };
  for (const Case& c : cases) {
    // The inner braces end the LogMessage before the capture is read, so what its destructor
    // writes is included.
    testing::internal::CaptureStderr();
    { LogMessage(c.severity, c.file, 7, c.condition).stream() << "text"; }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), c.line);
  }
}

TEST(LoggingDeathTest, FailedCheckEndsTheProcess) {
  // In this style the child starts the test program anew instead of continuing from a bare fork.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto check = [](int value) { TARNWELL_CHECK(value == 1) << "was " << value; };
  check(1);
  EXPECT_EXIT(check(2), testing::KilledBySignal(SIGABRT),
              "FATAL:tarnwell/base/tests/logging_test.cc.*Check failed: value == 1. was 2");
}

TEST(Logging, KeepsTheLastHandlerOnly) {
  auto first = std::make_shared<int>();
  auto second = std::make_shared<int>();
  SetLogHandler([first](int32_t, const char*, const char*) {});
  SetLogHandler([second](int32_t, const char*, const char*) {});
  // Replacing a handler must destroy it with its captures. The second count is 2 for the local
  // pointer and the installed copy, and drops to 1 when the handler is taken away.
  EXPECT_EQ(first.use_count(), 1);
  EXPECT_EQ(second.use_count(), 2);
  SetLogHandler(nullptr);
  EXPECT_EQ(second.use_count(), 1);
}

}  // namespace
}  // namespace tarnwell::base
