/*
 * Gathers weak references to paragraphs until there are 64, then posts them as one task to the
 * next worker in turn; without workers it does nothing.
 */
#include "engine/ui/paragraph_preparer.h"

#include <utility>

namespace engine {

void ParagraphPreparer::Add(const std::shared_ptr<const Paragraph>& paragraph) {
  constexpr size_t kHeap = 64;
  if (workers_.empty()) return;
  heap_.push_back(paragraph);
  if (heap_.size() < kHeap) return;
  // The exchange leaves heap_ empty for the next 64. In the task, lock() keeps a paragraph alive
  // while it is prepared and skips those that have gone.
  workers_[next_worker_++ % workers_.size()]->PostTask([heap = std::exchange(heap_, {})] {
    for (const auto& one : heap) {
      if (const auto kept = one.lock()) kept->Prepare();
    }
  });
}

}  // namespace engine
