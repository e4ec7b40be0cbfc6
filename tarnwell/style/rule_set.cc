/*
 * Sorts the style rules of a page so that a node needs to be compared with few of them.
 * AddRulesFromSheet() takes the sheets in order of precedence, and AddStyleRule() makes one
 * RuleData per selector, with its weight and hashes worked out in advance. The buckets point into
 * the deque that owns this data, so both live until Clear(). Each change brings a new generation,
 * by which holders of old pointers notice that these are stale.
 */
#include "tarnwell/style/rule_set.h"

#include <algorithm>
#include <atomic>

namespace tarnwell {

namespace {

// One counter serves all groups and threads, so no two changes share a number. The first is 1,
// which keeps it apart from the 0 of a group that was never filled.
uint64_t NextGeneration() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

// A list weighs as much as its strongest selector, whichever one matches; an empty list weighs 0.
uint32_t HighestSpecificity(const std::vector<Selector>& selectors) {
  uint32_t highest = 0;
  for (const Selector& selector : selectors) highest = std::max(highest, Specificity(selector));
  return highest;
}

// :not() has no weight beyond its list, while :nth-child() adds its own to that of `of`:
// `p:nth-child(2 of .a)` comes to 1 + 0x100 + 0x100 = 0x201.
uint32_t PseudoClassSpecificity(const Selector::ComplexSelector& part) {
  constexpr uint32_t kClass = 0x100;
  switch (part.pseudo_class) {
    case Selector::PseudoClass::kNone:
      return 0;
    case Selector::PseudoClass::kNot:
      return HighestSpecificity(part.selector_list);
    case Selector::PseudoClass::kNthChild:
      return kClass + (part.nth ? HighestSpecificity(part.nth->of) : 0);
    default:
      return kClass;
  }
}

}  // namespace

uint32_t Specificity(const Selector& selector) {
  uint32_t specificity = 0;
  for (const Selector::ComplexSelector& part : selector.compounds) {
    if (!part.compound.id.IsEmpty()) specificity += 0x10000;
    specificity += 0x100 * part.compound.classes.size();
    if (!part.compound.tag_name.IsEmpty()) specificity += 1;
    specificity += PseudoClassSpecificity(part);
  }
  return specificity;
}

void RuleBucket::Add(const RuleData& rule) {
  std::vector<const RuleData*>* smallest = nullptr;
  for (const uint32_t name : rule.ancestors) {
    if (name == 0) break;
    // This makes a group for each name, even if the rule ends up elsewhere. `smallest` stays valid
    // meanwhile, because an unordered_map doesn't move its values when it grows.
    std::vector<const RuleData*>& group = by_ancestor[name];
    if (!smallest || group.size() < smallest->size()) smallest = &group;
  }
  (smallest ? *smallest : rules).push_back(&rule);
  // Counts the rules in the groups too, since BucketFor() compares whole buckets.
  ++size;
}

void RuleSetGroup::AddRulesFromSheet(uint32_t scope, const CSSStyleSheet& sheet,
                                     ColorScheme scheme) {
  generation_ = NextGeneration();
  RuleSet& rule_set = rule_sets_[scope];
  for (const base::RefPtr<const CSSRule>& rule : sheet.rules) {
    switch (rule->GetType()) {
      case CSSRule::Type::kStyle: {
        base::RefPtr<const CSSStyleRule> style_rule(static_cast<const CSSStyleRule*>(rule.get()));
        const ColorScheme own_scheme = style_rule->color_scheme;
        if (own_scheme == ColorScheme::kAny || own_scheme == scheme) {
          AddStyleRule(scope, rule_set, style_rule);
        }
        // Counts rules that the color scheme leaves out as well, and counts once per rule: all
        // selectors of one rule share a position.
        ++next_position_;
        break;
      }
      case CSSRule::Type::kFontFace:
        rule_set.font_faces.emplace_back(static_cast<const CSSFontFaceRule*>(rule.get()));
        break;
      case CSSRule::Type::kKeyframes:
        rule_set.keyframes.emplace_back(static_cast<const CSSKeyframesRule*>(rule.get()));
        break;
    }
  }
}

void RuleSetGroup::AddStyleRule(uint32_t scope, RuleSet& rule_set,
                                const base::RefPtr<const CSSStyleRule>& rule) {
  for (const Selector& selector : rule->selectors) {
    // The subject is the last compound, so there has to be one.
    if (selector.compounds.empty()) continue;
    const Selector::ComplexSelector& subject = selector.compounds.back();
    RuleBucket* bucket = BucketFor(subject.compound, scope, rule_set);
    if (!bucket) continue;
    // The bucket keeps the address of the new deque element. `selector` points into the rule,
    // which the RefPtr beside it keeps alive.
    bucket->Add(rules_.emplace_back(
        RuleData{.rule = rule,
                 .selector = &selector,
                 .scope = scope,
                 .position = next_position_,
                 .specificity = Specificity(selector),
                 .pseudo_element = subject.pseudo_element,
                 .identifiers = SelectorFilter::CollectIdentifierHashes(selector),
                 .ancestors = SelectorFilter::CollectAncestorHashes(selector)}));
    features_.Add(selector);
  }
}

// An id is the rarest of all names. Among the classes, the one that fewest rules lie under so far.
RuleBucket* RuleSetGroup::BucketFor(const Selector::CompoundSelector& subject, uint32_t scope,
                                    RuleSet& rule_set) {
  if (!subject.id.IsEmpty()) return &rule_set.id_rules[subject.id];
  if (!subject.classes.empty()) {
    RuleBucket* smallest = nullptr;
    for (const base::AtomString& name : subject.classes) {
      RuleBucket& bucket = rule_set.class_rules[name];
      // With 40 rules under .button and 2 under .primary, `.button.primary` goes to .primary. On a
      // tie the class named first wins.
      if (!smallest || bucket.size < smallest->size) smallest = &bucket;
    }
    return smallest;
  }
  if (subject.tag_name.IsEmpty()) return nullptr;
  // Rules of scope 0 stay in their own set even when tag rules are shared.
  const bool shared = share_tag_rules_ && scope != 0;
  return &(shared ? shared_tag_rules_ : rule_set.tag_rules)[subject.tag_name];
}

void RuleSetGroup::Clear() {
  // Lists of matched rules may still point to what is freed below; the new generation tells them
  // apart.
  generation_ = NextGeneration();
  rule_sets_.clear();
  shared_tag_rules_.clear();
  rules_.clear();
  features_ = {};
  next_position_ = 0;
}

// Doesn't create a set for an unknown scope. The empty one is static, so the reference outlives
// the call.
const RuleSet& RuleSetGroup::Find(uint32_t scope) const {
  static const RuleSet kEmpty;
  auto found = rule_sets_.find(scope);
  return found == rule_sets_.end() ? kEmpty : found->second;
}

}  // namespace tarnwell
