#pragma once

#include <memory>

#include "engine/shell/io_manager.h"
#include "engine/text/font_collection.h"
#include "engine/ui/task_runners.h"
#include "tarnwell/base/thread.h"

namespace engine {

// The threads of all windows, with what these share. Made at the first run and ended only with the
// process: the renderer keeps the UI runner, so no thread may belong to a window.
//
// The platform thread may wait for raster and IO, which wait for nobody. Nobody waits for the UI
// thread or for the platform thread: the program's main blocks the one until the other has
// answered.
class EngineThreads {
 public:
  // Platform thread.
  static EngineThreads& Get();
  // `ended` runs on the IO thread when all that has been posted is done, but for images. At once
  // without threads.
  static void End(base::Closure ended);
  static void Terminate();

  EngineThreads();

  TaskRunners RunnersFor(base::RefPtr<base::TaskRunner> platform) const {
    return {std::move(platform),
            ui_.GetRunner(),
            raster_.GetRunner(),
            io_.GetRunner(),
            {workers_[0].GetRunner(), workers_[1].GetRunner(), workers_[2].GetRunner()},
            {images_[0].GetRunner(), images_[1].GetRunner()},
            {svgs_[0].GetRunner(), svgs_[1].GetRunner()}};
  }
  const std::shared_ptr<FontCollection>& fonts() const { return fonts_; }
  const std::shared_ptr<IOManager>& io_manager() const { return io_manager_; }

 private:
  static std::unique_ptr<EngineThreads> instance_;

  const std::shared_ptr<FontCollection> fonts_ = std::make_shared<FontCollection>();
  const std::shared_ptr<IOManager> io_manager_ = std::make_shared<IOManager>();
  // The first to be joined stands last: what it still posts is heard.
  base::Thread workers_[3]{base::Thread("engine.worker"), base::Thread("engine.worker"),
                           base::Thread("engine.worker")};
  base::Thread io_{"engine.io"};
  base::Thread raster_{"engine.raster"};
  base::Thread ui_{"engine.ui"};
  base::Thread images_[2]{base::Thread("engine.images"), base::Thread("engine.images")};
  base::Thread svgs_[2]{base::Thread("engine.svgs"), base::Thread("engine.svgs")};
};

}  // namespace engine
