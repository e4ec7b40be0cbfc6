/*
 * Finds the rules that match a node and makes computed styles from them. Candidates are looked up
 * by tag, id and class, filtered, matched and sorted from weak to strong; the cascade then picks
 * one winner for each property, and variables, font size and the other properties are applied in
 * that order. The found rules and the winners are kept in members that are filled anew for each
 * node, so one resolution must not start within another. Equal rule lists and equal styles are
 * shared as one object where possible, which lets callers see by a pointer that nothing has
 * changed.
 */
#include "tarnwell/style/style_resolver.h"

#include <algorithm>
#include <optional>
#include <tuple>
#include <utility>

#include "tarnwell/css/css_parser.h"
#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

namespace {

// The weaker one first. Equal ones stand together.
bool CompareRules(const RuleData* a, const RuleData* b) {
  // The address comes last, so only a rule and itself compare as equal. That puts repeated finds
  // of one rule side by side.
  return std::tie(a->specificity, a->position, a) < std::tie(b->specificity, b->position, b);
}

// The style with its changes, or the old one if there are none.
base::RefPtr<const ComputedStyle> Compared(base::RefPtr<ComputedStyle> style,
                                           const ComputedStyle& old_style) {
  style->CompareWith(old_style);
  // No changed property isn't enough: CanJustInherit later decides by the declared properties and
  // the notes, so these have to agree as well before the new style is thrown away.
  if (style->changed().IsEmpty() && style->declared() == old_style.declared() &&
      style->notes() == old_style.notes() && style->Differences(old_style).IsEmpty()) {
    return base::RefPtr(&old_style);
  }
  style->AdjustStyle();
  return style;
}

}  // namespace

void StyleResolver::EndPass() {
  ancestors_.Clear();
  matcher_.Forget();
  variable_resolver_.Clear();
  sharing_cache_.Clear();
}

// --- Matching ---

base::RefPtr<const MatchedRules> StyleResolver::CollectAndSortRules(const ShadowNode& node) {
  found_rules_.clear();
  // Has to come before the collecting, which asks for the ancestors' names both to choose lists of
  // rules and to turn rules away.
  ancestors_.MoveBelow(node.parent());

  // The rules of scope 0 see every node and every class.
  const RuleSet& global_rules = rules_.Find(0);
  CollectRules(global_rules.tag_rules, node.tag_name(), node);
  CollectRules(global_rules.id_rules, node.id(), node);
  for (const ScopedClass& scoped_class : node.classes()) {
    CollectRules(global_rules.class_rules, scoped_class.name, node);
  }

  CollectRules(rules_.shared_tag_rules(), node.tag_name(), node);
  // Scope 0 has been searched above; once more would find the same rules again.
  if (const uint32_t scope = node.style_scope(); scope != 0) {
    CollectRules(rules_.Find(scope).tag_rules, node.tag_name(), node);
    CollectRules(rules_.Find(scope).id_rules, node.id(), node);
  }
  // A component may have been given classes from outside, also if it has no stylesheet itself.
  for (const ScopedClass& scoped_class : node.classes()) {
    if (scoped_class.scope == 0) continue;
    CollectRules(rules_.Find(scoped_class.scope).class_rules, scoped_class.name, node);
  }

  // A node with class a from scopes 0 and 3 finds the rules for a in scope 0 twice, once for each
  // entry. Sorting makes such pairs neighbours, as unique() needs it.
  std::ranges::sort(found_rules_, CompareRules);
  // Through a class that the node has twice.
  const auto duplicates = std::ranges::unique(found_rules_);
  found_rules_.erase(duplicates.begin(), duplicates.end());
  return FoundRules();
}

void StyleResolver::CollectRules(const RuleSet::Buckets& buckets, const base::AtomString& key,
                                 const ShadowNode& node) {
  // A node without an id comes with an empty key and finds nothing.
  if (buckets.empty() || key.IsEmpty()) return;
  auto bucket = buckets.find(key);
  if (bucket == buckets.end()) return;
  MatchRules(bucket->second.rules, node);
  const auto& by_ancestor = bucket->second.by_ancestor;
  // The shorter side is walked. With 3 names in the bucket and 40 among the ancestors, the 3 lists
  // are tried outright, and MatchRules turns away what doesn't fit; with 40 and 3, three lookups
  // do.
  if (by_ancestor.size() <= ancestors_.names().size()) {
    for (const auto& [name, rules] : by_ancestor) MatchRules(rules, node);
    return;
  }
  for (const uint32_t name : ancestors_.names()) {
    if (const auto rules = by_ancestor.find(name); rules != by_ancestor.end()) {
      MatchRules(rules->second, node);
    }
  }
}

