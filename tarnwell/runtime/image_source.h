#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/image_loader.h"

namespace tarnwell {

class AnimationImageScheduler;

// What a URL leads to in one runtime: the bytes, their pictures in the sizes that were wanted, and
// the clock of an animation. Things are loaded and kept only for places that show it; pictures are
// known weakly, so that one which is still shown somewhere is found again. UI thread.
class ImageSource : public std::enable_shared_from_this<ImageSource> {
 public:
  enum class State {
    kNone,      // no place shows it
    kFetching,  // its bytes
    kDrawing,   // its first picture
    kReady,     // there is a picture, and maybe a larger one to come
    kFailed,
  };

  ImageSource(ImageLoader& loader, RuntimeRef runtime, std::string url);
  ~ImageSource();

  State state() const { return state_; }

  // A place in this window shows it, until the subscription ends. `changed`: there is a better
  // picture, the next frame, or none will come. It is never called inside a call of this class.
  // An animation that has ended plays again when the first place of a page comes. `page` may be
  // whatever tells one from others as long as the place is there.
  base::Subscription Show(const WindowRef& window, std::function<void()> changed,
                          const void* page = nullptr);

  // The best picture there is for so many pixels; null: none yet.
  ImagePtr Find(int width, int height) const;
  // Whether no better one can be made.
  bool Fits(const TarnwellImage& image, int width, int height) const;
  // Asks for a better one.
  void Want(int width, int height);
  // Somebody paints the current frame with so many pixels: an animation goes on.
  void OnPainted(TarnwellImage& image, int width, int height);

  // --- For the loader ---

  const std::string& url() const { return url_; }
  int64_t runtime_id() const { return runtime_id_; }
  ImagePtr FindExactly(int width, int height) const;
  size_t CountImages() const;

 private:
  struct PixelSize {
    int width = 0;
    int height = 0;
    bool operator==(const PixelSize&) const = default;
  };
  struct Place {
    WindowRef window;
    const void* page;
  };

  // What is drawn when so much is wanted.
  PixelSize Limit(PixelSize wanted) const;
  PixelSize FirstSize(const TarnwellImage& image) const;

  WindowRef window() const;  // One of those that show it.
  void LeavePlace(std::list<Place>::iterator place);
  void Tell(ImagePtr image);

  // The way to a picture. For another size it begins at Open, as long as the bytes are there.
  void Fetch();
  void SendRequest(int attempt);
  void StopFetch();
  void OnBytes(uint32_t request, std::shared_ptr<const BufferWrap> bytes);
  void Open();
  void Draw(ImagePtr image, PixelSize wanted);
  void OnPicture(const ImagePtr& image);
  void OnFailure();
  void Add(const ImagePtr& image);

  ImageLoader& loader_;
  const base::WeakPtr<Runtime> runtime_;
  const int64_t runtime_id_;
  const std::string url_;
  bool is_svg_ = false;  // as soon as there are bytes

  State state_ = State::kNone;
  std::list<Place> places_;
  base::CallbackList<> changed_;

  struct Request {
    std::optional<uint32_t> id;          // of the network
    std::shared_ptr<WindowData> window;  // it goes with this one
  };
  std::map<uint32_t, Request> requests_;  // the first that brings bytes counts, however late
  uint32_t last_request_ = 0;
  bool is_asking_ = false;  // and will ask again if it takes long
  std::shared_ptr<const BufferWrap> bytes_;

  PixelSize own_size_;
  PixelSize wanted_;   // to be drawn as soon as the bytes are there
  PixelSize painted_;  // the most that places have shown of an animation
  std::vector<std::weak_ptr<TarnwellImage>> images_;
  std::vector<PixelSize> tried_;  // being drawn, or failed: nothing of it is tried again
  std::shared_ptr<AnimationImageScheduler> scheduler_;
};

}  // namespace tarnwell
