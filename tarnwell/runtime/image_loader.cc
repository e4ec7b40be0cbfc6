/*
 * Turns a URL into bytes and bytes into drawn images, and keeps the images used last within two
 * limits. `sources_` finds the one source for a runtime and URL but doesn't own it, while an entry
 * of the list owns both its source and its image. DecodeImage joins requests for the same source
 * and size, and DidDecode offers the result to the list before it answers them. List, index and
 * `cache_memory_` must gain and lose an entry together, which Admit and Drop see to.
 */
#include "tarnwell/runtime/image_loader.h"

#include <algorithm>
#include <array>
#include <climits>
#include <string_view>

#include "tarnwell/base/logging.h"
#include "tarnwell/common/data_url.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/image_source.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {
namespace {

// Null when the URL can't be parsed or its base64 is broken. The buffer points into the text or
// the vector, so these go to the heap and are handed over along with the span.
std::shared_ptr<const BufferWrap> HandleDataUrl(const std::string& url) {
  DataUrlResult result;
  if (!DataUrl::Parser(url, result)) return nullptr;
  if (!result.is_base64) {
    const auto text = std::make_shared<const std::string>(std::move(result.data));
    // Taken after the move: a short string holds its characters within itself, so their address
    // changes when it moves.
    const auto* bytes = reinterpret_cast<const uint8_t*>(text->data());
    return BufferWrap::CreateWithoutCopy({bytes, text->size()}, text);
  }
  auto decoded = DecodeBase64(result.data);
  if (!decoded) {
    TARNWELL_LOG(kError) << "HandleDataUrl: failed to decode base64 url";
    return nullptr;
  }
  const auto bytes = std::make_shared<const std::vector<uint8_t>>(std::move(*decoded));
  return BufferWrap::CreateWithoutCopy(*bytes, bytes);
}

bool UsesNetwork(std::string_view url) {
  return url.starts_with("http:") || url.starts_with("https") || url.starts_with("//");
}

// A data URL may be megabytes long.
std::string_view ForLog(const std::string& url) { return std::string_view(url).substr(0, 200); }

}  // namespace

// Never destroyed: at the end of the process the threads of its images have gone.
ImageLoader& ImageLoader::GetInstance() {
  static ImageLoader& loader = *new ImageLoader;
  return loader;
}

// Members end in reverse order, so the list goes first, while its sources can still use `sources_`
// and `decodings_` in Forget.
ImageLoader::~ImageLoader() = default;

int64_t ImageLoader::IdOf(RuntimeRef runtime) {
  return reinterpret_cast<int64_t>(runtime.Lock().get());
}

std::shared_ptr<ImageSource> ImageLoader::Find(int64_t runtime_id, const std::string& url) const {
  const auto found = sources_.find({runtime_id, url});
  return found == sources_.end() ? nullptr : found->second.lock();
}

std::shared_ptr<ImageSource> ImageLoader::Load(RuntimeRef runtime, const std::string& url) {
  auto source = Find(IdOf(runtime), url);
  if (source) return source;
  source = std::make_shared<ImageSource>(*this, runtime, url);
  sources_[{source->runtime_id(), url}] = source;
  return source;
}

// Called from the source's destructor, when weak pointers to it have expired already. If
// ForgetFiles has removed its entry and Load has made another source for the URL, the entry found
// here is alive and stays.
void ImageLoader::Forget(ImageSource& source) {
  StopDecoding(source);
  const auto found = sources_.find({source.runtime_id(), source.url()});
  if (found != sources_.end() && found->second.expired()) sources_.erase(found);
}

void ImageLoader::ForgetFiles(int64_t runtime_id) {
  const auto is_file = [runtime_id](int64_t id, const std::string& url) {
    return id == runtime_id && !UsesNetwork(url) && !url.starts_with("data:");
  };
  // Only weak pointers go here, so no source ends while the map is being changed. Those still
  // shown live on without an entry.
  std::erase_if(sources_,
                [&](const auto& entry) { return is_file(entry.first.first, entry.first.second); });
  DropIf([&](const ImageSource& source) { return is_file(source.runtime_id(), source.url()); });
}

// ---- Bytes -------------------------------------------------------------------------------------

