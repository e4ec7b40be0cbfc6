#include "tarnwell/base/large_pages.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <memory>
#include <thread>
#include <vector>

namespace tarnwell::base {
namespace {

long FaultsOfThread() {
  rusage usage;
  getrusage(RUSAGE_THREAD, &usage);
  return usage.ru_minflt;
}

// Otherwise there is one for each large page, of which they fill four.
TEST(LargePagesTest, ThingsFindTheMemoryThatWasTouched) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "The sanitizer has memory of its own.";
#endif
  std::thread([] {
    constexpr size_t kThings = 8000, kBytes = 1000;
    std::vector<std::unique_ptr<char[]>> things(kThings);
    UseLargePages(1);
    TouchMemory((kThings + 1000) * kBytes);
    const long faults = FaultsOfThread();
    for (auto& thing : things) thing = std::make_unique<char[]>(kBytes);
    EXPECT_LE(FaultsOfThread() - faults, 1);
  }).join();
}

}  // namespace
}  // namespace tarnwell::base
