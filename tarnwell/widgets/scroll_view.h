#pragma once

#include <functional>
#include <set>
#include <string>

#include "tarnwell/base/latest_news.h"
#include "tarnwell/widgets/gesture_detector.h"
#include "tarnwell/widgets/lazy_container.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

class Runtime;
class WorkletEvents;
class YogaNode;

// Shows a part of its children, each of which is laid out by itself. Those of a "list" are mounted
// as they are needed.
class ScrollView final : public LazyMountableContainerWidget {
 public:
  using Props = ScrollViewProps;
  static const Attribute<Props> kAttributes[42];

  // `listeners`: the handlers of the events that scripts listen to. The runtime has the worklets.
  ScrollView(WidgetManager& chain, Props given, const ScrollViewHandlers& listeners = {},
             base::WeakPtr<Runtime> runtime = {}, GestureHandlers gesture_handlers = {});

  std::string Description() const override { return "ScrollView"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool MountsChildrenLater() const override { return is_list_; }
  const YogaNode* ContainerOfChildren() const override;

  // --- What scripts and worklets ask for ---

  void ApplyScrollTo(const ScrollToOptions& options);
  // As soon as all rows are there, also those of the lists in it.
  void RunNowOrOnIdleMountCompleted(std::function<void(ScrollView&)> task);
  void ApplyScrollIntoView(YogaNode& target, const ScrollIntoViewOptions& options);
  void HoldPosition();
  void RequestRefresherRefresh(bool open, int32_t duration_ms, const std::string& easing);
  void RequestRefresherTwoLevel(bool open, int32_t duration_ms, const std::string& easing);
  DOMScrollPosition GetScrollPosition() const;  // All 0 if it isn't mounted.

  // Scripts have begun to listen to the start, the movement or the end.
  template <Slot slot, auto handler>
  void Listen(OnScroll listener) {
    listeners_.*handler = listener;
    if (IsMounted()) TellHandler<slot, handler>();
  }
  // Whoever is to hear it now.
  template <Slot slot, auto handler>
  void TellHandler() const {
    slots().Call<slot>(object(), Handlers().*handler);
  }

  // The containers in it have got so many children.
  void SchedulePrelayout(int32_t new_children);

  // Null without any.
  WorkletEvents* worklets() const;

  Props props;
  base::RefPtr<WidgetManager> refresher_header;  // Stands in no parent; null: none.
  HandedGestures gestures;                       // Of its own scrolling.
  base::LatestNews<ScrollReport> reports;        // For the scripts.

 private:
  void ForceUpdateLazyMountContainer() override;
  // Those of the scripts, and in their places those of worklets.
  ScrollViewHandlers Handlers() const;
  // `had_turn`: the view tags of the lists that were waited for already.
  void RunAfterLists(std::function<void(ScrollView&)> task, std::set<uint32_t> had_turn);
  void PrelayoutInIdleTime();
  ObjectOrNull HeaderObject() const;

  const bool is_list_;
  ScrollViewHandlers listeners_;
  const base::WeakPtr<Runtime> runtime_;
  int32_t children_to_prelay_ = 0;
  bool prelayout_scheduled_ = false;
};

}  // namespace tarnwell
