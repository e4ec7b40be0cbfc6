/*
 * Ties scripts to a scrolling widget in both directions. Attributes go into ScrollViewProps and,
 * by the sender of their row, on to the widget; methods such as scrollTo become changes that
 * Move() hands to the ScrollView. Its scroll reports come back through TellScroll() and
 * TellEdge(), are posted to the node and end in the script's callbacks. HeardPlaces links the two
 * ways: it remembers what was reported, so that a position which a script merely sends back
 * doesn't move the content. The widget is made with copies of props and listeners, after
 * WillConnect() has settled its refresher header.
 */
#include <charconv>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/shadow/components/element_event.h"
#include "tarnwell/shadow/components/native_gestures.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/scroll_view.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;
using Props = ScrollViewProps;

// ---- Attributes -----------------------------------------------------------------------------

template <typename T>
using Word = std::pair<std::string_view, T>;
// An empty word has a value of its own, kUnnamed, and isn't the same as "default".
constexpr Word<ScrollViewType> kTypes[] = {{"default", ScrollViewType::kDefault},
                                           {"list", ScrollViewType::kList},
                                           {"custom", ScrollViewType::kCustom},
                                           {"nested", ScrollViewType::kNested},
                                           {"", ScrollViewType::kUnnamed}};
constexpr Word<RowAlignment> kAlignments[] = {{"end", RowAlignment::kEnd},
                                              {"center", RowAlignment::kCenter},
                                              {"nearest", RowAlignment::kNearest},
                                              {"", RowAlignment::kStart}};
constexpr Word<RefresherDots> kDots[] = {
    {"white", RefresherDots::kWhite}, {"none", RefresherDots::kNone}, {"", RefresherDots::kBlack}};
constexpr Word<PaintOrder> kPaintOrders[] = {{"reverse", PaintOrder::kFirstOnTop},
                                             {"", PaintOrder::kLastOnTop}};
constexpr Word<AssociativeContainer> kContainers[] = {
    {"draggable-sheet", AssociativeContainer::kDraggableSheet},
    {"nested-scroll-view", AssociativeContainer::kNestedScrollView},
    {"pop-gesture", AssociativeContainer::kPopGesture},
    {"", AssociativeContainer::kNone}};

using IntoView = ScrollIntoViewOptions;
// Lets a reader made for ScrollIntoViewOptions serve an attribute of the props, by handing it the
// options nested in them.
template <auto read>
bool ReadIntoView(const PlainJSValue& value, Props& props) {
  return read(value, props.scroll_into_view);
}

// Both travel in one call, so a new lowerThreshold sends the upper one again with it.
void SendThresholds(Widget& widget, const Props& props) {
  Send<Slot::kScrollViewSetScrollThreshold, &Props::lower_threshold, &Props::upper_threshold>(
      widget, props);
}

// The flag itself isn't sent: the widget is asked to tell the handler of this slot, and the props
// passed in go unused.
template <Slot slot, auto handler>
void SendHandler(Widget& widget, const Props&) {
  static_cast<const ScrollView&>(widget).TellHandler<slot, handler>();
}

}  // namespace

