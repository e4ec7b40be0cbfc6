#pragma once

#include <array>
#include <cstddef>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/style/rule_set.h"

namespace tarnwell {

// The styles made last, for nodes that would get the same: the rows of a list, and then their
// cells. A style follows from its sources, so the same sources are proof enough, whatever the nodes
// look like. Valid as long as the lengths refer to the same sizes.
class StyleSharingCache {
 public:
  struct Sources {
    const ComputedStyle* defaults;
    const ComputedStyle* parent;
    const ComputedStyle* old_style;  // The changes in a style are against this one.
    const MatchedRules* rules;

    bool operator==(const Sources&) const = default;
  };

  // Null if there is none.
  base::RefPtr<const ComputedStyle> Find(const Sources& sources) const;
  void Add(const Sources& sources, base::RefPtr<const ComputedStyle> style);
  void Clear();

 private:
  struct Entry {
    Sources sources{};
    base::RefPtr<const ComputedStyle> style;
    // Held, so that nothing else gets the address of a source.
    std::array<base::RefPtr<const ComputedStyle>, 3> source_styles;
    base::RefPtr<const MatchedRules> source_rules;
  };
  // Two for each hash, the newer one first, so that two common styles don't push out each other.
  using Slot = std::array<Entry, 2>;
  static size_t SlotOf(const Sources& sources);

  static constexpr size_t kSlots = 64;
  std::array<Slot, kSlots> slots_;
  bool is_empty_ = true;
};

}  // namespace tarnwell
