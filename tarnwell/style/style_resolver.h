#pragma once

#include <array>
#include <unordered_map>
#include <utility>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/style/computed_style.h"
#include "tarnwell/style/rule_set.h"
#include "tarnwell/style/selector_matcher.h"
#include "tarnwell/style/style_sharing_cache.h"

namespace tarnwell {

class SelectorFilter;
class ShadowNode;

// Finds the rules of a node and makes its style of them. A style is always built from nothing, so
// it depends on what holds now and never on what held before:
//
//   defaults -> inherited values -> font size -> winning declarations -> comparison with the old
//   style
class StyleResolver {
 public:
  // What a style is made of. The same sources always give the same values, so nodes that have them
  // in common can share a style.
  struct Sources {
    const ComputedStyle* defaults;          // Never null.
    const ComputedStyle* parent = nullptr;  // Null for a root.
    const MatchedRules* rules;              // Never null.
    const CSSStyleDeclaration* inline_style = nullptr;
    css::PseudoElementType pseudo_element = css::PseudoElementType::kNone;
    bool is_page_root = false;  // Its font size is what rem means, except in the font size itself.
  };

  StyleResolver(const RuleSetGroup& rules, const SelectorFilter& filter)
      : rules_(rules), filter_(filter) {}

  // Call it before a row of resolutions, and again when the tree or the context has changed.
  void ForgetPositions() { matcher_.ForgetPositions(); }
  void ClearStyleSharingCache() { sharing_cache_.Clear(); }

  // Sorted, the strongest last.
  base::RefPtr<const MatchedRules> CollectAndSortRules(const ShadowNode& node);

  // The style with its changes against `old_style`, which is null for a new node. The context's
  // font sizes are set for this node and left so.
  base::RefPtr<const ComputedStyle> ResolveStyle(css::CSSApplyContext& context,
                                                 const Sources& sources,
                                                 const ComputedStyle* old_style);

  // The same for a node of which only inherited values can have changed.
  base::RefPtr<const ComputedStyle> InheritStyle(const ComputedStyle& old_style,
                                                 const ComputedStyle& parent);
  static bool CanJustInherit(const ComputedStyle& style, const ComputedStyle& old_parent,
                             const ComputedStyle& parent);

 private:
  void CollectRules(const std::vector<const RuleData*>& candidates, const ShadowNode& node,
                    SelectorMatcher::Scope scope, MatchedRules& result);

  base::RefPtr<ComputedStyle> BuildStyle(css::CSSApplyContext& context, const Sources& sources);
  void Cascade(const Sources& sources);
  void AddDeclarations(const CSSStyleDeclaration& declaration);
  void ApplyFontSize(css::CSSApplyContext& context, const Sources& sources, ComputedStyle& style);
  void ApplyWinner(css::CSSApplyContext& context, const Sources& sources, ComputedStyle& style,
                   CSSPropertyID id);
  CSSValuePtr ResolveVariable(const ComputedStyle& style, CSSPropertyID id,
                              const CSSVariableText& reference);

  const RuleSetGroup& rules_;
  const SelectorFilter& filter_;
  SelectorMatcher matcher_;
  StyleSharingCache sharing_cache_;

  // The tables of the node that is being resolved. What they point to belongs to its sources.
  PropertySet declared_;
  std::array<const CSSPropertyValue*, kLastCSSPropertyID + 1> winners_;
  std::unordered_map<base::AtomString, const CSSPropertyValue*> custom_winners_;
  // A shorthand with var() stands at each of its longhands, but is parsed once.
  struct ParsedText {
    CSSVariableText source;
    std::vector<CSSPropertyValue> declarations;
  };
  std::vector<ParsedText> parsed_texts_;
};

}  // namespace tarnwell
