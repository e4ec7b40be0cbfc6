#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/display_list/geometry.h"
#include "tarnwell/paint/base_image_painter.h"
#include "tarnwell/renderer/widget_animation.h"
#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

struct ImageProps {
  std::string src{};
  BoxFit fit = BoxFit::kScaleToFill;
  bool fade_in = false;
  int64_t fade_in_duration = 500;  // Milliseconds.
  bool show_menu_by_longpress = false;
};

// What an image element shows: one picture, fitted into its content box, in however many render
// objects.
class Image final : public Widget, public LayoutMeasurable {
 public:
  using Props = ImageProps;
  static const Attribute<Props> kAttributes[];
  static constexpr bool kHasSemantics = true;  // it knows the aria attributes

  // What happens to a `src`, once for each time it is set. UI thread.
  struct Reports {
    std::function<void(const Image& image, uint32_t width, uint32_t height)> load{};
    std::function<void(const Image& image, const std::string& src)> error{};
    std::function<void(const Image& image, int64_t bytes)> texture_size{};
  };

  Image(WidgetManager& chain, const ImageProps& props);  // Tells nobody.
  Image(WidgetManager& chain, const ImageProps& props, const Reports& reports);

  std::string Description() const override { return "Image"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override;

  Size MeasureContent(Size min, Size available, MeasureMode width_mode, MeasureMode height_mode,
                      Size max) override;
  ConstraintsType GetConstraintsType() const override { return ConstraintsType::kContent; }

  void SetSrc();  // Also to the same one: then everything is told again.
  void ApplyFit();

  ImageProps props;

 private:
  static Image& Of(Peer peer) { return *static_cast<Image*>(peer); }

  bool TakeSrc();  // True: it is another one.
  void SetAttached(int change);
  void OnLayout(Size size);
  void OnPaint(Object canvas, const NativeRect& box);
  void OnPainterChanged();
  void Report();
  void AskForPixels(const engine::Rect& place);
  void StartFadingIn();
  void MarkNeedPaint() const;

  engine::Rect ContentBox(Size size) const;
  Size natural_size() const;
  double pixel_ratio() const;
  bool IsMeasured() const;  // By its picture.

  const Reports reports_;
  paint::BaseImagePainter painter_;
  std::unique_ptr<WidgetAnimation> fade_in_;
  float opacity_ = 1;
  int render_objects_ = 0;
  Size last_natural_size_;  // Of the picture, which is let go while the image is moved.
  bool is_reported_ = false;
  bool is_shown_ = false;     // A picture of this source has been painted.
  int64_t texture_size_ = 0;  // As last told.
};

}  // namespace tarnwell
