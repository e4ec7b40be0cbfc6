/*
 * Measures through the kernel's own counters whether the allocator settings take effect: page
 * faults for memory touched in advance, resident size for memory given back. Each test works in a
 * thread of its own and joins it.
 */
#include "tarnwell/base/large_pages.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace tarnwell::base {
namespace {

// Minor faults of the calling thread alone, so other threads don't disturb the count.
long FaultsOfThread() {
  rusage usage;
  getrusage(RUSAGE_THREAD, &usage);
  return usage.ru_minflt;
}

long KilobytesOfProcess() {
  std::ifstream rollup("/proc/self/smaps_rollup");
  std::string word;
  // Skips word by word to the label; the number after it is in kilobytes. If the label isn't
  // found, the result is 0.
  while (rollup >> word && word != "Rss:") {
  }
  long kilobytes = 0;
  rollup >> kilobytes;
  return kilobytes;
}

class LargePagesTest : public testing::Test {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizer has memory of its own.";
#endif
  }
};

// Otherwise there is one for each large page, of which they fill four.
TEST_F(LargePagesTest, ThingsFindTheMemoryThatWasTouched) {
  std::thread([] {
    constexpr size_t kThings = 8000, kBytes = 1000;
    std::vector<std::unique_ptr<char[]>> things(kThings);
    UseLargePages(1);
    // Touches 9,000,000 bytes for 8,000,000 bytes of things, which leaves room for what the
    // allocator adds to each.
    TouchMemory((kThings + 1000) * kBytes);
    const long faults = FaultsOfThread();
    for (auto& thing : things) thing = std::make_unique<char[]>(kBytes);
    EXPECT_LE(FaultsOfThread() - faults, 1);
  }).join();
}

TEST_F(LargePagesTest, WhatIsFreeIsGivenBackAndTakenAsItIsUsed) {
  std::thread([] {
    constexpr size_t kPicture = 1 << 20;
    std::vector<std::unique_ptr<char[]>> pictures(10);
    UseLargePages(1);
    for (auto& picture : pictures) picture = std::make_unique<char[]>(kPicture);
    const long before = KilobytesOfProcess();
    for (auto& picture : pictures) picture = nullptr;
    GiveMemoryBack();
    // Nobody writes much into these.
    for (auto& picture : pictures) {
      // Plain make_unique would write zeros to the whole megabyte and make all of its pages
      // resident again.
      picture = std::make_unique_for_overwrite<char[]>(kPicture);
      picture[0] = 1;
    }
    // Ten megabytes were freed, and at least nine must stay away; the tenth allows for the pages
    // touched since.
    EXPECT_LT(KilobytesOfProcess(), before - 9 * 1024);
  }).join();
}

}  // namespace
}  // namespace tarnwell::base
