/*
 * Keeps the latest semantics information and passes it to the render object, whole when mounting
 * and by changed parts later.
 */
#include "tarnwell/widgets/semantics.h"

namespace tarnwell {

Dart_Handle Semantics::Mount() {
  return slots().Call<Slot::kMountSemanticsRenderObject>(info_.label, info_.role, info_.hidden,
                                                         info_.disabled, FirstChildObject());
}

// Everything is stored first, so an unmounted widget shows it on Mount. `parts` of 5 sends label
// and hidden.
void Semantics::Update(SemanticsInfo info, uint8_t parts) {
  info_ = std::move(info);
  if (!IsMounted()) return;
  if (parts & kLabel) slots().Call<Slot::kUpdateSemanticsLabel>(object(), info_.label);
  if (parts & kRole) slots().Call<Slot::kUpdateSemanticsRole>(object(), info_.role);
  if (parts & kHidden) slots().Call<Slot::kUpdateSemanticsHidden>(object(), info_.hidden);
  if (parts & kDisabled) slots().Call<Slot::kUpdateSemanticsDisabled>(object(), info_.disabled);
}

}  // namespace tarnwell
