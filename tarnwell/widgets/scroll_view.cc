/*
 * Passes what scripts and worklets ask of a scroll view through slots to its mounted object, and
 * scroll reports back to one of the two. Mount decides who hears each event. Tasks that need every
 * row go through RunAfterLists, which waits round by round for lists that still lack children.
 * Laying out ahead takes the same way: new rows are counted, a threshold starts the wait, and an
 * idle callback then spends the whole count at once. Requests made while the view isn't mounted
 * are dropped, not kept for later.
 */
#include "tarnwell/widgets/scroll_view.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {
// Upper limit of the extent laid out in one idle callback: 30 new rows of an estimated 100 would
// give 3000 and are cut to 2000.
constexpr double kMostPrelayout = 2000;
}  // namespace

ScrollView::ScrollView(WidgetManager& chain, Props given, const ScrollViewHandlers& listeners,
                       base::WeakPtr<Runtime> runtime, GestureHandlers gesture_handlers)
    : LazyMountableContainerWidget(chain, WidgetType::kScrollView),
      props(std::move(given)),
      gestures(*this, std::move(gesture_handlers)),
      is_list_(props.type == ScrollViewType::kList),
      listeners_(listeners),
      runtime_(std::move(runtime)) {}

Dart_Handle ScrollView::Mount() {
  return slots().Call<Slot::kMountScrollView>(this, props, gestures.recognizers(), HeaderObject(),
                                              Handlers(), LazyChildrenList());
}

// The header has no parent to mount it, so it is mounted here, before its object is read. A header
// whose layout node does have a parent is left to that parent, and null is passed instead.
ObjectOrNull ScrollView::HeaderObject() const {
  YogaNode* header = refresher_header ? refresher_header->layout_node() : nullptr;
  if (!header || header->parent()) return Dart_Null_DL();
  header->MountSubtree();
  return header->object();
}

// What percentages of its rows refer to.
const YogaNode* ScrollView::ContainerOfChildren() const {
  return chain() ? chain()->layout_node() : nullptr;
}

void ScrollView::ForceUpdateLazyMountContainer() {
  slots().Call<Slot::kScrollViewRefreshLazyChildren>(object());
}

// --- Reports: worklets that listen keep them from the scripts ---

WorkletEvents* ScrollView::worklets() const {
  // Looked up anew for each report, because the view holds the runtime only weakly and may outlive
  // it.
  const base::RefPtr<Runtime> runtime = runtime_.Lock();
  return runtime ? runtime->worklet_events() : nullptr;
}

namespace {

// Dispatch and key are template arguments, so each pair makes a plain function without captured
// state. The view comes from `peer`, which must therefore be a ScrollView.
template <auto dispatch, const WorkletKey& key>
void TellWorklets(Peer peer, const ScrollReport& report) {
  if (WorkletEvents* worklets = static_cast<ScrollView*>(peer)->worklets()) {
    (worklets->*dispatch)(report, key.Of(peer->view_tag()));
  }
}

// Without worklets the answer is NAN, which can't be mistaken for a real size.
double ComputeContentSize(Peer peer, int32_t first, int32_t last) {
  WorkletEvents* worklets = static_cast<ScrollView*>(peer)->worklets();
  if (!worklets) return NAN;
  return worklets->DispatchScrollViewComputeContentSizeCallback(
      first, last, worklet_keys::kComputeContentSize.Of(peer->view_tag()));
}

}  // namespace

// Starts from a copy, so `listeners_` keeps what the scripts gave. Each event is replaced by
// itself: with only `ui_on_scroll` set, start and end still go to the scripts.
ScrollViewHandlers ScrollView::Handlers() const {
  ScrollViewHandlers handlers = listeners_;
  if (props.ui_on_scroll_start) {
    handlers.scroll_start = TellWorklets<&WorkletEvents::DispatchScrollViewOnScrollStartEvent,
                                         worklet_keys::kOnScrollStart>;
  }
  if (props.ui_on_scroll) {
    handlers.scroll =
        TellWorklets<&WorkletEvents::DispatchScrollViewOnScrollEvent, worklet_keys::kOnScroll>;
  }
  if (props.ui_on_scroll_end) {
    handlers.scroll_end = TellWorklets<&WorkletEvents::DispatchScrollViewOnScrollEndEvent,
                                       worklet_keys::kOnScrollEnd>;
  }
  if (props.ui_compute_content_size) handlers.compute_content_size = ComputeContentSize;
  return handlers;
}

// --- What scripts and worklets ask for ---

void ScrollView::ApplyScrollTo(const ScrollToOptions& options) {
  // Goes out at once, without waiting for rows as ApplyScrollIntoView does.
  if (IsMounted()) slots().Call<Slot::kScrollViewScrollTo>(object(), options);
}

// The task runs before this returns if no list is waiting.
void ScrollView::RunNowOrOnIdleMountCompleted(std::function<void(ScrollView&)> task) {
  RunAfterLists(std::move(task), {});
}

