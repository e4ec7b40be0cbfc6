/*
 * Shows one picture: a painter loads it, and this widget measures itself by its shape, paints it
 * within border and padding and tells scripts how loading went. A source goes from props.src
 * through TakeSrc into the painter's config, and OnConfigChanged has to follow for the painter to
 * hear of it. Its answers arrive in OnPainterChanged and lead to Report, which tells load or error
 * once until is_reported_ is cleared. Layout and painting both ask the painter for the pixels that
 * the picture will cover.
 */
#include "tarnwell/widgets/image.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <utility>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ui_ext.h"
#include "layout/bonode.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/paint/image_placement.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// Functions that do nothing instead of null ones, as Report calls them without asking.
Image::Image(WidgetManager& chain, const ImageProps& props)
    : Image(chain, props,
            {.load = [](const Image&, uint32_t, uint32_t) {},
             .error = [](const Image&, const std::string&) {},
             .texture_size = [](const Image&, int64_t) {}}) {}

Image::Image(WidgetManager& chain, const ImageProps& props, const Reports& reports)
    : Widget(chain, WidgetType::kImage),
      props(props),
      reports_(reports),
      painter_([this] { OnPainterChanged(); }) {
  // The config is only filled in here. The painter is told of it by the first SetAttached or
  // SetSrc.
  painter_.config.runtime = surroundings().runtime;
  painter_.config.window = surroundings().window;
  painter_.config.page = &surroundings();
}

Dart_Handle Image::Mount() {
  if (TakeSrc()) is_reported_ = false;  // Scripts may have set it since the widget was made.
  return slots().Call<Slot::kMountImageRenderObject>(
      this, ImageHandlers{
                .paint = [](Peer peer, Object canvas,
                            const NativeRect& box) { Of(peer).OnPaint(canvas, box); },
                .layout = [](Peer peer, Size size) { Of(peer).OnLayout(size); },
                .create_render_object = [](Peer peer) { Of(peer).SetAttached(1); },
                .dispose = [](Peer peer) { Of(peer).SetAttached(-1); },
            });
}

void Image::SetAttached(int change) {
  // A count rather than a flag: if a new render object is created before the old one is disposed,
  // it goes 1, 2, 1 and the painter stays attached.
  render_objects_ += change;
  painter_.config.attached = render_objects_ > 0;
  painter_.OnConfigChanged();
  Report();
  // It may have come while the element was away. One that moves goes on when it is painted.
  if (painter_.image()) MarkNeedPaint();
}

// --- Its source ---

void Image::SetSrc() {
  is_reported_ = false;
  // The same url again would be no change to TakeSrc. Once the painter has been told of an empty
  // one, a failed source is loaded anew.
  if (painter_.config.url == props.src &&
      painter_.state() == paint::BaseImagePainter::State::kFailed) {
    painter_.config.url.clear();  // Another chance.
    painter_.OnConfigChanged();
  }
  if (TakeSrc()) is_shown_ = false;
  painter_.OnConfigChanged();
  // The fade belonged to the last source. Stopped at 0.4 without the reset below, it would leave a
  // picture that doesn't fade in at 0.4.
  fade_in_ = nullptr;
  opacity_ = 1;
  Report();
  // ApplyFit asks for a new layout as well as a repaint; with the other fits the box doesn't
  // depend on the picture.
  IsMeasured() ? ApplyFit() : MarkNeedPaint();
}

bool Image::TakeSrc() {
  // Stores the new url and compares the old one in a single step. The remembered size goes with
  // the old url, so that the new source isn't measured by it.
  if (std::exchange(painter_.config.url, props.src) == props.src) return false;
  last_natural_size_ = {};
  return true;
}

// Comes outside of the isolate.
void Image::OnPainterChanged() {
  // The reference keeps the widget alive until the task has run.
  surroundings().window.RunInIsolate([image = base::RefPtr(this)](Window&) {
    image->Report();
    image->MarkNeedPaint();
  });
}

void Image::Report() {
  using State = paint::BaseImagePainter::State;
  // Stands before the return below, so the size is remembered and a change in bytes is told even
  // after loading was reported. The same number twice is told once.
  if (const ImagePtr& image = painter_.image()) {
    last_natural_size_ = natural_size();
    const int64_t bytes = image->GetTextureSize();
    if (std::exchange(texture_size_, bytes) != bytes) reports_.texture_size(*this, bytes);
  }
  const bool is_ready = painter_.state() == State::kReady && painter_.image();
  // While it is neither ready nor failed the flag stays unset, and the next change asks again.
  if (is_reported_ || !(is_ready || painter_.state() == State::kFailed)) return;
  // Set before the callbacks: if one of them calls SetSrc, that clears the flag for the new
  // source, and setting it afterwards would swallow its report.
  is_reported_ = true;
  if (IsMeasured()) ApplyFit();
  if (!is_ready) return reports_.error(*this, props.src);
  const Size size = natural_size();
  reports_.load(*this, static_cast<uint32_t>(size.width), static_cast<uint32_t>(size.height));
}

