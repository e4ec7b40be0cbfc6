// Tasks that take too long are told while they run.
#include "engine_changes/flutter/fml/message_monitor.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "tarnwell/base/thread.h"

namespace {

using namespace std::chrono_literals;

std::atomic<int> timeouts = 0;
std::atomic<bool> is_running = false;
std::atomic<bool> was_running = false;

class CountingMonitor : public fml::MessageMonitor {
 public:
  explicit CountingMonitor(int64_t timeout_ms, bool anr = false)
      : MessageMonitor({}, timeout_ms, false, anr) {}
  ~CountingMonitor() override { Stop(); }
  void OnTimeout(void*) override {
    was_running = is_running.load();
    ++timeouts;
  }
};

void RunFor(fml::MessageMonitor& monitor, std::chrono::milliseconds time) {
  monitor.OnBegin();
  monitor.OnBegin();  // a task within the task
  is_running = true;
  std::this_thread::sleep_for(time);
  is_running = false;
  monitor.OnEnd();
}

// On the loop that it watches.
TEST(MessageMonitorTest, OnlySlowTasksAreTold) {
  tarnwell::base::Thread thread("monitored");
  const auto& runner = thread.GetRunner();
  const auto run_for = [&](std::chrono::milliseconds time) {
    runner->PostTask([time] {
      is_running = true;
      std::this_thread::sleep_for(time);
      is_running = false;
    });
  };
  const auto wait = [&] {
    std::promise<void> done;
    runner->PostTask([&] { done.set_value(); });
    done.get_future().wait();
  };
  fml::MessageMonitor* monitor = nullptr;
  runner->PostTask([&] {
    auto counting = std::make_unique<CountingMonitor>(200);
    monitor = counting.get();
    runner->SetMessageMonitor(std::move(counting));
  });
  for (int i = 0; i < 10; ++i) run_for(30ms);
  wait();
  EXPECT_EQ(monitor, runner->GetMessageMonitor());
  EXPECT_EQ(0, timeouts);
  run_for(400ms);
  wait();
  EXPECT_EQ(1, timeouts);
  EXPECT_TRUE(was_running);
  runner->PostTask([&] { monitor->SetTimeout(60, false); });
  run_for(150ms);
  wait();
  EXPECT_EQ(2, timeouts);
  runner->PostTask([&] { runner->SetMessageMonitor(nullptr); });
  run_for(150ms);
  wait();
  EXPECT_EQ(2, timeouts);
}

// After the first the monitor waits for the five seconds of OnAnr.
TEST(MessageMonitorTest, EachSlowTaskIsTold) {
  timeouts = 0;
  CountingMonitor monitor(1, true);
  for (int i = 0; i < 3; ++i) RunFor(monitor, 100ms);
  EXPECT_EQ(3, timeouts);
  monitor.SetTimeout(INT64_MAX, false);  // none
  RunFor(monitor, 100ms);
  EXPECT_EQ(3, timeouts);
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