// Rows without a sender change the props alone. The scrollIntoView ones are looked up when a
// script calls scrollIntoView without options; `type` and the prelayout ones reach the widget in
// the copy it is made with.
constexpr Attribute<Props> ScrollView::kAttributes[] = {
    {"type", ReadWord<&Props::type, kTypes>},  // counts when the widget is made
    {"scrollX", ReadBool<&Props::scroll_x>, Send<Slot::kScrollViewSetScrollX, &Props::scroll_x>},
    {"scrollY", ReadBool<&Props::scroll_y>, Send<Slot::kScrollViewSetScrollY, &Props::scroll_y>},
    {"scrollTop", ReadFloat<&Props::scroll_top>,
     Send<Slot::kScrollViewSetScrollTop, &Props::scroll_top>},
    {"scrollLeft", ReadFloat<&Props::scroll_left>,
     Send<Slot::kScrollViewSetScrollLeft, &Props::scroll_left>},
    {"scrollIntoViewWithinExtent", ReadIntoView<&ReadBool<&IntoView::within_extent, IntoView>>},
    {"scrollIntoViewAlignment",
     ReadIntoView<&ReadWord<&IntoView::alignment, kAlignments, IntoView>>},
    {"scrollIntoViewOffset", ReadIntoView<&ReadFloat<&IntoView::offset, IntoView>>},
    {"cacheExtent", ReadFloat<&Props::cache_extent>,
     Send<Slot::kScrollViewSetCacheExtent, &Props::cache_extent>},
    {"scrollWithAnimation", ReadBool<&Props::scroll_with_animation>,
     Send<Slot::kScrollViewSetScrollWithAnimation, &Props::scroll_with_animation>},
    {"lowerThreshold", ReadFloat<&Props::lower_threshold>, SendThresholds},
    {"upperThreshold", ReadFloat<&Props::upper_threshold>, SendThresholds},
    {"refresherEnabled", ReadBool<&Props::refresher_enabled>,
     Send<Slot::kScrollViewSetRefresherEnabled, &Props::refresher_enabled>},
    {"refresherThreshold", ReadFloat<&Props::refresher_threshold>,
     Send<Slot::kScrollViewSetRefresherThreshold, &Props::refresher_threshold>},
    {"refresherBackground", ReadColor<&Props::refresher_background>,
     Send<Slot::kScrollViewSetRefresherBackground, &Props::refresher_background>},
    {"refresherDefaultStyle", ReadWord<&Props::refresher_default_style, kDots>,
     Send<Slot::kScrollViewSetRefresherDefaultStyle, &Props::refresher_default_style>},
    {"refresherTriggered", ReadBool<&Props::refresher_triggered>,
     Send<Slot::kScrollViewSetRefresherTriggered, &Props::refresher_triggered>},
    {"pinnedWhenOpenTwoLevel", ReadBool<&Props::pinned_when_open_two_level>,
     Send<Slot::kScrollViewSetPinnedWhenOpenTwoLevel, &Props::pinned_when_open_two_level>},
    {"enableScrollWhenTwoLevel", ReadBool<&Props::enable_scroll_when_two_level>,
     Send<Slot::kScrollViewSetEnableScrollWhenTwoLevel, &Props::enable_scroll_when_two_level>},
    {"enableBallisticRefresh", ReadBool<&Props::enable_ballistic_refresh>,
     Send<Slot::kScrollViewSetEnableBallisticRefresh, &Props::enable_ballistic_refresh>},
    {"refresherTwoLevelEnabled", ReadBool<&Props::two_level_enabled>,
     Send<Slot::kScrollViewSetTwoLevelEnabled, &Props::two_level_enabled>},
    {"refresherTwoLevelTriggered", ReadBool<&Props::two_level_triggered>,
     Send<Slot::kScrollViewSetTwoLevelTriggered, &Props::two_level_triggered>},
    {"refresherTwoLevelThreshold", ReadFloat<&Props::two_level_threshold>,
     Send<Slot::kScrollViewSetTwoLevelThreshold, &Props::two_level_threshold>},
    {"refresherTwoLevelCloseThreshold", ReadFloat<&Props::two_level_close_threshold>,
     Send<Slot::kScrollViewSetTwoLevelCloseThreshold, &Props::two_level_close_threshold>},
    {"scrollEnabled", ReadBool<&Props::scroll_enabled>,
     Send<Slot::kScrollViewSetScrollEnabled, &Props::scroll_enabled>},
    {"bounces", ReadBool<&Props::bounces>, Send<Slot::kScrollViewSetBounces, &Props::bounces>},
    {"showScrollbar", ReadBool<&Props::show_scrollbar>,
     Send<Slot::kScrollViewSetShowScrollbar, &Props::show_scrollbar>},
    {"fastDeceleration", ReadBool<&Props::fast_deceleration>,
     Send<Slot::kScrollViewSetFastDeceleration, &Props::fast_deceleration>},
    {"reverse", ReadBool<&Props::reverse>, Send<Slot::kScrollViewSetReverse, &Props::reverse>},
    {"hasUIComputeContentSize", ReadBool<&Props::ui_compute_content_size>,
     SendHandler<Slot::kScrollViewSetComputeContentSizeCallback,
                 &ScrollViewHandlers::compute_content_size>},
    {"hasUIOnScrollStart", ReadBool<&Props::ui_on_scroll_start>,
     SendHandler<Slot::kScrollViewSetScrollStartCallback, &ScrollViewHandlers::scroll_start>},
    {"hasUIOnScroll", ReadBool<&Props::ui_on_scroll>,
     SendHandler<Slot::kScrollViewSetScrollCallback, &ScrollViewHandlers::scroll>},
    {"hasUIOnScrollEnd", ReadBool<&Props::ui_on_scroll_end>,
     SendHandler<Slot::kScrollViewSetScrollEndCallback, &ScrollViewHandlers::scroll_end>},
    {"disableClip", ReadBool<&Props::disable_clip>,
     Send<Slot::kScrollViewSetDisableClip, &Props::disable_clip>},
    {"minDragDistance", ReadFloat<&Props::min_drag_distance>,
     Send<Slot::kScrollViewSetMinDragDistance, &Props::min_drag_distance>},
    {"prelayoutEnabled", ReadBool<&Props::prelayout_enabled>},
    {"prelayoutThreshold", ReadInt<&Props::prelayout_threshold>},
    {"prelayoutEstimatedExtent", ReadFloat<&Props::prelayout_estimated_extent>},
    {"scrollAnchoring", ReadBool<&Props::scroll_anchoring>,
     Send<Slot::kScrollViewSetScrollAnchoring, &Props::scroll_anchoring>},
    {"padding", ReadEdges<&Props::padding>, Send<Slot::kScrollViewSetPadding, &Props::padding>},
    {"associativeContainer", ReadWord<&Props::associative_container, kContainers>,
     Send<Slot::kScrollViewSetAssociativeContainer, &Props::associative_container>},
    {"paintOrder", ReadWord<&Props::paint_order, kPaintOrders>,
     Send<Slot::kScrollViewSetPaintOrder, &Props::paint_order>},
};

