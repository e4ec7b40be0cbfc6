// Tasks that take too long are told while they run.
#include "engine_changes/flutter/fml/message_monitor.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "tarnwell/base/thread.h"

namespace {

using namespace std::chrono_literals;

using Clock = std::chrono::steady_clock;

std::atomic<int> told = 0;  // how often, of the task that runs

class CountingMonitor : public fml::MessageMonitor {
 public:
  explicit CountingMonitor(int64_t timeout_ms, bool anr = false)
      : MessageMonitor({}, timeout_ms, false, anr) {}
  ~CountingMonitor() override { Stop(); }
  void OnTimeout(void*) override { ++told; }
  void OnEnd() override {
    MessageMonitor::OnEnd();
    told = 0;
  }
};

void RunUntilTold() {
  while (told == 0) std::this_thread::sleep_for(1ms);
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(1, told);
}

// On the loop that it watches.
TEST(MessageMonitorTest, OnlySlowTasksAreTold) {
  tarnwell::base::Thread thread("monitored");
  const auto& runner = thread.GetRunner();
  const auto run = [&](auto task) {
    std::promise<void> done;
    runner->PostTask([&] {
      task();
      done.set_value();
    });
    done.get_future().wait();
  };
  fml::MessageMonitor* monitor = nullptr;
  run([&] {
    auto counting = std::make_unique<CountingMonitor>(200);
    monitor = counting.get();
    runner->SetMessageMonitor(std::move(counting));
  });
  EXPECT_EQ(monitor, runner->GetMessageMonitor());
  for (int i = 0; i < 10; ++i) {
    run([start = Clock::now()] {
      std::this_thread::sleep_for(30ms);
      const int count = told;
      // A busy machine may have made it slow.
      EXPECT_TRUE(count == 0 || Clock::now() - start >= 200ms);
    });
  }
  run(RunUntilTold);
  run([&] { monitor->SetTimeout(60, false); });
  run(RunUntilTold);
  run([&] {
    runner->SetMessageMonitor(nullptr);
    told = 0;
  });
  run([] { std::this_thread::sleep_for(150ms); });
  EXPECT_EQ(0, told);
}

// After the first the monitor waits for the five seconds of OnAnr.
TEST(MessageMonitorTest, EachSlowTaskIsTold) {
  CountingMonitor monitor(1, true);
  const auto begin = [&] {
    monitor.OnBegin();
    monitor.OnBegin();  // a task within the task
  };
  for (int i = 0; i < 3; ++i) {
    begin();
    RunUntilTold();
    monitor.OnEnd();
  }
  monitor.SetTimeout(INT64_MAX, false);  // none
  begin();
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(0, told);
}

TEST(MessageMonitorTest, MonitorsComeAndGoWhileTasksRun) {
  for (int i = 0; i < 1000; ++i) {
    CountingMonitor monitor(0);
    monitor.OnBegin();
    if (i % 100 == 0) std::this_thread::sleep_for(1ms);
    if (i % 2 == 0) monitor.OnEnd();
  }
}

}  // namespace
