#include "tarnwell/widgets/scroll_view.h"

#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

ScrollView::ScrollView(WidgetManager& chain, Props given, const ScrollViewHandlers& listeners,
                       base::WeakPtr<Runtime> runtime, GestureHandlers gesture_handlers)
    : LazyMountableContainerWidget(chain, WidgetType::kScrollView),
      props(std::move(given)),
      gestures(*this, std::move(gesture_handlers)),
      is_list_(props.type == 2),
      listeners_(listeners),
      runtime_(std::move(runtime)) {}

Dart_Handle ScrollView::Mount() {
  return context().slots.Call<Slot::kMountScrollView>(
      this, props, gestures.recognizers(), HeaderObject(), Handlers(), LazyChildrenList());
}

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
  context().slots.Call<Slot::kScrollViewRefreshLazyChildren>(object());
}

// --- Reports: worklets that listen keep them from the scripts ---

WorkletEvents* ScrollView::worklets() const {
  const base::RefPtr<Runtime> runtime = runtime_.Lock();
  return runtime ? runtime->worklet_events() : nullptr;
}

namespace {

template <auto dispatch>
void TellWorklets(Peer peer, const char* event, const ScrollReport& report) {
  if (WorkletEvents* worklets = static_cast<ScrollView*>(peer)->worklets()) {
    (worklets->*dispatch)(report, event + std::to_string(peer->view_tag()));
  }
}

double ComputeContentSize(Peer peer, int32_t first, int32_t last) {
  WorkletEvents* worklets = static_cast<ScrollView*>(peer)->worklets();
  if (!worklets) return NAN;
  return worklets->DispatchScrollViewComputeContentSizeCallback(
      first, last, "computeContentSize-" + std::to_string(peer->view_tag()));
}

}  // namespace

ScrollViewHandlers ScrollView::Handlers() const {
  ScrollViewHandlers handlers = listeners_;
  if (props.ui_on_scroll_start) {
    handlers.scroll_start = [](Peer peer, const ScrollReport& report) {
      TellWorklets<&WorkletEvents::DispatchScrollViewOnScrollStartEvent>(peer, "onScrollStart-",
                                                                         report);
    };
  }
  if (props.ui_on_scroll) {
    handlers.scroll = [](Peer peer, const ScrollReport& report) {
      TellWorklets<&WorkletEvents::DispatchScrollViewOnScrollEvent>(peer, "onScroll-", report);
    };
  }
  if (props.ui_on_scroll_end) {
    handlers.scroll_end = [](Peer peer, const ScrollReport& report) {
      TellWorklets<&WorkletEvents::DispatchScrollViewOnScrollEndEvent>(peer, "onScrollEnd-",
                                                                       report);
    };
  }
  if (props.ui_compute_content_size) handlers.compute_content_size = ComputeContentSize;
  return handlers;
}

// --- What scripts and worklets ask for ---

void ScrollView::ApplyScrollTo(const ScrollToOptions& options) {
  if (IsMounted()) context().slots.Call<Slot::kScrollViewScrollTo>(object(), options);
}

bool ScrollView::HasUnmountedRows() const {
  for (const Widget* child = first_child(); child; child = child->next_sibling()) {
    if (!child->IsMounted()) return true;
  }
  return false;
}

void ScrollView::ApplyScrollIntoView(YogaNode& target, const ScrollIntoViewOptions& options) {
  if (!IsMounted()) return;
  const auto scroll = [this, row = base::RefPtr<YogaNode>(&target), options] {
    if (!IsMounted() || !row->IsMounted()) return;
    context().slots.Call<Slot::kScrollViewScrollIntoView>(object(), row->object(), options);
  };
  if (is_list_ && HasUnmountedRows()) {
    RunWhenAllAreMounted(scroll);
  } else {
    scroll();
  }
}

void ScrollView::HoldPosition() {
  if (IsMounted()) {
    context().slots.Call<Slot::kScrollViewHoldPosition>(object());
  } else {
    TARNWELL_LOG(kWarning) << "scrollView widget has not been mounted, hold position fail";
  }
}

void ScrollView::RequestRefresherRefresh(bool open, int32_t duration_ms,
                                         const std::string& easing) {
  if (IsMounted()) {
    context().slots.Call<Slot::kScrollViewRequestRefresherRefresh>(object(), open, duration_ms,
                                                                   easing);
  } else {
    TARNWELL_LOG(kWarning)
        << "scrollView widget has not been mounted, requestRefresherRefresh fail";
  }
}

void ScrollView::RequestRefresherTwoLevel(bool open, int32_t duration_ms,
                                          const std::string& easing) {
  if (IsMounted()) {
    context().slots.Call<Slot::kScrollViewRequestRefresherTwoLevel>(object(), open, duration_ms,
                                                                    easing);
  } else {
    TARNWELL_LOG(kWarning)
        << "scrollView widget has not been mounted, requestRefresherTwoLevel fail";
  }
}

DOMScrollPosition ScrollView::GetScrollPosition() const {
  if (!IsMounted()) return {};
  return context().slots.Call<Slot::kScrollViewGetScrollPosition>(object());
}

}  // namespace tarnwell