// ---- The element ----------------------------------------------------------------------------

namespace {

// Where a script has heard that the content is. Pages bind `scrollTop` to that, often rounded, and
// answer some frames late: the content has gone on by then. Such an answer moves nothing.
class HeardPlaces {
 public:
  void Add(float place) {
    const base::TimePoint now = base::TimePoint::Now();
    // Places stand from oldest to newest. When one comes at 120 ms, one heard at 0 goes and one
    // heard at 60 stays. Until another comes, the last one outlives its time.
    std::erase_if(places_, [&](const Heard& heard) { return now - heard.time > kMostDelay; });
    places_.push_back({now, place});
  }

  // Answers come in the order of the places. The last one may be answered at any time.
  bool IsAnswer(float place) {
    const base::TimePoint now = base::TimePoint::Now();
    const auto answered = std::ranges::find_if(places_, [&](const Heard& heard) {
      // A whole number passes for a rounded one: 250.6 is answered by 250 or 251. Other numbers
      // must be closer than 0.1, so 250.6 answers 250.64 but not 250.8. After 100 ms, just the
      // exact value of the last place counts.
      const float off = std::abs(heard.place - place);
      const bool is_rounded = off < (place == std::round(place) ? 1 : 0.1f);
      return now - heard.time <= kMostDelay ? is_rounded : off == 0 && &heard == &places_.back();
    });
    // The script wants to go somewhere else, so what it heard before has no more meaning: a later
    // value near an old place must move the content.
    if (answered == places_.end()) {
      Forget();
      return false;
    }
    // A script that answers while several places are open follows the scrolling. This must be seen
    // before the erase below shortens the list.
    binds_ |= places_.size() > 1;
    // The answered place itself stays, since a script may send the same value again. The older
    // ones go, as answers keep the order.
    places_.erase(places_.begin(), answered);
    return true;
  }

