#include "tarnwell/base/backtrace.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <thread>

#include "tarnwell/base/waitable_event.h"

// Visible, so that the report can name it.
[[gnu::visibility("default"), gnu::noinline]] void CrashHere(volatile int* nowhere) {
  *nowhere = 1;
}

// The report of a crash takes memory inside of a signal. The thread sanitizer would tell that, and
// read all symbols first: on a busy machine longer than the handler waits.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_options() {
  return "report_signal_unsafe=0";
}

namespace tarnwell::base {
namespace {

TEST(BacktraceDeathTest, NamesTheFunctionThatCrashed) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto crash = [] {
    AttachSignalHandlers(true);
    CrashHere(reinterpret_cast<volatile int*>(16));  // The sanitizers know null.
  };
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGSEGV),
              "ERROR:tarnwell/base/backtrace.cc.*Caught signal SIGSEGV during program "
              "execution.\nFrame 0: 0x[0-9a-f]+ CrashHere");
}

TEST(BacktraceDeathTest, EndsBySameSignal) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (int number : {SIGABRT, SIGTERM, SIGALRM, SIGSYS}) {
    auto raise_it = [number] {
      AttachSignalHandlers(true);
      raise(number);
    };
    EXPECT_EXIT(raise_it(), testing::KilledBySignal(number), "Caught signal SIG");
  }
}

TEST(BacktraceDeathTest, EndsWhenTheReportHangs) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto crash = [] {
    AttachSignalHandlers(true);
    AutoResetWaitableEvent locked;
    std::thread keeper([&] {
      flockfile(stderr);
      locked.Signal();
      pause();
    });
    locked.Wait();
    raise(SIGSEGV);
  };
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGALRM), "");
}

TEST(BacktraceDeathTest, CanBeTakenAway) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto raise_it = [] {
    AttachSignalHandlers(true);
    AttachSignalHandlers(false);
    raise(SIGTERM);
  };
  EXPECT_EXIT(raise_it(), testing::KilledBySignal(SIGTERM), "^$");
}

}  // namespace
}  // namespace tarnwell::base
