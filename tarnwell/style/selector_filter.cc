#include "tarnwell/style/selector_filter.h"

#include <ranges>

namespace tarnwell {

namespace {

constexpr size_t kCounters = 1 << 16;

uint32_t IdentifierHash(SelectorFilter::Kind kind, const base::AtomString& name) {
  return name.Hash() * static_cast<uint32_t>(kind);
}

}  // namespace

SelectorFilter::Identifiers SelectorFilter::CollectIdentifierHashes(const Selector& selector) {
  Identifiers identifiers{};
  size_t count = 0;
  auto collect = [&](Kind kind, const base::AtomString& name) {
    if (!name.IsEmpty() && count < identifiers.size()) {
      identifiers[count++] = IdentifierHash(kind, name);
    }
  };
  for (const Selector::ComplexSelector& part : std::views::reverse(selector.compounds)) {
    collect(Kind::kId, part.compound.id);
    collect(Kind::kTagName, part.compound.tag_name);
    for (const base::AtomString& name : part.compound.classes) collect(Kind::kClass, name);
  }
  return identifiers;
}

SelectorFilter::SelectorFilter() : counters_(kCounters) {}

void SelectorFilter::Add(Kind kind, const base::AtomString& name) {
  if (name.IsEmpty()) return;
  const uint32_t hash = IdentifierHash(kind, name);
  ++counters_[hash & 0xFFFF];
  ++counters_[hash >> 16];
}

void SelectorFilter::Remove(Kind kind, const base::AtomString& name) {
  if (name.IsEmpty()) return;
  const uint32_t hash = IdentifierHash(kind, name);
  --counters_[hash & 0xFFFF];
  --counters_[hash >> 16];
}

}  // namespace tarnwell
