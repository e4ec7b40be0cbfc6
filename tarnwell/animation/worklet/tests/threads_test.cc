/*
 * Writes one value from the test thread and a UI thread at once and counts the notifications. Each
 * write, from either side, has to be heard exactly once, and none after the subscription is
 * dropped. on_ui() posts a task and waits for it, by which time the tasks posted earlier are done
 * too.
 */
#include <gtest/gtest.h>

#include "tarnwell/animation/worklet/shared_items/mutable_value.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/base/waitable_event.h"

namespace tarnwell {
namespace {

// A page writes and reads while the UI thread does the same, and listeners come and go there.
TEST(MutableValueThreads, BothSidesWriteAndOneIsHeard) {
  constexpr int kWrites = 2000;
  base::Thread ui("ui");
  const auto value = base::MakeRefCounted<MutableValue>(ui.GetRunner());
  const auto write = [&](double number) {
    auto next = base::MakeRefCounted<ShareableValue>();
    next->type = ValueType::kNumber;
    next->value = number;
    value->Set(std::move(next));
  };
  const auto on_ui = [&](const base::Closure& task) {
    base::AutoResetWaitableEvent done;
    ui.GetRunner()->PostTask([&] {
      task();
      done.Signal();
    });
    done.Wait();
  };

  int heard = 0;  // UI thread.
  base::Subscription subscription;
  on_ui([&] { subscription = value->AddListener([&] { ++heard; }); });
  for (int i = 1; i <= kWrites; ++i) {
    write(i);
    if (i % 20 == 0) {
      ui.GetRunner()->PostTask([&] {
        const base::Subscription brief = value->AddListener([] {});
        write(-1);
      });
    }
    EXPECT_EQ(value->Get()->type, ValueType::kNumber);
  }
  on_ui([&] { subscription = {}; });
  // 2000 writes of the test thread and one of the UI thread for every 20 of them: 2100.
  EXPECT_EQ(heard, kWrites + kWrites / 20);
  write(0);
  on_ui([] {});
  EXPECT_EQ(heard, kWrites + kWrites / 20);
}

}  // namespace
}  // namespace tarnwell