  // The content has come to rest. Who hasn't answered on the way doesn't bind the attribute, and
  // may send it back by a little.
  void Rest() {
    // After 100, 103 and 106 just 106 is left, so a script that now sends 100 moves the content
    // there, even within 100 ms.
    if (!binds_ && !places_.empty()) places_.erase(places_.begin(), places_.end() - 1);
  }

  void Forget() { places_.clear(); }

 private:
  static constexpr std::chrono::milliseconds kMostDelay{100};
  struct Heard {
    base::TimePoint time;
    float place;
  };
  std::vector<Heard> places_;
  // Stays set once it is: Forget() clears the places, not this.
  bool binds_ = false;
};

class ScrollViewShadowNode final
    : public FingerMovedNode<ScrollView, Slot::kScrollViewSetGestures> {
 public:
  using FingerMovedNode::FingerMovedNode;

  // --- Reports ---

  void OnScroll(const ScrollReport& report) {
    if (!on_scroll) return;
    // Noted before the call, because the script may answer from inside the callback.
    // HandleSetAttributes() compares as float too, and the exact match of a late answer needs both
    // sides rounded alike.
    heard_left_.Add(static_cast<float>(report.scroll_left));
    heard_top_.Add(static_cast<float>(report.scroll_top));
    on_scroll->Call({report.scroll_top, report.scroll_left, report.scroll_width,
                     report.scroll_height, report.delta_x, report.delta_y, report.is_drag});
  }
  // Start and end: it has rested before, or rests now.
  template <auto function>
  void OnEdge(const ScrollReport& report) {
    if (!(this->*function)) return;
    // Ahead of the call, so that a position which the script sets in the callback is judged by the
    // last place alone, unless the script binds the attribute.
    heard_left_.Rest();
    heard_top_.Rest();
    (this->*function)
        ->Call({report.scroll_top, report.scroll_left, report.scroll_width, report.scroll_height,
                report.is_drag});
  }

  // A script moves it elsewhere, or doesn't hear any more where it goes.
  void ForgetPlaces() {
    heard_left_.Forget();
    heard_top_.Forget();
  }

  binding::ScriptFunctionPtr on_scroll_start, on_scroll, on_scroll_end;
  binding::ScriptFunctionPtr on_to_lower, on_to_upper;
  binding::ScriptFunctionPtr on_pulling, on_will_refresh, on_refresh, on_restore, on_abort;
  binding::ScriptFunctionPtr on_status_change;

  // --- Methods ---

  // Shown if it is there when the widget is made.
  void SetRefresherHeader(ShadowNode* header) {
    // The old header is dropped while header_ still refers to it, then the new one is held. Null
    // leaves none. A widget that exists already keeps to shown_header_.
    if (header_) Drop(*header_);
    header_ = base::RefPtr<ShadowNode>(header);
    if (header_) Hold(*header_);
  }
  void DidWrap() override {
    ElementNode::DidWrap();
    if (header_) Hold(*header_);
  }

  // By whatever a script asks for.
  void Move(std::function<void(ScrollView&)> change) {
    // Forgotten first: after a move by script, a scrollTop equal to an old place is a wish, not an
    // answer.
    ForgetPlaces();
    CallConcreteWidget<ScrollView>(std::move(change));
  }

  void ScrollIntoView(ShadowNode& target, const ScrollIntoViewOptions& options) {
    // Both need their widgets, since the target's layout node tells where to go. The change holds
    // the target's widgets rather than its node, and does nothing if there is no layout node by
    // the time it runs.
    if (IsInflated() && target.IsInflated()) {
      Move([row = base::RefPtr(&target.widgets()), options](ScrollView& view) {
        if (YogaNode* node = row->layout_node()) view.ApplyScrollIntoView(*node, options);
      });
    } else if (!is_waiting_) {
      // A list may be told where to stand before it is put into the page.
      wanted_ = {base::RefPtr<ShadowNode>(&target), options};
      // FinishUpdate() tries again with wanted_. A second request before that replaces the first.
      AskForFinishUpdate();
    }
  }

  void GetScrollPosition(binding::ScriptFunctionPtr callback) {
    if (!callback) return;
    const auto answer = [callback](const DOMScrollPosition& position) {
      callback->Call({PlainJSValue::Object{{"scrollWidth", position.scroll_width},
                                           {"scrollHeight", position.scroll_height},
                                           {"scrollLeft", position.scroll_left},
                                           {"scrollTop", position.scroll_top}}});
    };
    // Answered at once with a default position, as there is no widget to ask.
    if (!IsInflated()) return answer({});
    // The position is read on the widget and posted back as a copy, so that the callback is called
    // from the node's side.
    CallConcreteWidget<ScrollView>([answer](ScrollView& view) {
      view.PostToNode<ScrollViewShadowNode>(
          [answer, position = view.GetScrollPosition()](auto&) { answer(position); });
    });
  }

 private:
  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    // A copy, since answers are taken out before the base class sees the attributes and passes
    // them on to the widget.
    binding::JSArguments news = attributes;
    const auto take_out = [&](std::string_view name, float Props::*member, HeardPlaces& heard) {
      const auto found = std::ranges::find(news, name, &binding::JSArguments::value_type::first);
      if (found == news.end()) return;
      const auto place = static_cast<float>(found->second.ToNumber());
      if (!heard.IsAnswer(place)) return;
      // An answer still counts as the value of the attribute, so a widget made later gets it with
      // its props. If 120.4 was heard and 120 is set, scroll_top becomes 120 and the content stays
      // where it is.
      props_.*member = place;
      news.erase(found);
    };
    // Each axis has its own places: scrollLeft may be an answer while scrollTop in the same call
    // moves the content.
    take_out("scrollLeft", &Props::scroll_left, heard_left_);
    take_out("scrollTop", &Props::scroll_top, heard_top_);
    ElementNode::HandleSetAttributes(news);
    if (props_.ui_on_scroll) ForgetPlaces();  // A worklet is told instead.
  }