// --- Its box ---

bool Image::IsMeasured() const {
  return props.fit == BoxFit::kWidthFix || props.fit == BoxFit::kHeightFix ||
         props.fit == BoxFit::kAuto;
}

Size Image::natural_size() const {
  // The last known size stands in while the painter holds no image, so the box keeps its shape.
  const ImagePtr& image = painter_.image();
  return image ? Size{static_cast<float>(image->GetWidth()), static_cast<float>(image->GetHeight())}
               : last_natural_size_;
}

// One side follows from the other by the picture's shape. Before it is there, what isn't given is
// as small as allowed.
Size Image::MeasureContent(Size min, Size available, MeasureMode width_mode,
                           MeasureMode height_mode, Size) {
  // An unbounded side counts as 0, which leaves the minimum for it.
  const auto finite = [](float length) { return std::isfinite(length) ? length : 0; };
  const Size given{std::max(min.width, finite(available.width)),
                   std::max(min.height, finite(available.height))};
  if (!IsMeasured()) return given;

  const bool has_width = width_mode == MeasureMode::Exactly;
  const bool has_height = height_mode == MeasureMode::Exactly;
  const Size natural = natural_size();
  if (natural.width <= 0 || natural.height <= 0) {
    return {has_width ? given.width : min.width, has_height ? given.height : min.height};
  }
  // The minimum wins if the two bounds cross. A maximum that is NaN sets no limit, since std::min
  // then returns its first argument.
  const auto limit = [](float length, float least, float most) {
    return std::max(least, std::min(length, most));
  };
  const float ratio = natural.width / natural.height;
  // A picture of 400 by 200 has the ratio 2. With kAuto, an exact height of 50 and a free width,
  // it becomes 100 by 50. With neither side exact, kAuto goes by width.
  const bool by_height =
      props.fit == BoxFit::kHeightFix || (props.fit == BoxFit::kAuto && has_height && !has_width);
  if (by_height) {
    const float height =
        has_height ? given.height : limit(natural.height, min.height, available.height);
    return {has_width ? given.width : limit(height * ratio, min.width, available.width), height};
  }
  // The same picture with an exact width of 300 gets a height of 150. If only 100 is available, it
  // becomes 300 by 100: the width isn't worked out again, and ComputeFit places the picture in
  // that box.
  const float width = has_width ? given.width : limit(natural.width, min.width, available.width);
  return {width, has_height ? given.height : limit(width / ratio, min.height, available.height)};
}

void Image::ApplyFit() {
  MarkDirty();
  MarkNeedPaint();
}

engine::Rect Image::ContentBox(Size size) const {
  const EdgeInsets insets = layout_node() ? layout_node()->layout().insets : EdgeInsets();
  // In the widget's own coordinates: 100 by 80 with insets of 10 all round gives the edges 10, 10,
  // 90 and 70.
  return {insets.left, insets.top, size.width - insets.right, size.height - insets.bottom};
}

void Image::OnLayout(Size size) {
  // Asks as soon as the size is known. OnPaint asks again with the place it has aligned to pixels.
  AskForPixels(paint::ComputeFit(props.fit, natural_size(), ContentBox(size)));
}

double Image::pixel_ratio() const {
  return surroundings().window.data->metrics().device_pixel_ratio;
}

void Image::AskForPixels(const engine::Rect& place) {
  const double ratio = pixel_ratio();
  painter_.AskForPixels(paint::ToPixels(place.Width(), ratio),
                        paint::ToPixels(place.Height(), ratio));
}

// --- Painting ---

// Its own corners change with those of the box around it.
bool Image::ApplyStyleProperty(CSSPropertyID id, const ComputedStyle&) {
  using enum CSSPropertyID;
  if (id == kBorderTopLeftRadius || id == kBorderTopRightRadius || id == kBorderBottomLeftRadius ||
      id == kBorderBottomRightRadius) {
    MarkNeedPaint();
  }
  return false;
}

