#include "tarnwell/widgets/lazy_container.h"

#include <utility>

#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

constexpr int kMountedInOneIdleCall = 30;

bool TakesPlace(const Widget& child) {
  return child.type() != WidgetType::kYogaNode || static_cast<const YogaNode&>(child).TakesPlace();
}

}  // namespace

// --- The framework's list ---

List LazyMountableContainerWidget::LazyChildrenList() {
  std::vector<Dart_GenericHandle> children;
  for (const Widget* child = first_child(); child; child = child->next_sibling()) {
    children.push_back({child->IsMounted() ? kDartGenericPersistent : kDartGenericNull,
                        child->persistent_handle()});
  }
  const List list = Dart_NewGrowableListOfGenericHandles_DL(children.data(),
                                                            static_cast<intptr_t>(children.size()));
  // A mount that came to nothing has left one.
  if (children_list_) Dart_DeletePersistentHandle_DL(children_list_);
  children_list_ = Dart_NewPersistentHandle_DL(list);
  return list;
}

void LazyMountableContainerWidget::FinalizeHandle() {
  if (children_list_) Dart_DeletePersistentHandle_DL(std::exchange(children_list_, nullptr));
  // No more children will come: nobody is to wait for them.
  for (const base::Closure& callback : std::exchange(waiting_callbacks_, {})) callback();
}

void LazyMountableContainerWidget::DidHandOverChildren() {
  new_children = 0;
  for (Widget* child = first_child(); child; child = child->next_sibling()) {
    child->told_in = child->IsMounted() ? this : nullptr;
  }
  ScheduleListViewIdleMount();
}

void LazyMountableContainerWidget::TellRemoved(Widget& child) {
  child.told_in = nullptr;
  // The framework looks at the list when all is told. Until then a row that has gone elsewhere must
  // not seem to lie here: this container may come to lie in the row.
  if (child.parent() && child.parent() != this && IsMounted() && child.IsMounted()) {
    slots().Call<Slot::kScrollViewRemoveChild>(object(), child.object());
  }
}

// One walk brings the list into the order of the children.
void LazyMountableContainerWidget::TellChildren() {
  intptr_t length = 0;
  Dart_GrowableListGetLength_DL(children_list_, &length);
  intptr_t index = 0;
  for (Widget* child = first_child(); child; child = child->next_sibling(), ++index) {
    const bool is_mounted = child->IsMounted();
    if (is_mounted && child->told_in != this && child->type() == WidgetType::kYogaNode) {
      static_cast<YogaNode*>(child)->BecameRow();
    }
    const void* element = is_mounted ? static_cast<const void*>(child->persistent_handle())
                                     : static_cast<const void*>(Dart_Null_DL());
    if (index < length) {
      Dart_GrowableListSetAt_DL(children_list_, index, element, is_mounted);
    } else {
      Dart_GrowableListInsert_DL(children_list_, index, element, is_mounted);
    }
  }
  while (length > index) Dart_GrowableListRemoveAt_DL(children_list_, --length);
  ForceUpdateLazyMountContainer();
  DidHandOverChildren();
  prelayout_notifier_.SchedulePrelayoutIfNeeded(*this);
}

// --- Mounting ---

ObjectOrNull LazyMountableContainerWidget::MountChildAt(int32_t index) {
  Widget* child = index < 0 ? nullptr : first_child();
  for (int32_t steps = index; child && steps > 0; --steps) child = child->next_sibling();
  return child && IsMounted() ? MountChild(*child, index) : Dart_Null_DL();
}

ObjectOrNull LazyMountableContainerWidget::MountChild(Widget& child, int32_t index) {
  child.MountSubtree();
  if (!child.IsMounted()) return Dart_Null_DL();
  child.told_in = this;
  Dart_GrowableListSetAt_DL(children_list_, index, child.persistent_handle(), true);
  return child.object();
}

bool LazyMountableContainerWidget::WaitsForChildren() const {
  const Widget* child = MountsChildrenLater() ? first_child() : nullptr;
  while (child && child->IsMounted()) child = child->next_sibling();
  return child;
}

void LazyMountableContainerWidget::RunWhenAllAreMounted(base::Closure callback) {
  waiting_callbacks_.push_back(std::move(callback));
  if (IsMounted()) ScheduleListViewIdleMount();
}

void LazyMountableContainerWidget::ScheduleListViewIdleMount() {
  next_to_mount_ = nullptr;
  if (idle_mount_scheduled_) return;
  const std::shared_ptr<Window> window = surroundings().window.window.lock();
  if (!window) return;
  idle_mount_scheduled_ = true;
  window->animator().ScheduleIdleCallback(
      [weak = weak_factory_.GetWeakPtr(this)](base::TimePoint deadline) {
        const auto self = weak.Lock();
        return self && self->MountInIdleTime(deadline);
      });
}

bool LazyMountableContainerWidget::MountInIdleTime(base::TimePoint deadline) {
  bool has_more = false;
  surroundings().window.RunInIsolate([&](Window&) {
    if (!IsMounted()) return;  // The next mount begins anew.
    // Whoever stands before it and can't be mounted has had its turn.
    const base::RefPtr<Widget> next = std::exchange(next_to_mount_, nullptr);
    const bool goes_on = next && next->parent() == this;
    Widget* child = goes_on ? next.get() : first_child();
    int32_t index = goes_on ? next_index_ : 0;
    for (int mounted = 0; child; child = child->next_sibling(), ++index) {
      if (child->IsMounted()) continue;
      if (mounted == kMountedInOneIdleCall || (mounted > 0 && base::TimePoint::Now() >= deadline)) {
        next_to_mount_ = base::RefPtr(child);
        next_index_ = index;
        has_more = true;
        return;
      }
      MountChild(*child, index);
      ++mounted;
      // The list has kept a place for it. If it is absolute, it may be seen already.
      if (!TakesPlace(*child)) ForceUpdateLazyMountContainer();
    }
    for (const base::Closure& callback : std::exchange(waiting_callbacks_, {})) callback();
  });
  if (!has_more) idle_mount_scheduled_ = false;
  return has_more;
}

}  // namespace tarnwell
