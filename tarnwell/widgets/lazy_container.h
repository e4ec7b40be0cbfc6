#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "tarnwell/base/closure.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {

class LazyMountableContainerWidget;

// Tells the scroll view around a container how many children that has got, so that it can lay them
// out before somebody scrolls there.
class ScrollViewPrelayoutNotifier {
 public:
  void SchedulePrelayoutIfNeeded(LazyMountableContainerWidget& container);

 private:
  int32_t seen_children_ = 0;
};

// A container whose children may be too many to mount at once. The framework has a growable list
// with an entry for each, null until that one is mounted: in the window's idle time, or when the
// framework asks for it.
//
//   Dart_Handle ListView::Mount() {
//     return slots().Call<Slot::kMountListView>(this, ..., LazyChildrenList());
//   }
//   void ListView::ForceUpdateLazyMountContainer() {
//     slots().Call<Slot::kListViewRefreshLazyChildren>(object());
//   }
class LazyMountableContainerWidget : public Widget {
 public:
  bool IsContainerWidget() const override { return true; }
  bool MountsChildrenLater() const override { return true; }
  void DidHandOverChildren() override;
  void TellChildren() override;
  void TellRemoved(Widget& child) override;
  void FinalizeHandle() override;

  // The child's render object, mounted by now; null if there is none.
  ObjectOrNull MountChildAt(int32_t index);
  // In the window's idle time: some of them. Whether to be called again.
  bool MountInIdleTime(base::TimePoint deadline);
  bool WaitsForChildren() const;
  // As soon as all children are mounted: the next time when that is so.
  void RunWhenAllAreMounted(base::Closure callback);
  // Has the framework look at the list again.
  virtual void ForceUpdateLazyMountContainer() = 0;

 protected:
  using Widget::Widget;

  // For its mount, once.
  List LazyChildrenList();
  template <class W>
  static base::WeakPtr<W> Weak(W& widget) {
    return widget.weak_factory_.GetWeakPtr(&widget);
  }

 private:
  ObjectOrNull MountChild(Widget& child, int32_t index);
  void ScheduleListViewIdleMount();

  Dart_PersistentHandle children_list_ = nullptr;
  bool idle_mount_scheduled_ = false;
  // Where the last idle call has stopped. Null, or somebody who has left: at the beginning.
  base::RefPtr<Widget> next_to_mount_;
  int32_t next_index_ = 0;
  std::deque<base::Closure> waiting_callbacks_;
  ScrollViewPrelayoutNotifier prelayout_notifier_;
  base::WeakPtrFactory weak_factory_;
};

}  // namespace tarnwell
