/*
 * Matches selectors against a chain of elements from the root, ranks declarations by a 64-bit
 * weight and lets the heaviest one set each property. The methods of MatchedRuleList walk over
 * declarations and refuse one only if it weighs less than the highest so far, so among equals the
 * later one replaces the earlier. Call get_current_font_size before merge_node_properties: the
 * merge needs the finished size to turn lengths in "em" into pixels.
 */
#include "css/cascade/matching.h"

#include <algorithm>
#include <bit>

#include "css/parser/selectors.h"

namespace bo {

// Selector weight 10 in sheet 2, rule 0, gives 10 << 48 | 2 << 32 | 1. The one added to the rule's
// number is taken off again by rule_index(). Because the selector stands above the sheet and the
// sheet above the rule, plain integer comparison is enough to rank two rules.
RuleWeight RuleWeight::of_rule(uint16_t selector_weight, uint16_t sheet_index,
                               uint32_t rule_index) {
  // However specific a selector is, inline style and importance stand above it.
  constexpr uint16_t highest = 0x3FFF;
  // The limit 0x3FFF fills bits 48 to 61. A weight of 0x4000 would already reach bit 62, which is
  // the one of inline style.
  return {uint64_t{std::min(selector_weight, highest)} << 48 | uint64_t{sheet_index} << 32 |
          (rule_index + 1)};
}

// --- Selectors ---

namespace {

class SelectorMatcher {
 public:
  // The chain must not be empty, since its last element is read here. That element's scope decides
  // once for the tag names and ids of the whole chain; classes are compared by their own scope.
  SelectorMatcher(std::span<const StyleQuery> chain, std::optional<uint64_t> sheet_scope)
      : chain_(chain),
        sheet_scope_(sheet_scope),
        is_in_scope_(!sheet_scope || chain.back().style_scope == sheet_scope) {}

  // Goes up from the element. What was taken for an ancestor isn't taken back when something
  // further up doesn't fit.
  bool matches(const SelectorFragment& fragment) const {
    // For ".a .b" and a chain of .a, div, .b the last element fits ".b", the div is skipped
    // because the relation is Ancestor, and .a fits the compound that remains. With another
    // relation the very next element up has to fit.
    const SelectorFragment* compound = &fragment;
    bool may_skip = false;
    for (size_t i = chain_.size(); i-- > 0;) {
      if (!is_match(*compound, chain_[i])) {
        // At the start nothing may be skipped, so the last element itself has to fit the fragment.
        if (!may_skip) return false;
        continue;
      }
      may_skip = compound->relation.is(SelectorRelationType::Ancestor);
      compound = related(*compound);
      if (!compound) return true;
    }
    // The root is passed and a compound is still waiting for its element.
    return false;
  }

 private:
  bool is_match(const SelectorFragment& compound, const StyleQuery& element) const {
    // An empty name in the selector asks for nothing and fits even out of scope; a name that is
    // given needs the scope as well.
    const auto fits = [&](const StrRef& wanted, std::string_view name) {
      return wanted.empty() || (is_in_scope_ && wanted.text() == name);
    };
    // A sheet without a scope sees classes of every scope.
    const auto has_class = [&](const StrRef& wanted) {
      return std::ranges::any_of(element.classes, [&](const StyleQuery::Class& own) {
        return own.name == wanted.text() && (!sheet_scope_ || own.style_scope == sheet_scope_);
      });
    };
    return fits(compound.id, element.id) && fits(compound.tag_name, element.tag_name) &&
           std::ranges::all_of(compound.classes, has_class);
  }

