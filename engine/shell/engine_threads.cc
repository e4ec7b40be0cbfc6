#include "engine/shell/engine_threads.h"

#include "tarnwell/base/large_pages.h"

namespace engine {

std::unique_ptr<EngineThreads> EngineThreads::instance_;

// As much as two large documents need: while one opens, the last one is still there.
EngineThreads::EngineThreads() {
  base::UseLargePages(4);
  ui_.GetRunner()->PostTask([] { base::UseLargePages(8); });
  raster_.GetRunner()->PostTask([] { base::UseLargePages(1); });  // For frames.
  for (const base::Thread& worker : workers_) {
    worker.GetRunner()->PostTask([] { base::UseLargePages(1); });
  }
  // The first text would wait for the list of installed fonts, which takes some milliseconds.
  workers_[0].GetRunner()->PostTask([fonts = fonts_] { fonts->Resolve({}); });
}

EngineThreads& EngineThreads::Get() {
  if (!instance_) instance_ = std::make_unique<EngineThreads>();
  return *instance_;
}

void EngineThreads::End(base::Closure ended) {
  if (!instance_) return ended();
  // In the order in which they give each other work.
  const auto& raster = instance_->raster_.GetRunner();
  const auto& io = instance_->io_.GetRunner();
  instance_->ui_.GetRunner()->PostTask([raster, io, ended = std::move(ended)] {
    raster->PostTask([io, ended] { io->PostTask(ended); });
  });
}

void EngineThreads::Terminate() { instance_ = nullptr; }

}  // namespace engine
