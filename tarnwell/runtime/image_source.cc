/*
 * Keeps one URL's picture for one runtime, fetching and drawing only while somebody has a place in
 * it. Show starts Fetch, OnBytes keeps the bytes, Open parses them, Draw chooses a size and lets
 * the loader decode, and OnPicture or OnFailure sets the state and tells the places. The bytes
 * stay until the last place goes, so Want can draw another size without a new request. Images are
 * held weakly; those who show them and the loader's list keep them alive.
 */
#include "tarnwell/runtime/image_source.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <string_view>
#include <utility>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/image_threads.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/paint/animation_image_scheduler.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {
namespace {

constexpr int kLongestSvgSide = 4096;
constexpr int kAttempts = 3;

// The name may lie: "icon.svg?v=2" is an SVG, too. No other format begins like this.
bool IsXml(std::span<const uint8_t> bytes) {
  // The length is given because a zero byte stands in the middle, where the literal would
  // otherwise end.
  constexpr std::string_view kAhead("\xEF\xBB\xBF\xFE\xFF\0 \t\r\n", 10);  // Also in UTF-16.
  const auto first = std::ranges::find_if(
      bytes, [&](char byte) { return kAhead.find(byte) == std::string_view::npos; });
  return first != bytes.end() && *first == '<';
}

}  // namespace

// The id is kept by itself, so the loader finds the source's entry even after the runtime has
// gone.
ImageSource::ImageSource(ImageLoader& loader, RuntimeRef runtime, std::string url)
    : loader_(loader),
      runtime_(runtime),
      runtime_id_(ImageLoader::IdOf(runtime)),
      url_(std::move(url)) {}

ImageSource::~ImageSource() {
  StopFetch();
  loader_.Forget(*this);
}

// ---- Places ------------------------------------------------------------------------------------

base::Subscription ImageSource::Show(const WindowRef& window, std::function<void()> changed,
                                     const void* page) {
  const auto callback = std::make_shared<base::Subscription>(changed_.Add(std::move(changed)));
  // Counted before the new place is added, which would otherwise count itself.
  const bool is_new_page = std::ranges::count(places_, page, &Place::page) == 0;
  if (scheduler_ && is_new_page) scheduler_->StartAgainIfEnded();
  // The iterator must hold while other places come and go, which a list grants.
  const auto place = places_.insert(places_.end(), {window, page});
  if (state_ == State::kFailed) tried_.clear();  // a new place is a new chance
  if (Find(0, 0)) {
    state_ = State::kReady;
  } else if (state_ != State::kDrawing) {
    state_ = State::kFetching;
    Fetch();
  }
  return base::Subscription([weak = weak_from_this(), callback, place] {
    *callback = {};
    if (const auto self = weak.lock()) self->LeavePlace(place);
  });
}

WindowRef ImageSource::window() const {
  const auto open = std::ranges::find_if(
      places_, [](const Place& place) { return !place.window.window.expired(); });
  return open == places_.end() ? WindowRef() : open->window;
}

void ImageSource::LeavePlace(std::list<Place>::iterator place) {
  places_.erase(place);
  if (!places_.empty()) {
    // A request goes on if it has no number, and so can't be cancelled, or if its window still has
    // a place here. If none goes on, all are cancelled and a new one is sent through another
    // place's window.
    const auto stays = [this](const auto& entry) {
      const Request& request = entry.second;
      const auto is_there = [&](const Place& at) { return at.window.data == request.window; };
      return !request.id || std::ranges::any_of(places_, is_there);
    };
    if (requests_.empty() || std::ranges::any_of(requests_, stays)) return;
    StopFetch();
    return Fetch();
  }
  StopFetch();
  loader_.StopDecoding(*this);
  if (scheduler_) scheduler_->Pause();
  state_ = State::kNone;
  // Also makes a picture still being parsed stale, as Open compares the bytes before it draws.
  bytes_ = nullptr;
  wanted_ = {};
  painted_ = {};
  tried_.clear();
}

// Posted, for who has called may not expect to be called.
void ImageSource::Tell(ImagePtr image) {
  const auto runtime = runtime_.Lock();
  if (!runtime) return;
  // A picture too large to be kept lives until the places have taken it.
  runtime->task_runners().ui->PostTask([weak = weak_from_this(), image = std::move(image)] {
    if (const auto self = weak.lock()) self->changed_.Notify();
  });
}

// ---- Pictures ----------------------------------------------------------------------------------

ImageSource::PixelSize ImageSource::Limit(PixelSize wanted) const {
  // A size of zero means no wish. An 800x600 picture wanted at 1600x300 gives 800x300; an SVG is
  // limited to 4096 a side instead.
  if (wanted.width <= 0 || wanted.height <= 0) return {};
  const PixelSize most = is_svg_ ? PixelSize{kLongestSvgSide, kLongestSvgSide} : own_size_;
  return {std::min(wanted.width, most.width), std::min(wanted.height, most.height)};
}

