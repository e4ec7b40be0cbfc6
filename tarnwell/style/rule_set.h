#pragma once

#include <cstdint>
#include <deque>
#include <unordered_map>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/style/rule_features.h"
#include "tarnwell/style/selector_filter.h"

namespace tarnwell {

// One selector of a style rule.
struct RuleData {
  base::RefPtr<const CSSStyleRule> rule;
  const Selector* selector;  // Of that rule.
  uint32_t scope;            // Of the stylesheet.
  uint32_t position;         // Counts all style rules, so that a later one wins.
  uint32_t specificity;
  css::PseudoElementType pseudo_element;    // Of the subject.
  SelectorFilter::Identifiers identifiers;  // Anywhere in the document.
  SelectorFilter::Identifiers ancestors;
};

// Rules whose subjects must have the same name. On a page of many components there may be hundreds,
// each for another component: those are found by an ancestor that they name, the one that fewest
// name.
struct RuleBucket {
  std::vector<const RuleData*> rules;  // Without such an ancestor.
  std::unordered_map<uint32_t, std::vector<const RuleData*>> by_ancestor;
  size_t size = 0;

  void Add(const RuleData& rule);
};

// The rules that match a node, the strongest last. Those of its pseudo-elements are among them.
// Nodes with the same rules may share the list.
struct MatchedRules : base::RefCountedThreadSafe<MatchedRules> {
  std::vector<const RuleData*> rules;
  // Of the rule sets that the pointers lead into: once these have changed, nobody follows them.
  uint64_t generation = 0;
  uint8_t pseudo_elements = 0;  // Which ones have rules, as bits 1 << PseudoElementType.
};

// The rules of one style scope. Each selector lies in one bucket: that of a name which its subject
// must have.
struct RuleSet {
  using Buckets = std::unordered_map<base::AtomString, RuleBucket>;

  Buckets id_rules;
  Buckets class_rules;
  Buckets tag_rules;
  std::vector<base::RefPtr<const CSSFontFaceRule>> font_faces;
  std::vector<base::RefPtr<const CSSKeyframesRule>> keyframes;
};

// All rules of a page.
class RuleSetGroup {
 public:
  // With `share_tag_rules`, rules for tag names apply in every scope instead of their own alone.
  explicit RuleSetGroup(bool share_tag_rules) : share_tag_rules_(share_tag_rules) {}

  void AddRulesFromSheet(uint32_t scope, const CSSStyleSheet& sheet, ColorScheme scheme);
  void Clear();

  // Empty if no stylesheet has this scope.
  const RuleSet& Find(uint32_t scope) const;
  // Those of all scopes but 0, if they are shared; the rule sets have none then.
  const RuleSet::Buckets& shared_tag_rules() const { return shared_tag_rules_; }

  bool share_tag_rules() const { return share_tag_rules_; }
  const RuleFeatures& features() const { return features_; }
  // Another one after each change, and never that of another page.
  uint64_t generation() const { return generation_; }

 private:
  void AddStyleRule(uint32_t scope, RuleSet& rule_set,
                    const base::RefPtr<const CSSStyleRule>& rule);
  // Null if the subject has no name: such a rule matches nothing.
  RuleBucket* BucketFor(const Selector::CompoundSelector& subject, uint32_t scope,
                        RuleSet& rule_set);

  const bool share_tag_rules_;
  std::deque<RuleData> rules_;                       // Never moves what it holds.
  std::unordered_map<uint32_t, RuleSet> rule_sets_;  // By scope, which may be any number.
  RuleSet::Buckets shared_tag_rules_;
  uint32_t next_position_ = 0;
  uint64_t generation_ = 0;
  RuleFeatures features_;
};

// By the weight of its names: an id 0x10000, a class 0x100, a tag name 1.
uint32_t Specificity(const Selector& selector);

}  // namespace tarnwell
