/*
 * Matches a selector from its subject to the left: MatchesCompound() tests one node, then
 * MatchLeftOf() looks for nodes that fit the compounds before it, trying several where the
 * relation allows. The Result of a failure tells the loops further out whether another candidate
 * could do better. Sibling positions and the answers of nested :not() are kept in maps whose keys
 * are addresses of nodes and selector parts, so both must stay as they are until Forget().
 */
#include "tarnwell/style/selector_matcher.h"

#include <algorithm>

#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

namespace {

using Relation = Selector::Relation;
using PseudoClass = Selector::PseudoClass;

const ShadowNode* PreviousElement(const ShadowNode& node) {
  const ShadowNode* sibling = node.previous_sibling();
  while (sibling && sibling->IsSkippedBySelectors()) sibling = sibling->previous_sibling();
  return sibling;
}

const ShadowNode* NextElement(const ShadowNode& node) {
  const ShadowNode* sibling = node.next_sibling();
  while (sibling && sibling->IsSkippedBySelectors()) sibling = sibling->next_sibling();
  return sibling;
}

// A class carries a scope of its own, which needn't be that of the node.
bool HasClass(const ShadowNode& node, const base::AtomString& name, uint32_t scope) {
  return std::ranges::any_of(node.classes(), [&](const ScopedClass& scoped_class) {
    return scoped_class.name == name && (scope == 0 || scoped_class.scope == scope);
  });
}

// Whether the position is a * n + b for some n from 0.
bool IsCounted(const Selector::Nth& nth, int64_t position) {
  const int64_t distance = position - nth.b;
  if (nth.a == 0) return distance == 0;
  return distance % nth.a == 0 && distance / nth.a >= 0;
}

}  // namespace

// A selector without compounds matches every node; MatchEndingAt() needs at least one.
bool SelectorMatcher::Matches(const ShadowNode& node, const Selector& selector, Scope scope) {
  return selector.compounds.empty() ||
         MatchEndingAt(node, selector.compounds, scope) == Result::kMatches;
}

// An empty list matches nothing, so a :not() with one excludes nobody.
bool SelectorMatcher::MatchesAnyInSelectorList(const ShadowNode& node,
                                               std::span<const Selector> selectors, Scope scope) {
  return std::ranges::any_of(
      selectors, [&](const Selector& selector) { return Matches(node, selector, scope); });
}

SelectorMatcher::Result SelectorMatcher::MatchEndingAt(
    const ShadowNode& node, std::span<const Selector::ComplexSelector> compounds, Scope scope) {
  // Only this node is unfit, so the caller may go on with the next candidate.
  if (!MatchesCompound(node, compounds.back(), scope)) return Result::kFailsHere;
  return MatchLeftOf(node, compounds, scope);
}

SelectorMatcher::Result SelectorMatcher::MatchLeftOf(
    const ShadowNode& node, std::span<const Selector::ComplexSelector> compounds, Scope scope) {
  // The last compound has been matched with `node`. The one before it, now at the end of `left`,
  // holds the relation between the two.
  const auto left = compounds.first(compounds.size() - 1);
  if (left.empty()) return Result::kMatches;

  switch (left.back().relation) {
    // Without a relation both compounds describe the same node.
    case Relation::kNone:
      return MatchEndingAt(node, left, scope);

    case Relation::kChild: {
      // A node without a parent has no ancestors to try either, so the search ends for good.
      if (!node.parent()) return Result::kFailsForAll;
      const Result result = MatchEndingAt(*node.parent(), left, scope);
      // All siblings have this parent.
      return result == Result::kFailsHere ? Result::kFailsForSiblings : result;
    }

    case Relation::kDescendant:
      for (const ShadowNode* ancestor = node.parent(); ancestor; ancestor = ancestor->parent()) {
        const Result result = MatchEndingAt(*ancestor, left, scope);
        // Higher ancestors have only part of the same nodes above them, so kFailsForAll ends the
        // loop. In `.a .b .c` without any .a, the nearest .b settles it and the others aren't
        // tried. After kFailsForSiblings the loop goes on, since a higher ancestor has other
        // siblings and another parent.
        if (result == Result::kMatches || result == Result::kFailsForAll) return result;
      }
      return Result::kFailsForAll;

    case Relation::kNextSibling: {
      const ShadowNode* sibling = PreviousElement(node);
      // Candidates are tried from back to front. If nothing stands in front of this one, no
      // sibling is left to try.
      return sibling ? MatchEndingAt(*sibling, left, scope) : Result::kFailsForSiblings;
    }

    case Relation::kSubsequentSibling:
      for (const ShadowNode* sibling = PreviousElement(node); sibling;
           sibling = PreviousElement(*sibling)) {
        const Result result = MatchEndingAt(*sibling, left, scope);
        // Only kFailsHere leaves hope for a sibling further in front. The other failures would be
        // the same there and are passed on.
        if (result != Result::kFailsHere) return result;
      }
      // Siblings further in front would search a part of the same row, so they must fail as well.
      return Result::kFailsForSiblings;
  }
  return Result::kFailsForAll;
}

