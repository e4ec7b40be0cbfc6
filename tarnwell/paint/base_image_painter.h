#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/css/css_value_id.h"
#include "tarnwell/css/style_types.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/image_source.h"

namespace tarnwell::paint {

// One layer, in the style's own types.
struct ImagePainterConfig {
  std::string url{};
  base::WeakPtr<Runtime> runtime{};
  WindowRef window{};
  const void* page = nullptr;  // See ImageSource::Show.
  BackgroundSize size = BoxFit::kCenter;
  EdgeOffset x{CSSValueID::kLeft, Length::Percent(0)}, y{CSSValueID::kTop, Length::Percent(0)};
  ImageRepeat repeat = ImageRepeat::kRepeat;
  bool attached = false;  // A render object shows it: only then something is loaded and held.
};

// One place that shows what a URL leads to: the background or the mask of a box, or an image
// element. UI thread.
class BaseImagePainter {
 public:
  using State = ImageSource::State;

  // `changed`: it would draw something else, or its state is another. Never called inside a call of
  // this class, so whoever changes `config` repaints by itself.
  explicit BaseImagePainter(std::function<void()> changed) : changed_(std::move(changed)) {}

  ImagePainterConfig config;
  // After each change of it. Until the new image is there the old one is drawn.
  void OnConfigChanged();

  // With each layout and paint: the pixels that are wanted, of a picture that may have one frame or
  // several.
  void AskForPixels(int width, int height);
  // For an image that stands still.
  void DecodeImage(int width, int height);
  // For an image with several frames, with each of its paints.
  void ScheduleAnimatorImage(int width, int height);

  bool IsSVG() const;
  bool IsAnimated() const { return image_ && image_->GetFrameCount() > 1; }
  State state() const { return source_ ? source_->state() : State::kNone; }
  const ImagePtr& image() const { return image_; }  // null: nothing to draw

 private:
  void OnSourceChanged();

  const std::function<void()> changed_;
  std::shared_ptr<ImageSource> source_;
  base::Subscription place_;
  ImagePtr image_;
  int wanted_width_ = 0, wanted_height_ = 0;
  std::shared_ptr<void> waiting_;  // for the wanted size to stay; ends with another one
};

}  // namespace tarnwell::paint
