/*
 * Feeds the background and mask images of a box to their painters and draws them when the
 * framework calls back. UpdatePainters turns the style into configs and makes a painter once there
 * is a url; the handlers find the box by its peer and take the painter from it. What a painter
 * reports is carried into the isolate and ends in a repaint if the box is still mounted. Both
 * painters share attached_, which follows create_painter, disposed and FinalizeHandle.
 */
#include <string>
#include <variant>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ui_ext.h"
#include "tarnwell/paint/image_layer.h"
#include "tarnwell/widgets/background_layer.h"
#include "tarnwell/widgets/decorated_box.h"

// The images of a box, which this side paints.
namespace tarnwell {

namespace {

using State = paint::BaseImagePainter::State;

DecoratedBox& BoxOf(Peer peer) { return *static_cast<DecoratedBox*>(peer); }

engine::Rect ToRect(const NativeRect& rect) {
  return {static_cast<float>(rect.left), static_cast<float>(rect.top),
          static_cast<float>(rect.right), static_cast<float>(rect.bottom)};
}

void Configure(const ComputedStyle::BackgroundData& data, paint::ImagePainterConfig& config) {
  // Only a layer with a url will do here. Without one the config keeps its empty url, which
  // UpdatePainter takes as having no image.
  const BackgroundLayer layer = FindLayer(data, &IsUrl);
  if (!layer.image) return;
  config.url = std::get<std::string>(*layer.image);
  config.size = *layer.size;
  config.x = *layer.x;
  config.y = *layer.y;
  config.repeat = layer.repeat;
}

}  // namespace

DecoratedBoxHandlers DecoratedBox::Handlers() {
  return {
      .paint =
          [](Peer peer, Object canvas, const NativeRect& rect, ObjectOrNull clip_path) {
            paint::BaseImagePainter* const painter = BoxOf(peer).background_painter_.get();
            engine::DisplayListBuilder* const builder = engine::TarnwellUIExt::BuilderOf(canvas);
            // Leaves before Save, so that no return is left without its Restore.
            if (!painter || !builder || !paint::PrepareImageLayer(*painter, ToRect(rect))) return;
            builder->Save();
            if (!Dart_IsNull(clip_path)) {
              engine::TarnwellUIExt::CanvasClipPath(canvas, clip_path);
            }
            paint::DrawImageLayer(*painter, ToRect(rect), *builder);
            builder->Restore();
          },
      .paint_mask =
          [](Peer peer, Object canvas, const NativeRect& rect, bool prepare_only) {
            paint::BaseImagePainter* const painter = BoxOf(peer).mask_painter_.get();
            engine::DisplayListBuilder* const builder = engine::TarnwellUIExt::BuilderOf(canvas);
            // The preparing stands before prepare_only in the condition, so such a call still
            // prepares the image and only the drawing is left out.
            if (!painter || !builder || !paint::PrepareImageLayer(*painter, ToRect(rect)) ||
                prepare_only) {
              return;
            }
            // What no tile covers goes, the soft edges of a turned box included.
            builder->Save();
            builder->ClipRect(ToRect(rect).Outset(1, 1));
            // kDstIn keeps what is already on the canvas only as far as the layer is opaque. It
            // takes effect at the first Restore; the second one undoes the clip.
            builder->SaveLayer(std::nullopt, {.blend_mode = engine::DlBlendMode::kDstIn});
            paint::DrawImageLayer(*painter, ToRect(rect), *builder);
            builder->Restore();
            builder->Restore();
          },
      .create_painter = [](Peer peer) { BoxOf(peer).SetAttached(true); },
      .disposed = [](Peer peer) { BoxOf(peer).SetAttached(false); },
  };
}

void DecoratedBox::UpdatePainters() {
  UpdatePainter(background_painter_, style().background(),
                [](const DecoratedBox& box) { box.MarkImageChanged(); });
  UpdatePainter(mask_painter_, style().mask(), [](const DecoratedBox& box) {
    box.SendMaskReady();
    box.MarkImageChanged();
  });
}

void DecoratedBox::UpdatePainter(PainterPtr& painter, const ComputedStyle::BackgroundData& data,
                                 void (*changed)(const DecoratedBox&)) {
  paint::ImagePainterConfig config;
  Configure(data, config);
  // A painter that exists goes on even without a url: it must hear that its image has gone.
  if (!painter && config.url.empty()) return;
  if (!painter) {
    // Comes outside of the isolate.
    painter = std::make_unique<paint::BaseImagePainter>([this, changed] {
      // The reference keeps the box alive until the task runs. It may have been unmounted by then,
      // so that is asked inside.
      surroundings().window.RunInIsolate([box = base::RefPtr(this), changed](Window&) {
        if (box->IsMounted()) changed(*box);
      });
    });
  }
  config.runtime = surroundings().runtime;
  config.window = surroundings().window;
  config.page = &surroundings();
  // The whole config is replaced below, so a painter made after create_painter has to get the
  // state from here.
  config.attached = attached_;
  painter->config = std::move(config);
  painter->OnConfigChanged();
}

void DecoratedBox::SetAttached(bool attached) {
  attached_ = attached;
  for (const PainterPtr* painter : {&background_painter_, &mask_painter_}) {
    if (!*painter) continue;
    (*painter)->config.attached = attached;
    (*painter)->OnConfigChanged();
  }
  // The painters have been told by now. The rest goes to the framework's object, which is there
  // only while mounted.
  if (!attached || !IsMounted()) return;
  SendMaskReady();
  const auto has_image = [](const PainterPtr& painter) { return painter && painter->image(); };
  // It may have come while the box was away. One that moves goes on when it is painted.
  if (has_image(background_painter_) || has_image(mask_painter_)) MarkImageChanged();
}

void DecoratedBox::MarkImageChanged() const {
  slots().Call<Slot::kMarkRenderObjectNeedsPaint>(object());
}

void DecoratedBox::FinalizeHandle() { SetAttached(false); }

// Icons are often coloured boxes with a mask: shown without it they are squares.
void DecoratedBox::SendMaskReady() const {
  // A painter stays when its url is taken away, so having one doesn't yet mean that there is a
  // mask.
  if (!mask_painter_ || mask_painter_->config.url.empty()) return;
  slots().Call<Slot::kSetMaskImageReady>(object(), mask_painter_->image() != nullptr);
}

}  // namespace tarnwell
