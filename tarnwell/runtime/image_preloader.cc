/*
 * Loads pictures ahead by taking a place at each URL's shared source until that is ready or has
 * failed. PreloadImage moves to the UI thread, Start enters the place in the map, and OnChanged
 * takes it out and calls whoever waits. The map's entries belong to the UI thread. Without a
 * runner, because the flag is off or the runtime had gone at the start, nothing is loaded.
 */
#include "tarnwell/runtime/image_preloader.h"

#include <utility>

#include "tarnwell/common/data_url.h"
#include "tarnwell/runtime/image_source.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {

ImagePreloader::ImagePreloader(RuntimeRef runtime, const WindowRef& window)
    : runtime_(runtime), window_(window) {
  const auto alive = runtime.Lock();
  if (alive && alive->feature_flags().enable_image_preload) ui_runner_ = alive->task_runners().ui;
}

// Sources belong to the UI thread.
ImagePreloader::~ImagePreloader() {
  if (!ui_runner_) return;
  // `clear` ends the sources and places there, whichever thread destroys the closure itself.
  base::TaskRunner::RunNowOrPostTask(
      ui_runner_, [map = std::exchange(image_loading_map_, nullptr)] { map->clear(); });
}

void ImagePreloader::PreloadImage(std::string url) {
  if (!ui_runner_ || IsSvgUrl(url)) return;
  base::TaskRunner::RunNowOrPostTask(ui_runner_,
                                     [weak = weak_factory_.GetWeakPtr(this), url = std::move(url)] {
                                       if (const auto self = weak.Lock()) self->Start(url);
                                     });
}

void ImagePreloader::Start(const std::string& url) {
  if (image_loading_map_->contains(url)) return;
  const auto source = ImageLoader::GetInstance().Load(runtime_, url);
  if (source->Find(0, 0)) return;
  // ImageSource::Tell posts its notice, so the entry below exists before OnChanged looks for it.
  auto place = source->Show(window_, [weak = weak_factory_.GetWeakPtr(this), url] {
    if (const auto self = weak.Lock()) self->OnChanged(url);
  });
  image_loading_map_->emplace(url, ImageLoadingTasks{source, std::move(place), {}});
}

void ImagePreloader::OnChanged(const std::string& url) {
  using State = ImageSource::State;
  const auto source = image_loading_map_->at(url).source;
  if (source->state() == State::kFetching || source->state() == State::kDrawing) return;
  // Out of the map before anybody is called, who may look into it.
  const auto done = image_loading_map_->extract(url);
  const ImagePtr image = source->Find(0, 0);
  // The place ends with `done`, after these calls. Whoever takes a place of its own meanwhile
  // keeps the source from dropping its bytes.
  for (const auto& callback : done.mapped().callbacks) callback(image);
}

bool ImagePreloader::AddImagedLoadedCallbackIfPreloading(const std::string& url,
                                                         std::function<void(ImagePtr)> callback) {
  const auto found = image_loading_map_->find(url);
  if (found == image_loading_map_->end()) return false;
  found->second.callbacks.push_back(std::move(callback));
  return true;
}

bool ImagePreloader::AddPreloadFinishCallbackIfPreloading(base::Closure callback) {
  if (image_loading_map_->empty()) return false;
  // One count for all: with three URLs it goes from 3 to 0, and the last to end calls. URLs
  // started later don't count.
  const auto left = std::make_shared<size_t>(image_loading_map_->size());
  for (auto& [url, tasks] : *image_loading_map_) {
    tasks.callbacks.push_back([left, callback](const ImagePtr&) {
      if (--*left == 0) callback();
    });
  }
  return true;
}

}  // namespace tarnwell