void StyleResolver::MatchRules(const std::vector<const RuleData*>& rules, const ShadowNode& node) {
  for (const RuleData* rule : rules) {
    const SelectorMatcher::Scope scope{rule->scope, rules_.share_tag_rules()};
    // The cheap tests come first and can only rule a rule out. The matcher has the last word.
    if (filter_.MayMatch(rule->identifiers) && ancestors_.MayMatch(rule->ancestors) &&
        matcher_.Matches(node, *rule->selector, scope)) {
      found_rules_.push_back(rule);
    }
  }
}

base::RefPtr<const MatchedRules> StyleResolver::FoundRules() {
  uintptr_t hash = 0;
  for (const RuleData* rule : found_rules_) hash = hash * 31 + reinterpret_cast<uintptr_t>(rule);
  // The multiplication mixes the bits and the shift leaves the top six of 64, which gives a slot
  // from 0 to 63.
  base::RefPtr<const MatchedRules>& common = common_rules_[(hash * 0x9E3779B97F4A7C15) >> 58];
  // Different lists can share a slot, so the whole list is compared, and the generation too, since
  // a new rule may stand at the address of an old one. On a mismatch the slot is taken over; nodes
  // with the former list keep it alive.
  if (common && common->generation == rules_.generation() && common->rules == found_rules_) {
    return common;
  }

  auto matched = base::MakeRefCounted<MatchedRules>();
  matched->rules = found_rules_;
  matched->generation = rules_.generation();
  for (const RuleData* rule : found_rules_) {
    // One bit for each value: rules with the values 0 and 2 give 1 | 4 = 5, and without bit 0 it
    // is 4. A mask of zero tells that there is nothing beyond value 0.
    matched->pseudo_elements |= 1 << static_cast<int>(rule->pseudo_element);
  }
  matched->pseudo_elements &= ~1;
  common = std::move(matched);
  return common;
}

// --- Styles ---

base::RefPtr<const ComputedStyle> StyleResolver::ResolveStyle(css::CSSApplyContext& context,
                                                              const Sources& sources,
                                                              const ComputedStyle* old_style) {
  const StyleSharingCache::Sources shared_sources{sources.defaults, sources.parent, old_style,
                                                  sources.rules, sources.inline_style};
  // Resolving the page root also sets the root font size in the context, which a shared style
  // would skip. The pseudo-element isn't among the shared sources, so the host's style could be
  // taken for it.
  const bool can_share =
      !sources.is_page_root && sources.pseudo_element == css::PseudoElementType::kNone;
  if (can_share) {
    if (auto style = sharing_cache_.Find(shared_sources)) return style;
  }

  const ComputedStyle& initial = ComputedStyle::Initial(context.feature_flags);
  // A first style is compared with the initial one, and may turn out to be that very object.
  auto style = Compared(BuildStyle(context, sources), old_style ? *old_style : initial);
  if (can_share) sharing_cache_.Add(shared_sources, style);
  return style;
}

base::RefPtr<ComputedStyle> StyleResolver::BuildStyle(css::CSSApplyContext& context,
                                                      const Sources& sources) {
  base::RefPtr<ComputedStyle> style = sources.defaults->Clone();
  if (sources.parent) style->InheritFrom(*sources.parent);
  style->notes() = {};
  style->notes().pseudo_elements = sources.rules->pseudo_elements;

  // The order matters: the font size may contain a var(), and the other properties may have
  // lengths in em, which need the finished font size.
  Cascade(sources);
  SetVariables(*style);
  SetFontSize(context, sources, *style);

  // Reset after the font size has been applied, so that the note only tells of the other
  // properties. CanJustInherit uses it when the parent's font size changes.
  context.font_size_was_used = false;
  PropertySet others = declared_;
  others.Remove(CSSPropertyID::kFontSize);
  others.Remove(CSSPropertyID::kVariable);
  others.ForEach([&](CSSPropertyID id) { ApplyDeclaration(context, sources.parent, *style, id); });
  style->notes().uses_font_size = context.font_size_was_used;
  style->SetDeclared(declared_);
  return style;
}

void StyleResolver::Cascade(const Sources& sources) {
  // winners_ isn't cleared and may hold pointers from an earlier node. Only the entries whose
  // property is in declared_ may be read.
  declared_ = {};
  custom_winners_.clear();
  for (const RuleData* rule : sources.rules->rules) {
    if (rule->pseudo_element == sources.pseudo_element) AddDeclarations(*rule->rule->declaration);
  }
  // Last, and so stronger than the rules, except for their "!important" declarations.
  if (sources.inline_style) AddDeclarations(*sources.inline_style);
}

// Declarations come from the weakest to the strongest, so that only "!important" can hold out.
void StyleResolver::AddDeclarations(const CSSStyleDeclaration& declaration) {
  for (const CSSPropertyValue& value : declaration.values()) {
    const CSSPropertyID id = value.name.id;
    const CSSPropertyValue*& winner = id == CSSPropertyID::kVariable
                                          ? custom_winners_[value.name.custom_name]
                                          : winners_[static_cast<size_t>(id)];
    const bool is_first = id == CSSPropertyID::kVariable ? !winner : !declared_.Has(id);
    // The first test also protects the last one from a stale or null winner. With "color: red
    // !important" in a weak rule and "color: blue" in a stronger one, red stays; if blue is
    // important too, it wins.
    if (is_first || value.important || !winner->important) winner = &value;
    declared_.Add(id);
  }
}

