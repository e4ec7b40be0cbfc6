#pragma once

#include <cstdint>
#include <memory>

#include "tarnwell/animation/worklet/shared_items/mutable_value.h"
#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {

// Of mappers and watchers, from 0. Any thread.
uint32_t NextWorkletId();

// Lets a watched value be computed again. UI thread.
void RunWatcher(const std::shared_ptr<WorkletEnvironment>& environment,
                const base::RefPtr<MutableValue>& target);

}  // namespace tarnwell
