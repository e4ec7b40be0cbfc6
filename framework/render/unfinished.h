#pragma once

#include <optional>

#include "framework/render/render_object.h"

namespace framework {

// Children that the renderer mounts when they are asked for: a list of its own, with null for each
// that is missing.
class LateChildren {
 public:
  using Mount = ObjectOrNull (*)(Peer container, int32_t index);  // an export

  LateChildren(Peer container, Mount mount, vm::Value list)
      : container_(container), mount_(mount), list_(list) {}
  void Visit(vm::Visitor& visitor) const { visitor.Visit(list_); }

  bool HasMissing() const;
  size_t size() const { return vm::ListLength(list_); }
  RenderObject* At(size_t index) const;  // null: it is missing
  // Asks for this one if it is missing.
  RenderObject* Mounted(size_t index);
  // Asks for all that are missing and gives the parent those that are there.
  void Update(RenderObject& parent);

 private:
  Peer container_;
  Mount mount_;
  vm::Value list_;
};

// Stands behind every element that isn't built yet and shows what is in it: one below the other,
// but a single child that brings no size of its own gets all of the place.
class Unfinished final : public RenderObject {
 public:
  explicit Unfinished(const Children& children) { SetChildren(children); }
  Unfinished(const Children& children, const LateChildren& late)
      : late_(late), late_changed_(late.HasMissing()) {
    SetChildren(children);
  }

  void Visit(vm::Visitor& visitor) const override;
  void Layout(Size size) override;
  float LayoutPart(const VisiblePart& part) override;
  void RefreshLateChildren();

 private:
  std::optional<LateChildren> late_;
  bool late_changed_ = false;
};

}  // namespace framework
