/*
 * Connects the slots of a scroll view with RenderScrollView. Mounting builds a view from its
 * props, gestures, handlers and children; the other slots act on one that exists already. Some of
 * them call a method of the view, some only write a field of props() or listeners(), and some
 * write the field and then tell the view. Which way a slot goes depends on when its value counts:
 * what is read at its next use can simply be stored, while what changes the layout or the look has
 * to wake the view.
 */
#include <utility>

#include "framework/scroll/late_list.h"
#include "framework/scroll/scroll_view.h"

namespace framework {

namespace {

// Values that only matter the next time.
template <Slot slot, auto member>
void DeclareProperty(Slots& slots) {
  using Value = std::remove_reference_t<decltype(std::declval<ScrollViewProps>().*member)>;
  // The field is a template parameter, so the lambda captures nothing and can itself be a template
  // argument. Its parameter takes the type of the field, so another type there changes what the
  // slot accepts.
  slots.On<slot, [](RenderScrollView& view, Value value) { view.props().*member = value; }>();
}
// For values that the refresher has to hear of at once. They are stored first, so that
// RefresherChanged() already finds the new one in props().
template <Slot slot, auto member>
void DeclareLook(Slots& slots) {
  using Value = std::remove_reference_t<decltype(std::declval<ScrollViewProps>().*member)>;
  slots.On<slot, [](RenderScrollView& view, Value value) {
    view.props().*member = value;
    view.RefresherChanged();
  }>();
}

void DeclareRefresher(Slots& slots) {
  using View = RenderScrollView;
  using Props = ScrollViewProps;
  slots.On<Slot::kScrollViewSetRefresherEnabled, &View::SetRefresherEnabled>();
  slots.On<Slot::kScrollViewSetTwoLevelEnabled, &View::SetTwoLevelEnabled>();
  slots.On<Slot::kScrollViewRequestRefresherRefresh, &View::Refresh>();
  slots.On<Slot::kScrollViewRequestRefresherTwoLevel, &View::ShowTwoLevel>();
  // The attribute says only open or closed. Duration 0 and an easing are filled in here, so that
  // it can share Refresh() with the request above, whose caller gives both.
  slots.On<Slot::kScrollViewSetRefresherTriggered,
           [](View& view, bool triggered) { view.Refresh(triggered, 0, ""); }>();
  slots.On<Slot::kScrollViewSetTwoLevelTriggered,
           [](View& view, bool triggered) { view.ShowTwoLevel(triggered, 0, ""); }>();
  DeclareLook<Slot::kScrollViewSetRefresherThreshold, &Props::refresher_threshold>(slots);
  DeclareLook<Slot::kScrollViewSetRefresherBackground, &Props::refresher_background>(slots);
  DeclareLook<Slot::kScrollViewSetRefresherDefaultStyle, &Props::refresher_default_style>(slots);
  // Unlike refresher_threshold, these thresholds are only stored, without a call of
  // RefresherChanged().
  DeclareProperty<Slot::kScrollViewSetTwoLevelThreshold, &Props::two_level_threshold>(slots);
  DeclareProperty<Slot::kScrollViewSetTwoLevelCloseThreshold, &Props::two_level_close_threshold>(
      slots);
  DeclareProperty<Slot::kScrollViewSetPinnedWhenOpenTwoLevel, &Props::pinned_when_open_two_level>(
      slots);
  DeclareProperty<Slot::kScrollViewSetEnableScrollWhenTwoLevel,
                  &Props::enable_scroll_when_two_level>(slots);
  DeclareProperty<Slot::kScrollViewSetEnableBallisticRefresh, &Props::enable_ballistic_refresh>(
      slots);
}

}  // namespace

void DeclareScrollView(Slots& slots) {
  // The slot hands over the header before the handlers, the constructor takes them the other way
  // round. Both calls below have to keep to the constructor's order.
  slots.On<Slot::kMountScrollView, [](Peer peer, const ScrollViewProps& props,
                                      GestureRecognizers gestures, RenderObject* refresher_header,
                                      const ScrollViewHandlers& handlers, vm::Value children) {
    // A list doesn't hand its children straight to the view: NewLateList() takes them together
    // with ScrollViewMountChild, and the view gets a list with that one entry. Other types pass
    // the children on as they came.
    if (props.type == ScrollViewType::kList) {
      const vm::Value list = NewLateList(peer, ScrollViewMountChild, children, {});
      return std::make_unique<RenderScrollView>(peer, props, gestures, handlers, refresher_header,
                                                vm::NewList({list}));
    }
    return std::make_unique<RenderScrollView>(peer, props, gestures, handlers, refresher_header,
                                              children);
  }>();
  slots.On<Slot::kScrollViewSetGestures, &RenderScrollView::SetGestures>();
  slots.On<Slot::kScrollViewSetPaintOrder, &RenderScrollView::SetPaintOrder>();
  slots.On<Slot::kScrollViewSetReverse, &RenderScrollView::SetReverse>();
  DeclareProperty<Slot::kScrollViewSetAssociativeContainer,
                  &ScrollViewProps::associative_container>(slots);
  slots.On<Slot::kScrollViewSetScrollX, &RenderScrollView::SetScrollX>();
  slots.On<Slot::kScrollViewSetScrollY, &RenderScrollView::SetScrollY>();
  slots.On<Slot::kScrollViewSetScrollEnabled, &RenderScrollView::SetEnabled>();
  slots.On<Slot::kScrollViewSetMinDragDistance, &RenderScrollView::SetMinDragDistance>();
  slots.On<Slot::kScrollViewSetPadding, &RenderScrollView::SetPadding>();
  slots.On<Slot::kScrollViewSetScrollTop, &RenderScrollView::SetScrollTop>();
  slots.On<Slot::kScrollViewSetScrollLeft, &RenderScrollView::SetScrollLeft>();
  slots.On<Slot::kScrollViewSetScrollWithAnimation, &RenderScrollView::SetAnimated>();
  slots.On<Slot::kScrollViewScrollTo, &RenderScrollView::ScrollTo>();
  slots.On<Slot::kScrollViewScrollIntoView, &RenderScrollView::ScrollIntoView>();
  slots.On<Slot::kScrollViewPrelayout, &RenderScrollView::Prelayout>();
  slots.On<Slot::kScrollViewSetCacheExtent, &RenderScrollView::SetCacheExtent>();
  slots.On<Slot::kScrollViewHoldPosition, &RenderScrollView::HoldPosition>();
  slots.On<Slot::kScrollViewSetDisableClip, &RenderScrollView::SetDisableClip>();
  // One slot sets both, lower before upper. They arrive as doubles but are kept as floats, and no
  // layout is asked for.
  slots.On<Slot::kScrollViewSetScrollThreshold,
           [](RenderScrollView& view, double lower, double upper) {
             view.props().lower_threshold = static_cast<float>(lower);
             view.props().upper_threshold = static_cast<float>(upper);
           }>();
  slots.On<Slot::kScrollViewSetShowScrollbar, &RenderScrollView::SetShowScrollbar>();
  slots.On<Slot::kScrollViewSetBounces, &RenderScrollView::SetBounces>();
  DeclareRefresher(slots);
  DeclareProperty<Slot::kScrollViewSetFastDeceleration, &ScrollViewProps::fast_deceleration>(slots);
  DeclareProperty<Slot::kScrollViewSetScrollAnchoring, &ScrollViewProps::scroll_anchoring>(slots);
  slots.On<Slot::kScrollViewUpdateChildren, &RenderScrollView::UpdateChildren>();
  slots.On<Slot::kScrollViewGetScrollPosition, &RenderScrollView::Position>();
  slots.On<Slot::kScrollViewRefreshLazyChildren, &RenderScrollView::RefreshLateChildren>();
  // What this handler answers bears on the layout, so a new one asks for a layout. The scroll
  // handlers below are merely exchanged.
  slots.On<Slot::kScrollViewSetComputeContentSizeCallback,
           [](RenderScrollView& view, OnComputeContentSize handler) {
             view.listeners().compute_content_size = handler;
             view.MarkNeedsLayout();
           }>();
  slots.On<Slot::kScrollViewSetScrollStartCallback, [](RenderScrollView& view, OnScroll handler) {
    view.listeners().scroll_start = handler;
  }>();
  slots.On<Slot::kScrollViewSetScrollCallback,
           [](RenderScrollView& view, OnScroll handler) { view.listeners().scroll = handler; }>();
  slots.On<Slot::kScrollViewSetScrollEndCallback, [](RenderScrollView& view, OnScroll handler) {
    view.listeners().scroll_end = handler;
  }>();
}

}  // namespace framework
