/*
 * Brings a runtime up and takes it down while the scripts' thread and the UI thread get in each
 * other's way. OnScripts and OnUI put each step on its thread and wait for it, so a test sets the
 * order itself; in the random runs a second thread plays the framework. The results are the lines
 * in the shared log and, at the end, a host that nobody holds any more.
 */
#include <algorithm>
#include <chrono>
#include <random>
#include <thread>

#include "tarnwell/base/host_thread_wait.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/runtime/task_runner_proxies.h"
#include "tarnwell/runtime/tests/runtime_fixture.h"

namespace tarnwell {
namespace {

struct StartOrder : RuntimeTest, testing::WithParamInterface<std::string> {};

// E: the script engine, U: the UI thread, T: the slot table, R: the framework is ready.
TEST_P(StartOrder, BringsUpOneRuntimeAndOneApplication) {
  for (const char step : GetParam()) {
    if (step == 'E') OnScripts([&] { InstallJSEngine(holder_, nullptr, nullptr); });
    OnUI([&] {
      if (step == 'U') InitializeUITaskRunner(holder_);
      if (step == 'T') {
        SetCurrentDartIsolate(holder_);
        RuntimeHolderSetFfiTable(holder_, NewRecordingTable(*log_));
      }
      if (step == 'R') NotifyFlutterReady(holder_);
    });
  }
  OnUI([&] { NotifyFlutterReady(holder_); });  // Once more doesn't matter.
  EXPECT_EQ(log_->Take(), (Lines{"BootstrapDone", "RunApplication()"}));
}
// These are the 12 of the 24 orders in which T comes before R: the slots are there before the
// framework says that it is ready.
INSTANTIATE_TEST_SUITE_P(, StartOrder,
                         testing::Values("EUTR", "UETR", "ETUR", "UTER", "TEUR", "TUER", "ETRU",
                                         "UTRE", "TERU", "TURE", "TREU", "TRUE"),
                         [](const auto& info) { return info.param; });

// The scripts' thread waits for the UI thread while that one makes the runtime and loads a
// resource, both of which need the scripts' thread.
TEST_F(RuntimeTest, BothThreadsMayWaitForEachOther) {
  OnScripts([&] {
    InstallJSEngine(holder_, nullptr, nullptr);
    // A plain wait would stop here for good, as the UI thread's calls need this thread. Wait
    // returns true once `done` has been called.
    EXPECT_TRUE(base::HostThreadWait::Wait([&](base::Closure done) {
      // `done` is copied because the callback that got it may return before the detached thread is
      // through.
      std::thread([&, done] {
        OnUI([&] {
          InitializeUITaskRunner(holder_);
          handle_ = ShareRuntimeFromRuntimeShell(holder_, NewOwner(), "s");
          EXPECT_EQ(BytesOf(LoadResourceSync(handle_, "four")), "four");
          EXPECT_TRUE(Dart_IsNull(LoadResourceSync(handle_, "missing")));
        });
        done();
      }).detach();
    }));
  });
}

// The process ends while the UI thread waits for a resource.
TEST_F(RuntimeTest, EndsInsideALoad) {
  Start();
  host_->on_load = [&] {
    // While a load is being served, a further wait is refused: it returns false and doesn't run
    // its task.
    EXPECT_FALSE(base::HostThreadWait::Wait([](base::Closure) { ADD_FAILURE(); }));
    base::HostThreadWait::End();
    ShutdownJSEngine(holder_);
    DestroyRuntime(std::exchange(holder_, nullptr));
  };
  OnUI([&] { LoadResourceSync(handle_, "any"); });
  // Each empty task lets what was queued before it run first: once before the engine goes, once
  // more for what its end has posted. Only then may the thread go.
  OnScripts([] {});
  engine_ = nullptr;
  OnScripts([] {});
  scripts_ = nullptr;
  EXPECT_TRUE(weak_host_.expired());
}

// Page, frames and end at random moments.
class RandomEnds : public RuntimeTest, public testing::WithParamInterface<int> {
 public:
  void Live(std::mt19937 random) {
    const auto pause = [&random] {
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 200));
    };
    // The generator is copied, so each thread draws from its own and no lock is needed.
    std::thread framework([&, random]() mutable {
      const auto pause = [&random] {
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 200));
      };
      OnUI([&] {
        SetCurrentDartIsolate(holder_);
        InitializeUITaskRunner(holder_);
      });
      pause();
      OnUI([&] {
        RuntimeHolderSetFfiTable(holder_, NewRecordingTable(*log_));
        NotifyFlutterReady(holder_);
        handle_ = ShareRuntimeFromRuntimeShell(holder_, NewOwner(), "s");
        CreateTestWindow(1);
      });
      pause();
      OnUI([&] { NotifyWindowReady(handle_, 1); });
      pause();
      OnUI([&] { engine_->Frame(16'000); });
    });
    // The framework may still use `holder_` after DestroyRuntime, so this reference has to last
    // until its thread is joined.
    base::RefPtr<RuntimeHolder> kept(holder_);
    OnScripts([&] { InstallJSEngine(holder_, nullptr, nullptr); });
    pause();
    OnScripts([&] {
      // Without the UI thread's first step there is no runtime yet.
      if (const auto runtime = holder_->runtime()) {
        runtime->NotifyNavigateTo(1, 7, std::make_shared<PageConfig>(), [] {});
        runtime->router().Push(TestPage(7));
      }
    });
    pause();
    OnScripts([&] {
      ShutdownJSEngine(holder_);
      DestroyRuntime(holder_);
    });
    framework.join();
    holder_ = nullptr;
    kept = nullptr;
    engine_ = nullptr;
    OnScripts([] {});
    scripts_ = nullptr;
    EXPECT_TRUE(weak_host_.expired());
  }
  // Live is called by hand, but gtest's Test is abstract without this.
  void TestBody() override {}
};

TEST(RuntimeEnd, AtAnyMoment) {
  for (unsigned seed = 0; seed < 200 && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    RandomEnds().Live(std::mt19937(seed));
  }
}

TEST_F(RuntimeTest, DelaysAreWholeMicroseconds) {
  struct Delays : HostDouble {
    using HostDouble::HostDouble;
    void PostDelayedTask(base::Closure, int64_t microseconds) override {
      delays.push_back(microseconds);
    }
    std::vector<int64_t> delays;
  };
  const auto host = std::make_shared<Delays>(log_, scripts_->GetRunner());
  const auto runner = CreateJSTaskRunnerProxy(host);
  // Fractions are cut off, not rounded: 1999 ns become 1 and 999 ns become 0.
  runner->PostDelayedTask([] {}, std::chrono::nanoseconds(1999));
  runner->PostDelayedTask([] {}, std::chrono::nanoseconds(999));
  EXPECT_EQ(host->delays, (std::vector<int64_t>{1, 0}));
}

}  // namespace
}  // namespace tarnwell