std::optional<uint32_t> ImageLoader::FetchImageRawData(
    RuntimeRef runtime, const WindowRef& window, std::string url,
    std::function<void(std::shared_ptr<const BufferWrap>)> callback, base::Closure late) {
  const base::RefPtr<Runtime> alive = runtime.Lock();
  if (!alive) return std::nullopt;
  using Bytes = std::shared_ptr<const BufferWrap>;
  // Holds the runtime weakly: an answer that comes after its end is dropped.
  const auto deliver = [weak = base::WeakPtr<Runtime>(runtime),
                        callback = std::move(callback)](Bytes bytes) {
    const base::RefPtr<Runtime> runtime = weak.Lock();
    if (!runtime) return;
    base::TaskRunner::RunNowOrPostTask(
        runtime->task_runners().ui,
        [callback, bytes = std::move(bytes)]() mutable { callback(std::move(bytes)); });
  };

  if (url.empty() || window.window.expired()) {
    deliver(nullptr);
    return std::nullopt;
  }
  if (UsesNetwork(url)) {
    if (url.starts_with("//")) url.insert(0, "https:");
    return alive->GetHttpClient()->Request(std::move(url), window.window, deliver, std::move(late));
  }
  if (url.starts_with("data:")) {
    // A long URL is parsed away from the UI thread, and `deliver` finds the way back.
    alive->task_runners().background->PostTask(
        [url = std::move(url), deliver] { deliver(HandleDataUrl(url)); });
  } else {
    alive->delegate()->LoadResourceAsync(
        url, [deliver](int32_t, Bytes bytes) { deliver(std::move(bytes)); });
  }
  return std::nullopt;
}

void ImageLoader::CancelFetchImageData(RuntimeRef runtime, uint32_t id) {
  if (const auto alive = runtime.Lock()) alive->GetHttpClient()->CancelRequest(id);
}

// ---- Pictures ----------------------------------------------------------------------------------

ImagePtr ImageLoader::GetImage(std::shared_ptr<const BufferWrap> bytes, bool is_svg) {
  auto image = std::make_shared<TarnwellImage>(bytes, bytes->bytes(), 0, 0, is_svg);
  // Without this check a width or height of zero would reach the divisions in
  // ImageSource::FirstSize.
  return image->Prepare() && image->GetWidth() > 0 && image->GetHeight() > 0 ? image : nullptr;
}

void ImageLoader::DecodeImage(ImageSource& source, ImagePtr image, int width, int height,
                              Decoded callback) {
  // The order matters: a decoding under way is joined first, then an image that exists already is
  // used, and only then does a missing `image` count as a failure. The callback's flag is true
  // when it is called before this method returns.
  const ImageCacheKey key{&source, width, height};
  if (const auto found = decodings_.find(key); found != decodings_.end()) {
    found->second.callbacks.push_back(std::move(callback));
    return;
  }
  if (ImagePtr known = source.FindExactly(width, height)) {
    MarkUsed(*known);
    return callback(std::move(known), true);
  }
  if (!image) {
    TARNWELL_LOG(kError) << "LoadImage: LoadImageFromBuffer failed, cache_key="
                         << ForLog(source.url());
    return callback(nullptr, true);
  }
  if (image->IsValid()) return callback(std::move(image), true);

  image->SetTargetWH(width, height);
  image->SetOnFrameCallback([this, key] { DidDecode(key); });
  // The entry must be there before the frame is asked for, or else DidDecode might find nobody to
  // answer.
  decodings_[key] = {image, {std::move(callback)}};
  image->LoadNextFrame();
}

void ImageLoader::DidDecode(const ImageCacheKey& key) {
  // Taken out before anybody is called, so a callback that asks for this size again doesn't add to
  // the list being walked through. After StopDecoding there is no entry, and the source, which may
  // have gone, isn't touched.
  auto decoding = decodings_.extract(key);
  if (!decoding) return;
  ImagePtr image = std::move(decoding.mapped().image);
  image->UnsetOnFrameCallback();
  if (image->IsValid()) {
    Admit(key.source->shared_from_this(), image);
  } else {
    TARNWELL_LOG(kError) << "LoadImage: image is invalid, cache_key=" << ForLog(key.source->url());
    image = nullptr;
  }
  for (const Decoded& callback : decoding.mapped().callbacks) callback(image, false);
}

