/*
 * Works out which nodes may get other rules when something about one node changes. Collect() walks
 * a selector from its subject leftwards and keeps in `place` where the rule's subject stands, seen
 * from the compound at hand. For the ids, classes and child-list conditions on its way it enters
 * the rule in an InvalidationSet, which stores one name of the subject per place. HasOneOf() then
 * tells whether a node at such a place may be concerned.
 */
#include "tarnwell/style/rule_features.h"

#include <algorithm>
#include <ranges>

#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

namespace {

using Place = InvalidationSet::Place;
using Relation = Selector::Relation;
using PseudoClass = Selector::PseudoClass;

// Where B stands as seen from A, if an element between them stands at `first` as seen from A and B
// at `second` as seen from it.
Place Then(Place first, Place second) {
  if (first == Place::kSelf) return second;
  if (first != Place::kFollowingSiblings) return first;  // All of it lies below the same node.
  // For `.a + .b .c`, .b has the subject at kDescendants, so .a gets Then(kFollowingSiblings,
  // kDescendants), which is kDescendantsOfSiblings.
  const bool stays_among_siblings = second == Place::kSelf || second == Place::kFollowingSiblings;
  return stays_among_siblings ? Place::kFollowingSiblings : Place::kDescendantsOfSiblings;
}

// The relation is stored with the left one of two compounds. A child counts as a descendant and
// the next sibling as a following one, so a place may be too wide but not too narrow.
Place PlaceOfRightNeighbour(Relation relation) {
  switch (relation) {
    case Relation::kNone:
      return Place::kSelf;
    case Relation::kChild:
    case Relation::kDescendant:
      return Place::kDescendants;
    case Relation::kNextSibling:
    case Relation::kSubsequentSibling:
      return Place::kFollowingSiblings;
  }
  return Place::kSelf;
}

}  // namespace

// One name is enough, since a subject must have all that its compound lists: `p.a.b` is entered as
// class a alone.
void SubjectNames::AddSubjectOf(const Selector& selector) {
  const Selector::CompoundSelector& subject = selector.compounds.back().compound;
  if (!subject.id.IsEmpty()) {
    ids_.insert(subject.id);
  } else if (!subject.classes.empty()) {
    classes_.insert(subject.classes.front());
  } else {
    tag_names_.insert(subject.tag_name);
  }
}

bool SubjectNames::HasOneOf(const ShadowNode& node) const {
  return (!tag_names_.empty() && tag_names_.contains(node.tag_name())) ||
         (!ids_.empty() && ids_.contains(node.id())) ||
         (!classes_.empty() &&
          std::ranges::any_of(node.classes(), [&](const ScopedClass& scoped_class) {
            return classes_.contains(scoped_class.name);
          }));
}

void InvalidationSet::Add(Place place, const Selector& rule) {
  if (place == kSelf) {
    concerns_self_ = true;
  } else {
    subjects_[place].AddSubjectOf(rule);
    concerns_others_ = true;
  }
}

void RuleFeatures::Collect(const Selector& selector, const Selector& rule, Place place) {
  for (const Selector::ComplexSelector& part : std::views::reverse(selector.compounds)) {
    // The right neighbour, whose place this still is, sees who stands in front of it.
    if (part.relation == Relation::kNextSibling) element_behind_.Add(place, rule);
    if (part.relation == Relation::kSubsequentSibling) AddForAllBehind(rule, place);

    // From here on the place is that of this compound, so the sets for the neighbour had to be
    // filled before.
    place = Then(PlaceOfRightNeighbour(part.relation), place);
    if (!part.compound.id.IsEmpty()) ids_[part.compound.id].Add(place, rule);
    for (const base::AtomString& name : part.compound.classes) classes_[name].Add(place, rule);
    CollectPseudoClass(part, rule, place);
  }
}

void RuleFeatures::CollectPseudoClass(const Selector::ComplexSelector& part, const Selector& rule,
                                      Place place) {
  switch (part.pseudo_class) {
    case PseudoClass::kNone:
      break;
    case PseudoClass::kEmpty:
      empty_parent_.Add(place, rule);
      break;
    case PseudoClass::kOnlyChild:
      element_behind_.Add(place, rule);
      last_element_.Add(place, rule);
      break;
    case PseudoClass::kFirstChild:
      element_behind_.Add(place, rule);
      break;
    case PseudoClass::kLastChild:
      last_element_.Add(place, rule);
      break;
    case PseudoClass::kNot:
      // Losing a name within :not() can make the rule match, so these names count like those
      // outside. The subject entered is still that of the whole rule.
      for (const Selector& excluded : part.selector_list) Collect(excluded, rule, place);
      break;
    case PseudoClass::kNthChild:
    case PseudoClass::kNthOfType:
      AddForAllBehind(rule, place);
      if (!part.nth) break;
      // Whether a node is counted also shifts the positions behind it. If a child gets class a,
      // `:nth-child(2 of .a)` may change for itself and for its following siblings.
      for (const Selector& counted : part.nth->of) {
        Collect(counted, rule, place);
        Collect(counted, rule, Then(Place::kFollowingSiblings, place));
      }
      break;
  }
}

// The set is meant for the first element behind the change, hence two entries: kDescendants, for
// example, brings kDescendantsOfSiblings with it.
void RuleFeatures::AddForAllBehind(const Selector& rule, Place place) {
  element_behind_.Add(place, rule);
  element_behind_.Add(Then(Place::kFollowingSiblings, place), rule);
}

}  // namespace tarnwell