bool SelectorMatcher::MatchesCompound(const ShadowNode& node, const Selector::ComplexSelector& part,
                                      Scope scope) {
  const Selector::CompoundSelector& compound = part.compound;
  // Ids and tag names go by the scope of the node, classes by their own in HasClass().
  const bool is_in_scope = scope.scope == 0 || node.style_scope() == scope.scope;
  if (!compound.id.IsEmpty() && !(is_in_scope && compound.id == node.id())) return false;
  if (!compound.tag_name.IsEmpty() &&
      !((is_in_scope || scope.any_tag_name) && compound.tag_name == node.tag_name())) {
    return false;
  }
  for (const base::AtomString& name : compound.classes) {
    if (!HasClass(node, name, scope.scope)) return false;
  }
  // Comes last because it may have to count siblings or match whole lists, which a missing name
  // makes needless.
  return part.pseudo_class == PseudoClass::kNone || MatchesPseudoClass(node, part, scope);
}

bool SelectorMatcher::MatchesPseudoClass(const ShadowNode& node,
                                         const Selector::ComplexSelector& part, Scope scope) {
  switch (part.pseudo_class) {
    case PseudoClass::kNone:
      return true;
    case PseudoClass::kEmpty:
      return !node.first_child();
    case PseudoClass::kOnlyChild:
      return !PreviousElement(node) && !NextElement(node);
    case PseudoClass::kFirstChild:
      return !PreviousElement(node);
    case PseudoClass::kLastChild:
      return !NextElement(node);
    case PseudoClass::kNot:
      return !IsExcluded(node, part, scope);
    case PseudoClass::kNthChild:
    case PseudoClass::kNthOfType: {
      if (!part.nth) return false;
      const int32_t position = Position(node, part, scope);
      // Position 0 has to be ruled out here: for 2n, IsCounted() would accept it with n = 0.
      return position != 0 && IsCounted(*part.nth, position);
    }
  }
  return true;
}

// Only answers of a :not() inside another one are remembered. In `:not(:not(.a) .b)` the inner one
// is asked for the ancestors of each node tested, and nodes near each other share these.
bool SelectorMatcher::IsExcluded(const ShadowNode& node, const Selector::ComplexSelector& part,
                                 Scope scope) {
  const Exclusion exclusion{&node, &part, scope};
  const bool is_nested = exclusion_depth_ > 0;
  if (is_nested) {
    auto known = exclusions_.find(exclusion);
    if (known != exclusions_.end()) return known->second;
  }
  ++exclusion_depth_;
  const bool is_excluded = MatchesAnyInSelectorList(node, part.selector_list, scope);
  --exclusion_depth_;
  // The entry is made after matching, which may itself have added deeper ones to the map.
  if (is_nested) exclusions_.emplace(exclusion, is_excluded);
  return is_excluded;
}

// Counts a whole row of siblings on the first question and looks up the others. `part.nth` must
// not be null, which MatchesPseudoClass() checks.
int32_t SelectorMatcher::Position(const ShadowNode& node, const Selector::ComplexSelector& part,
                                  Scope scope) {
  // All siblings must arrive at the same first node, as it is the key. Nodes without a parent get
  // there by going back along their row.
  const ShadowNode* first_child = node.parent() ? node.parent()->first_child() : &node;
  while (first_child->previous_sibling()) first_child = first_child->previous_sibling();

  // Without an `of` list neither formula nor scope affects the count, so `:nth-child(2)` and
  // `:nth-child(2n+1)` share one table.
  const bool counts_all = part.nth->of.empty();
  const Count count{first_child, counts_all ? nullptr : part.nth.get(),
                    counts_all ? Scope() : scope, part.pseudo_class == PseudoClass::kNthOfType};
  auto found = positions_.find(count);
  if (found == positions_.end()) {
    // Counting may ask for other positions, so nothing is held in between.
    Positions positions = CountSiblings(*first_child, part, scope);
    // Counting may have added entries and so made the old iterator invalid; it is set anew.
    found = positions_.emplace(count, std::move(positions)).first;
  }
  // Siblings that were skipped or don't match the `of` list aren't in the table.
  auto position = found->second.find(&node);
  return position == found->second.end() ? 0 : position->second;
}

SelectorMatcher::Positions SelectorMatcher::CountSiblings(const ShadowNode& first_child,
                                                          const Selector::ComplexSelector& part,
                                                          Scope scope) {
  const std::vector<Selector>& of = part.nth->of;
  const bool of_type = part.pseudo_class == PseudoClass::kNthOfType;
  std::unordered_map<base::AtomString, int32_t>
      counted;  // All under one name if the type is all one.
  Positions positions;
  for (const ShadowNode* sibling = &first_child; sibling; sibling = sibling->next_sibling()) {
    if (sibling->IsSkippedBySelectors()) continue;
    if (!of.empty() && !MatchesAnyInSelectorList(*sibling, of, scope)) continue;
    // A new counter starts at 0, so the first sibling gets 1. The children p, span, p get 1, 1, 2
    // by type and 1, 2, 3 otherwise.
    positions[sibling] = ++counted[of_type ? sibling->tag_name() : base::AtomString()];
  }
  return positions;
}

}  // namespace tarnwell
