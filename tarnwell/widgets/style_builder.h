#pragma once

namespace tarnwell {

class ComputedStyle;
class PropertySet;
class WidgetManager;

// Brings a node's style to its widgets; see style_rows.inc for who shows what. UI thread, in the
// window's isolate.
struct StyleBuilder {
  // What worklets wrote stays above the style, except what is in `changed`.
  static void Apply(WidgetManager& chain, const ComputedStyle& style, const PropertySet& changed);
  // Words stand in another element, or theirs looks different: they have no style of their own.
  static void FollowElement(WidgetManager& words);
};

}  // namespace tarnwell
