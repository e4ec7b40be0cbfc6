#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

class ShadowNode;

// Knows which ids, classes and tag names occur among some nodes, so that rules which need another
// one are rejected without matching. It may say yes where no is right, never the other way.
class SelectorFilter {
 public:
  enum class Kind : uint32_t { kTagName = 13, kId = 17, kClass = 19 };

  // What has to be in the document for a selector to match, as far as there is room; the rest is 0.
  using Identifiers = std::array<uint32_t, 4>;
  static Identifiers CollectIdentifierHashes(const Selector& selector);
  // The same for the ancestors of a node that it matches.
  static Identifiers CollectAncestorHashes(const Selector& selector);

  static constexpr size_t kMemory = 1 << 16;  // Bytes; a page has two filters.
  SelectorFilter();

  static uint32_t IdentifierHash(Kind kind, const base::AtomString& name) {
    return name.Hash() * static_cast<uint32_t>(kind);
  }

  // Each name of each connected node counts once. Empty names don't count.
  void Add(Kind kind, const base::AtomString& name);
  void Remove(Kind kind, const base::AtomString& name);

  bool MayMatch(const Identifiers& identifiers) const {
    for (uint32_t hash : identifiers) {
      if (hash == 0) return true;
      if (!counters_[hash & 0xFFFF] || !counters_[hash >> 16]) return false;
    }
    return true;
  }

 private:
  void ForEachCounter(Kind kind, const base::AtomString& name, auto change);

  std::vector<uint8_t> counters_;
};

// The names of a node's ancestors while a pass walks through the document.
class AncestorFilter {
 public:
  // `parent` may be null. From one node to the next in the order of the document this costs little.
  void MoveBelow(const ShadowNode* parent);
  // Has to be called before names or places of nodes change.
  void Clear();
  bool MayMatch(const SelectorFilter::Identifiers& identifiers) const {
    return filter_.MayMatch(identifiers);
  }
  // As they stand in the identifiers, each once.
  const std::vector<uint32_t>& names() const { return names_; }

 private:
  struct Ancestor {
    const ShadowNode* node;
    size_t names_above;  // So many names were there before it.
  };
  void Leave();

  SelectorFilter filter_;
  std::vector<Ancestor> ancestors_;  // Each at its depth.
  std::vector<uint32_t> names_;
};

}  // namespace tarnwell
