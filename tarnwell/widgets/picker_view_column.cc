/*
 * Mounts a column of a picker and lets its three handlers be replaced at any time. Each is stored
 * first, so that a later Mount() passes it on, and a column that is mounted already gets just the
 * one that was set.
 */
#include "tarnwell/widgets/picker_view_column.h"

namespace tarnwell {

Dart_Handle PickerViewColumn::Mount() {
  return slots().Call<Slot::kMountPickerViewColumn>(this, props, handlers_, ChildrenList());
}

void PickerViewColumn::ListenToChanges(OnPeerInt handler) {
  handlers_.change = handler;
  if (IsMounted()) {
    slots().Call<Slot::kUpdatePickerColumnOnChangeHandler>(object(), handler);
  }
}
void PickerViewColumn::ListenToStarts(OnPeer handler) {
  handlers_.start = handler;
  if (IsMounted()) {
    slots().Call<Slot::kUpdatePickerColumnOnStartHandler>(object(), handler);
  }
}
void PickerViewColumn::ListenToEnds(OnPeer handler) {
  handlers_.end = handler;
  if (IsMounted()) {
    slots().Call<Slot::kUpdatePickerColumnOnEndHandler>(object(), handler);
  }
}

}  // namespace tarnwell
