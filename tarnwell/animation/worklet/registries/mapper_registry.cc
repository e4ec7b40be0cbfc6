/*
 * Keeps the mappers and orders them so that one that writes a value runs before those that read
 * it. StartMapper and StopMapper only change the set and mark it; the next call of Ordered then
 * sorts topologically, and later calls reuse the result.
 */
#include "tarnwell/animation/worklet/registries/mapper_registry.h"

#include <deque>
#include <unordered_map>
#include <utility>

#include "tarnwell/base/logging.h"

namespace tarnwell {

void Mapper::Execute() {
  // Cleared before the call, so that a mark set while the worklet runs is not lost.
  dirty = false;
  runs.Begin();
  if (nodes.empty()) {
    worklet->Call({});
  } else {
    worklet->Call({window_id, binding::PlainJSValue::Array(nodes.begin(), nodes.end())});
  }
  runs.End();
}

void MapperRegistry::StartMapper(std::shared_ptr<Mapper> mapper) {
  mappers_[mapper->id] = std::move(mapper);
  updated_ = true;
}

void MapperRegistry::StopMapper(uint32_t id) {
  const auto found = mappers_.find(id);
  if (found == mappers_.end()) return;
  found->second->subscriptions.clear();
  found->second->enabled = false;  // It may stand in the order of this frame.
  mappers_.erase(found);
  updated_ = true;
}

Mapper* MapperRegistry::Find(uint32_t id) const {
  const auto found = mappers_.find(id);
  return found == mappers_.end() ? nullptr : found->second.get();
}

const std::vector<std::shared_ptr<Mapper>>& MapperRegistry::Ordered() {
  if (!std::exchange(updated_, false)) return ordered_;
  ordered_.clear();

  std::unordered_map<const MutableValue*, std::vector<Mapper*>> readers;
  for (const auto& [id, mapper] : mappers_) {
    for (const auto& value : mapper->inputs) readers[value.get()].push_back(mapper.get());
  }
  // A mapper that reads its own output is passed over; otherwise it would wait for itself and
  // count as a cycle.
  const auto each_reader = [&](const Mapper& mapper, auto visit) {
    for (const auto& value : mapper.outputs) {
      const auto found = readers.find(value.get());
      if (found == readers.end()) continue;
      for (Mapper* reader : found->second) {
        if (reader != &mapper) visit(*reader);
      }
    }
  };

  // Counts links, not mappers: if A writes x and y and B reads both, B waits for 2, and both are
  // taken off when A is placed.
  std::unordered_map<uint32_t, int> waits_for;
  for (const auto& [id, mapper] : mappers_) {
    each_reader(*mapper, [&](Mapper& reader) { ++waits_for[reader.id]; });
  }
  std::deque<uint32_t> ready;
  for (const auto& [id, mapper] : mappers_) {
    if (waits_for[id] == 0) ready.push_back(id);
  }
  for (; !ready.empty(); ready.pop_front()) {
    ordered_.push_back(mappers_[ready.front()]);
    each_reader(*ordered_.back(), [&](Mapper& reader) {
      if (--waits_for[reader.id] == 0) ready.push_back(reader.id);
    });
  }
  // Mappers in a cycle, and those behind it, never come down to 0, so the list falls short. It is
  // then dropped whole, with the mappers that could be placed.
  if (ordered_.size() < mappers_.size()) {
    TARNWELL_LOG(kWarning) << "Cycle in mappers graph!";
    ordered_.clear();  // Until the set changes, those that run at once are the only ones.
  }
  return ordered_;
}

}  // namespace tarnwell
