#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "tarnwell/animation/worklet/registries/mapper_registry.h"
#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/animator.h"

namespace tarnwell {

struct WorkletEnvironment;

// The frame loop of one window's worklets: runs what has changed, and asks for the next frame only
// while something waits for it. UI thread.
class WorkletAnimationController : public base::RefCountedThreadSafe<WorkletAnimationController> {
 public:
  WorkletAnimationController(std::shared_ptr<Animator> animator,
                             std::shared_ptr<const WorkletEnvironment> environment);

  // Called once, in the next frame, with its time in milliseconds.
  int32_t AddRequestFrame(binding::ScriptFunctionPtr callback);
  void RemoveRequestFrame(int32_t id) { frame_callbacks_.erase(id); }
  size_t requested_frames() const { return frame_callbacks_.size(); }

  void MaybeRequestRender();

  // From now on the mapper hears of changes of its inputs.
  void StartMapper(std::shared_ptr<Mapper> mapper);
  MapperRegistry& mapper_registry() { return mapper_registry_; }

 private:
  void OnFrame(base::TimePoint time);
  void DidChangeInput(const std::shared_ptr<Mapper>& mapper);

  base::WeakPtrFactory weak_factory_;
  const std::shared_ptr<Animator> animator_;
  const std::shared_ptr<const WorkletEnvironment> environment_;
  bool frame_requested_ = false;
  MapperRegistry mapper_registry_;
  std::map<int32_t, binding::ScriptFunctionPtr> frame_callbacks_;
  base::Subscription subscription_;
};

}  // namespace tarnwell
