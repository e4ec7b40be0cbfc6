/*
 * Passes scroll requests to the framework while the sheet is mounted, and its size changes to the
 * worklets under its view tag.
 */
#include "tarnwell/widgets/draggable_sheet.h"

#include "tarnwell/base/logging.h"
#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {

void DraggableSheet::ScrollTo(const SheetScrollOptions& options) {
  if (!IsMounted()) {
    TARNWELL_LOG(kWarning) << "DraggableSheet widget has not been mounted, ScrollTo fail";
    return;
  }
  slots().Call<Slot::kScrollDraggableSheetTo>(object(), options);
}

void DraggableSheet::OnSizeUpdateEvent(Peer sheet, double pixels, double size) {
  // The window is held weakly: when it has gone, lock gives null and the event is dropped.
  const auto window = sheet->surroundings().window.window.lock();
  WorkletEvents* const events = window ? window->worklet_events() : nullptr;
  if (!events) return;
  events->DispatchDraggableSheetOnScrollEvent(pixels, size,
                                              worklet_keys::kOnSizeUpdate.Of(sheet->view_tag()));
}

}  // namespace tarnwell
