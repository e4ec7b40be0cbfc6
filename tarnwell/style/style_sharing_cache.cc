/*
 * Looks styles up by the addresses of their sources, never by their contents. An entry holds
 * references to those sources, so a key can't come to stand for something else before Clear()
 * drops it.
 */
#include "tarnwell/style/style_sharing_cache.h"

#include <cstdint>
#include <initializer_list>
#include <utility>

namespace tarnwell {

size_t StyleSharingCache::Hash::operator()(const Sources& sources) const {
  uint64_t hash = 0;
  // The defaults are left out of the hash: sources that differ only there collide, and operator==
  // tells them apart.
  for (const void* source : std::initializer_list<const void*>{
           sources.parent, sources.old_style, sources.rules, sources.inline_style}) {
    hash = (hash ^ reinterpret_cast<uintptr_t>(source)) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
  }
  return hash;
}

base::RefPtr<const ComputedStyle> StyleSharingCache::Find(const Sources& sources) const {
  const auto found = styles_.find(sources);
  return found == styles_.end() ? nullptr : found->second.style;
}

void StyleSharingCache::Add(const Sources& sources, base::RefPtr<const ComputedStyle> style) {
  using StyleRef = base::RefPtr<const ComputedStyle>;
  // With 2000 styles held, the next Add() drops them all first, which also lets go of their
  // sources.
  if (styles_.size() == kMostStyles) Clear();
  styles_[sources] = {.style = std::move(style),
                      .source_styles = {StyleRef(sources.defaults), StyleRef(sources.parent),
                                        StyleRef(sources.old_style)},
                      .source_rules = base::RefPtr(sources.rules),
                      .source_inline_style = base::RefPtr(sources.inline_style)};
}

}  // namespace tarnwell
