#include "engine_changes/flutter/lib/ui/tarnwell_ext/image_threads.h"

#include <deque>
#include <utility>
#include <vector>

#include "engine/ui/ui_dart_state.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

struct Job {
  std::weak_ptr<void> whom;
  base::Closure work;
  base::Closure done;
};

// What SVGs need done, or all other images: an SVG may take seconds, and holds up none of those. On
// the UI thread. It never ends, for the threads may outlive the program's static objects.
struct ImageWork {
  base::RefPtr<base::TaskRunner> ui;
  std::vector<base::RefPtr<base::TaskRunner>> idle;
  std::deque<Job> waiting;

  static ImageWork& Of(bool is_svg) {
    static auto* const work = new ImageWork[2];
    return work[is_svg];
  }

  void PostNext() {
    while (!idle.empty() && !waiting.empty()) {
      const auto job = std::make_shared<Job>(std::move(waiting.front()));
      waiting.pop_front();
      std::shared_ptr<void> whom = job->whom.lock();
      if (whom) Post(job, std::move(whom));
    }
  }

  void Post(std::shared_ptr<Job> job, std::shared_ptr<void> whom) {
    const base::RefPtr<base::TaskRunner> thread = std::move(idle.back());
    idle.pop_back();
    thread->PostTask(
        [this, thread, ui = ui, job = std::move(job), whom = std::move(whom)]() mutable {
          job->work();
          // Both move on, so that they end on the UI thread.
          ui->PostTask([this, thread, job = std::move(job), whom = std::move(whom)] {
            idle.push_back(thread);
            PostNext();
            job->done();
          });
        });
  }
};

}  // namespace

void ImageThreads::Set(base::RefPtr<base::TaskRunner> ui, base::RefPtr<base::TaskRunner> images) {
  for (const bool is_svg : {false, true}) ImageWork::Of(is_svg) = {ui, {images}, {}};
}

bool ImageThreads::AreKnown() {
  const auto& ui = ImageWork::Of(false).ui;
  // The process has one set of them.
  if (const UIDartState* const state = ui ? nullptr : UIDartState::Current()) {
    const TaskRunners& runners = state->task_runners();
    ImageWork::Of(true) = {runners.ui, runners.svgs, {}};
    ImageWork::Of(false) = {runners.ui, runners.images, {}};
  }
  return ui != nullptr;
}

void ImageThreads::Run(bool is_svg, std::weak_ptr<void> whom, base::Closure work,
                       base::Closure done) {
  if (!AreKnown()) {
    TARNWELL_LOG(kError) << "Images can be drawn only once the engine runs.";
    return done();
  }
  ImageWork& list = ImageWork::Of(is_svg);
  list.waiting.push_back({std::move(whom), std::move(work), std::move(done)});
  list.PostNext();
}

}  // namespace engine
