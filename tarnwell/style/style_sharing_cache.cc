#include "tarnwell/style/style_sharing_cache.h"

#include <cstdint>
#include <utility>

namespace tarnwell {

size_t StyleSharingCache::SlotOf(const Sources& sources) {
  uint64_t hash = 0;
  for (const void* source :
       {static_cast<const void*>(sources.parent), static_cast<const void*>(sources.old_style),
        static_cast<const void*>(sources.rules)}) {
    hash = (hash ^ reinterpret_cast<uintptr_t>(source)) * 0x9E3779B97F4A7C15;
  }
  return hash >> 32 & (kSlots - 1);
}

base::RefPtr<const ComputedStyle> StyleSharingCache::Find(const Sources& sources) const {
  for (const Entry& entry : slots_[SlotOf(sources)]) {
    if (entry.style && entry.sources == sources) return entry.style;
  }
  return nullptr;
}

void StyleSharingCache::Add(const Sources& sources, base::RefPtr<const ComputedStyle> style) {
  using StyleRef = base::RefPtr<const ComputedStyle>;
  is_empty_ = false;
  auto& [newer, older] = slots_[SlotOf(sources)];
  older = std::move(newer);
  newer = {.sources = sources,
           .style = std::move(style),
           .source_styles = {StyleRef(sources.defaults), StyleRef(sources.parent),
                             StyleRef(sources.old_style)},
           .source_rules = base::RefPtr<const MatchedRules>(sources.rules)};
}

void StyleSharingCache::Clear() {
  // Most passes style a node or two and share nothing.
  if (std::exchange(is_empty_, true)) return;
  slots_ = {};
}

}  // namespace tarnwell