namespace {

// The corners of a picture are cut like those of its box, seen from within border and padding.
engine::RRect RoundedContent(const ComputedStyle& style, const engine::Rect& box,
                             const engine::Rect& content) {
  const BorderData& border = style.surround().border;
  // Percentages refer to the whole box, not to the content: 50% of a box 200 wide is 100, whatever
  // the padding.
  const auto radius = [&](const OffsetLength& lengths) {
    return engine::Point{FloatValueForLength(lengths.x, box.Width()),
                         FloatValueForLength(lengths.y, box.Height())};
  };
  engine::RRect result =
      engine::RRect{box,
                    {radius(border.top_left_radius), radius(border.top_right_radius),
                     radius(border.bottom_right_radius), radius(border.bottom_left_radius)}}
          .Fitted();
  const float left = content.left - box.left, right = box.right - content.right;
  const float top = content.top - box.top, bottom = box.bottom - content.bottom;
  // In the order of the radii, clockwise from the top left, as the loop pairs them by index.
  const std::array<engine::Point, 4> insets{
      {{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
  for (size_t i = 0; i < insets.size(); ++i) {
    // A radius of 12 behind insets of 4 and 16 leaves 8 one way and 0 the other. It must not go
    // below zero where the padding is wider than the curve.
    result.radii[i] = {std::max(0.f, result.radii[i].x - insets[i].x),
                       std::max(0.f, result.radii[i].y - insets[i].y)};
  }
  result.rect = content;
  return result;
}

}  // namespace

void Image::OnPaint(Object canvas, const NativeRect& box) {
  engine::DisplayListBuilder* const builder = engine::TarnwellUIExt::BuilderOf(canvas);
  const engine::Rect whole =
      engine::Rect::FromSize(static_cast<float>(box.left), static_cast<float>(box.top),
                             static_cast<float>(box.width), static_cast<float>(box.height));
  const double ratio = pixel_ratio();
  // ContentBox starts from zero, so its result is shifted to where the box lies on the canvas
  // before the edges are aligned.
  const engine::Rect content = paint::EdgesOnPixels(
      ContentBox({whole.Width(), whole.Height()}).Shift({whole.left, whole.top}), ratio);
  const engine::Rect place =
      paint::SharpPlace(paint::ComputeFit(props.fit, natural_size(), content), content, ratio);
  // Comes before the return below, so that the painter learns the size even when there is nothing
  // to draw yet.
  AskForPixels(place);
  const ImagePtr& image = painter_.image();
  if (!builder || !image || !image->IsValid()) return;
  // Reached only with a valid image, so the fade begins with the first paint that shows it. It may
  // change opacity_ and so has to come before alpha is worked out.
  StartFadingIn();

  // Opacity 0.5 gives 127.5, rounded to 128. The clamp keeps the value within the eight bits that
  // it is shifted into below.
  const auto alpha = static_cast<uint32_t>(std::lround(255 * std::clamp(opacity_, 0.f, 1.f)));
  builder->Save();
  // A page that slides away may be painted after its document has gone, and the styles with it.
  const engine::RRect shape =
      chain() ? RoundedContent(style(), whole, content) : engine::RRect{content, {}};
  if (shape.radii == decltype(shape.radii)()) {
    builder->ClipRect(content);
  } else {
    builder->ClipRRect(shape);
  }
  const std::shared_ptr<const engine::DlImage>& picture = image->picture();
  // The source rectangle is in the picture's own pixels, not taken from natural_size(), so that
  // the whole of it is drawn.
  builder->DrawImageRect(
      picture, {0, 0, static_cast<float>(picture->width()), static_cast<float>(picture->height())},
      place, engine::ImageQuality::kSmallerCopies, {.color = alpha << 24});
  builder->Restore();
}

void Image::StartFadingIn() {
  const std::shared_ptr<Window> window = surroundings().window.window.lock();
  const bool is_of_last_source = painter_.state() != paint::BaseImagePainter::State::kReady;
  // The order matters: a picture left from the last source returns before is_shown_ is set, and
  // the new one can still fade. It is set even without fade_in, so turning that on later doesn't
  // fade a picture already on screen.
  if (is_of_last_source || std::exchange(is_shown_, true) || !props.fade_in || !window) return;
  // Scripts may give any number, and it is counted in nanoseconds.
  const std::chrono::milliseconds duration(
      std::clamp<int64_t>(props.fade_in_duration, 0, 3'600'000));
  fade_in_ = std::make_unique<WidgetAnimation>(window->animator().weak_from_this(), duration,
                                               std::make_unique<LinearCurve>());
  fade_in_->AddListener([this](float value) {
    opacity_ = value;
    MarkNeedPaint();
  });
  // OnPaint reads this right after the call, so the first frame is transparent and the full
  // picture doesn't flash up before the fade.
  opacity_ = 0;
  fade_in_->Start();
}

void Image::MarkNeedPaint() const {
  // Painter and animation may call while the widget isn't mounted, when there is no render object
  // to mark.
  if (IsMounted()) slots().Call<Slot::kMarkImageRenderObjectNeedsPaint>(object());
}

}  // namespace tarnwell
