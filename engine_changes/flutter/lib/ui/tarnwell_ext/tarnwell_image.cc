#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_image.h"

#include <atomic>
#include <optional>
#include <string>
#include <utility>

#include "engine/codec/image_generator.h"
#include "engine/svg/svg_document.h"
#include "engine/ui/native_call.h"
#include "engine_changes/flutter/lib/ui/tarnwell_ext/image_threads.h"
#include "tarnwell/base/logging.h"

namespace engine {
namespace {

struct PixelSize {
  int width = 0;
  int height = 0;

  bool operator==(const PixelSize&) const = default;
};

// ---- What moves --------------------------------------------------------------------------------

// The part of a moving picture in what all of them may take together. Each keeps all of its pixels,
// however small it is shown, and a few small files could ask for more memory than there is. Frames
// that are shown in this size come on top of that, but only as many as are in sight.
class MovingShare {
 public:
  // Null: so much isn't left.
  static std::unique_ptr<MovingShare> Take(int64_t bytes) {
    constexpr int64_t kMost = 256 << 20;
    std::unique_ptr<MovingShare> share(new MovingShare(bytes));
    return (taken_by_all_ += bytes) <= kMost ? std::move(share) : nullptr;
  }
  ~MovingShare() { taken_by_all_ -= bytes_; }

 private:
  explicit MovingShare(int64_t bytes) : bytes_(bytes) {}

  static inline std::atomic<int64_t> taken_by_all_ = 0;
  const int64_t bytes_;
};

}  // namespace

// ---- The picture -------------------------------------------------------------------------------

struct TarnwellImage::State : std::enable_shared_from_this<State> {
  virtual ~State() = default;

  virtual bool Prepare() = 0;
  virtual void SetTarget(PixelSize size) { target = size; }
  // Whether the next frame differs from the current one.
  virtual bool HasMoreToDraw() const = 0;
  // A thread of images, one call at a time. Null with the reason on failure.
  virtual std::shared_ptr<const Bitmap> Draw(PixelSize wanted, std::string& error) = 0;
  // Back on the UI thread, with what Draw has made.
  virtual void DidDraw(PixelSize wanted, bool succeeded) = 0;

  void LoadNextFrame() {
    if (!HasMoreToDraw()) return Tell();
    struct Drawing {
      PixelSize wanted;
      std::shared_ptr<DlImage> picture;
    };
    const auto drawing = std::make_shared<Drawing>(Drawing{target, nullptr});
    const auto draw = [this, drawing] {
      std::string error;
      drawing->picture = DlImage::FromBitmap(Draw(drawing->wanted, error));
      if (!drawing->picture && !is_unwanted) {
        TARNWELL_LOG(kError) << "An image can't be drawn: " << error;
      }
    };
    is_drawing = true;
    is_asked_again = false;
    ImageThreads::Run(is_svg, weak_from_this(), draw, [this, drawing] {
      is_drawing = false;
      has_failed = !drawing->picture;
      if (drawing->picture) frame.image = std::move(drawing->picture);
      DidDraw(drawing->wanted, !has_failed);
      // An animation draws the next frame when this one's time is over.
      const bool is_outdated = frame_count == 1 && target != drawing->wanted && HasMoreToDraw();
      if (is_asked_again && is_outdated) LoadNextFrame();
      Tell();
    });
  }

  // A moving picture keeps all of its pixels, also when it shows a smaller copy.
  PixelSize TextureSize() const {
    if (!frame.image) return {};
    return frame_count > 1 ? size : PixelSize{frame.image->width(), frame.image->height()};
  }

  void Tell() const {
    // The callback may replace itself.
    if (const auto callback = on_frame) callback();
  }

  PixelSize size;
  PixelSize target;
  int frame_count = 1;
  int play_count = 1;
  int frame_duration = 0;
  bool is_infinite = false;
  bool is_svg = false;
  bool lacks_frames = false;
  bool is_drawing = false;
  bool is_asked_again = false;  // while it is being drawn
  bool has_failed = false;
  std::atomic<bool> is_unwanted = false;  // The image has gone.
  std::function<void()> on_frame;
  CanvasImage frame;  // the current one
};

class TarnwellImage::RasterFrames : public State {
 public:
  RasterFrames(std::shared_ptr<const void> owner, std::span<const uint8_t> bytes)
      : owner_(std::move(owner)), bytes_(bytes) {}
  // Pixels have no header to read.
  explicit RasterFrames(std::unique_ptr<ImageGenerator> generator)
      : generator_(std::move(generator)) {}

