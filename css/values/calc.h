// The arithmetic of calc(). The value grammar builds the trees and folds what it can on the way;
// what is left is computed as far as that goes without knowing the element:
//
//   try_compute<Length>(expression)   // 15px for 10px + 5px, nothing for 100% - 10px
//
// Whoever copies, frees or stores an expression goes down to its end, so whoever makes one keeps
// depth_of() within bounds.
#pragma once

#include <cstdint>
#include <optional>

#include "css/values/values.h"

namespace bo {

// The number of a length or an angle in its own unit; null for "auto", expressions and the like.
float* number_of(Length& length);
float* number_of(Angle& angle);
inline const float* number_of(const Length& length) {
  return number_of(const_cast<Length&>(length));
}
inline const float* number_of(const Angle& angle) { return number_of(const_cast<Angle&>(angle)); }

// The plain value of an expression, if it has one and is of this kind. Angles come out in radians.
template <class T>
std::optional<T> try_compute(const CalcExpr& expression);
template <>
std::optional<Number> try_compute(const CalcExpr& expression);
template <>
std::optional<Length> try_compute(const CalcExpr& expression);
template <>
std::optional<Angle> try_compute(const CalcExpr& expression);

// A calculation counts as its result, or as 0 if it has none.
float to_f32(const Number& number);
// Likewise.
float to_radians(const Angle& angle);
float to_turns(const Angle& angle);

// A sum or difference; `tag` is Plus or Sub.
CalcExpr add(CalcExpr::Tag tag, CalcExpr left, CalcExpr right);
// One of the two has to be a number. Plain values are multiplied at once and keep their unit.
CalcExpr multiply(CalcExpr left, CalcExpr right);
// The divisor has to be a number other than 0.
CalcExpr divide(CalcExpr left, CalcExpr divisor);
// What calc(expression) is as an operand of another expression: a single value.
CalcExpr operand_of(CalcExpr expression);

// The operators and env() defaults between the root and the deepest value.
uint32_t depth_of(const CalcExpr& expression);
uint32_t depth_of(const Length& length);

}  // namespace bo
