#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/css_apply_context.h"

namespace tarnwell {

class ComputedStyle;
class PropertySet;
class RuleSetGroup;
class ShadowNode;
class StyleResolver;
class StyleSink;

// What a node's new style means for its children. Each level includes the ones before it.
enum class StyleRecalcChange : uint8_t {
  kNoChange,
  kInheritedChanged,     // They look again at what they inherit.
  kDeclarationsChanged,  // The same declarations may mean something else in the whole subtree.
  kForceRecalc           // Other rules may match in the whole subtree.
};

// One walk over the marked nodes of a document. Each node does no more than it has to: nothing,
// inherit again, apply its known rules again, or look for its rules.
class StylePass {
 public:
  // `page_root` may be null. The context's font sizes are the pass's to set.
  StylePass(StyleResolver& resolver, const RuleSetGroup& rules, css::CSSApplyContext& context,
            const ShadowNode* page_root, StyleSink& sink);
  ~StylePass();
  StylePass(const StylePass&) = delete;
  StylePass& operator=(const StylePass&) = delete;

  // The node, and of its subtree what is concerned. Parents have to come before their children.
  void RecalcStyle(ShadowNode& start);

 private:
  StyleRecalcChange RecalcOwnStyle(ShadowNode& node, StyleRecalcChange change);
  base::RefPtr<const ComputedStyle> NewStyle(ShadowNode& node, StyleRecalcChange change);
  // Sets what rem means. Whether that is something new.
  bool UpdateRootFontSizeIfChanged(const ComputedStyle& style);

  void PreloadImages(const ComputedStyle& style, const PropertySet& changed) const;

  StyleResolver& resolver_;
  const RuleSetGroup& rules_;
  css::CSSApplyContext& context_;
  const ShadowNode* const page_root_;
  StyleSink& sink_;
  // Taken out of the context, which would have it called whenever a declaration is applied again.
  const std::function<void(const std::string& url)> preload_image_;
  float root_font_size_;
};

}  // namespace tarnwell
