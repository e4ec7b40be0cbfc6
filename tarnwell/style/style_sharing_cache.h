#pragma once

#include <array>
#include <cstddef>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/style/computed_style.h"
#include "tarnwell/style/rule_set.h"

namespace tarnwell {

// The styles made last, for nodes that would get the same: rows of a list, and then their cells. A
// style follows from its sources, so equal sources are proof enough, whatever the nodes are called.
class StyleSharingCache {
 public:
  struct Key {
    base::RefPtr<const ComputedStyle> defaults;
    base::RefPtr<const ComputedStyle> parent;
    base::RefPtr<const ComputedStyle> old_style;  // The changes in a style are against this one.
    base::RefPtr<const MatchedRules> rules;
  };
  struct Entry {
    Key key;
    base::RefPtr<const ComputedStyle> style;
  };

  void Clear();

 private:
  std::array<Entry, 32> entries_;
};

}  // namespace tarnwell
