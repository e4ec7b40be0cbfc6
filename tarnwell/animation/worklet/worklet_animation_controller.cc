/*
 * Runs mappers and frame callbacks when the Animator begins a frame. A changed input either runs
 * its mapper at once or marks it dirty and requests a frame. OnFrame() then runs the dirty mappers
 * in their order and the callbacks after them, with the frame's timestamp set for both.
 */
#include "tarnwell/animation/worklet/worklet_animation_controller.h"

#include <utility>

#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {

WorkletAnimationController::WorkletAnimationController(
    std::shared_ptr<Animator> animator, std::shared_ptr<const WorkletEnvironment> environment)
    : animator_(std::move(animator)), environment_(std::move(environment)) {
  subscription_ =
      animator_->AddFrameCallback([weak = weak_factory_.GetWeakPtr(this)](base::TimePoint time) {
        if (const auto self = weak.Lock()) self->OnFrame(time);
      });
}

int32_t WorkletAnimationController::AddRequestFrame(binding::ScriptFunctionPtr callback) {
  static int32_t next_id = 1;
  const int32_t id = next_id++;
  // Ids rise, so the map keeps the callbacks in the order in which they were added.
  frame_callbacks_.emplace(id, std::move(callback));
  MaybeRequestRender();
  return id;
}

void WorkletAnimationController::MaybeRequestRender() {
  if (std::exchange(frame_requested_, true)) return;
  animator_->ScheduleFrame();
}

void WorkletAnimationController::StartMapper(std::shared_ptr<Mapper> mapper) {
  for (const auto& input : mapper->inputs) {
    // Both pointers are weak: the mapper holds its inputs, and an input whose listener held the
    // mapper would keep both alive for good.
    mapper->subscriptions.push_back(
        input->AddListener([self = weak_factory_.GetWeakPtr(this), weak = std::weak_ptr(mapper)] {
          const auto mapper = weak.lock();
          const auto controller = self.Lock();
          if (mapper && controller) controller->DidChangeInput(mapper);
        }));
  }
  mapper_registry_.StartMapper(std::move(mapper));
  MaybeRequestRender();
}

void WorkletAnimationController::DidChangeInput(const std::shared_ptr<Mapper>& mapper) {
  const bool runs_at_once = mapper->is_sync && mapper->enabled;
  // Asked even while the mapper runs, as this is how AreEndless() learns that there is a cycle.
  if (runs_at_once && mapper->runs.AreEndless()) return;
  if (runs_at_once && !mapper->runs.IsRunning()) return mapper->Execute();
  mapper->dirty = true;
  MaybeRequestRender();
}

void WorkletAnimationController::OnFrame(base::TimePoint time) {
  // Cleared before anything runs, so that a change made during this frame schedules the next one.
  if (!std::exchange(frame_requested_, false) || !environment_->events) return;
  const double milliseconds = static_cast<double>(time.nanoseconds() / 1'000'000);
  environment_->events->SetFrameTimestamp(milliseconds);

  {
    const Cascade cascade;
    const auto mappers = mapper_registry_.Ordered();  // Worklets may start and stop some.
    for (const auto& mapper : mappers) {
      if (mapper->dirty && mapper->runs.WereEndless()) mapper->dirty = false;  // Or it begins anew.
      if (mapper->enabled && mapper->dirty) mapper->Execute();
    }
  }
  for (const auto& [id, callback] : std::exchange(frame_callbacks_, {})) {
    if (callback) callback->Call({milliseconds});
  }
  // A mapper that a worklet started or stopped after Ordered() needs another frame, with a new
  // order.
  if (mapper_registry_.updated()) MaybeRequestRender();

  if (environment_->events) environment_->events->SetFrameTimestamp(std::nullopt);
}

}  // namespace tarnwell
