/*
 * Keeps the picture of one URL at the size in which it is painted. OnConfigChanged swaps the
 * source and subscribes to it, OnSourceChanged takes over what was loaded, and AskForPixels passes
 * the size of each paint on, by way of DecodeImage or ScheduleAnimatorImage. That size is
 * remembered, so a source that comes later is asked for it at once.
 */
#include "tarnwell/paint/base_image_painter.h"

#include <chrono>
#include <utility>

#include "tarnwell/common/data_url.h"

namespace tarnwell::paint {

void BaseImagePainter::OnConfigChanged() {
  const std::string& url = config.attached ? config.url : std::string();
  if (source_ ? source_->url() == url : url.empty()) return;
  place_ = {};
  source_ = nullptr;
  waiting_ = nullptr;
  if (url.empty()) {
    image_ = nullptr;
    return;
  }
  source_ = ImageLoader::GetInstance().Load(config.runtime, url);
  place_ = source_->Show(
      config.window, [this] { OnSourceChanged(); }, config.page);
  source_->Want(wanted_width_, wanted_height_);
  if (ImagePtr image = source_->Find(wanted_width_, wanted_height_)) image_ = std::move(image);
}

void BaseImagePainter::OnSourceChanged() {
  if (state() == State::kReady) {
    if (ImagePtr image = source_->Find(wanted_width_, wanted_height_)) image_ = std::move(image);
  } else if (state() == State::kFailed) {
    image_ = nullptr;
  }
  changed_();
}

void BaseImagePainter::AskForPixels(int width, int height) {
  if (width <= 0 || height <= 0) return;
  if (IsAnimated()) {
    ScheduleAnimatorImage(width, height);
  } else {
    DecodeImage(width, height);
  }
}

void BaseImagePainter::DecodeImage(int width, int height) {
  const bool is_new_size = width != wanted_width_ || height != wanted_height_;
  wanted_width_ = width;
  wanted_height_ = height;
  if (!source_) return;
  if (source_->state() != State::kReady) return source_->Want(width, height);

  if (ImagePtr image = source_->Find(width, height)) image_ = std::move(image);
  // The picture is good enough, so a request that still waits for an earlier size is dropped.
  if (!image_ || source_->Fits(*image_, width, height)) {
    waiting_ = nullptr;
    return;
  }
  if (waiting_ && !is_new_size) return;
  // An element that grows for a second costs one picture, not sixty.
  constexpr std::chrono::milliseconds kPatience(32);
  // A new token lets the old one expire: widths of 100, 101 and 102 within 32 ms lead to one Want,
  // for 102. The token also goes with the painter, so a task that runs later doesn't touch `this`.
  waiting_ = std::make_shared<int>();
  config.window.data->ui_runner()->PostDelayedTask(
      [this, still_waiting = std::weak_ptr(waiting_)] {
        if (!still_waiting.expired()) source_->Want(wanted_width_, wanted_height_);
      },
      kPatience);
}

void BaseImagePainter::ScheduleAnimatorImage(int width, int height) {
  wanted_width_ = width;
  wanted_height_ = height;
  // image_ mustn't be null here; AskForPixels makes sure of that through IsAnimated.
  if (source_) source_->OnPainted(*image_, width, height);
}

bool BaseImagePainter::IsSVG() const { return IsSvgUrl(config.url); }

}  // namespace tarnwell::paint
