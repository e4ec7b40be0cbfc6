/*
 * Connects the swiper widget with scripts and worklets. Attributes are read into the props and
 * sent through slots, while page turns and scrolling come back from the widget to the node and go
 * on to the script's functions. The hard part is the current page, which both sides change: the
 * node remembers the number and the element told last, so that it can tell a script's late answer
 * from a new wish and notice when pages were put in or taken out.
 */
#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/shadow/components/element_event.h"
#include "tarnwell/shadow/components/late_answers.h"
#include "tarnwell/shadow/components/native_gestures.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/widgets/swiper.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;
using Props = SwiperProps;

// ---- Attributes -----------------------------------------------------------------------------

bool ReadCurrent(const PlainJSValue& value, Props& props) {
  // A negative number means the first page: -3 is stored as 0. There is no upper limit here, as
  // the reader doesn't know the pages.
  if (!ReadNumber<&Props::current>(value, props)) return false;
  props.current = std::max(0, props.current);
  return true;
}

bool ReadAxisDirection(const PlainJSValue& value, Props& props) {
  const double* number = value.As<double>();
  // A null pointer means that the value is no number; then the props stay as they are and the
  // result is false. The number is clamped to 32 bits before it becomes a direction.
  if (number) {
    props.axis_direction = static_cast<AxisDirection>(base::SaturatedCast<int32_t>(*number));
  }
  return number;
}

template <auto member>
bool ReadIndicatorNumber(const PlainJSValue& value, Props& props) {
  return ReadNumber<member>(value, props.indicator);
}
template <auto member>
bool ReadIndicatorColor(const PlainJSValue& value, Props& props) {
  return ReadColor<member>(value, props.indicator);
}
// Both numbers go into a copy first. If the second can't be read, the first is dropped with it, so
// the pair never changes by half. Entries after the second are ignored.
template <auto first, auto second>
bool ReadIndicatorPair(const PlainJSValue& value, Props& props) {
  const auto* list = value.As<PlainJSValue::Array>();
  if (!list || list->size() < 2) return false;
  SwiperIndicatorSettings read = props.indicator;
  if (!ReadNumber<first>((*list)[0], read) || !ReadNumber<second>((*list)[1], read)) return false;
  props.indicator = read;
  return true;
}

// The animation flag has no slot of its own. It is looked up here, when a page number is sent, and
// so counts from the next number on.
void SendCurrent(Widget& widget, const Props& props) {
  if (props.scroll_with_animation) {
    Send<Slot::kSwiperAnimateToPage, &Props::current>(widget, props);
  } else {
    Send<Slot::kSwiperJumpToPage, &Props::current>(widget, props);
  }
}
// One slot takes the three values together, so a change of one sends the other two again as they
// are.
void SendAutoplay(Widget& widget, const Props& props) {
  widget.slots().Call<Slot::kSwiperSetAutoplay>(widget.object(), props.autoplay,
                                                base::SaturatedCast<int64_t>(props.interval),
                                                base::SaturatedCast<int64_t>(props.duration));
}
// The slot takes the switch for the dots and the whole settings, so a new colour also sends the
// sizes and offsets again.
void SendIndicator(Widget& widget, const Props& props) {
  Send<Slot::kSwiperSetIndicator, &Props::indicator_dots, &Props::indicator>(widget, props);
}

// To scripts and worklets; see below.
void TellScroll(Peer peer, double offset, uint8_t state);

// The value doesn't matter here: TellScroll looks at the flags on each event. Turning a flag off
// therefore quiets the worklets although the callback stays.
void SendScrollCallback(Widget& widget, const Props&) {
  widget.slots().Call<Slot::kSwiperSetScrollCallback>(widget.object(), TellScroll);
}

}  // namespace

