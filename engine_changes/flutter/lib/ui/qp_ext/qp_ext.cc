/*
 * Gives each UI state one lazily made object and uses it to run callbacks on the UI thread,
 * dropping them uncalled once the state has gone or is shutting down.
 */
#include "engine_changes/flutter/lib/ui/qp_ext/qp_ext.h"

#include <utility>

#include "tarnwell/base/logging.h"

namespace engine {

std::weak_ptr<QPExt> QPExt::GetCurrent(UIDartState* state) {
  if (!state->qp_ext) state->qp_ext = std::make_shared<QPExt>(state);
  return state->qp_ext;
}

void QPExt::PostTaskOnUIRunner(std::function<void()> callback) const {
  const auto state = state_.lock();
  if (!state) return;
  if (state->is_shutting_down()) {
    TARNWELL_LOG(kError) << "UIDartState IsShuttingDown.";
    return;
  }
  base::TaskRunner::RunNowOrPostTask(state->task_runners().ui,
                                     [state, callback = std::move(callback)] {
                                       // Asked again, for shutdown may begin while the task waits
                                       // in the queue.
                                       if (callback && !state->is_shutting_down()) callback();
                                     });
}

}  // namespace engine