// Each round waits for the lists found so far, then looks again. If list 1 brings a list 5 with
// its rows, the second round waits for 5 and the third, finding nothing new, runs the task.
// `had_turn` grows with every round that waits, so the rounds come to an end.
void ScrollView::RunAfterLists(std::function<void(ScrollView&)> task, std::set<uint32_t> had_turn) {
  std::vector<LazyMountableContainerWidget*> waiting;
  const auto wait_for = [&](LazyMountableContainerWidget& list) {
    // Some rows can't be mounted, so each list is waited for only once.
    if (list.IsMounted() && list.WaitsForChildren() && had_turn.insert(list.view_tag()).second) {
      waiting.push_back(&list);
    }
  };
  wait_for(*this);
  // Only a custom scroll view is searched for inner lists. The walk visits parents before children
  // and needs no stack, as it climbs by the parent links.
  for (Widget* widget = props.type == ScrollViewType::kCustom ? first_child() : nullptr; widget;) {
    if (auto* list = dynamic_cast<LazyMountableContainerWidget*>(widget)) wait_for(*list);
    if (widget->first_child()) {
      widget = widget->first_child();
      continue;
    }
    while (widget != this && !widget->next_sibling()) widget = widget->parent();
    // Having climbed back to the view itself means that the whole subtree was seen.
    widget = widget == this ? nullptr : widget->next_sibling();
  }
  if (waiting.empty()) return task(*this);
  // The callback is copied for each list, so the count is shared, and only the last list goes on.
  // It starts at the full number, so a list that answers at once can't end the round early. If the
  // view is gone by then, the task is dropped.
  const auto done = [self = Weak(*this), left = std::make_shared<size_t>(waiting.size()),
                     task = std::move(task), had_turn = std::move(had_turn)] {
    if (--*left > 0) return;
    // The new rows may have lists in them.
    if (const auto view = self.Lock()) view->RunAfterLists(task, had_turn);
  };
  for (LazyMountableContainerWidget* list : waiting) list->RunWhenAllAreMounted(done);
}

void ScrollView::ApplyScrollIntoView(YogaNode& target, const ScrollIntoViewOptions& options) {
  if (!IsMounted()) return;
  // The wait may be long: the reference keeps the row alive, and both are checked again because
  // either may have been unmounted meanwhile.
  RunNowOrOnIdleMountCompleted([row = base::RefPtr<YogaNode>(&target), options](ScrollView& view) {
    if (!view.IsMounted() || !row->IsMounted()) return;
    view.slots().Call<Slot::kScrollViewScrollIntoView>(view.object(), row->object(), options);
  });
}

void ScrollView::HoldPosition() {
  if (IsMounted()) {
    slots().Call<Slot::kScrollViewHoldPosition>(object());
  } else {
    TARNWELL_LOG(kWarning) << "scrollView widget has not been mounted, hold position fail";
  }
}

void ScrollView::RequestRefresherRefresh(bool open, int32_t duration_ms,
                                         const std::string& easing) {
  if (IsMounted()) {
    slots().Call<Slot::kScrollViewRequestRefresherRefresh>(object(), open, duration_ms, easing);
  } else {
    TARNWELL_LOG(kWarning)
        << "scrollView widget has not been mounted, requestRefresherRefresh fail";
  }
}

void ScrollView::RequestRefresherTwoLevel(bool open, int32_t duration_ms,
                                          const std::string& easing) {
  if (IsMounted()) {
    slots().Call<Slot::kScrollViewRequestRefresherTwoLevel>(object(), open, duration_ms, easing);
  } else {
    TARNWELL_LOG(kWarning)
        << "scrollView widget has not been mounted, requestRefresherTwoLevel fail";
  }
}

// --- Rows that come are laid out ahead -------------------------------------------------------

void ScrollViewPrelayoutNotifier::SchedulePrelayoutIfNeeded(
    LazyMountableContainerWidget& container) {
  // The new count is stored even when it fell. From 10 to 25 gives 15 more; a fall to 5 gives
  // nothing, and later growth counts from 5.
  const int32_t more =
      container.child_count() - std::exchange(seen_children_, container.child_count());
  if (more <= 0) return;
  Widget* widget = &container;
  while (widget && widget->type() != WidgetType::kScrollView) widget = widget->parent();
  if (widget) static_cast<ScrollView*>(widget)->SchedulePrelayout(more);
}

void ScrollView::SchedulePrelayout(int32_t new_children) {
  if (!props.prelayout_enabled) return;
  children_to_prelay_ += new_children;
  // Below the threshold the count is kept: with a threshold of 10, three batches of 4 schedule at
  // 12. Rows that come while one is scheduled join its count.
  if (prelayout_scheduled_ || children_to_prelay_ < props.prelayout_threshold) return;
  // Set before the call, which may run the task at once.
  prelayout_scheduled_ = true;
  RunNowOrOnIdleMountCompleted([](ScrollView& view) { view.PrelayoutInIdleTime(); });
}

void ScrollView::PrelayoutInIdleTime() {
  const std::shared_ptr<Window> window = surroundings().window.window.lock();
  if (!window) return;
  window->animator().ScheduleIdleCallback([self = Weak(*this)](base::TimePoint) {
    const auto view = self.Lock();
    if (!view) return false;
    view->prelayout_scheduled_ = false;
    const double extent = std::min(static_cast<double>(view->props.prelayout_estimated_extent) *
                                       std::exchange(view->children_to_prelay_, 0),
                                   kMostPrelayout);
    // The slot calls into Dart, so it runs inside the isolate, and mounting is checked there,
    // right before the object is used.
    view->surroundings().window.RunInIsolate([&](Window&) {
      if (!view->IsMounted()) return;
      view->slots().Call<Slot::kScrollViewPrelayout>(view->object(), extent);
    });
    return false;
  });
}

DOMScrollPosition ScrollView::GetScrollPosition() const {
  if (!IsMounted()) return {};
  return slots().Call<Slot::kScrollViewGetScrollPosition>(object());
}

}  // namespace tarnwell