// For when nobody has named a size: the picture is made to fit the window in device pixels, but
// isn't enlarged. A 4000x3000 picture in a 400x800 viewport with a ratio of 2 is scaled by 0.2 to
// 800x600.
ImageSource::PixelSize ImageSource::FirstSize(const TarnwellImage& image) const {
  PixelSize most{kLongestSvgSide, kLongestSvgSide};
  if (const WindowRef window = this->window(); !is_svg_ && window.data) {
    const Metrics metrics = window.data->metrics();
    most = {static_cast<int>(metrics.viewport.width * metrics.device_pixel_ratio),
            static_cast<int>(metrics.viewport.height * metrics.device_pixel_ratio)};
  }
  if (most.width <= 0 || most.height <= 0) return own_size_;
  const double scale = std::min(
      {1.0, double(most.width) / image.GetWidth(), double(most.height) / image.GetHeight()});
  return {std::max(1, static_cast<int>(std::ceil(image.GetWidth() * scale))),
          std::max(1, static_cast<int>(std::ceil(image.GetHeight() * scale)))};
}

bool ImageSource::Fits(const TarnwellImage& image, int width, int height) const {
  const PixelSize wanted = Limit({width, height});
  if (image.GetFrameCount() > 1 || wanted == PixelSize()) return true;
  const PixelSize has{image.GetTextureWidth(), image.GetTextureHeight()};
  // A larger picture can be shown smaller, but an SVG is drawn anew for each size.
  return is_svg_ ? has == wanted : has.width >= wanted.width && has.height >= wanted.height;
}

ImagePtr ImageSource::Find(int width, int height) const {
  ImagePtr best;
  bool best_fits = false;
  for (const auto& weak : images_) {
    ImagePtr image = weak.lock();
    if (!image) continue;
    // The smallest that is large enough, or else the largest.
    const bool fits = Fits(*image, width, height);
    const bool is_smaller = best && image->GetTextureSize() < best->GetTextureSize();
    // Of square textures 200, 400 and 800 wide in a picture of 1000, a wish for 300 finds 400, and
    // one for 900 finds 800.
    if (!best || (fits && !best_fits) || (fits == best_fits && is_smaller == fits)) {
      best = std::move(image);
      best_fits = fits;
    }
  }
  if (best) loader_.MarkUsed(*best);
  return best;
}

ImagePtr ImageSource::FindExactly(int width, int height) const {
  const PixelSize wanted = width == 0 && height == 0 ? own_size_ : PixelSize{width, height};
  for (const auto& weak : images_) {
    ImagePtr image = weak.lock();
    if (image && wanted == PixelSize{image->GetTextureWidth(), image->GetTextureHeight()}) {
      return image;
    }
  }
  return nullptr;
}

size_t ImageSource::CountImages() const {
  return std::ranges::count_if(images_, [](const auto& image) { return !image.expired(); });
}

void ImageSource::Want(int width, int height) {
  if (places_.empty()) return;
  if (state_ != State::kReady) {
    // Before there is a picture, wishes are merged: 300x100 and 200x400 make 300x400, which Draw
    // takes up later.
    wanted_ = {std::max(wanted_.width, width), std::max(wanted_.height, height)};
    return;
  }
  const PixelSize size = Limit({width, height});
  const ImagePtr best = Find(width, height);
  // `tried_` holds sizes being drawn as well as some that failed, so that they aren't started
  // again.
  if ((best && Fits(*best, width, height)) || std::ranges::count(tried_, size)) return;
  wanted_ = size;
  if (bytes_) {
    Open();
  } else {
    // The bytes are missing when all places had gone and a new one found an image still alive.
    Fetch();
  }
}

void ImageSource::OnPainted(TarnwellImage& image, int width, int height) {
  if (!scheduler_ || places_.empty()) return;
  // Only grows while there are places, so that places of different sizes don't make the animation
  // change its size back and forth.
  painted_ = {std::max(painted_.width, width), std::max(painted_.height, height)};
  image.SetTargetWH(painted_.width, painted_.height);
  scheduler_->OnFrame();
}

// ---- Bytes -------------------------------------------------------------------------------------

void ImageSource::Fetch() {
  // One series of attempts at a time; after the third is late, a new place may start another.
  if (!std::exchange(is_asking_, true)) SendRequest(1);
}

void ImageSource::SendRequest(int attempt) {
  const WindowRef window = this->window();
  const uint32_t request = ++last_request_;
  // Entered before the request is sent, for the answer may come before FetchImageRawData returns.
  // OnBytes has then removed the entry, and the id isn't needed any more.
  requests_[request] = {std::nullopt, window.data};
  const auto done = [weak = weak_from_this(), request](auto bytes) {
    if (const auto self = weak.lock()) self->OnBytes(request, std::move(bytes));
  };
  const auto late = [weak = weak_from_this(), request, attempt] {
    const auto self = weak.lock();
    if (!self || !self->requests_.contains(request)) return;
    // The late request isn't cancelled: up to three of a series may be open, and the first with
    // bytes counts.
    if (attempt < kAttempts) return self->SendRequest(attempt + 1);
    self->is_asking_ = false;
  };
  const auto id = loader_.FetchImageRawData(runtime_, window, url_, done, late);
  const auto sent = requests_.find(request);
  if (sent != requests_.end()) sent->second.id = id;
}

