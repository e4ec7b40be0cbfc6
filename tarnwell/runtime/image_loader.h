#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_image.h"
#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/weak_ptr.h"

namespace tarnwell {

class ImageSource;
class Runtime;
struct WindowRef;

using engine::TarnwellImage;
using ImagePtr = std::shared_ptr<TarnwellImage>;
using RuntimeRef = const base::WeakPtr<Runtime>&;

// Finds what a URL leads to, fetches and decodes it, and holds the images that were used last. UI
// thread, one for the process; tests make their own with other limits.
class ImageLoader {
 public:
  struct Limits {
    size_t images = 1999;
    int64_t bytes = 104'857'599;
  };

  static ImageLoader& GetInstance();
  ImageLoader() : ImageLoader(Limits{}) {}
  explicit ImageLoader(Limits limits) : limits_(limits) {}
  ~ImageLoader();

  // All who show the URL in this runtime share one source.
  std::shared_ptr<ImageSource> Load(RuntimeRef runtime, const std::string& url);

  // --- Bytes ---

  // From the network, a data URL or the package. The callback comes once, on this thread, maybe at
  // once; without bytes after a failure, and not at all when the runtime has gone. Requests to the
  // network have a number; `late` is called when one has taken long (see HttpClient).
  std::optional<uint32_t> FetchImageRawData(
      RuntimeRef runtime, const WindowRef& window, std::string url,
      std::function<void(std::shared_ptr<const BufferWrap>)> callback,
      base::Closure late = nullptr);
  void CancelFetchImageData(RuntimeRef runtime, uint32_t id);

  // --- Pictures ---

  // Null: no image. Any thread.
  static ImagePtr GetImage(std::shared_ptr<const BufferWrap> bytes, bool is_svg);
  // Draws the first frame of what the source has read in this size (0: the image's own) and keeps
  // it. Who asks for what is being drawn already gets the same image. Without an image after a
  // failure.
  using Decoded = std::function<void(ImagePtr image, bool synchronous)>;
  void DecodeImage(ImageSource& source, ImagePtr image, int width, int height, Decoded callback);
  // Of just this size, or null.
  ImagePtr GetImageFromCache(RuntimeRef runtime, const std::string& url, int width, int height);
  // The largest there is.
  ImagePtr GetBestFitImageFromCache(RuntimeRef runtime, const std::string& url);

  // The runtime's own files have changed: whoever shows one from now on reads it anew. Those that
  // show it keep what they have.
  void ForgetFiles(int64_t runtime_id);
  void PurgeRuntime(int64_t runtime_id);
  // Only reports what there is: what is shown isn't to vanish, and the rest is within its limits.
  void PruneAllCache() const;

  static int64_t IdOf(RuntimeRef runtime);  // 0 when it has gone

  // --- For the sources ---

  void StopDecoding(ImageSource& source);
  void MarkUsed(const TarnwellImage& image);
  void Forget(ImageSource& source);

 private:
  struct Cached {
    std::shared_ptr<ImageSource> source;
    ImagePtr image;
    int64_t bytes;
  };
  struct Decoding {
    ImagePtr image;
    std::vector<Decoded> callbacks;
  };
  struct ImageCacheKey {
    ImageSource* source;  // It stops its decodings before it goes.
    int width, height;
    auto operator<=>(const ImageCacheKey&) const = default;
  };

  std::shared_ptr<ImageSource> Find(int64_t runtime_id, const std::string& url) const;
  void DidDecode(const ImageCacheKey& key);
  void Admit(std::shared_ptr<ImageSource> source, const ImagePtr& image);
  void Drop(std::list<Cached>::iterator entry);
  void DropIf(const std::function<bool(const ImageSource&)>& is_unwanted);

  const Limits limits_;
  // Owned by those who show them, and by the images in the list.
  std::map<std::pair<int64_t, std::string>, std::weak_ptr<ImageSource>> sources_;
  std::map<ImageCacheKey, Decoding> decodings_;
  int64_t cache_memory_ = 0;
  std::unordered_map<const TarnwellImage*, std::list<Cached>::iterator> cache_index_;
  std::list<Cached> cache_list_;  // the one used last stands first
};

}  // namespace tarnwell
