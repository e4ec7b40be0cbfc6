#pragma once

#include <memory>

#include "tarnwell/base/task_runner.h"

namespace tarnwell::base {

// For what has to end on its own thread, as the last step of its Release(). The task owns the
// object, so that it also goes when the thread has ended. The runner often belongs to the object,
// which may be gone before the call returns: hence a reference of its own.
template <typename T>
void DeleteOn(RefPtr<TaskRunner> runner, const T* object) {
  if (runner->RunsTasksOnCurrentThread()) {
    delete object;
  } else {
    runner->PostTask([owner = std::shared_ptr<const T>(object)] {});
  }
}

}  // namespace tarnwell::base