  std::span<const StyleQuery> chain_;
  std::optional<uint64_t> sheet_scope_;
  bool is_in_scope_;
};

}  // namespace

std::optional<uint16_t> match_query(const Selector& selector, std::span<const StyleQuery> chain,
                                    std::optional<uint64_t> sheet_scope) {
  if (chain.empty()) return std::nullopt;
  const SelectorMatcher matcher(chain, sheet_scope);
  uint16_t weight = 0;
  for (const SelectorFragment& fragment : selector.fragments) {
    if (!matcher.matches(fragment)) continue;
    weight = weight_of(fragment);
    if (weight == selector.max_weight) break;
  }
  // Zero stands for "nothing matched", so a weight of zero never reaches the caller.
  return weight > 0 ? std::optional(weight) : std::nullopt;
}

// --- Declarations ---

bool NodePropertiesOrder::compare_property(const Property& property, RuleWeight weight) {
  // Asking also records: a true answer raises the property's weight, so the caller has to set the
  // property then. Weights begin at zero, which lets the first declaration of a property through.
  RuleWeight& highest = weights_[property.tag()];
  if (property.is(Property::Unknown) || weight < highest) return false;
  highest = weight;
  return true;
}

// Compares no weights, so importance has no effect here and a later property in the declaration
// overwrites an earlier one.
void merge_to_node_properties(const PropertyMeta& declaration, NodeProperties& element,
                              const NodeProperties* parent, float font_size) {
  if (declaration.disabled) return;
  for (const Property& property : declaration.properties) {
    element.merge_property(property, parent, font_size);
  }
}

namespace {

// Calls f(property, weight) for all that is switched on: inline style first, then rule by rule.
template <class F>
void for_each_weighted(const std::vector<MatchedRule>& rules,
                       std::span<const PropertyMeta> inline_style, F&& f) {
  // important() flips bit 63, so it may be applied only once to a weight; a second time would take
  // the importance away. Bit 63 lies above bit 62, which is how an important rule beats inline
  // style that isn't important.
  const auto call = [&](const Property& property, RuleWeight weight, bool important) {
    f(property, important ? weight.important() : weight);
  };
  for (const PropertyMeta& declaration : inline_style) {
    if (declaration.disabled) continue;
    for (const Property& property : declaration.properties) {
      call(property, RuleWeight::of_inline_style(), declaration.important);
    }
  }
  for (const MatchedRule& matched : rules) {
    matched.rule.for_each_property([&](const Property& property, bool important, bool disabled) {
      if (!disabled) call(property, matched.weight, important);
    });
  }
}

}  // namespace

void MatchedRuleList::merge_node_properties(NodeProperties& element, const NodeProperties* parent,
                                            float font_size,
                                            std::span<const PropertyMeta> inline_style) const {
  NodePropertiesOrder order;
  for_each_weighted(rules, inline_style, [&](const Property& property, RuleWeight weight) {
    if (order.compare_property(property, weight)) {
      element.merge_property(property, parent, font_size);
    }
  });
}

float MatchedRuleList::get_current_font_size(float parent_font_size,
                                             std::span<const PropertyMeta> inline_style) const {
  const LengthType* winner = nullptr;
  RuleWeight highest;
  for_each_weighted(rules, inline_style, [&](const Property& property, RuleWeight weight) {
    if (!property.is(Property::FontSize) || weight < highest) return;
    winner = &property.get<Property::FontSize>();
    highest = weight;
  });
  // "em" and percentages count in the parent's size, as the element's own is only being found:
  // 1.5em under a parent of 20 gives 30. Other kinds of length keep the parent's size.
  if (!winner) return parent_font_size;
  if (winner->is(Length::Px)) return winner->get<Length::Px>();
  if (winner->is(Length::Em)) return winner->get<Length::Em>() * parent_font_size;
  if (winner->is(Length::Ratio)) return winner->get<Length::Ratio>() * parent_font_size;
  return parent_font_size;
}

// Inline style isn't asked. Nothing comes back if no rule has the property, or if the winning
// rule's sheet has no scope.
std::optional<uint64_t> MatchedRuleList::animation_name_style_scope() const {
  std::optional<uint64_t> scope;
  RuleWeight highest;
  for (const MatchedRule& matched : rules) {
    // A name that is switched off still counts.
    matched.rule.for_each_property([&](const Property& property, bool important, bool) {
      const RuleWeight weight = important ? matched.weight.important() : matched.weight;
      if (!property.is(Property::AnimationName) || weight < highest) return;
      scope = matched.style_scope;
      highest = weight;
    });
  }
  return scope;
}

uint64_t MatchedRuleList::fast_hash_value() const {
  uint64_t hash = 0;
  // The rotation makes the order of the rules count, not just which ones there are.
  const auto add = [&](uint64_t value) {
    hash = (std::rotl(hash, 5) ^ value) * 0x517cc1b727220a95;
  };
  for (const MatchedRule& matched : rules) {
    // The rule goes in as an address, which is why the hash means nothing in another process.
    add(reinterpret_cast<uintptr_t>(matched.rule.identity()));
    add(matched.weight.value);
  }
  return hash;
}

}  // namespace bo
