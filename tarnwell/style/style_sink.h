#pragma once

#include <functional>
#include <span>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/widgets/widget_maker.h"

namespace tarnwell {

class ComputedStyle;
class PropertySet;
class ShadowNode;
struct WindowRef;
struct CSSFontFaceRule;

// Hears what happens to the document, at once and in the order of events, on the thread of the
// scripts. The widgets are built from it. It must not edit the tree meanwhile: the caller goes on
// with plain pointers.
class StyleSink {
 public:
  virtual ~StyleSink() = default;

  // Where the document is shown; null if it isn't.
  virtual const WindowRef* window() const { return nullptr; }

  // Scripts make a node. Most are shown with the next update.
  virtual void Made() {}

  // `old_style` is null for a node's first style; `changed` is what has to be applied again. Also
  // called without changes when one of the styles has animations or transitions.
  virtual void StyleChanged(ShadowNode& /*node*/, const ComputedStyle* /*old_style*/,
                            const ComputedStyle& /*new_style*/, const PropertySet& /*changed*/) {}

  // The style of a node that has or had rules for pseudo-elements was looked at again, even if it
  // has stayed the same.
  virtual void PseudoElementsMayHaveChanged(ShadowNode& /*node*/) {}

  // At the first connection, before the next one: how the element makes its widgets.
  virtual void Inflated(ShadowNode& /*node*/, WidgetMaker /*maker*/) {}
  // For each node of a subtree but for those that are laid out apart from it; on the way out its
  // links and its style still stand.
  virtual void Connected(ShadowNode& /*node*/) {}
  virtual void Disconnecting(ShadowNode& /*node*/) {}

  // After the change of the tree. A node that moves is removed and then inserted. `next` is the
  // child behind the new ones, or null.
  virtual void Inserted(ShadowNode& /*parent*/, std::span<ShadowNode* const> /*children*/,
                        ShadowNode* /*next*/) {}
  virtual void Replaced(ShadowNode& /*parent*/, ShadowNode& /*new_child*/,
                        ShadowNode& /*old_child*/) {}
  virtual void Removed(ShadowNode& /*parent*/, ShadowNode& /*old_child*/) {}

  // What elements do with their widgets, on the UI thread: values to show, before what is new gets
  // mounted, and calls, once all is there.
  virtual void ChangeWidgets(ShadowNode& /*node*/, std::function<void(WidgetManager&)> /*change*/) {
  }
  virtual void CallWidgets(ShadowNode& /*node*/, std::function<void(WidgetManager&)> /*call*/) {}

  // At the end of each update cycle, whether or not there was a pass.
  virtual void EndUpdate() {}

  // All font faces of a scope whose stylesheets were just added.
  virtual void FontFaces(std::span<const base::RefPtr<const CSSFontFaceRule>> /*font_faces*/) {}
};

}  // namespace tarnwell