using Dots = SwiperIndicatorSettings;
// A row without a sender only changes the stored props. Rows that share a slot name the same
// sender.
constexpr Attribute<Props> Swiper::kAttributes[] = {
    {"cacheExtent", ReadFloat<&Props::cache_extent>,
     Send<Slot::kSwiperSetCacheExtent, &Props::cache_extent>},
    {"displayMultipleItems", ReadFloat<&Props::display_multiple_items>,
     Send<Slot::kSwiperSetDisplayMultipleItems, &Props::display_multiple_items>},
    {"snapToEdge", ReadBool<&Props::snap_to_edge>,
     Send<Slot::kSwiperSetSnapToEdge, &Props::snap_to_edge>},
    {"previousMargin", ReadFloat<&Props::previous_margin>,
     Send<Slot::kSwiperSetPreviousMargin, &Props::previous_margin>},
    {"nextMargin", ReadFloat<&Props::next_margin>,
     Send<Slot::kSwiperSetNextMargin, &Props::next_margin>},
    {"scrollWithAnimation", ReadBool<&Props::scroll_with_animation>},
    {"vertical", ReadBool<&Props::vertical>, Send<Slot::kSwiperSetVertical, &Props::vertical>},
    {"circular", ReadBool<&Props::circular>, Send<Slot::kSwiperSetCircular, &Props::circular>},
    {"indicatorDots", ReadBool<&Props::indicator_dots>, SendIndicator},
    {"indicatorType", ReadIndicatorNumber<&Dots::type>, SendIndicator},
    {"indicatorMargin", ReadIndicatorNumber<&Dots::margin>, SendIndicator},
    {"indicatorSpacing", ReadIndicatorNumber<&Dots::spacing>, SendIndicator},
    {"indicatorRadius", ReadIndicatorNumber<&Dots::radius>, SendIndicator},
    {"indicatorWidth", ReadIndicatorNumber<&Dots::width>, SendIndicator},
    {"indicatorHeight", ReadIndicatorNumber<&Dots::height>, SendIndicator},
    {"indicatorAlignment", ReadIndicatorPair<&Dots::alignment_x, &Dots::alignment_y>,
     SendIndicator},
    {"indicatorOffset", ReadIndicatorPair<&Dots::offset_x, &Dots::offset_y>, SendIndicator},
    {"indicatorColor", ReadIndicatorColor<&Dots::color>, SendIndicator},
    {"indicatorActiveColor", ReadIndicatorColor<&Dots::active_color>, SendIndicator},
    {"autoplay", ReadBool<&Props::autoplay>, SendAutoplay},
    {"interval", ReadNumber<&Props::interval>, SendAutoplay},
    {"duration", ReadNumber<&Props::duration>, SendAutoplay},
    {"easingFunction", ReadText<&Props::easing_function>},  // counts from the next mount on
    {"layoutType", ReadNumber<&Props::layout_type>,
     Send<Slot::kSwiperSetLayoutType, &Props::layout_type>},
    {"transformerType", ReadNumber<&Props::transformer_type>,
     Send<Slot::kSwiperSetTransformerType, &Props::transformer_type>},
    {"axisDirection", ReadAxisDirection,
     Send<Slot::kSwiperSetAxisDirection, &Props::axis_direction>},
    {"hasUIOnScroll", ReadBool<&Props::ui_on_scroll>, SendScrollCallback},
    {"hasUIOnScrollEnd", ReadBool<&Props::ui_on_scroll_end>, SendScrollCallback},
    {"current", ReadCurrent, SendCurrent},
};

// ---- The element ----------------------------------------------------------------------------

namespace {

// Holds the script's functions and the node's own record of the current page. Attributes from the
// script and reports from the widget both pass through FollowPages first, so that numbers are
// compared only after a shift of the pages was noticed.
class SwiperShadowNode final : public FingerMovedNode<Swiper, Slot::kSwiperSetGestures> {
 public:
  using FingerMovedNode::FingerMovedNode;

  // The widget needs no word of this, as page changes are reported in any case.
  void ListenToChanges(binding::ScriptFunctionPtr function) { on_change_ = std::move(function); }
  template <auto member>
  static void ListenToScroll(SwiperShadowNode& node, binding::ScriptFunctionPtr function) {
    // A mounted widget gets the callback right below. One that is made later finds the function
    // set here and gets it from CreateConcreteWidget.
    node.*member = std::move(function);
    node.MutateConcreteWidgetOnUIThread<Swiper>(
        [](Swiper& widget) { widget.ListenToScroll(TellScroll); });
  }

  // --- From the framework ---

  void OnPageChanged(uint32_t page, uint8_t source) {
    // This must come before the new number is stored, since it compares the page under the old
    // number with the one told last.
    FollowPages();
    props_.current = static_cast<int32_t>(page);
    page_ = PageAt(props_.current);
    // The number and the page are recorded by now, also when nobody listens.
    if (!on_change_) return;
    const auto tell = [&] { on_change_->Call({PlainJSValue(page), PlainJSValue(source)}); };
    // Many scripts don't answer what they have asked for themselves.
    if (source == kTurnedByScript) return tell();
    const base::RefPtr<SwiperShadowNode> held(this);  // The script may let go of it.
    answers_.Tell(props_.current, tell);
  }
  void OnScroll(double offset, uint8_t state) {
    if (on_scroll) on_scroll->Call({PlainJSValue(offset), PlainJSValue(state)});
    // The final event goes to both functions, first as scrolling and then as its end.
    if (state == kSwiperRests && on_scroll_end) {
      on_scroll_end->Call({PlainJSValue(offset), PlainJSValue(state)});
    }
  }

  // Public because the member table below names them as template arguments.
  binding::ScriptFunctionPtr on_scroll, on_scroll_end;

 private:
  static void TellPage(Peer peer, uint32_t page, uint8_t source) {
    // The widget has props of its own. They follow here, those of the node in OnPageChanged.
    static_cast<Swiper*>(peer)->props.current = static_cast<int32_t>(page);
    binding::Report<&SwiperShadowNode::OnPageChanged>(peer, page, source);
  }

