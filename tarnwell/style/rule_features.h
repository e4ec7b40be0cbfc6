#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <unordered_set>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

class ShadowNode;

// Names one of which the subject of every rule in question has.
class SubjectNames {
 public:
  void AddSubjectOf(const Selector& selector);
  bool IsEmpty() const { return ids_.empty() && classes_.empty() && tag_names_.empty(); }
  bool HasOneOf(const ShadowNode& node) const;

 private:
  std::unordered_set<base::AtomString> ids_, classes_, tag_names_;
};

// Which nodes may get other rules when one thing about a node changes.
class InvalidationSet {
 public:
  // Where the subject of a rule stands, seen from the changed node.
  enum Place { kSelf, kFollowingSiblings, kDescendants, kDescendantsOfSiblings, kPlaceCount };

  void Add(Place place, const Selector& rule);

  bool ConcernsSelf() const { return concerns_self_; }
  bool ConcernsOthers() const { return concerns_others_; }
  const SubjectNames& At(Place place) const { return subjects_[place]; }

 private:
  bool concerns_self_ = false;
  bool concerns_others_ = false;
  std::array<SubjectNames, kPlaceCount> subjects_;  // The first one stays empty.
};

// What the selectors of all rules look at. Most changes of a document concern no rule beyond the
// node itself; this tells which ones do, and whom.
class RuleFeatures {
 public:
  void Add(const Selector& selector) { Collect(selector, selector, InvalidationSet::kSelf); }

  // Null if no selector names it.
  const InvalidationSet* ForId(const base::AtomString& id) const { return Find(ids_, id); }
  const InvalidationSet* ForClass(const base::AtomString& name) const {
    return Find(classes_, name);
  }

  // When children come or go: for the first element behind that place, for the last one in front of
  // it if none is behind, and for a parent that gets its first child or loses its last one.
  const InvalidationSet& ForElementBehind() const { return element_behind_; }
  const InvalidationSet& ForLastElement() const { return last_element_; }
  const InvalidationSet& ForEmptyParent() const { return empty_parent_; }

 private:
  using Sets = std::unordered_map<base::AtomString, InvalidationSet>;

  static const InvalidationSet* Find(const Sets& sets, const base::AtomString& name) {
    auto found = sets.find(name);
    return found == sets.end() ? nullptr : &found->second;
  }

  // `selector` describes a node in whose place `place` the subject of `rule` stands.
  void Collect(const Selector& selector, const Selector& rule, InvalidationSet::Place place);
  void CollectPseudoClass(const Selector::ComplexSelector& part, const Selector& rule,
                          InvalidationSet::Place place);

  // Adds a rule that looks at all siblings in front of a node.
  void AddForAllBehind(const Selector& rule, InvalidationSet::Place place);

  Sets ids_, classes_;
  InvalidationSet element_behind_, last_element_, empty_parent_;
};

}  // namespace tarnwell
