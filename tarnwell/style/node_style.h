#pragma once

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/style/rule_set.h"

namespace tarnwell {

// What styling keeps with a node. The style engine fills it, everybody else reads `computed`.
struct NodeStyle {
  // Null until the first pass after the node was connected. Nodes may share it: who wants to write
  // takes a Clone().
  base::RefPtr<const ComputedStyle> computed;

  // What styling had made of it, if worklets have written into `computed` since.
  base::RefPtr<const ComputedStyle> styled;

  // What the element looks like while animations move it, as far as this thread has heard. Null
  // when that is `computed`: rules, comparison and inheritance never see this one.
  base::RefPtr<const ComputedStyle> shown;
  const ComputedStyle* Shown() const { return shown ? shown.get() : computed.get(); }

  // The element's own defaults, on which its rules are applied. Null: the plain initial style.
  base::RefPtr<const ComputedStyle> defaults;

  // Kept so that a change of the inline style or of inherited values needs no selector matching.
  base::RefPtr<const MatchedRules> matched_rules;

  // It has had animations or transitions since it came into the page. What these have begun may
  // outlast them.
  bool may_move = false;
  // The node has left the page and got no style since: where it comes back it moves from nowhere.
  bool was_away = false;
};

}  // namespace tarnwell
