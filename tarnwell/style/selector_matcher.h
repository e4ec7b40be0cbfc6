#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <unordered_map>

#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

class ShadowNode;

// Decides whether selectors match nodes. It remembers the positions of siblings that it has
// counted: make a new one, or call Forget(), when the tree has changed.
class SelectorMatcher {
 public:
  // Whose names count. Scope 0 sees everything; a selector of another scope sees the ids and tag
  // names of that scope's nodes and the classes that belong to it.
  struct Scope {
    uint32_t scope = 0;
    bool any_tag_name = false;  // Tag names count in every scope.

    bool operator==(const Scope&) const = default;
  };

  // Pseudo-elements are the caller's business.
  bool Matches(const ShadowNode& node, const Selector& selector, Scope scope);
  bool MatchesAnyInSelectorList(const ShadowNode& node, std::span<const Selector> selectors,
                                Scope scope);

  void Forget() {
    positions_.clear();
    exclusions_.clear();
  }

 private:
  // A failure tells which other candidates needn't be tried, so that the steps grow with the size
  // of the tree and not with a power of it.
  enum class Result {
    kMatches,
    kFailsHere,
    kFailsForSiblings,  // Whichever sibling comes next, the same is missing.
    kFailsForAll,       // The same holds for ancestors.
  };

  // Matches what stands left of a compound that `node` matches. `compounds` ends with that one.
  Result MatchLeftOf(const ShadowNode& node, std::span<const Selector::ComplexSelector> compounds,
                     Scope scope);
  Result MatchEndingAt(const ShadowNode& node, std::span<const Selector::ComplexSelector> compounds,
                       Scope scope);
  bool MatchesCompound(const ShadowNode& node, const Selector::ComplexSelector& part, Scope scope);
  bool MatchesPseudoClass(const ShadowNode& node, const Selector::ComplexSelector& part,
                          Scope scope);
  bool IsExcluded(const ShadowNode& node, const Selector::ComplexSelector& part, Scope scope);
  // From 1; 0 for a node that isn't counted.
  int32_t Position(const ShadowNode& node, const Selector::ComplexSelector& part, Scope scope);

  // What siblings were counted for.
  struct Count {
    const ShadowNode* first_child;
    const Selector::Nth* nth;  // Null if every sibling counts.
    Scope scope;
    bool of_type;

    bool operator==(const Count&) const = default;
  };
  struct HashOfCount {
    size_t operator()(const Count& count) const {
      return std::hash<const void*>()(count.first_child) * 31 + std::hash<const void*>()(count.nth);
    }
  };
  using Positions = std::unordered_map<const ShadowNode*, int32_t>;

  Positions CountSiblings(const ShadowNode& first_child, const Selector::ComplexSelector& part,
                          Scope scope);

  std::unordered_map<Count, Positions, HashOfCount> positions_;

  // What a :not() within another one says of a node. Each level would ask it again for every
  // ancestor.
  struct Exclusion {
    const ShadowNode* node;
    const Selector::ComplexSelector* part;
    Scope scope;

    bool operator==(const Exclusion&) const = default;
  };
  struct HashOfExclusion {
    size_t operator()(const Exclusion& exclusion) const {
      return std::hash<const void*>()(exclusion.node) * 31 +
             std::hash<const void*>()(exclusion.part);
    }
  };
  std::unordered_map<Exclusion, bool, HashOfExclusion> exclusions_;
  int exclusion_depth_ = 0;
};

}  // namespace tarnwell
