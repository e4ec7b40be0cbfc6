#include "tarnwell/widgets/lists.h"

namespace tarnwell {

Dart_Handle ListView::Mount() {
  return context().slots.Call<Slot::kMountListView>(this, props.padding, props.background,
                                                    LazyChildrenList());
}
void ListView::ForceUpdateLazyMountContainer() {
  context().slots.Call<Slot::kListViewRefreshLazyChildren>(object());
}

Dart_Handle GridView::Mount() {
  return context().slots.Call<Slot::kMountGridView>(this, props, LazyChildrenList());
}
void GridView::ForceUpdateLazyMountContainer() {
  context().slots.Call<Slot::kGridViewRefreshLazyChildren>(object());
}

Dart_Handle ListBuilder::Mount() {
  return context().slots.Call<Slot::kMountListBuilder>(this, props, handlers_, ChildrenList());
}
Dart_Handle GridBuilder::Mount() {
  return context().slots.Call<Slot::kMountGridBuilder>(this, props, handlers_, ChildrenList());
}

void StickyHeader::Listen(OnPeerBool stuck) {
  if (std::exchange(stuck_, stuck) == stuck || !IsMounted()) return;
  context().slots.Call<Slot::kStickyHeaderSetStickOnTopCallback>(object(), stuck);
}

}  // namespace tarnwell