  void FinishUpdate() override {
    const auto [target, options] = std::exchange(wanted_, {});
    if (!target) return;
    is_waiting_ = true;  // Only once more.
    // If either node still has no widgets, is_waiting_ keeps ScrollIntoView() from storing the
    // wish again: it is dropped instead of being asked for after each update.
    ScrollIntoView(*target, options);
    is_waiting_ = false;
  }

  WidgetMaker CreateConcreteWidget() override;

  void WillConnect() override {
    // Settled while there is no widget yet. A header without children counts as none, and one that
    // a script sets later changes header_ alone.
    if (!IsInflated()) shown_header_ = header_ && header_->first_child() ? header_ : nullptr;
    // A header that has a parent, or that the tree reports as shown already, isn't added as a top
    // node.
    const bool is_free =
        shown_header_ && !shown_header_->parent_node() && !tree()->IsShownIn(*shown_header_, *this);
    if (is_free) {
      tree()->AddTopNode(*shown_header_, *this);
    } else if (!IsInflated()) {
      // The widget is then made without a header. On a later connection the header stays noted,
      // because the widget knows it already.
      shown_header_ = nullptr;
    }
  }
  void WillDisconnect() override {
    if (shown_header_) tree()->RemoveTopNode(*this);
  }

  HeardPlaces heard_left_, heard_top_;
  base::RefPtr<ShadowNode> header_;        // of the refresher, as scripts have set it
  base::RefPtr<ShadowNode> shown_header_;  // as the widget knows it
  // Target and options of a scrollIntoView that came too early; a null target means that nothing
  // waits.
  std::pair<base::RefPtr<ShadowNode>, ScrollIntoViewOptions> wanted_;
  bool is_waiting_ = false;
};

