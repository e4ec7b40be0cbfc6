#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "engine/text/paragraph.h"
#include "engine/ui/task_runners.h"

namespace engine {

// Has other cores prepare paragraphs that will be needed soon. They get a heap at a time, for
// waking a thread takes as long as a short text; what makes no heap is left to who needs it.
class ParagraphPreparer {
 public:
  explicit ParagraphPreparer(std::vector<base::RefPtr<base::TaskRunner>> workers)
      : workers_(std::move(workers)) {}

  void Add(const std::shared_ptr<const Paragraph>& paragraph);

 private:
  const std::vector<base::RefPtr<base::TaskRunner>> workers_;
  size_t next_worker_ = 0;
  std::vector<std::weak_ptr<const Paragraph>> heap_;  // nobody waits for those that are dropped
};

}  // namespace engine
