#pragma once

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

}  // namespace framework
