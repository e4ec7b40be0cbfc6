#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/style/rule_set.h"
#include "tarnwell/style/selector_matcher.h"
#include "tarnwell/style/style_sharing_cache.h"
#include "tarnwell/style/variable_resolver.h"

namespace tarnwell {

class SelectorFilter;
class ShadowNode;

inline constexpr float kInitialFontSize = 16;

// Finds the rules of a node and makes its style of them. A style is built from nothing each time,
// so that it follows from what holds now and from nothing that held before.
class StyleResolver {
 public:
  struct Sources {
    const ComputedStyle* defaults;          // Never null.
    const ComputedStyle* parent = nullptr;  // Null for a root.
    const MatchedRules* rules;              // Never null.
    const CSSStyleDeclaration* inline_style = nullptr;
    css::PseudoElementType pseudo_element = css::PseudoElementType::kNone;
    bool is_page_root = false;  // Its font size is what rem means, except in that font size itself.
  };

  StyleResolver(const RuleSetGroup& rules, const SelectorFilter& filter)
      : rules_(rules), filter_(filter) {}

  // Forgets what it has remembered from one node to the next, for the tree and what lengths refer
  // to may change now.
  void EndPass();
  void ClearStyleSharingCache() { sharing_cache_.Clear(); }

  base::RefPtr<const MatchedRules> CollectAndSortRules(const ShadowNode& node);

  // The style with its changes against the old one, which is null for a new node. If nothing has
  // changed it is the old one. Sets the font sizes of the context.
  base::RefPtr<const ComputedStyle> ResolveStyle(css::CSSApplyContext& context,
                                                 const Sources& sources,
                                                 const ComputedStyle* old_style);

  // The same where only the parent's inherited values can have changed.
  base::RefPtr<const ComputedStyle> InheritStyle(const ComputedStyle& parent,
                                                 const ComputedStyle& old_style);
  static bool CanJustInherit(const ComputedStyle& parent, const ComputedStyle& old_style);

 private:
  void CollectRules(const RuleSet::Buckets& buckets, const base::AtomString& key,
                    const ShadowNode& node);
  void MatchRules(const std::vector<const RuleData*>& rules, const ShadowNode& node);
  base::RefPtr<const MatchedRules> FoundRules();

  base::RefPtr<ComputedStyle> BuildStyle(css::CSSApplyContext& context, const Sources& sources);
  void Cascade(const Sources& sources);
  void AddDeclarations(const CSSStyleDeclaration& declaration);
  void SetVariables(ComputedStyle& style) const;
  void SetFontSize(css::CSSApplyContext& context, const Sources& sources, ComputedStyle& style);
  void ApplyDeclaration(const css::CSSApplyContext& context, const ComputedStyle* parent,
                        ComputedStyle& style, CSSPropertyID id);

  const RuleSetGroup& rules_;
  const SelectorFilter& filter_;
  AncestorFilter ancestors_;  // Of the node that is matched.
  SelectorMatcher matcher_;
  StyleSharingCache sharing_cache_;

  // What one node needs, kept for its memory alone.
  std::vector<const RuleData*> found_rules_;
  PropertySet declared_;
  std::array<const CSSPropertyValue*, kLastCSSPropertyID + 1> winners_;
  std::unordered_map<base::AtomString, const CSSPropertyValue*> custom_winners_;
  VariableResolver variable_resolver_;

  // Equal lists exist once as long as they are common, which makes their nodes easy to compare.
  std::array<base::RefPtr<const MatchedRules>, 64> common_rules_;
};

}  // namespace tarnwell
