/*
 * Rejects selectors by the hashes of names they need, using a counting Bloom filter. Each hash
 * selects two of 65536 one-byte counters, and if either is 0, the name is surely absent.
 * CollectHashes() prepares the selector's side. AncestorFilter keeps the other side for one chain
 * of ancestors, as a stack from the root down, and changes only the part in which two successive
 * chains differ.
 */
#include "tarnwell/style/selector_filter.h"

#include <algorithm>
#include <ranges>

#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

namespace {

// Of the compounds for which `counts` says yes, from the right.
SelectorFilter::Identifiers CollectHashes(const Selector& selector, auto counts) {
  using Kind = SelectorFilter::Kind;
  // Unused places stay 0, which ends the list for those who read it.
  SelectorFilter::Identifiers identifiers{};
  size_t count = 0;
  auto collect = [&](Kind kind, const base::AtomString& name) {
    // Names beyond the fourth are dropped, which can only turn a no into a yes. Of `#a .b .c.d p`
    // the hashes of p, c, d and b are kept, and #a is left out.
    if (!name.IsEmpty() && count < identifiers.size()) {
      identifiers[count++] = SelectorFilter::IdentifierHash(kind, name);
    }
  };
  for (const Selector::ComplexSelector& part : std::views::reverse(selector.compounds)) {
    if (!counts(part)) continue;
    collect(Kind::kId, part.compound.id);
    collect(Kind::kTagName, part.compound.tag_name);
    for (const base::AtomString& name : part.compound.classes) collect(Kind::kClass, name);
  }
  return identifiers;
}

// Calls visit(kind, name) for each name of a node, which may be empty.
void ForEachName(const ShadowNode& node, auto visit) {
  visit(SelectorFilter::Kind::kId, node.id());
  visit(SelectorFilter::Kind::kTagName, node.tag_name());
  for (const ScopedClass& scoped_class : node.classes()) {
    visit(SelectorFilter::Kind::kClass, scoped_class.name);
  }
}

}  // namespace

SelectorFilter::Identifiers SelectorFilter::CollectIdentifierHashes(const Selector& selector) {
  return CollectHashes(selector, [](const Selector::ComplexSelector&) { return true; });
}

// The relation is that to the right neighbour. In `.a + .b > .c` only .b is an ancestor of the
// subject; .a stands beside one.
SelectorFilter::Identifiers SelectorFilter::CollectAncestorHashes(const Selector& selector) {
  return CollectHashes(selector, [](const Selector::ComplexSelector& part) {
    return part.relation == Selector::Relation::kChild ||
           part.relation == Selector::Relation::kDescendant;
  });
}

SelectorFilter::SelectorFilter() : counters_(kMemory) {}

// One that has reached its end stays there, for it doesn't know any more how many there are.
void SelectorFilter::ForEachCounter(Kind kind, const base::AtomString& name, auto change) {
  if (name.IsEmpty()) return;
  const uint32_t hash = IdentifierHash(kind, name);
  // Both halves may be equal, as in 0x00050005. The counter then moves by two, in Add() and
  // Remove() alike.
  for (const uint32_t index : {hash & 0xFFFF, hash >> 16}) {
    if (counters_[index] < UINT8_MAX) change(counters_[index]);
  }
}

void SelectorFilter::Add(Kind kind, const base::AtomString& name) {
  ForEachCounter(kind, name, [](uint8_t& counter) { ++counter; });
}

// Only for a name that was added before: a counter at 0 would wrap to 255 and stay there.
void SelectorFilter::Remove(Kind kind, const base::AtomString& name) {
  ForEachCounter(kind, name, [](uint8_t& counter) { --counter; });
}

// Climbs until it meets a node that is on the stack already. From html, body, ul to a p in body,
// `missing` is p and `kept` is 2: ul leaves and p enters. A null parent empties the stack.
void AncestorFilter::MoveBelow(const ShadowNode* parent) {
  std::vector<const ShadowNode*> missing;
  size_t kept = 0;
  for (const ShadowNode* node = parent; node; node = node->parent()) {
    const auto depth = static_cast<size_t>(node->depth());
    if (depth < ancestors_.size() && ancestors_[depth].node == node) {
      kept = depth + 1;
      break;
    }
    missing.push_back(node);
  }
  while (ancestors_.size() > kept) Leave();
  // From the top down, so that each node lands at the index of its depth.
  for (const ShadowNode* node : std::views::reverse(missing)) {
    ancestors_.push_back({node, names_.size()});
    ForEachName(*node, [&](auto kind, const auto& name) {
      if (name.IsEmpty()) return;
      const uint32_t hash = SelectorFilter::IdentifierHash(kind, name);
      // The filter spares most searches through the list. It has to be asked before the name is
      // added below, or it would always say yes.
      const bool is_known = filter_.MayMatch({hash}) && std::ranges::count(names_, hash) != 0;
      if (!is_known) names_.push_back(hash);
      // Known names are added too, because Leave() removes every name of its node.
      filter_.Add(kind, name);
    });
  }
}

void AncestorFilter::Leave() {
  // These refer to the last entry, so it is popped at the very end. The node's names are read
  // again and must be those it entered with.
  const auto& [node, names_above] = ancestors_.back();
  ForEachName(*node, [&](auto kind, const auto& name) { filter_.Remove(kind, name); });
  names_.resize(names_above);
  ancestors_.pop_back();
}

void AncestorFilter::Clear() {
  while (!ancestors_.empty()) Leave();
}

}  // namespace tarnwell
