#include "framework/pages/page.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

using namespace std::chrono_literals;

Page::Page(int32_t id, bool is_tab, const PageRouteConfig& config, Color background,
           const Children& roots)
    : RenderObject(LayoutRole::kHost),
      id_(id),
      is_tab_(is_tab),
      config_(config),
      background_(background) {
  SetChildren(roots);
}

void Page::Lift(float points) {
  if (points == lift_to_) return;
  lift_from_ = lift_;
  lift_to_ = points;
  lift_start_ = {};
  is_lifting_ = true;
  StartAnimating();
}

bool Page::Animate(TimePoint now) {
  if (!is_lifting_) return false;
  if (lift_start_ == TimePoint()) lift_start_ = now;
  const double part = std::min(std::chrono::duration<double>(now - lift_start_) / 250ms, 1.0);
  lift_ = lift_from_ + (lift_to_ - lift_from_) * part;
  is_lifting_ = part < 1;
  SetPlace({shift_, -lift_});
  return is_lifting_;
}

void Page::Shift(double x) {
  shift_ = x;
  SetPlace({shift_, -lift_});
}

void Page::Show(bool shown) {
  if (std::exchange(is_shown_, shown) != shown) MarkContentChanged();
}

void Page::Paint(Painter& painter) {
  if (id_ != kBar) {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      const ui::Rect all{0, 0, size.width, size.height};
      if (background_.alpha() < 255) ui::Canvas_drawRect(canvas, all, {.color = 0xFFFFFFFF});
      ui::Canvas_drawRect(canvas, all, {.color = background_.argb()});
    });
  }
  RenderObject::Paint(painter);
}

bool Page::HitTest(HitPath& path, Point point) const {
  const bool hits = RenderObject::HitTest(path, point);
  if (hits) path.Add(*this, point);
  return hits || id_ != kBar;
}

}  // namespace framework
