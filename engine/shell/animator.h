#pragma once

#include <cstdint>
#include <memory>

#include "engine/shell/rasterizer.h"
#include "engine/shell/vsync_waiter.h"
#include "engine/ui/task_runners.h"

namespace engine {

// Decides when a program draws its frames. UI thread.
//
// Two frames can be on their way to the screen: one that is being drawn and one that waits. While
// there are two, a tick begins no frame and the request stays. So no frame is dropped, none
// overtakes another, and a slow raster thread slows the program down in place of filling memory.
class Animator : public std::enable_shared_from_this<Animator> {
 public:
  class Client {
   public:
    virtual ~Client() = default;
    virtual void OnBeginFrame(base::TimePoint target, int64_t frame_number) = 0;
    virtual void OnFrameDrawn(const ::ui::FrameTiming& timing) = 0;
    virtual void OnIdle(base::TimePoint deadline) = 0;
  };

  Animator(std::weak_ptr<Client> client, std::unique_ptr<VsyncWaiter> waiter,
           const TaskRunners& runners, std::weak_ptr<Rasterizer> rasterizer);

  void RequestFrame();
  // Sends the layers of the frame that is being built off to be drawn.
  void Render(std::shared_ptr<const LayerTree> tree);

 private:
  static constexpr int kMostFramesUnderWay = 2;

  // Is called as soon as there is a place for the tree.
  void DrawWaitingTree();
  void OnVsync(base::TimePoint start, base::TimePoint target);
  void OnFrameDrawn(const ::ui::FrameTiming& timing);
  void NotifyWhenIdle();

  const std::weak_ptr<Client> client_;
  const std::unique_ptr<VsyncWaiter> waiter_;
  const base::RefPtr<base::TaskRunner> ui_;
  const base::RefPtr<base::TaskRunner> raster_;
  const std::weak_ptr<Rasterizer> rasterizer_;

  bool is_frame_wanted_ = false;
  bool is_awaiting_vsync_ = false;
  int frames_under_way_ = 0;
  // Goes off at once, unless the program has drawn it without being asked to while two were under
  // way. Then only the last one of these is kept.
  std::shared_ptr<const LayerTree> waiting_tree_;
  ::ui::FrameTiming timing_;  // of the frame that is being built
};

}  // namespace engine
