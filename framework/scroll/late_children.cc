/*
 * Fills the null entries of a list by calling a mount handler for each index, and then hands a
 * parent the entries that are there.
 */
#include "framework/scroll/late_children.h"

#include "framework/handle_scope.h"

namespace framework {

bool LateChildren::HasMissing() const {
  for (size_t i = 0; i < vm::ListLength(list_); ++i) {
    if (vm::ListAt(list_, i).IsNull()) return true;
  }
  return false;
}

RenderObject* LateChildren::At(size_t index) const {
  if (index >= size()) return nullptr;
  return vm::NativeObjectAs<RenderObject>(vm::ListAt(list_, index));
}

// The list may grow or shrink while the renderer mounts.
RenderObject* LateChildren::Mounted(size_t index) {
  if (index < size() && vm::ListAt(list_, index).IsNull()) {
    const HandleScope scope;
    const Dart_Handle child = vm::CallHandler(mount_, container_, static_cast<int32_t>(index));
    // The handler can change the list itself: an entry that it has filled is kept, and an index
    // that the list has lost meanwhile isn't written.
    if (index < size() && vm::ListAt(list_, index).IsNull()) {
      vm::ListSetAt(list_, index, vm::ValueOf(child));
    }
  }
  return At(index);
}

void LateChildren::Update(RenderObject& parent) {
  for (size_t i = 0; i < size(); ++i) Mounted(i);
  parent.SetChildren(ReadList<RenderObject>(list_));
}

}  // namespace framework
