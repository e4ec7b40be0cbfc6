#include <string>

#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/widgets/hero.h"

namespace tarnwell {

using Props = HeroProps;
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
};

namespace {

class HeroShadowNode final : public ElementNode<Hero> {
 public:
  using ElementNode::ElementNode;

 private:
  // A worklet that listens does so from the first mount on.
  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    for (const auto& [name, value] : attributes) {
      if (name == "onFrame" && value.As<std::string>()) {
        props_.frame_event_key = worklet_keys::kOnFrame.Of(view_tag());
      }
    }
    ElementNode::HandleSetAttributes(attributes);
  }

  WidgetMaker CreateConcreteWidget() override { return MakeSizedByChild<Hero>(props_); }
};

}  // namespace

const ElementClass kHeroElement = {.script = {"HeroShadowNode", {binding::kNodeMembers}},
                                   .type = ShadowNodeType::kShareElement,
                                   .tags = {"share-element", "zt-share-element"},
                                   .make = &MakeElement<HeroShadowNode>};

}  // namespace tarnwell
