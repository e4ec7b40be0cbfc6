/*
 * Mounts the lists and grids, handing over their props with their children, and has the lazy ones
 * look at their rows again once the list of these has changed.
 */
#include "tarnwell/widgets/lists.h"

namespace tarnwell {

Dart_Handle ListView::Mount() {
  return slots().Call<Slot::kMountListView>(this, props.padding, props.background,
                                            LazyChildrenList());
}
void ListView::ForceUpdateLazyMountContainer() {
  slots().Call<Slot::kListViewRefreshLazyChildren>(object());
}

Dart_Handle GridView::Mount() {
  return slots().Call<Slot::kMountGridView>(this, props, LazyChildrenList());
}
void GridView::ForceUpdateLazyMountContainer() {
  slots().Call<Slot::kGridViewRefreshLazyChildren>(object());
}

Dart_Handle ListBuilder::Mount() {
  return slots().Call<Slot::kMountListBuilder>(this, props, handlers_, ChildrenList());
}
Dart_Handle GridBuilder::Mount() {
  return slots().Call<Slot::kMountGridBuilder>(this, props, handlers_, ChildrenList());
}

void StickyHeader::Listen(OnPeerBool stuck) {
  // The new callback is stored in either case: before the mount that is enough, since Mount()
  // passes it on. The same one again isn't sent.
  if (std::exchange(stuck_, stuck) == stuck || !IsMounted()) return;
  slots().Call<Slot::kStickyHeaderSetStickOnTopCallback>(object(), stuck);
}

}  // namespace tarnwell