using Node = ScrollViewShadowNode;

// ---- Events ---------------------------------------------------------------------------------

void TellScroll(Peer peer, const ScrollReport& report) {
  // When reports are joined, position and size come from the newer one but the movement adds up:
  // deltas of 3 and 4 reach the script as 7.
  const auto go_on = [](const ScrollReport& last, ScrollReport& next) {
    next.delta_x += last.delta_x;
    next.delta_y += last.delta_y;
    return true;
  };
  static_cast<ScrollView*>(peer)->reports.Tell(report, go_on, [peer](const auto& take) {
    // The report is fetched by take() inside the posted task rather than copied into it, which
    // leaves room for joining until then.
    peer->PostToNode<Node>([take](Node& node) { node.OnScroll(take()); });
  });
}
template <auto function>
void TellEdge(Peer peer, const ScrollReport& report) {
  // Edges aren't joined: each is posted with its own copy of the report, after the scroll reports
  // have been paused.
  static_cast<ScrollView*>(peer)->reports.Pause();
  peer->PostToNode<Node>([report](Node& node) { node.OnEdge<function>(report); });
}
// Objects with a name, because Listen() takes them by reference as template arguments, which needs
// static storage.
constexpr OnScroll kTellStart = &TellEdge<&Node::on_scroll_start>;
constexpr OnScroll kTellScroll = &TellScroll;
constexpr OnScroll kTellEnd = &TellEdge<&Node::on_scroll_end>;

// These three may be registered when the view is shown already; the others count if they are there
// by then.
template <auto function, Slot slot, auto handler, const OnScroll& tell>
void Listen(Node& node, binding::ScriptFunctionPtr callback) {
  // A null callback takes the listener away from the node, while the widget still gets `tell`;
  // OnScroll() and OnEdge() return early then. Without on_scroll the script hears no places on the
  // way, so a value it sets can't be an answer.
  node.*function = std::move(callback);
  if (!node.on_scroll) node.ForgetPlaces();
  node.MutateConcreteWidgetOnUIThread<ScrollView>(
      [](ScrollView& view) { view.Listen<slot, handler>(tell); });
}

// The order counts: kMembers picks the script entries by index. CreateConcreteWidget() runs
// through the same rows to wire the listeners.
constexpr binding::ElementEvent<Node, ScrollViewHandlers> kEvents[] = {
    EVENT(Node, "onScrollToLowerEvent", "onScrollToLowerEvent requires 1 argument", on_to_lower,
          to_lower, on_to_lower),
    EVENT(Node, "onScrollToUpperEvent", "onScrollToUpperEvent requires 1 argument", on_to_upper,
          to_upper, on_to_upper),
    EVENT(Node, "onRefresherPullingEvent", "onRefresherPullingEvent requires 1 argument",
          on_pulling, refresher_pulling, on_pulling),
    EVENT(Node, "onRefresherWillRefreshEvent", "onRefresherWillRefreshEvent requires 1 argument",
          on_will_refresh, refresher_will_refresh, on_will_refresh),
    EVENT(Node, "onRefresherRefreshEvent", "onRefresherRefreshEvent requires 1 argument",
          on_refresh, refresher_refresh, on_refresh),
    EVENT(Node, "onRefresherRestoreEvent", "onRefresherRestoreEvent requires 1 argument",
          on_restore, refresher_restore, on_restore),
    EVENT(Node, "onRefresherStatusChangeEvent", "onRefresherStatusChangeEvent requires 1 argument",
          on_status_change, refresher_status_change, on_status_change),
};

