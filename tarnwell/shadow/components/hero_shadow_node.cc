/*
 * Connects the share-element tags to the Hero widget. Plain attributes are read into props and
 * sent to a mounted widget by their rows; onFrame instead makes the node store the key under which
 * its worklet handler is found, and the widget gets that key with the props.
 */
#include <string>

#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/widgets/hero.h"

namespace tarnwell {

using Props = HeroProps;

namespace {
// Declared ahead because the table needs its address, while its body needs the node class, which
// in turn comes after the table.
void ListenToFrames(ShadowNode& node, const binding::PlainJSValue& value);
}  // namespace

// The null reader of onFrame is never called, because HandleSetAttributes tries set_on_node first.
// Such a row doesn't count as changed, so onFrame alone sends nothing to a mounted widget.
constexpr Attribute<Props> Hero::kAttributes[] = {
    {"tag", ReadText<&Props::tag>, Send<Slot::kUpdateHeroTag, &Props::tag>},
    {"transitionOnGesture", ReadBool<&Props::transition_on_gesture>,
     Send<Slot::kUpdateHeroTransitionOnGesture, &Props::transition_on_gesture>},
    {"rectTweenType", ReadText<&Props::rect_tween_type>,
     Send<Slot::kUpdateHeroRectTweenType, &Props::rect_tween_type>},
    {"shuttleOnPush", ReadText<&Props::shuttle_on_push>,
     Send<Slot::kUpdateHeroShuttleOnPush, &Props::shuttle_on_push>},
    {"shuttleOnPop", ReadText<&Props::shuttle_on_pop>,
     Send<Slot::kUpdateHeroShuttleOnPop, &Props::shuttle_on_pop>},
    {"onFrame", nullptr, nullptr, ListenToFrames},
};

namespace {

class HeroShadowNode final : public ElementNode<Hero> {
 public:
  using ElementNode::ElementNode;

  // A worklet that listens does so from the first mount on.
  void ListenToFrames() { props_.frame_event_key = worklet_keys::kOnFrame.Of(view_tag()); }

 private:
  WidgetMaker CreateConcreteWidget() override { return MakeSizedByChild<Hero>(props_); }
};

void ListenToFrames(ShadowNode& node, const binding::PlainJSValue& value) {
  // The text only shows that there is a handler; its content isn't used, as the key comes from the
  // view tag, such as onFrame-12 for 12. The cast holds because only HeroShadowNode uses this
  // table.
  if (value.As<std::string>()) static_cast<HeroShadowNode&>(node).ListenToFrames();
}

}  // namespace

const ElementClass kHeroElement = {.script = {"HeroShadowNode", {binding::kNodeMembers}},
                                   .type = ShadowNodeType::kShareElement,
                                   .tags = {"share-element", "zt-share-element"},
                                   .make = &MakeElement<HeroShadowNode>};

}  // namespace tarnwell
