/*
 * Keeps the shared instances of keywords and compares values that hold other values. The instances
 * are created on first use and never freed, so that pointers to them stay good until exit.
 */
#include "tarnwell/css/css_value.h"

#include <algorithm>

namespace tarnwell {

namespace {

// Compares what the pointers refer to: two nulls are equal, a null and a value aren't.
bool SameValue(const CSSValuePtr& a, const CSSValuePtr& b) {
  return a == b || (a && b && *a == *b);
}

}  // namespace

CSSValuePtr InitialKeyword() {
  static const CSSValuePtr& value = *new CSSValuePtr(MakeValue<CSSInitialValue>(CSSWideKeyword()));
  return value;
}

CSSValuePtr UnsetKeyword() {
  static const CSSValuePtr& value = *new CSSValuePtr(MakeValue<CSSUnsetValue>(CSSWideKeyword()));
  return value;
}

CSSValuePtr InheritKeyword() {
  static const CSSValuePtr& value = *new CSSValuePtr(MakeValue<CSSInheritValue>(CSSWideKeyword()));
  return value;
}

CSSValuePtr Identifier(CSSValueID keyword) {
  static const auto& identifiers = *new auto([] {
    // The table ends with kAccumulate, so a keyword numbered beyond it would need a larger one.
    std::vector<CSSValuePtr> values(static_cast<size_t>(CSSValueID::kAccumulate) + 1);
    for (size_t id = 0; id < values.size(); ++id) {
      values[id] = MakeValue<CSSIdentifierValue>(static_cast<CSSValueID>(id));
    }
    return values;
  }());
  return identifiers[static_cast<size_t>(keyword)];
}

bool CSSValues::operator==(const CSSValues& other) const {
  return std::ranges::equal(*this, other, SameValue);
}

bool CSSPair::operator==(const CSSPair& other) const {
  return SameValue(first, other.first) && SameValue(second, other.second);
}

}  // namespace tarnwell