WidgetMaker ScrollViewShadowNode::CreateConcreteWidget() {
  // Places heard from an earlier widget say nothing about the new one.
  ForgetPlaces();
  ScrollViewHandlers listeners;
  if (on_scroll_start) listeners.scroll_start = kTellStart;
  if (on_scroll) listeners.scroll = kTellScroll;
  if (on_scroll_end) listeners.scroll_end = kTellEnd;
  for (const auto& event : kEvents) event.wire(*this, listeners);
  // The maker works on copies and references taken now and doesn't touch the node when it runs. Of
  // the header it holds the widgets, not the node.
  return [props = props_, listeners, runtime = tree()->runtime(), gestures = native_gestures(),
          header = shown_header_ ? base::RefPtr(&shown_header_->widgets())
                                 : nullptr](WidgetManager& chain) {
    auto view = base::MakeRefCounted<ScrollView>(chain, props, listeners, runtime, gestures);
    view->refresher_header = header;
    chain.Set(WidgetIdentifier::kConcreteWidget, std::move(view));
  };
}

// ---- Methods --------------------------------------------------------------------------------

// Not given or null: not a number.
float NumberOf(const PlainJSValue& value) {
  // ToNumber() would turn null into 0, which is a real place; NaN keeps "not given" apart from it.
  return value.As<std::monostate>() ? NAN : static_cast<float>(value.ToNumber());
}

// Understands two forms. With `offset`, the easing is a text; without it, `top` gives the place
// and `curve` four numbers. A missing duration is not a number and becomes 0.
void ScrollTo(Node& node, const PlainJSValue& given) {
  ScrollToOptions options{.animated = given["animated"].ToBoolean(),
                          .duration_ms = ToUint32(given["duration"].ToNumber())};
  options.offset = NumberOf(given["offset"]);
  // Asks whether it was given, not whether it is a number, so an offset that can't be read doesn't
  // fall back to `top`.
  if (!given["offset"].As<std::monostate>()) {
    const std::string* easing = given["easingFunction"].As<std::string>();
    options.easing = easing ? *easing : "undefined";
  } else {
    options.offset = NumberOf(given["top"]);
    const auto* curve = given["curve"].As<PlainJSValue::Array>();
    if (curve && curve->size() >= 4) {
      options.easing = "cubic-bezier(";
      // [0.25, 0.1, 0.25, 1] becomes "cubic-bezier(0.250000,0.100000,0.250000,1.000000)". Numbers
      // after the fourth are ignored.
      for (size_t i = 0; i < 4; ++i) {
        // The largest double has 309 digits before the point; with sign, point and six decimals
        // that makes 317, which fits.
        char number[400];  // With a point in every locale of the host.
        const auto end = std::to_chars(number, std::end(number), (*curve)[i].ToNumber(),
                                       std::chars_format::fixed, 6)
                             .ptr;
        options.easing.append(number, end).append(i < 3 ? "," : ")");
      }
    }
  }
  node.Move([options](ScrollView& view) { view.ApplyScrollTo(options); });
}

void ScrollIntoView(Node& node, ShadowNode* target, const std::optional<PlainJSValue>& given) {
  if (!target) return;
  // Without options in the call the attributes decide, the scrollIntoView ones on the place and
  // scrollWithAnimation on the movement.
  ScrollIntoViewOptions options = node.props().scroll_into_view;
  options.animated = node.props().scroll_with_animation;
  if (given) {
    // Options in the call replace the attributes as a whole: {animated: true} alone gives a
    // withinExtent of false and an offset of NaN, whatever the attributes say.
    options = {.within_extent = (*given)["withinExtent"].ToBoolean(),
               .animated = (*given)["animated"].ToBoolean(),
               .offset = NumberOf((*given)["offset"])};
    ReadWord<&IntoView::alignment, kAlignments>((*given)["alignment"], options);
  }
  node.ScrollIntoView(*target, options);
}

