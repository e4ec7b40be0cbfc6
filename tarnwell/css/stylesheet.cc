/*
 * Removes and merges declarations; a merged name ends up in the block once, with the value that
 * came last.
 */
#include "tarnwell/css/stylesheet.h"

namespace tarnwell {

void CSSStyleDeclaration::RemovePropertyIfExists(const CSSPropertyName& name) {
  std::erase_if(values_, [&](const CSSPropertyValue& value) { return value.name == name; });
}

void CSSStyleDeclaration::MergeDeclaration(const CSSStyleDeclaration& other) {
  for (const CSSPropertyValue& value : other.values_) {
    RemovePropertyIfExists(value.name);
    values_.push_back(value);
  }
}

}  // namespace tarnwell
