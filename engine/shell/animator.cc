/*
 * Takes requests for frames, waits for a tick, lets the client build and hands the tree to the
 * raster thread, whose answer comes back as a task on the UI thread. The count of frames under way
 * holds back both ticks and trees; OnFrameDrawn lowers it and starts what has waited. Callbacks
 * hold the animator weakly, so they don't reach it once it has gone.
 */
#include "engine/shell/animator.h"

#include <chrono>
#include <utility>

namespace engine {
namespace {

using std::chrono_literals::operator""ms;
constexpr base::TimeDelta kQuietTime = 50ms;
constexpr base::TimeDelta kLongIdleTime = 100ms;

int64_t Micros(base::TimePoint time) { return time.nanoseconds() / 1000; }

}  // namespace

Animator::Animator(std::weak_ptr<Client> client, std::unique_ptr<VsyncWaiter> waiter,
                   const TaskRunners& runners, std::weak_ptr<Rasterizer> rasterizer)
    : client_(std::move(client)),
      waiter_(std::move(waiter)),
      ui_(runners.ui),
      raster_(runners.raster),
      rasterizer_(std::move(rasterizer)) {}

void Animator::RequestFrame() {
  is_frame_wanted_ = true;
  // With two frames under way only the wish is noted; OnFrameDrawn asks again.
  if (is_awaiting_vsync_ || frames_under_way_ >= kMostFramesUnderWay) return;
  is_awaiting_vsync_ = true;
  waiter_->AwaitVsync(
      [weak_this = weak_from_this()](base::TimePoint start, base::TimePoint target) {
        if (const auto animator = weak_this.lock()) animator->OnVsync(start, target);
      });
}

void Animator::OnVsync(base::TimePoint start, base::TimePoint target) {
  is_awaiting_vsync_ = false;
  const auto client = client_.lock();
  // The request stays until a frame has been drawn.
  if (!client || frames_under_way_ >= kMostFramesUnderWay) return;
  // Cleared before the client is called, so that a request made while it builds counts for the
  // next frame.
  is_frame_wanted_ = false;
  timing_ = {.frame_number = timing_.frame_number + 1,
             .vsync = Micros(start),
             .build_start = Micros(base::TimePoint::Now())};
  client->OnBeginFrame(target, timing_.frame_number);
  client->OnIdle(target);
  if (!is_frame_wanted_) NotifyWhenIdle();
}

void Animator::NotifyWhenIdle() {
  ui_->PostDelayedTask(
      [weak_this = weak_from_this(), last_frame = timing_.frame_number] {
        const auto animator = weak_this.lock();
        if (!animator || animator->is_frame_wanted_) return;
        // Another frame has begun meanwhile, so this time wasn't quiet.
        if (animator->timing_.frame_number != last_frame) return;
        const auto client = animator->client_.lock();
        if (client) client->OnIdle(base::TimePoint::Now() + kLongIdleTime);
      },
      kQuietTime);
}

void Animator::Render(std::shared_ptr<const LayerTree> tree) {
  timing_.build_finish = Micros(base::TimePoint::Now());
  waiting_tree_ = std::move(tree);
  DrawWaitingTree();
}

void Animator::DrawWaitingTree() {
  if (!waiting_tree_ || frames_under_way_ >= kMostFramesUnderWay) return;
  ++frames_under_way_;
  DrawInTurns(raster_, [weak_this = weak_from_this(), ui = ui_, rasterizer = rasterizer_,
                        tree = std::exchange(waiting_tree_, nullptr),
                        timing = timing_](const auto& is_over) mutable {
    const auto alive = rasterizer.lock();
    // A false result keeps the tree and leaves the frame counted. Without a rasterizer the frame
    // counts as drawn, or its place would never become free.
    if (alive && !alive->Draw(*tree, timing, is_over)) return false;
    tree = nullptr;
    ui->PostTask([weak_this, timing] {
      if (const auto animator = weak_this.lock()) animator->OnFrameDrawn(timing);
    });
    return true;
  });
}

void Animator::OnFrameDrawn(const ::ui::FrameTiming& timing) {
  // Comes first, for the next two calls look at the count. With two under way and a tree waiting
  // it goes from 2 to 1 and back to 2, and the request stays.
  --frames_under_way_;
  DrawWaitingTree();
  if (is_frame_wanted_) RequestFrame();
  if (const auto client = client_.lock()) client->OnFrameDrawn(timing);
}

}  // namespace engine
