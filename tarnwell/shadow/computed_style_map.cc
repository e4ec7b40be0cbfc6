/*
 * Builds the list of names and values that a script receives for a node's style. What the style
 * alone decides is read at once from the shown ComputedStyle, while the box values are appended
 * when the layout metrics arrive, and only then does the callback get the list. A node that has no
 * style yet puts the whole request off to the tree's render completion tasks and starts over
 * there. A node that isn't inflated or has no tree gets no call at all.
 */
#include "tarnwell/shadow/computed_style_map.h"

#include <array>
#include <string>
#include <utility>

#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property_names.h"
#include "tarnwell/css/css_text.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;

// In the order of NodeGeometry::OnLatestLayoutMetricsAvailable.
constexpr std::array<const char*, 14> kLayoutNames = {
    "width",        "height",      "marginLeft", "marginTop",    "marginRight",
    "marginBottom", "paddingLeft", "paddingTop", "paddingRight", "paddingBottom",
    "left",         "top",         "right",      "bottom"};

// The byte is the position in the list, so the words must stand in the order of the enum's values:
// with the display words 2 gives "flex", and 8 is past the end and gives empty text. The count is
// spelled out by callers because it can't be deduced from a braced list.
template <size_t count>
const char* WordOf(uint8_t byte, const std::array<const char*, count>& words) {
  return byte < count ? words[byte] : "";
}

// The separator needs text on both sides: "a" and "b" give "a, b", but an empty first part and "b"
// give just "b".
std::string ImageText(const ComputedStyle& style) {
  const std::string first = ToString(style.background().image.first);
  const std::string second = ToString(style.background().image.second);
  return first + (first.empty() || second.empty() ? "" : ", ") + second;
}

// Scripts see no text for what isn't listed here.
PlainJSValue ValueOf(CSSPropertyID id, const ComputedStyle& style) {
  const auto& values = style.non_inherited();
  switch (id) {
    case CSSPropertyID::kDisplay:
      return WordOf<8>(values.display.byte(), {"none", "block", "flex", "inline", "inline-block",
                                               "grid", "flow-root", "inline-flex"});
    case CSSPropertyID::kBoxSizing:
      return WordOf<3>(values.box_sizing.byte(), {"content-box", "padding-box", "border-box"});
    case CSSPropertyID::kPosition:
      return WordOf<5>(values.position.byte(),
                       {"static", "relative", "absolute", "fixed", "sticky"});
    case CSSPropertyID::kZIndex:
      return style.box().z_index;
    case CSSPropertyID::kBorderLeftWidth:
      return style.GetBorderLeftWidth().GetValue();
    case CSSPropertyID::kBorderTopWidth:
      return style.GetBorderTopWidth().GetValue();
    case CSSPropertyID::kBorderRightWidth:
      return style.GetBorderRightWidth().GetValue();
    case CSSPropertyID::kBorderBottomWidth:
      return style.GetBorderBottomWidth().GetValue();
    case CSSPropertyID::kBackgroundColor:
      return ToString(style.background().color);
    case CSSPropertyID::kBackgroundImage:
      return ImageText(style);
    case CSSPropertyID::kOpacity:
      return values.opacity;
    case CSSPropertyID::kVisibility:
      return style.inherited().visibility == Visibility::kHidden ? "hidden" : "visible";
    case CSSPropertyID::kColor:
      return ToString(style.inherited().color);
    default:
      return "";
  }
}

// Keeps a name from being listed twice. ValueOf has no case for these names, so "width" would come
// once with empty text and again with its number from the metrics.
bool ComesFromLayout(std::string_view name) {
  for (const char* layout_name : kLayoutNames) {
    if (name == layout_name) return true;
  }
  return false;
}

}  // namespace

void SerializeComputedStyleAsync(ShadowNode& node,
                                 std::function<void(PlainJSValue::Object)> callback) {
  if (!node.IsInflated() || !node.tree()) return;
  const ComputedStyle* style = node.style_data.Shown();
  if (!style) {  // It is new on the page: the next update gives it one.
    return node.tree()->AddRenderCompletionTask(
        [self = base::RefPtr(&node), callback = std::move(callback)] {
          // A node that still has no style after the update is dropped here without a call, so the
          // request can't queue itself forever.
          if (self->style_data.Shown()) SerializeComputedStyleAsync(*self, callback);
        });
  }
  PlainJSValue::Object result;
  for (const auto& [name, id] : css_camel_case_property_map()) {
    if (!ComesFromLayout(name)) result.emplace_back(name, ValueOf(id, *style));
  }
  // No layout node means no metrics to wait for, so the script gets the list without the box
  // names.
  if (!node.HasLayoutNode()) return callback(std::move(result));
  node.geometry().OnLatestLayoutMetricsAvailable(
      [result = std::move(result), callback = std::move(callback)](const auto& metrics) mutable {
        // Names and metrics are paired by position alone: index 0 is "width" and index 10 is
        // "left". Changing one order without the other would mislabel the values.
        for (size_t i = 0; i < kLayoutNames.size(); ++i) {
          result.emplace_back(kLayoutNames[i], metrics[i]);
        }
        callback(std::move(result));
      });
}

}  // namespace tarnwell