void ImageLoader::StopDecoding(ImageSource& source) {
  // Keys are ordered by source, then width, then height, so these two bounds enclose all sizes of
  // one source. The callbacks are dropped uncalled.
  const auto end = decodings_.upper_bound({&source, INT_MAX, INT_MAX});
  decodings_.erase(decodings_.lower_bound({&source, INT_MIN, INT_MIN}), end);
}

ImagePtr ImageLoader::GetImageFromCache(RuntimeRef runtime, const std::string& url, int width,
                                        int height) {
  const auto source = Find(IdOf(runtime), url);
  ImagePtr image = source ? source->FindExactly(width, height) : nullptr;
  if (image) MarkUsed(*image);
  return image;
}

ImagePtr ImageLoader::GetBestFitImageFromCache(RuntimeRef runtime, const std::string& url) {
  const auto source = Find(IdOf(runtime), url);
  return source ? source->Find(INT_MAX, INT_MAX) : nullptr;
}

// ---- The images used last ----------------------------------------------------------------------

void ImageLoader::Admit(std::shared_ptr<ImageSource> source, const ImagePtr& image) {
  if (image->LacksFrames()) return;  // Whoever shows it next may have all of them.
  // A URL may hold the picture itself.
  const int64_t bytes = image->GetTextureSize() + std::ssize(source->url());
  // Room is made at the end, where the images unused for longest stand. With 1999 images at a
  // limit of 1999, one goes before the new one comes.
  while (!cache_list_.empty() &&
         (cache_list_.size() >= limits_.images || cache_memory_ + bytes > limits_.bytes)) {
    Drop(std::prev(cache_list_.end()));
  }
  // True only when the list is empty by now and the image alone is beyond the limit. It then lives
  // as long as others hold it.
  if (cache_memory_ + bytes > limits_.bytes) return;
  cache_memory_ += bytes;
  cache_list_.push_front({std::move(source), image, bytes});
  cache_index_[image.get()] = cache_list_.begin();
}

void ImageLoader::Drop(std::list<Cached>::iterator entry) {
  const Cached dropped = std::move(*entry);  // ends last: its source asks for the loader
  cache_memory_ -= dropped.bytes;
  cache_index_.erase(dropped.image.get());
  cache_list_.erase(entry);
}

void ImageLoader::MarkUsed(const TarnwellImage& image) {
  const auto found = cache_index_.find(&image);
  if (found == cache_index_.end()) return;
  // Splicing moves the entry without making its iterator invalid, so the index stays right.
  cache_list_.splice(cache_list_.begin(), cache_list_, found->second);
}

void ImageLoader::DropIf(const std::function<bool(const ImageSource&)>& is_unwanted) {
  for (auto entry = cache_list_.begin(); entry != cache_list_.end();) {
    // Steps on first, since Drop erases the entry.
    const auto current = entry++;
    if (is_unwanted(*current->source)) Drop(current);
  }
}

void ImageLoader::PurgeRuntime(int64_t runtime_id) {
  DropIf([runtime_id](const ImageSource& source) { return source.runtime_id() == runtime_id; });
}

void ImageLoader::PruneAllCache() const {
  constexpr std::array<const char*, 4> kUnits{"B", "kB", "MB", "GB"};
  int64_t memory = cache_memory_;
  size_t unit = 0;
  // 3,000,000 bytes become 2929 and then 2, shown as "2 MB"; exactly 1024 stays "1024 B".
  for (; memory > 1024 && unit + 1 < kUnits.size(); ++unit) memory /= 1024;
  size_t evicted = 0;
  for (const auto& [key, weak] : sources_) {
    if (const auto source = weak.lock()) evicted += source->CountImages();
  }
  // Takes off the images that the list holds, leaving those that only others keep alive. The list
  // may hold more than were counted, as a source whose entry ForgetFiles has removed can still add
  // images; `min` keeps the unsigned number from wrapping around.
  evicted -= std::min(evicted, cache_list_.size());
  TARNWELL_LOG(kInfo) << "current cache count: " << cache_list_.size()
                      << ", current cache memory: " << memory << " " << kUnits[unit]
                      << ", weak_cache_count: " << evicted
                      << ", best fit image count: " << sources_.size();
}

}  // namespace tarnwell
