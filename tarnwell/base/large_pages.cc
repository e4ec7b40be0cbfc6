#include "tarnwell/base/large_pages.h"

#include <sys/mman.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace tarnwell::base {
namespace {

constexpr size_t kLargePage = 2 << 20;
// Larger ones never come from the memory of a thread.
constexpr size_t kBlock = 30 << 20;

// The first bytes of each block stay taken: free blocks that touch each other would become one, and
// be given back.
struct Remainder {
  Remainder* next;
};
std::atomic<Remainder*> remainders;

}  // namespace

void UseLargePages(int blocks) {
  // Sanitizers have memory of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  // Once one has gone, the library takes the next ones from the memory of the thread.
  void* volatile first = std::malloc(kBlock);
  std::free(first);
  std::vector<void*> taken;
  for (int i = 0; i < blocks; ++i) {
    void* const block = std::malloc(kBlock);
    if (!block) break;
    taken.push_back(block);
    const auto address = reinterpret_cast<uintptr_t>(block);
    const uintptr_t start = (address + kLargePage - 1) / kLargePage * kLargePage;
    const uintptr_t end = (address + kBlock) / kLargePage * kLargePage;
    madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
  }
  for (void* const block : taken) {
    auto* const remainder = static_cast<Remainder*>(std::realloc(block, sizeof(Remainder)));
    remainder->next = remainders.exchange(remainder);
  }
#endif
}

}  // namespace tarnwell::base
