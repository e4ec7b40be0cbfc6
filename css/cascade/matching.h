// Which rules apply to an element, and which of their declarations win: for elements without
// siblings and states. None of our programs calls this; the renderer matches for itself, in
// tarnwell/style.
//
//   MatchedRuleList matched = sheets.match(ancestors_and_element);
//   float font_size = matched.get_current_font_size(parent_font_size, inline_style);
//   matched.merge_node_properties(element, &parent, font_size, inline_style);
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "css/cascade/linked_rule.h"
#include "css/cascade/node_properties.h"
#include "css/sheet/records.h"

namespace bo {

// The rank of a declaration, from the highest bit: important, inline style, weight of the selector
// (14 bits), number of the sheet (16 bits), number of the rule in its sheet plus one.
struct RuleWeight {
  uint64_t value = 0;

  static RuleWeight of_rule(uint16_t selector_weight, uint16_t sheet_index, uint32_t rule_index);
  static constexpr RuleWeight of_inline_style() { return {uint64_t{1} << 62}; }

  constexpr RuleWeight important() const { return {value ^ uint64_t{1} << 63}; }
  constexpr uint16_t sheet_index() const { return uint16_t(value >> 32); }
  constexpr uint32_t rule_index() const { return uint32_t(value) - 1; }
  auto operator<=>(const RuleWeight&) const = default;
};

// An element as selectors see it. A scope is the number of the component that the element, a class
// or a sheet belongs to.
struct StyleQuery {
  struct Class {
    std::string_view name;
    std::optional<uint64_t> style_scope;
  };

  std::optional<uint64_t> style_scope;
  std::string_view tag_name;
  std::string_view id;
  std::vector<Class> classes;
};

// The weight with which a selector matches the last element of a chain that begins at the root. A
// sheet with a scope only sees what belongs to the same one.
std::optional<uint16_t> match_query(const Selector& selector, std::span<const StyleQuery> chain,
                                    std::optional<uint64_t> sheet_scope);

// For every property the weight of the declaration that has set it.
class NodePropertiesOrder {
 public:
  // Whether the declaration may set its property now: among equals the later one wins.
  bool compare_property(const Property& property, RuleWeight weight);

 private:
  std::array<RuleWeight, kPropertyCount> weights_{};
};

// Sets what a single declaration declares, whichever others there are.
void merge_to_node_properties(const PropertyMeta& declaration, NodeProperties& element,
                              const NodeProperties* parent, float font_size);

struct MatchedRule {
  LinkedRule rule;
  RuleWeight weight;
  std::optional<uint64_t> style_scope;  // of the sheet
};

struct MatchedRuleList {
  std::vector<MatchedRule> rules;

  // Sets what the rules and the element's inline style declare. `font_size` is the element's own.
  void merge_node_properties(NodeProperties& element, const NodeProperties* parent, float font_size,
                             std::span<const PropertyMeta> inline_style) const;
  // In pixels, from the winning declaration of "font-size"; the parent's if there is none.
  float get_current_font_size(float parent_font_size,
                              std::span<const PropertyMeta> inline_style) const;
  // The scope of the rule whose "animation-name" wins.
  std::optional<uint64_t> animation_name_style_scope() const;
  // Equal for lists of the same rules within one process.
  uint64_t fast_hash_value() const;
};

}  // namespace bo
