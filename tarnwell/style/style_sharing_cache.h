#pragma once

#include <array>
#include <cstddef>
#include <unordered_map>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/style/rule_set.h"

namespace tarnwell {

// The styles of one pass, for nodes that would get the same: the rows of a list, and then their
// cells. A style follows from its sources, so the same sources are proof enough, whatever the nodes
// look like. Valid as long as the lengths refer to the same sizes.
class StyleSharingCache {
 public:
  struct Sources {
    const ComputedStyle* defaults;
    const ComputedStyle* parent;
    const ComputedStyle* old_style;  // The changes in a style are against this one.
    const MatchedRules* rules;
    const CSSStyleDeclaration* inline_style;  // Elements with the same text have the same one.

    bool operator==(const Sources&) const = default;
  };

  // Null if there is none.
  base::RefPtr<const ComputedStyle> Find(const Sources& sources) const;
  void Add(const Sources& sources, base::RefPtr<const ComputedStyle> style);
  void Clear() { styles_.clear(); }

 private:
  struct Entry {
    base::RefPtr<const ComputedStyle> style;
    // Held, so that nothing else gets the address of a source.
    std::array<base::RefPtr<const ComputedStyle>, 3> source_styles;
    base::RefPtr<const MatchedRules> source_rules;
    base::RefPtr<const CSSStyleDeclaration> source_inline_style;
  };
  struct Hash {
    size_t operator()(const Sources& sources) const;
  };

  static constexpr size_t kMostStyles = 2000;
  std::unordered_map<Sources, Entry, Hash> styles_;
};

}  // namespace tarnwell
