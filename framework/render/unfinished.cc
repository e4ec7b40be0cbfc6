/*
 * Missing children are mounted during layout: a refresh only raises a flag and asks for layout,
 * and the next LayoutPart lowers it and fills the gaps in the list.
 */
#include "framework/render/unfinished.h"

#include <utility>

#include "framework/handle_scope.h"
#include "framework/render/layout_node.h"

namespace framework {

bool LateChildren::HasMissing() const {
  for (size_t i = 0; i < vm::ListLength(list_); ++i) {
    if (vm::ListAt(list_, i).IsNull()) return true;
  }
  return false;
}

void LateChildren::Update(RenderObject& parent) {
  // The list may grow or shrink while the renderer mounts.
  for (size_t i = 0; i < vm::ListLength(list_); ++i) {
    if (!vm::ListAt(list_, i).IsNull()) continue;
    const HandleScope scope;
    const Dart_Handle child = vm::CallHandler(mount_, container_, static_cast<int32_t>(i));
    // Mounting may have shortened the list or filled this place already; then the returned child
    // isn't stored.
    if (i < vm::ListLength(list_) && vm::ListAt(list_, i).IsNull()) {
      vm::ListSetAt(list_, i, vm::ValueOf(child));
    }
  }
  parent.SetChildren(ReadList<RenderObject>(list_));
}

void Unfinished::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  if (late_) late_->Visit(visitor);
}

void Unfinished::Layout(Size size) {
  // Null without children too, as both ends are null then. Late children rule out the shortcut
  // below, since LayoutPart is what mounts them.
  RenderObject* only = first_child() == last_child() ? first_child() : nullptr;
  if (!late_ && only && !dynamic_cast<RenderLayoutNode*>(only)) return RenderObject::Layout(size);
  LayoutPart({.length = size.height, .across = size.width});
  SetSize(size);
}

float Unfinished::LayoutPart(const VisiblePart& part) {
  // Lowered before Update runs, so a refresh during mounting still counts for the next layout.
  if (late_ && std::exchange(late_changed_, false)) late_->Update(*this);
  return RenderObject::LayoutPart(part);
}

void Unfinished::RefreshLateChildren() {
  late_changed_ = true;
  MarkNeedsLayout();
}

}  // namespace framework
