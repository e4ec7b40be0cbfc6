#include "tarnwell/base/host_thread_wait.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include "tarnwell/base/thread.h"
#include "tarnwell/base/waitable_event.h"

namespace tarnwell::base {
namespace {

class HostThreadWaitTest : public testing::Test {
 protected:
  HostThreadWaitTest() { HostThreadWait::SetThread(host_.GetRunner()); }
  ~HostThreadWaitTest() override { HostThreadWait::SetThread(nullptr); }

  void OnHost(const Closure& task) {
    AutoResetWaitableEvent done;
    host_.GetRunner()->PostTask([&] {
      task();
      done.Signal();
    });
    done.Wait();
  }

  Thread host_{"host"};
  Thread other_{"other"};
};

// Each waits for the other, and both go on.
TEST_F(HostThreadWaitTest, ServesWhoeverItWaitsFor) {
  auto loads = std::make_shared<std::atomic<int>>(0);
  OnHost([&] {
    EXPECT_TRUE(HostThreadWait::Wait([&](Closure done) {
      other_.GetRunner()->PostTask([&, done] {
        for (int i = 0; i < 100; ++i) EXPECT_TRUE(HostThreadWait::Run([loads] { ++*loads; }));
        done();
      });
    }));
    EXPECT_EQ(*loads, 100);
  });
  EXPECT_TRUE(HostThreadWait::Run([loads] { ++*loads; }));  // It doesn't wait: an ordinary task.
  EXPECT_EQ(*loads, 101);
}

TEST_F(HostThreadWaitTest, NeverWaitsForWhoWaitsForIt) {
  EXPECT_TRUE(HostThreadWait::Run(
      [] { EXPECT_FALSE(HostThreadWait::Wait([](Closure) { ADD_FAILURE() << "started"; })); }));
}

// The process ends inside a call that another thread waits for.
TEST_F(HostThreadWaitTest, AfterTheEndNobodyStandsStill) {
  auto other_is_free = std::make_shared<AutoResetWaitableEvent>();
  auto waited = std::make_shared<std::atomic<bool>>(false);
  other_.GetRunner()->PostTask([=] {
    EXPECT_FALSE(HostThreadWait::Run([=] {
      HostThreadWait::End();
      // The other thread has gone on, so it may be waited for.
      *waited = HostThreadWait::Wait([=](Closure done) {
        std::thread([=] {
          other_is_free->Wait();
          done();
        }).detach();
      });
    }));
    EXPECT_FALSE(HostThreadWait::Run([] { ADD_FAILURE() << "ran"; }));
    other_is_free->Signal();
  });
  other_.Join();
  host_.Join();
  EXPECT_TRUE(*waited);
}

}  // namespace
}  // namespace tarnwell::base
