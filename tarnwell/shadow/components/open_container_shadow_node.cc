/*
 * Turns the attributes of an open container into OpenContainerProps and passes these on to its
 * widget. A row of the table reads one script value into the props; apart from the two shared
 * rows, SendConfig() then sends the props whole. What is set before there is a widget goes in with
 * props_ when it is made.
 */
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/widgets/open_container.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;
using Props = OpenContainerProps;

// An empty text takes the colour away.
bool ReadMiddleColor(const PlainJSValue& value, Props& props) {
  // Anything but a string is refused before the props are touched. For a string the colour goes
  // back to its default first, so an empty text leaves nothing of the one before, and returns true
  // without asking ReadColor.
  const std::string* text = value.As<std::string>();
  if (!text) return false;
  props.has_middle_color = !text->empty();
  props.middle_color = Props().middle_color;
  return text->empty() || ReadColor<&Props::middle_color>(value, props);
}

constexpr std::pair<std::string_view, bool> kTransitions[] = {{"fadeThrough", true}, {"", false}};

// One slot carries the whole configuration: a change of openColor alone sends the radii and the
// duration again too.
void SendConfig(Widget& widget, const Props& props) {
  widget.slots().Call<Slot::kUpdateOpenContainerConfig>(widget.object(), props);
}

}  // namespace

constexpr Attribute<Props> OpenContainer::kAttributes[] = {
    kHiddenAttribute<Props>,
    kListItemAttribute<Props>,
    {"closedColor", ReadColor<&Props::closed_color>, SendConfig},
    {"openColor", ReadColor<&Props::open_color>, SendConfig},
    {"middleColor", ReadMiddleColor, SendConfig},
    {"closedElevation", ReadNumber<&Props::closed_elevation>, SendConfig},
    {"openElevation", ReadNumber<&Props::open_elevation>, SendConfig},
    {"closedBorderRadius", ReadNumber<&Props::closed_border_radius>, SendConfig},
    {"openBorderRadius", ReadNumber<&Props::open_border_radius>, SendConfig},
    {"transitionDuration", ReadNumber<&Props::transition_duration_ms>, SendConfig},
    {"transitionType", ReadWord<&Props::fade_through, kTransitions>, SendConfig},
};

namespace {

class OpenContainerShadowNode final : public ElementNode<OpenContainer> {
 public:
  using ElementNode::ElementNode;

 private:
  WidgetMaker CreateConcreteWidget() override { return MakeSizedByChild<OpenContainer>(props_); }
};

}  // namespace

const ElementClass kOpenContainerElement = {
    .script = {"OpenContainerShadowNode", {binding::kNodeMembers}},
    .type = ShadowNodeType::kNestedScrollHeader,
    .tags = {"open-container", "zt-open-container"},
    .make = &MakeElement<OpenContainerShadowNode>};

}  // namespace tarnwell