void HoldPosition(Node& node) {
  if (!node.IsInflated()) {
    TARNWELL_LOG(kWarning) << "scrollView shadowNode has not been inflated, hold position fail";
    return;
  }
  node.Move([](ScrollView& view) { view.HoldPosition(); });
}

// Before the first connection there is only the warning, whatever the arguments.
template <auto request, const auto& name>
void RequestRefresher(Node& node, binding::ScriptCall& call) {
  if (!node.IsInflated()) {
    TARNWELL_LOG(kWarning) << "scrollView shadowNode has not been inflated, " << name << " fail";
    return;
  }
  if (call.count() < 3) {
    throw binding::ScriptError{std::string("scrollView.") + name + " expects 3 argument"};
  }
  // All three arguments are converted before Move() is entered, since the change may run after the
  // script's call has ended.
  const bool open = call.Argument<bool>(0);
  const auto duration = call.Argument<int32_t>(1);
  node.Move([open, duration, easing = call.Argument<std::string>(2)](ScrollView& view) {
    (view.*request)(open, duration, easing);
  });
}
// Arrays with a name, since a string literal can't be a template argument. The log, the error and
// the script member share them.
constexpr char kRefresh[] = "requestRefresherRefresh", kTwoLevel[] = "requestRefresherTwoLevel";

using binding::Method;
// An eighth event would compile without being reachable for scripts; this stops that.
static_assert(std::size(kEvents) == 7, "kMembers names each of them");
// The two refresher requests give no count of arguments here: RequestRefresher() checks it itself,
// so that its warning can come before the error.
constexpr binding::ScriptMember kMembers[] = {
    Method<[](Node& node, ShadowNode* header) { node.SetRefresherHeader(header); }>(
        "setRefresherHeader", 1, "setRefresherHeader expects 1 argument", 1),
    Method<&ScrollIntoView>("scrollIntoView", 1,
                            "scrollView.scrollIntoView expects at least one argument"),
    Method<&ScrollTo>("scrollTo"),
    Method<&Listen<&Node::on_scroll_start, Slot::kScrollViewSetScrollStartCallback,
                   &ScrollViewHandlers::scroll_start, kTellStart>>(
        "onScrollStartEvent", 1, "onScrollStartEvent requires 1 argument", 1),
    Method<&Listen<&Node::on_scroll, Slot::kScrollViewSetScrollCallback,
                   &ScrollViewHandlers::scroll, kTellScroll>>(
        "onScrollEvent", 1, "onScrollEvent requires 1 argument", 1),
    Method<&Listen<&Node::on_scroll_end, Slot::kScrollViewSetScrollEndCallback,
                   &ScrollViewHandlers::scroll_end, kTellEnd>>(
        "onScrollEndEvent", 1, "onScrollEndEvent requires 1 argument", 1),
    kEvents[0].script,
    kEvents[1].script,
    kEvents[2].script,
    kEvents[3].script,
    kEvents[4].script,
    kEvents[5].script,
    // Kept; the framework never gives up a refresh.
    Method<&binding::SetCallback<&Node::on_abort>>("onRefresherAbortEvent", 1,
                                                   "onRefresherAbortEvent requires 1 argument", 1),
    kEvents[6].script,
    Method<&HoldPosition>("holdPosition"),
    Method<&RequestRefresher<&ScrollView::RequestRefresherRefresh, kRefresh>>(kRefresh),
    Method<&RequestRefresher<&ScrollView::RequestRefresherTwoLevel, kTwoLevel>>(kTwoLevel),
    Method<[](Node& node, binding::ScriptFunctionPtr callback) {
      node.GetScrollPosition(std::move(callback));
    }>("getScrollPosition"),
};

}  // namespace

const ElementClass kScrollViewElement = {
    .script = {"ScrollViewShadowNode", {binding::kNodeMembers, kMembers}},
    .type = ShadowNodeType::kScrollView,
    .tags = {"scrollview"},
    .make = &MakeElement<ScrollViewShadowNode>};

}  // namespace tarnwell
