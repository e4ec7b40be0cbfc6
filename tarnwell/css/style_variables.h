#pragma once

#include <optional>
#include <unordered_map>
#include <utility>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"

namespace tarnwell {

// Custom properties by name ("--accent"), with their text. One without a value is invalid: it hides
// what the parent says.
using CustomProperties = std::unordered_map<base::AtomString, std::optional<base::AtomString>>;

// The custom properties that an element sees: those it declares, then those of its parent.
// Immutable, so that an element without any of its own shares its parent's.
class StyleVariables : public base::RefCountedThreadSafe<StyleVariables> {
 public:
  // The texts hold no var() any more.
  StyleVariables(base::RefPtr<const StyleVariables> parent, CustomProperties own)
      : parent_(std::move(parent)), own_(std::move(own)) {}
  ~StyleVariables();

  // Null if it isn't defined or not valid.
  const base::AtomString* Find(const base::AtomString& name) const;

  // By what the element declares and by the object of its parent, which stays the same as long as
  // its content does: whole chains would take too long in deep trees.
  bool operator==(const StyleVariables& other) const {
    return this == &other || (parent_ == other.parent_ && own_ == other.own_);
  }

 private:
  mutable base::RefPtr<const StyleVariables> parent_;
  const CustomProperties own_;
};

}  // namespace tarnwell
