#pragma once

#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/image_loader.h"

namespace tarnwell {

// Starts to load what a page's styles and elements name, before anything is mounted. One for each
// document, and only when the runtime's flags ask for it.
class ImagePreloader : public base::RefCountedThreadSafe<ImagePreloader> {
 public:
  ImagePreloader(RuntimeRef runtime, const WindowRef& window);
  ~ImagePreloader();  // Any thread. Who waits isn't called.

  base::WeakPtr<ImagePreloader> GetWeakPtr() { return weak_factory_.GetWeakPtr(this); }

  // Any thread. SVG images wait until somebody knows their size.
  void PreloadImage(std::string url);

  // UI thread. False: it isn't being loaded now, and nobody will call. Null: there is no image.
  bool AddImagedLoadedCallbackIfPreloading(const std::string& url,
                                           std::function<void(ImagePtr)> callback);
  // When all that is being loaded now is there or has failed.
  bool AddPreloadFinishCallbackIfPreloading(base::Closure callback);

 private:
  struct ImageLoadingTasks {
    std::shared_ptr<ImageSource> source;
    base::Subscription place;
    std::vector<std::function<void(ImagePtr)>> callbacks;
  };
  using ImageLoadingMap = std::unordered_map<std::string, ImageLoadingTasks>;

  void Start(const std::string& url);
  void OnChanged(const std::string& url);

  base::WeakPtrFactory weak_factory_;
  const base::WeakPtr<Runtime> runtime_;
  const WindowRef window_;
  base::RefPtr<base::TaskRunner> ui_runner_;  // null: it isn't wanted
  std::shared_ptr<ImageLoadingMap> image_loading_map_ = std::make_shared<ImageLoadingMap>();
};

}  // namespace tarnwell