  bool Prepare() override {
    if (owner_ || !bytes_.empty()) {
      generator_ =
          ImageGenerator::Create(std::exchange(owner_, nullptr), std::exchange(bytes_, {}));
    }
    if (!generator_) return false;
    size = {generator_->width(), generator_->height()};
    frame_count = static_cast<int>(generator_->frames().size());
    play_count = static_cast<int>(generator_->play_count());
    is_infinite = generator_->play_count() == ImageGenerator::kInfinitePlayCount;
    if (frame_count > 1) share_ = MovingShare::Take(int64_t{4} * size.width * size.height);
    if (frame_count > 1 && !share_) {
      TARNWELL_LOG(kWarning) << "A moving picture of " << size.width << " by " << size.height
                             << " pixels stands still: too many large ones move already.";
      frame_count = 1;
      lacks_frames = true;
    }
    return frame_count > 0;
  }

  // A moving picture that is shown larger from now on is sharp at once. The frame that is being
  // drawn comes in the old size; whoever paints it asks again.
  void SetTarget(PixelSize wanted) override {
    target = wanted;
    if (is_drawing || !whole_ || frame.image->width() == size.width) return;
    if (frame.image->width() >= wanted.width && frame.image->height() >= wanted.height) return;
    frame.image = DlImage::FromBitmap(whole_);
    if (whole_ == ground_.picture) ground_.is_shared = true;
  }

  bool HasMoreToDraw() const override { return generator_ != nullptr; }

  std::shared_ptr<const Bitmap> Draw(PixelSize wanted, std::string& error) override {
    if (!generator_) return nullptr;
    if (frame_count == 1) {
      return generator_->Decode(wanted.width > 0 ? wanted.width : size.width,
                                wanted.height > 0 ? wanted.height : size.height, error);
    }
    whole_ = nullptr;  // makes room for the next one
    whole_ = generator_->DrawNext(next_frame_, ground_, error);
    if (!whole_) return nullptr;
    auto shown = SmallerCopy(whole_, wanted);
    // As long as only a copy is shown, the next frame may be drawn on this one.
    if (whole_ == ground_.picture) ground_.is_shared = shown == whole_;
    return shown;
  }

  void DidDraw(PixelSize, bool succeeded) override {
    if (frame_count == 1) {
      generator_.reset();
    } else if (succeeded) {
      frame_duration = generator_->frames()[next_frame_].duration;
      next_frame_ = (next_frame_ + 1) % frame_count;
    }
  }

 private:
  // The one that the painter would make of the frame. Made here, it is all that frames hold on
  // their way to the painter and after that.
  static std::shared_ptr<const Bitmap> SmallerCopy(std::shared_ptr<const Bitmap> frame,
                                                   PixelSize wanted) {
    const auto is_half_enough = [](int wanted, int side) {
      return wanted > 0 && wanted <= side / 2;
    };
    while (is_half_enough(wanted.width, frame->width()) &&
           is_half_enough(wanted.height, frame->height())) {
      auto half = frame->MakeHalfSize();
      if (!half) break;
      frame = std::move(half);
    }
    return frame;
  }

  std::shared_ptr<const void> owner_;
  std::span<const uint8_t> bytes_;
  std::unique_ptr<ImageGenerator> generator_;  // until a still image is drawn
  std::unique_ptr<MovingShare> share_;         // null: it stands still
  int next_frame_ = 0;
  ImageGenerator::Ground ground_;
  std::shared_ptr<const Bitmap> whole_;  // the current frame of a moving one, in its own size
};

class TarnwellImage::SvgFrames : public State {
 public:
  SvgFrames(std::shared_ptr<const void> owner, std::span<const uint8_t> text)
      : owner_(std::move(owner)), text_(text) {}

  bool Prepare() override {
    if (text_.empty()) return true;
    document_ = SvgDocument::Parse(std::exchange(text_, {}));
    owner_.reset();
    if (!document_) return true;
    const SvgDocument::Size own_size = SizeOfDocument();
    size = Limit({ToInt(own_size.width), ToInt(own_size.height)});
    target = size;
    return true;
  }

  void SetTarget(PixelSize wanted) override {
    if (!document_) return;
    target = wanted == PixelSize() ? size : Limit(wanted);
  }

  bool HasMoreToDraw() const override {
    return document_ && target.width > 0 && target.height > 0 && target != drawn_;
  }

  std::shared_ptr<const Bitmap> Draw(PixelSize wanted, std::string& error) override {
    // All of it, also the broken part of a pixel that `size` leaves out.
    const SvgDocument::Size whole = document_->size();
    return document_->Draw(wanted.width, wanted.height, wanted.width / whole.width,
                           wanted.height / whole.height, error, SvgDocument::kPatience,
                           &is_unwanted);
  }

