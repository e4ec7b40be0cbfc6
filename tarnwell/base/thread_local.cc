/*
 * Keeps per-thread values under pthread keys. A slot either has its own key or an index into a
 * block of entries, which a thread allocates at its first set and which hangs on one common key.
 * At the end of a thread, pthreads pass a value that isn't null to the key's destroy function.
 */
#include "tarnwell/base/thread_local.h"

#include <array>
#include <atomic>
#include <cstddef>

#include "tarnwell/base/logging.h"

namespace tarnwell::base::internal {
namespace {

constexpr size_t kMaxSize = 4;

struct Entry {
  void* value = nullptr;
  DestroyFunction destroy = nullptr;
};
using Block = std::array<Entry, kMaxSize>;

void DestroyBlock(void* value) {
  std::unique_ptr<Block> block(static_cast<Block*>(value));
  for (const Entry& entry : *block) {
    if (entry.value) entry.destroy(entry.value);
  }
}

// Created at first use, so static slots elsewhere don't depend on the order of initialization.
const ThreadLocalPointer& GlobalKey() {
  static const ThreadLocalPointer key(DestroyBlock);
  return key;
}

uint8_t GenerateIndex() {
  static std::atomic<uint8_t> next_index{0};
  // Indices aren't given back, so even short-lived slots use them up.
  uint8_t index = next_index++;
  TARNWELL_CHECK(index < kMaxSize);
  return index;
}

}  // namespace

ThreadLocalPointer::ThreadLocalPointer(DestroyFunction destroy) {
  TARNWELL_CHECK(pthread_key_create(&key_, destroy) == 0);
}

void ThreadLocalPointer::set(void* value) const {
  TARNWELL_CHECK(pthread_setspecific(key_, value) == 0);
}

SharedThreadLocalPointer::SharedThreadLocalPointer(DestroyFunction destroy)
    : destroy_(destroy), index_(GenerateIndex()) {}

void* SharedThreadLocalPointer::get() const {
  auto* block = static_cast<Block*>(GlobalKey().get());
  return block ? (*block)[index_].value : nullptr;
}

void SharedThreadLocalPointer::set(void* value) const {
  auto* block = static_cast<Block*>(GlobalKey().get());
  if (!block) {
    block = new Block;
    GlobalKey().set(block);
  }
  (*block)[index_] = {value, destroy_};
}

}  // namespace tarnwell::base::internal
