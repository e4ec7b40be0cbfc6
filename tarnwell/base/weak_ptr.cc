/*
 * Marks an object as gone, then yields until the readers already inside have left.
 */
#include "tarnwell/base/weak_ptr.h"

#include <thread>

namespace tarnwell::base::internal {

void WeakFlag::Invalidate() {
  // With two readers inside the state becomes 5; the loop ends at 1.
  state_.fetch_or(kInvalidated, std::memory_order_acq_rel);
  while (state_.load(std::memory_order_acquire) > kInvalidated) std::this_thread::yield();
}

}  // namespace tarnwell::base::internal
