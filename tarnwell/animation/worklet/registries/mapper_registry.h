#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "tarnwell/animation/worklet/shared_items/mutable_value.h"

namespace tarnwell {

// A worklet that runs when one of its inputs has changed: at once, or in the next frame.
struct Mapper {
  uint32_t id = 0;
  bool dirty = true;
  bool is_sync = false;
  bool enabled = true;
  int32_t window_id = 0;
  binding::ScriptFunctionPtr worklet{};
  std::vector<base::RefPtr<MutableValue>> inputs{}, outputs{};
  std::vector<uint32_t> nodes{};                       // Attached ones, by view tag.
  std::shared_ptr<const ScriptFunctions> functions{};  // Of the page, for this worklet alone.

  Cascade::Runs runs{};
  std::vector<base::Subscription> subscriptions{};

  // With the window and the nodes, if there are any.
  void Execute();
};

// The mappers of one window, those that write a value before those that read it. UI thread.
class MapperRegistry {
 public:
  void StartMapper(std::shared_ptr<Mapper> mapper);  // In place of another one with its id.
  void StopMapper(uint32_t id);
  Mapper* Find(uint32_t id) const;

  // Started or stopped one since the last order.
  bool updated() const { return updated_; }
  const std::vector<std::shared_ptr<Mapper>>& Ordered();

 private:
  std::map<uint32_t, std::shared_ptr<Mapper>> mappers_;
  std::vector<std::shared_ptr<Mapper>> ordered_;
  bool updated_ = false;
};

}  // namespace tarnwell
