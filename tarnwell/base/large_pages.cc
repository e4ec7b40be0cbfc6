#include "tarnwell/base/large_pages.h"

#include <malloc.h>
#include <sys/mman.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

namespace tarnwell::base {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kHasSanitizer = true;
#else
constexpr bool kHasSanitizer = false;
#endif

constexpr uintptr_t kLargePage = 2 << 20;
// Larger ones never come from the memory of a thread.
constexpr size_t kBlock = 30 << 20;
// For what the library writes in front of a free block.
constexpr size_t kHead = 4096;

// The beginning of each block stays taken, up to the first large page. Otherwise the library would
// fill that part first, in small pages, and would join the free blocks and give them back. It costs
// no memory, for nobody writes there.
struct Beginning {
  Beginning* next;
};
std::atomic<Beginning*> beginnings;

std::span<char> LargePagesOf(void* block) {
  const auto up_to_page = [](uintptr_t address) { return address / kLargePage * kLargePage; };
  const auto start = reinterpret_cast<uintptr_t>(block);
  const uintptr_t first = up_to_page(start + sizeof(Beginning) + kHead + kLargePage - 1);
  return {reinterpret_cast<char*>(first), up_to_page(start + kBlock) - first};
}

void Advise(int advice) {
  for (Beginning* each = beginnings; each; each = each->next) {
    const std::span<char> pages = LargePagesOf(each);
    madvise(pages.data(), pages.size(), advice);
  }
}

}  // namespace

void UseLargePages(int blocks) {
  if (kHasSanitizer) return;  // It has memory of its own.
  // Once one has gone, the library takes the next ones from the memory of the thread.
  void* volatile from_system = std::malloc(kBlock);
  std::free(from_system);
  std::vector<void*> taken;
  for (int i = 0; i < blocks; ++i) {
    void* const block = std::malloc(kBlock);
    if (!block) break;
    taken.push_back(block);
    const std::span<char> pages = LargePagesOf(block);
    madvise(pages.data(), pages.size(), MADV_HUGEPAGE);
  }
  // The end, too: what is free behind the last thing of a thread is never given back.
  [[maybe_unused]] void* volatile end = std::malloc(1);
  for (void* const block : taken) {
    const size_t length = LargePagesOf(block).data() - kHead - static_cast<char*>(block);
    auto* const beginning = static_cast<Beginning*>(std::realloc(block, length));
    beginning->next = beginnings;
    while (!beginnings.compare_exchange_weak(beginning->next, beginning)) {
    }
  }
}

void TouchMemory(size_t bytes) {
  if (kHasSanitizer) return;
  Advise(MADV_HUGEPAGE);
  constexpr size_t kPiece = 1 << 20;  // Small enough for what is left of a block.
  constexpr size_t kSmallPage = 4096;
  std::vector<std::unique_ptr<char[]>> pieces(bytes / kPiece);
  for (auto& piece : pieces) {
    piece = std::make_unique_for_overwrite<char[]>(kPiece);
    volatile char* const memory = piece.get();
    for (size_t at = 0; at < kPiece; at += kSmallPage) memory[at] = 0;
  }
}

void GiveMemoryBack() {
  // Otherwise the system makes large pages of what is left, and takes all the memory again.
  Advise(MADV_NOHUGEPAGE);
  malloc_trim(0);
}

}  // namespace tarnwell::base