void StyleResolver::SetVariables(ComputedStyle& style) const {
  if (custom_winners_.empty()) return;
  static const auto kInitial = base::AtomString::FromUtf8("initial");
  static const auto kInherit = base::AtomString::FromUtf8("inherit");
  static const auto kUnset = base::AtomString::FromUtf8("unset");
  CustomProperties declared;
  for (const auto& [name, winner] : custom_winners_) {
    auto* declaration = winner->value->As<CSSCustomPropertyDeclaration>();
    const base::AtomString& text = declaration->value.text;
    // The style already has its parent's variables, so leaving these out lets the inherited value
    // stand. "initial" is passed on as having no value instead.
    if (text == kInherit || text == kUnset) continue;
    declared.emplace(name, text == kInitial ? std::nullopt : std::optional(text));
  }
  // The style then keeps the variables that it has inherited, and comparisons with the parent's
  // still find them the same.
  if (declared.empty()) return;
  style.SetVariables(css::CSSParser::ResolveVariables(style.variables(), std::move(declared)));
}

void StyleResolver::SetFontSize(css::CSSApplyContext& context, const Sources& sources,
                                ComputedStyle& style) {
  context.parent_font_size =
      sources.parent ? sources.parent->inherited().font_size.GetValue() : kInitialFontSize;
  // In the root's own font size rem means the initial size. With the last result instead, "2rem"
  // would grow with each pass: for an initial size of 10, to 20, then 40.
  if (sources.is_page_root) context.root_font_size = kInitialFontSize;
  if (declared_.Has(CSSPropertyID::kFontSize)) {
    ApplyDeclaration(context, sources.parent, style, CSSPropertyID::kFontSize);
  }
  // Also without a declaration, for then the size is the inherited one. The root font size follows
  // before the root's other properties are applied, as they may use rem.
  context.font_size = style.inherited().font_size.GetValue();
  if (sources.is_page_root) context.root_font_size = context.font_size;
}

void StyleResolver::ApplyDeclaration(const css::CSSApplyContext& context,
                                     const ComputedStyle* parent, ComputedStyle& style,
                                     CSSPropertyID id) {
  const css::CSSProperty& property = css::GetProperty(id);
  // Only for properties in declared_; other slots may be stale.
  CSSValuePtr value = winners_[static_cast<size_t>(id)]->value;
  if (auto* reference = value->As<CSSVariableReference>()) {
    style.notes().uses_variables = true;
    value = variable_resolver_.ResolveVariable(*style.variables(), id, reference->value);
  }

  // Tested after the variable has been replaced, so a var() that yields inherit counts too.
  // Properties that are inherited anyway need no note, because a change in them reaches the
  // children as such.
  if (value->kind() == CSSValue::Kind::kInherit && parent && !property.IsInherited()) {
    style.notes().inherits_explicitly = true;
  }
  property.Apply(context, style, parent, *value);
}

// --- Inheritance alone ---

bool StyleResolver::CanJustInherit(const ComputedStyle& parent, const ComputedStyle& old_style) {
  constexpr PropertySet kOwnInheritedValues =
      kInheritedProperties | PropertySet{CSSPropertyID::kVariable};
  const ComputedStyle::Notes& notes = old_style.notes();
  // The old style's own values may stay if none of them depends on the parent. "width: 2em" has to
  // be applied again when the parent's font size goes from 10 to 20, "width: 20px" doesn't. A
  // declared inherited property rules this out as well, since InheritFrom would replace it.
  return !old_style.declared().HasAny(kOwnInheritedValues) && !notes.inherits_explicitly &&
         !(notes.uses_variables && old_style.variables() != parent.variables()) &&
         !(notes.uses_font_size && old_style.inherited().font_size != parent.inherited().font_size);
}

base::RefPtr<const ComputedStyle> StyleResolver::InheritStyle(const ComputedStyle& parent,
                                                              const ComputedStyle& old_style) {
  // The rules are null here but never in ResolveStyle, so the two kinds of entries can't be taken
  // for each other.
  const StyleSharingCache::Sources sources{nullptr, &parent, &old_style, nullptr, nullptr};
  if (auto style = sharing_cache_.Find(sources)) return style;
  // The clone keeps the properties that aren't inherited as they were computed, without matching
  // or cascade.
  base::RefPtr<ComputedStyle> new_style = old_style.Clone();
  new_style->InheritFrom(parent);
  auto style = Compared(std::move(new_style), old_style);
  sharing_cache_.Add(sources, style);
  return style;
}

}  // namespace tarnwell
