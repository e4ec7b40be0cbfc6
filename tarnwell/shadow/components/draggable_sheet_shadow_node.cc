/*
 * Connects the draggable sheet element to its widget. Attributes run through the table:
 * ElementNode reads them into the node's props and sends the changed rows to a mounted widget.
 * Scrolling is a command instead: scrollTo turns the script's object into SheetScrollOptions and
 * passes them to the widget, leaving the props alone.
 */
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/widgets/draggable_sheet.h"

namespace tarnwell {

using binding::PlainJSValue;
using Props = DraggableSheetProps;

// The sizes go through a loose reader that takes whatever ToNumber makes of a value, while expand
// and snap take booleans only: the text 'true' leaves them unchanged and is reported to the
// developer.
constexpr Attribute<Props> DraggableSheet::kAttributes[] = {
    kHiddenAttribute<Props>,
    kListItemAttribute<Props>,
    {"initialChildSize", ReadFloat<&Props::initial_child_size>,
     Send<Slot::kUpdateDraggableSheetInitialChildSize, &Props::initial_child_size>},
    {"minChildSize", ReadFloat<&Props::min_child_size>,
     Send<Slot::kUpdateDraggableSheetMinChildSize, &Props::min_child_size>},
    {"maxChildSize", ReadFloat<&Props::max_child_size>,
     Send<Slot::kUpdateDraggableSheetMaxChildSize, &Props::max_child_size>},
    {"expand", ReadBool<&Props::expand>, Send<Slot::kUpdateDraggableSheetExpand, &Props::expand>},
    {"snap", ReadBool<&Props::snap>, Send<Slot::kUpdateDraggableSheetSnap, &Props::snap>},
    {"snapSizes", ReadFloats<&Props::snap_sizes>,
     Send<Slot::kUpdateDraggableSheetSnapSizes, &Props::snap_sizes>},
};

namespace {

class DraggableSheetShadowNode final : public ElementNode<DraggableSheet> {
 public:
  using ElementNode::ElementNode;

  // `size` wins over `pixels`.
  void ScrollTo(const PlainJSValue& given) {
    // The request isn't kept for later; scripts have to call again once the element is inflated.
    if (!IsInflated()) {
      TARNWELL_LOG(kWarning) << "draggableSheet shadowNode has not been inflated, ScrollTo fail";
      return;
    }
    SheetScrollOptions options;
    const double* size = given["size"].As<double>();
    const double* pixels = given["pixels"].As<double>();
    // Only real numbers count, so a text is treated as absent. With size 0.5 and pixels 300 both
    // fields are filled, but by_pixels stays false; with neither, it is false too and size keeps
    // its default.
    options.by_pixels = !size && pixels;
    if (size) options.size = static_cast<float>(*size);
    if (pixels) options.pixels = static_cast<float>(*pixels);
    options.animated = given["animated"].ToBoolean();
    // Saturates instead of overflowing: 1e12 becomes 2147483647.
    options.duration_ms = base::SaturatedCast<int32_t>(given["duration"].ToNumber());
    const std::string* easing = given["easingFunction"].As<std::string>();
    options.easing = easing ? *easing : "undefined";
    // The closure owns the options and refers to neither the node nor the script's value, so it
    // doesn't depend on how long those live.
    CallConcreteWidget<DraggableSheet>(
        [options = std::move(options)](DraggableSheet& widget) { widget.ScrollTo(options); });
  }
};

constexpr binding::ScriptMember kDraggableSheetMembers[] = {
    binding::Method<[](DraggableSheetShadowNode& node, PlainJSValue options) {
      node.ScrollTo(options);
    }>("scrollTo")};

}  // namespace

const ElementClass kDraggableSheetElement = {
    .script = {"DraggableSheetShadowNode", {binding::kNodeMembers, kDraggableSheetMembers}},
    .type = ShadowNodeType::kDraggableSheet,
    .tags = {"draggable-sheet", "zt-draggable-sheet"},
    .make = &MakeElement<DraggableSheetShadowNode>};

}  // namespace tarnwell
