#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>

#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

class ShadowNode;

// Decides whether selectors match nodes. It remembers the positions of siblings that it has
// counted: make a new one, or call ForgetPositions(), when the tree has changed.
class SelectorMatcher {
 public:
  // Whose names count. Scope 0 sees everything; a selector of another scope sees the ids and tag
  // names of nodes and the classes that belong to that scope.
  struct Scope {
    uint32_t scope = 0;
    bool any_tag_name = false;  // Tag names count in every scope.

    bool operator==(const Scope&) const = default;
  };

  // Pseudo-elements are the caller's business.
  bool Matches(const ShadowNode& node, const Selector& selector, Scope scope);
  bool MatchesAnyInSelectorList(const ShadowNode& node, std::span<const Selector> selectors,
                                Scope scope);

  void ForgetPositions() { positions_.clear(); }

 private:
  // Why a part of a selector failed tells which other candidates need not be tried, so that the
  // steps grow with the depth of the tree and not with its power.
  enum class Result { kMatches, kFailsHere, kFailsForAllSiblings, kFailsForAllAncestors };

  Result MatchFrom(const ShadowNode& node, const Selector& selector, size_t compound, Scope scope);
  Result MatchPreceding(const ShadowNode& node, const Selector& selector, size_t compound,
                        Scope scope);
  bool MatchesCompound(const ShadowNode& node, const Selector::ComplexSelector& compound,
                       Scope scope);
  bool MatchesPseudoClass(const ShadowNode& node, const Selector::ComplexSelector& compound,
                          Scope scope);
  int32_t Position(const ShadowNode& node, const Selector::ComplexSelector& compound, Scope scope);

  // What siblings are counted for.
  struct Count {
    const ShadowNode* parent;
    const Selector::Nth* nth;  // Null: all siblings, whatever the selector.
    Scope scope;
    bool of_type;

    bool operator==(const Count&) const = default;
  };
  struct HashCount {
    size_t operator()(const Count& count) const;
  };
  std::unordered_map<Count, std::unordered_map<const ShadowNode*, int32_t>, HashCount> positions_;
};

}  // namespace tarnwell