  // Items alone are pages: frameworks put empty texts beside them.
  const ShadowNode* PageAt(int32_t number) const {
    // The number goes down at items alone. With text, A, text, B as children, number 1 passes the
    // first text, uses up its count at A, passes the second text and stops at B. A number past the
    // last item gives null.
    const ShadowNode* page = first_child();
    while (page && (page->type() != ShadowNodeType::kSwiperItem || number-- > 0)) {
      page = page->next_sibling();
    }
    return page;
  }
  // True: the page that was told last has another number, and the script means others by all that
  // it has heard.
  bool FollowPages() {
    // Say B was told as page 1 and a new page is put in front of A and B. Number 1 is now A, but B
    // is still among the children, so the open answers are dropped and the result is true. If B
    // itself has been removed, the search ends with null and the result is false.
    if (PageAt(props_.current) == page_) return false;
    const ShadowNode* page = first_child();
    while (page && page != page_) page = page->next_sibling();
    if (page) answers_.Drop();
    return page;
  }

  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    // Answers given to the old numbering must be gone before a new number is compared with them.
    FollowPages();
    const auto is_answer = [this](const auto& attribute) {
      // The number is read into spare props, since props_ must keep the page that is shown until
      // it is clear that this is a wish. Without a listener nothing was told, so nothing counts as
      // an answer.
      Props read;
      if (attribute.first != "current" || !on_change_ || !ReadCurrent(attribute.second, read)) {
        return false;
      }
      // Noted before the decision, because FinishUpdate may have to set the number after all.
      wanted_ = read.current;
      return answers_.Take(wanted_, props_.current);
    };
    // Answers are taken out of a copy and never reach the widget. As pages may still move in this
    // update, each removal calls for another look at its end.
    binding::JSArguments news = attributes;
    if (std::erase_if(news, is_answer) > 0) AskForFinishUpdate();
    ElementNode::HandleSetAttributes(news);
  }
  // Many frameworks set the number before they put the pages in front.
  void FinishUpdate() override {
    // Say page 1 was told last and a 0 was put aside as an answer. If a page has since come in
    // front, the told page is now number 2. The 0 was then meant for the new numbering, so it is
    // set as a wish.
    if (wanted_ == props_.current || !FollowPages()) return;
    // Goes straight to the base class, so that the number isn't taken for an answer again.
    ElementNode::HandleSetAttributes({{"current", PlainJSValue(wanted_)}});
  }

  WidgetMaker CreateConcreteWidget() override {
    // Page turns are reported even without a listener, since the node has to follow them.
    // Scrolling is reported only if a function or a worklet flag asks for it by now; later ones
    // install the callback themselves.
    SwiperHandlers handlers{.page_changed = TellPage};
    if (on_scroll || on_scroll_end || props_.ui_on_scroll || props_.ui_on_scroll_end) {
      handlers.scroll = TellScroll;
    }
    // The maker gets copies, so later changes of the node's props don't reach into it.
    return [props = props_, handlers, gestures = native_gestures()](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kConcreteWidget,
                base::MakeRefCounted<Swiper>(chain, props, handlers, gestures));
    };
  }

  binding::ScriptFunctionPtr on_change_;
  LateAnswers answers_;
  // Set by OnPageChanged, and null until the first report.
  const ShadowNode* page_ = nullptr;  // Told last. Only compared: it may be gone.
  int32_t wanted_ = 0;                // What the script has set last, also if it only answered.
};

void TellScroll(Peer peer, double offset, uint8_t state) {
  const auto& swiper = static_cast<const Swiper&>(*peer);
  const auto window = swiper.surroundings().window.window.lock();
  // Worklets are told before the script. If the window is gone they are left out, but the node
  // still gets its report.
  if (WorkletEvents* const events = window ? window->worklet_events() : nullptr) {
    const auto tell = [&](const WorkletKey& key) {
      events->DispatchSwiperViewOnScrollEvent(swiper.props.vertical, offset, state,
                                              key.Of(swiper.view_tag()));
    };
    // The flags are independent: at rest, with both set, the worklets get two events for one call.
    if (swiper.props.ui_on_scroll) tell(worklet_keys::kOnTransition);
    if (swiper.props.ui_on_scroll_end && state == kSwiperRests) tell(worklet_keys::kOnScrollEnd);
  }
  binding::Report<&SwiperShadowNode::OnScroll>(peer, offset, state);
}

constexpr binding::ScriptMember kSwiperMembers[] = {
    binding::Method<[](SwiperShadowNode& node, binding::ScriptFunctionPtr function) {
      node.ListenToChanges(std::move(function));
    }>("onChangeEvent", 1, "onChangeEvent expects 1 parameters", 1),
    binding::Method<&SwiperShadowNode::ListenToScroll<&SwiperShadowNode::on_scroll>>(
        "onScrollEvent", 1, "onScrollEvent expects 1 parameters", 1),
    binding::Method<&SwiperShadowNode::ListenToScroll<&SwiperShadowNode::on_scroll_end>>(
        "onScrollEndEvent", 1, "onScrollEndEvent expects 1 parameters", 1),
};

}  // namespace

const ElementClass kSwiperElement = {
    .script = {"SwiperShadowNode", {binding::kNodeMembers, kSwiperMembers}},
    .type = ShadowNodeType::kSwiper,
    .tags = {"swiper", "zt-swiper"},
    .make = &MakeElement<SwiperShadowNode>};

}  // namespace tarnwell
