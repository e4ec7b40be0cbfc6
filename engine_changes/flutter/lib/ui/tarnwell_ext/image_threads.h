#pragma once

#include <memory>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/task_runner.h"

namespace engine {

namespace base = tarnwell::base;

// The threads that read and draw images, some of them SVGs alone. UI thread.
class ImageThreads {
 public:
  ImageThreads() = delete;

  // Runs `work` on one of them, then `done` here, unless `whom` has gone before its turn. What
  // waits stands in a list of ours: the end of a thread waits for its queue, which never holds more
  // than one of these. Without an engine `done` is called at once.
  static void Run(bool is_svg, std::weak_ptr<void> whom, base::Closure work, base::Closure done);

  // From the first call inside an isolate on.
  static bool AreKnown();
  // For tests; else those of `UIDartState::Current()`.
  static void Set(base::RefPtr<base::TaskRunner> ui, base::RefPtr<base::TaskRunner> images);
};

}  // namespace engine