void ImageSource::StopFetch() {
  is_asking_ = false;
  // Emptied before anything is cancelled, so an answer that still comes finds no entry and is
  // ignored by OnBytes.
  for (const auto& [request, sent] : std::exchange(requests_, {})) {
    if (sent.id) loader_.CancelFetchImageData(runtime_, *sent.id);
  }
}

void ImageSource::OnBytes(uint32_t request, std::shared_ptr<const BufferWrap> bytes) {
  if (requests_.erase(request) == 0) return;
  const bool is_empty = !bytes || bytes->bytes().empty();
  if (is_empty && !requests_.empty()) return;  // another one may have more luck
  StopFetch();
  if (is_empty) return OnFailure();
  bytes_ = std::move(bytes);
  is_svg_ = IsXml(bytes_->bytes());
  // A source that is ready stays so while it draws another size, and its places keep what they
  // have.
  if (state_ == State::kFetching) state_ = State::kDrawing;
  Open();
}

// ---- Drawing -----------------------------------------------------------------------------------

// The thread of the scripts and this one have better things to do than to parse a large SVG.
void ImageSource::Open() {
  const auto opened = std::make_shared<ImagePtr>();
  const PixelSize wanted = std::exchange(wanted_, {});
  if (wanted != PixelSize()) tried_.push_back(wanted);
  const auto open = [opened, bytes = bytes_, is_svg = is_svg_] {
    *opened = ImageLoader::GetImage(bytes, is_svg);
  };
  const auto start = [weak = weak_from_this(), opened, open, wanted, bytes = bytes_] {
    const auto self = weak.lock();
    if (!self || self->bytes_ != bytes) return;
    engine::ImageThreads::Run(self->is_svg_, self, open,
                              [self = self.get(), opened, wanted, bytes] {
                                if (self->bytes_ == bytes) self->Draw(std::move(*opened), wanted);
                              });
  };
  // Bytes may be there before the first window is.
  if (engine::ImageThreads::AreKnown()) {
    start();
  } else {
    window().RunInIsolate([start](Window&) { start(); });
  }
}

void ImageSource::Draw(ImagePtr image, PixelSize wanted) {
  if (!image) {
    TARNWELL_LOG(kError) << "load image failed. data size: " << bytes_->bytes().size();
    return OnFailure();
  }
  // Whoever has asked meanwhile knows the size from the layout.
  if (wanted == PixelSize()) wanted = std::exchange(wanted_, {});
  own_size_ = {image->GetWidth(), image->GetHeight()};
  PixelSize size = Limit(wanted);
  if (size == PixelSize()) size = FirstSize(*image);
  // Want looks up limited sizes, so the limited one is noted, too: an 800x600 picture opened for
  // 1600x1200 has both in `tried_`. A success takes both out.
  if (size != wanted) tried_.push_back(size);
  loader_.DecodeImage(*this, std::move(image), size.width, size.height,
                      [weak = weak_from_this(), size, wanted](const ImagePtr& drawn, bool) {
                        const auto self = weak.lock();
                        if (!self) return;
                        if (!drawn) return self->OnFailure();
                        std::erase(self->tried_, size);
                        std::erase(self->tried_, wanted);
                        self->OnPicture(drawn);
                      });
}

void ImageSource::OnPicture(const ImagePtr& image) {
  Add(image);
  state_ = State::kReady;
  const auto runtime = runtime_.Lock();
  // Only an animated picture brings a scheduler, without which OnPainted does nothing.
  if (image->GetFrameCount() > 1 && runtime) {
    scheduler_ = std::make_shared<AnimationImageScheduler>(runtime->task_runners().ui);
    scheduler_->Attach(image, [this](uint32_t) { changed_.Notify(); });
  }
  Tell(image);
}

// The sizes that have failed stay in `tried_`.
void ImageSource::OnFailure() {
  // When a larger size fails while a smaller image is alive, that one stays in use: the state is
  // kept and nobody is told.
  if (Find(0, 0)) return;
  state_ = State::kFailed;
  Tell(nullptr);
}

void ImageSource::Add(const ImagePtr& image) {
  // Clears out dead entries, and the same image as well, since DecodeImage may answer with one
  // known already. CountImages would otherwise count it twice.
  std::erase_if(images_, [&](const auto& known) {
    const ImagePtr alive = known.lock();
    return !alive || alive == image;
  });
  images_.push_back(image);
}

}  // namespace tarnwell
