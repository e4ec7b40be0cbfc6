/*
 * Runs the same checks on slots with a key of their own and on slots that share one, with objects
 * that count how many of them are alive.
 */
#include "tarnwell/base/thread_local.h"

#include <gtest/gtest.h>

#include <thread>

namespace tarnwell::base {
namespace {

struct Counted {
  explicit Counted(int* alive) : alive(alive) { ++*alive; }
  ~Counted() { --*alive; }
  int* alive;
};

template <typename Slot>
class ThreadLocalTest : public testing::Test {};
using Slots = testing::Types<ThreadLocalUniquePtr<Counted>, SharedThreadLocalUniquePtr<Counted>>;
TYPED_TEST_SUITE(ThreadLocalTest, Slots);

TYPED_TEST(ThreadLocalTest, OneObjectPerSlotAndThread) {
  // For the shared kind, these take two of the process's four indices for good.
  static const TypeParam first, second;
  int alive = 0;
  first.reset(std::make_unique<Counted>(&alive));
  second.reset(std::make_unique<Counted>(&alive));
  EXPECT_NE(first.get(), second.get());

  int alive_elsewhere = 0;
  std::thread([&] {
    EXPECT_EQ(first.get(), nullptr);
    first.reset(std::make_unique<Counted>(&alive_elsewhere));
    // Deletes the object set just before; the one left goes when the thread ends, before join
    // returns.
    first.reset(std::make_unique<Counted>(&alive_elsewhere));
    EXPECT_EQ(alive_elsewhere, 1);
  }).join();
  EXPECT_EQ(alive_elsewhere, 0);

  // Cleared by hand, because the counter is a local that would be gone by the end of this thread.
  first.reset(nullptr);
  EXPECT_EQ(alive, 1);
  second.reset(nullptr);
  EXPECT_EQ(alive, 0);
}

TEST(ThreadLocalDeathTest, SharedSlotsAreFew) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The fifth slot at the latest draws index 4, which fails the check.
  EXPECT_EXIT((SharedThreadLocalUniquePtr<int>(), SharedThreadLocalUniquePtr<int>(),
               SharedThreadLocalUniquePtr<int>(), SharedThreadLocalUniquePtr<int>(),
               SharedThreadLocalUniquePtr<int>()),
              testing::KilledBySignal(SIGABRT), "Check failed: index < kMaxSize");
}

}  // namespace
}  // namespace tarnwell::base