  void DidDraw(PixelSize wanted, bool succeeded) override {
    if (succeeded) drawn_ = wanted;
  }

 private:
  // Above it a size is taken for a mistake.
  static constexpr int kLongestSide = 1 << 20;
  static constexpr int kUsualSide = 200;

  static int ToInt(double length) {
    return length > kLongestSide ? kLongestSide + 1 : length > 0 ? static_cast<int>(length) : 0;
  }
  static PixelSize Limit(PixelSize size) {
    return {size.width > kLongestSide ? kUsualSide : size.width,
            size.height > kLongestSide ? kUsualSide : size.height};
  }

  // A side that isn't given follows from the view box.
  SvgDocument::Size SizeOfDocument() {
    SvgDocument::Size given = document_->size();
    const std::optional<SvgDocument::Size> box = document_->view_box_size();
    if (!box || !(box->width > 0 && box->height > 0)) return given;
    if (given.width == 0 && given.height == 0) {
      given = *box;
    } else if (given.width == 0) {
      given.width = given.height * box->width / box->height;
    } else if (given.height == 0) {
      given.height = given.width * box->height / box->width;
    }
    document_->set_container_size(given);
    return given;
  }

  std::shared_ptr<const void> owner_;
  std::span<const uint8_t> text_;
  std::unique_ptr<SvgDocument> document_;
  PixelSize drawn_;
};

TarnwellImage::TarnwellImage(std::shared_ptr<const void> owner, std::span<const uint8_t> bytes,
                             int target_width, int target_height, bool is_svg)
    : state_(is_svg ? std::shared_ptr<State>(std::make_shared<SvgFrames>(std::move(owner), bytes))
                    : std::make_shared<RasterFrames>(std::move(owner), bytes)) {
  state_->is_svg = is_svg;
  state_->target = {target_width, target_height};
}

TarnwellImage::TarnwellImage(std::shared_ptr<const void> owner, std::span<const uint8_t> pixels,
                             int width, int height, TarnwellRawDataFormat, bool is_svg)
    : state_(is_svg ? std::shared_ptr<State>(std::make_shared<SvgFrames>(nullptr, pixels.first(0)))
                    : std::make_shared<RasterFrames>(
                          ImageGenerator::FromRawRgba(std::move(owner), pixels, width, height))) {
  state_->is_svg = is_svg;
  state_->size = {width, height};
}

// A drawing that goes on tells nobody.
TarnwellImage::~TarnwellImage() {
  state_->is_unwanted = true;
  state_->on_frame = nullptr;
}

bool TarnwellImage::Prepare() { return state_->Prepare(); }
void TarnwellImage::SetTargetWH(int width, int height) { state_->SetTarget({width, height}); }
void TarnwellImage::SetOnFrameCallback(std::function<void()> callback) {
  state_->on_frame = std::move(callback);
}
void TarnwellImage::UnsetOnFrameCallback() { state_->on_frame = nullptr; }
void TarnwellImage::LoadNextFrame() {
  // The one that is being drawn answers.
  if (state_->is_drawing) {
    state_->is_asked_again = true;
  } else {
    state_->LoadNextFrame();
  }
}

int TarnwellImage::GetWidth() const { return state_->size.width; }
int TarnwellImage::GetHeight() const { return state_->size.height; }
int TarnwellImage::GetTargetWidth() const { return state_->target.width; }
int TarnwellImage::GetTargetHeight() const { return state_->target.height; }
int TarnwellImage::GetTextureWidth() const { return state_->TextureSize().width; }
int TarnwellImage::GetTextureHeight() const { return state_->TextureSize().height; }
int64_t TarnwellImage::GetTextureSize() const {
  return int64_t{4} * GetTextureWidth() * GetTextureHeight();
}
bool TarnwellImage::IsValid() const { return picture() != nullptr; }
int TarnwellImage::GetFrameCount() const { return state_->frame_count; }
int TarnwellImage::GetPlayCount() const { return state_->play_count; }
bool TarnwellImage::IsInfinitePlayCount() const { return state_->is_infinite; }
int TarnwellImage::GetFrameDuration() const { return state_->frame_duration; }
bool TarnwellImage::HasFailed() const { return state_->has_failed; }
bool TarnwellImage::LacksFrames() const { return state_->lacks_frames; }
const std::shared_ptr<const DlImage>& TarnwellImage::picture() const { return state_->frame.image; }
CanvasImage* TarnwellImage::GetCanvasImagePtr() const {
  return IsValid() ? &state_->frame : nullptr;
}
Dart_Handle TarnwellImage::GetCanvasImage() const {
  return IsValid() ? natives::NewImage(picture()) : Dart_Null();
}

}  // namespace engine
