/*
 * Builds and folds the expression trees of calc(). add, multiply and divide combine two operands,
 * and operand_of closes a finished calculation by reducing it to a number, an angle or a length,
 * or by wrapping the tree it can't reduce. The try_compute functions work from the root down and
 * give up when a part has no plain value, while to_f32, to_radians and to_turns turn that into 0.
 * These walks recurse, so the depth that depth_of reports also bounds their use of the stack.
 */
#include "css/values/calc.h"

#include <algorithm>
#include <numbers>
#include <type_traits>
#include <utility>

namespace bo {
namespace {

// visit passes the index of the alternative in use as a type, so the test for a float payload is
// made at compile time. The pointer leads into `value` and lasts only as long as that alternative
// does.
template <class Value>
float* float_in(Value& value) {
  return value.visit([&](auto index) -> float* {
    if constexpr (std::is_same_v<std::decay_t<decltype(value.payload(index))>, float>) {
      return &value.payload(index);
    } else {
      return nullptr;
    }
  });
}

const CalcOperands* operands_of(const CalcExpr& expression) {
  switch (expression.tag()) {
    case CalcExpr::Plus:
      return &expression.get<CalcExpr::Plus>();
    case CalcExpr::Sub:
      return &expression.get<CalcExpr::Sub>();
    case CalcExpr::Mul:
      return &expression.get<CalcExpr::Mul>();
    case CalcExpr::Div:
      return &expression.get<CalcExpr::Div>();
    default:
      return nullptr;
  }
}

// Division is the default, so only the four operator tags may come in; the callers see to that
// through operands_of or a fixed kTag.
float apply(CalcExpr::Tag operation, float left, float right) {
  switch (operation) {
    case CalcExpr::Plus:
      return left + right;
    case CalcExpr::Sub:
      return left - right;
    case CalcExpr::Mul:
      return left * right;
    default:
      return left / right;
  }
}

// A calculation inside a calculation needs no wrapping.
CalcExpr unwrap(CalcExpr operand) {
  // Only the shell that operand_of puts around an unsolved length is taken off, so that the
  // operator itself becomes the child. An angle calculation keeps its shell.
  if (Box<Length>* length = operand.get_if<CalcExpr::Length>()) {
    if (LengthExpr* inner = (*length)->get_if<Length::Expr>();
        inner && inner->is(LengthExpr::Calc)) {
      CalcExpr expression = std::move(*inner->get<LengthExpr::Calc>());
      return expression;
    }
  }
  return operand;
}

template <CalcExpr::Tag kTag>
CalcExpr node(CalcExpr left, CalcExpr right) {
  return CalcExpr(as<kTag>, unwrap(std::move(left)), unwrap(std::move(right)));
}

// The number in a leaf that can be calculated with at once.
float* plain_value(CalcExpr& expression) {
  if (auto* length = expression.get_if<CalcExpr::Length>()) return number_of(**length);
  if (auto* angle = expression.get_if<CalcExpr::Angle>()) return number_of(**angle);
  return nullptr;
}

// Folds what it can: 10px * 2 becomes 20px in place. A value without a plain number, such as a
// sum, stays as a node with the factor on the right.
template <CalcExpr::Tag kTag>
CalcExpr scale(CalcExpr value, CalcExpr factor) {
  const float number = to_f32(*factor.get<CalcExpr::Number>());
  if (value.is(CalcExpr::Number)) {
    const float result = apply(kTag, to_f32(*value.get<CalcExpr::Number>()), number);
    return CalcExpr(as<CalcExpr::Number>, Number(result));
  }
  if (float* plain = plain_value(value)) {
    *plain = apply(kTag, *plain, number);
    return value;
  }
  return node<kTag>(std::move(value), std::move(factor));
}

bool has_angle(const CalcExpr& expression) {
  const CalcOperands* operands = operands_of(expression);
  return operands ? has_angle(*operands->left) || has_angle(*operands->right)
                  : expression.is(CalcExpr::Angle);
}

}  // namespace

float* number_of(Length& length) { return float_in(length); }
float* number_of(Angle& angle) { return float_in(angle); }

template <>
std::optional<Number> try_compute(const CalcExpr& expression) {
  if (expression.is(CalcExpr::Number)) return *expression.get<CalcExpr::Number>();
  const CalcOperands* operands = operands_of(expression);
  if (!operands) return {};
  const auto left = try_compute<Number>(*operands->left);
  const auto right = try_compute<Number>(*operands->right);
  if (!left || !right) return {};
  return Number(apply(expression.tag(), to_f32(*left), to_f32(*right)));
}

template <>
std::optional<Length> try_compute(const CalcExpr& expression) {
  if (expression.is(CalcExpr::Length)) return *expression.get<CalcExpr::Length>();
  if (!expression.is(CalcExpr::Plus) && !expression.is(CalcExpr::Sub)) return {};
  const CalcOperands* operands = operands_of(expression);
  auto left = try_compute<Length>(*operands->left);
  const auto right = try_compute<Length>(*operands->right);
  // 10px + 5px has equal tags and gives 15px; 100% - 10px mixes units and gives nothing. Equal
  // tags also mean that if the left side has a number, the right side has one too, which the
  // unchecked dereference below relies on.
  if (!left || !right || left->tag() != right->tag()) return {};
  float* number = number_of(*left);
  if (!number) return {};
  *number = apply(expression.tag(), *number, *number_of(*right));
  return left;
}

template <>
std::optional<Angle> try_compute(const CalcExpr& expression) {
  // Each result is in radians, so number_of on it is never null and mixed units add up: 90deg +
  // 0.25turn is pi/2 + pi/2.
  const auto radians = [](float value) { return Angle(as<Angle::Rad>, value); };
  if (expression.is(CalcExpr::Angle)) {
    const Angle& angle = *expression.get<CalcExpr::Angle>();
    // to_radians would return 0 for a calculation without a result, and that 0 would pass for a
    // real angle.
    if (angle.is(Angle::Calc)) return {};
    return radians(to_radians(angle));
  }
  if (expression.is(CalcExpr::Length)) {
    // A percentage is a part of the full turn.
    const Length& length = *expression.get<CalcExpr::Length>();
    if (!length.is(Length::Ratio)) return {};
    return radians(to_radians(Angle(as<Angle::Turn>, length.get<Length::Ratio>())));
  }
  const CalcOperands* operands = operands_of(expression);
  if (!operands) return {};
  const auto left = try_compute<Angle>(*operands->left);
  if (!left) return {};
  if (expression.is(CalcExpr::Mul) || expression.is(CalcExpr::Div)) {
    // The factor is looked for on the right only, where multiply() puts it.
    const auto factor = try_compute<Number>(*operands->right);
    if (!factor) return {};
    return radians(apply(expression.tag(), *number_of(*left), to_f32(*factor)));
  }
  const auto right = try_compute<Angle>(*operands->right);
  if (!right) return {};
  return radians(apply(expression.tag(), *number_of(*left), *number_of(*right)));
}

float to_f32(const Number& number) {
  switch (number.tag()) {
    case Number::F32:
      return number.get<Number::F32>();
    case Number::I32:
      return float(number.get<Number::I32>());
    case Number::Calc:
      const auto result = try_compute<Number>(*number.get<Number::Calc>());
      // The result may itself hold a calculation, since try_compute returns a number leaf as it
      // is, hence the second call.
      return result ? to_f32(*result) : 0;
  }
  return 0;
}

float to_radians(const Angle& angle) {
  constexpr float pi = std::numbers::pi_v<float>;
  switch (angle.tag()) {
    case Angle::Deg:
      return angle.get<Angle::Deg>() * pi / 180;
    case Angle::Grad:
      return angle.get<Angle::Grad>() * pi / 200;
    case Angle::Rad:
      return angle.get<Angle::Rad>();
    case Angle::Turn:
      return 2 * angle.get<Angle::Turn>() * pi;
    case Angle::Calc:
      const auto result = try_compute<Angle>(*angle.get<Angle::Calc>());
      return result ? *number_of(*result) : 0;
  }
  return 0;
}

float to_turns(const Angle& angle) {
  switch (angle.tag()) {
    // Degrees, grads and turns skip pi and its rounding: 90deg is exactly 0.25.
    case Angle::Deg:
      return angle.get<Angle::Deg>() / 360;
    case Angle::Grad:
      return angle.get<Angle::Grad>() / 400;
    case Angle::Turn:
      return angle.get<Angle::Turn>();
    default:
      return to_radians(angle) / (2 * std::numbers::pi_v<float>);
  }
}

CalcExpr add(CalcExpr::Tag tag, CalcExpr left, CalcExpr right) {
  return tag == CalcExpr::Plus ? node<CalcExpr::Plus>(std::move(left), std::move(right))
                               : node<CalcExpr::Sub>(std::move(left), std::move(right));
}

CalcExpr multiply(CalcExpr left, CalcExpr right) {
  if (!right.is(CalcExpr::Number)) std::swap(left, right);
  return scale<CalcExpr::Mul>(std::move(left), std::move(right));
}

CalcExpr divide(CalcExpr left, CalcExpr divisor) {
  return scale<CalcExpr::Div>(std::move(left), std::move(divisor));
}

CalcExpr operand_of(CalcExpr expression) {
  if (auto number = try_compute<Number>(expression)) {
    return CalcExpr(as<CalcExpr::Number>, std::move(*number));
  }
  // Angles are tried before lengths because a percentage is stored as a length: in 90deg + 25% it
  // has to count as a quarter turn. Without an angle leaf, 10% + 5% stays a length.
  if (has_angle(expression)) {
    auto angle = try_compute<Angle>(expression);
    return CalcExpr(as<CalcExpr::Angle>,
                    angle ? std::move(*angle) : Angle(as<Angle::Calc>, std::move(expression)));
  }
  if (auto length = try_compute<Length>(expression)) {
    return CalcExpr(as<CalcExpr::Length>, std::move(*length));
  }
  return CalcExpr(
      as<CalcExpr::Length>,
      Length(as<Length::Expr>, LengthExpr(as<LengthExpr::Calc>, std::move(expression))));
}

// Each operator counts one and the wrappers around a calculation nothing, so 10px + 5px is 1 and
// (100% - 10px) * 2 is 2.
uint32_t depth_of(const CalcExpr& expression) {
  switch (expression.tag()) {
    case CalcExpr::Length:
      return depth_of(*expression.get<CalcExpr::Length>());
    case CalcExpr::Number: {
      const Number& number = *expression.get<CalcExpr::Number>();
      return number.is(Number::Calc) ? depth_of(*number.get<Number::Calc>()) : 0;
    }
    case CalcExpr::Angle: {
      const Angle& angle = *expression.get<CalcExpr::Angle>();
      return angle.is(Angle::Calc) ? depth_of(*angle.get<Angle::Calc>()) : 0;
    }
    default:
      const CalcOperands* operands = operands_of(expression);
      return 1 + std::max(depth_of(*operands->left), depth_of(*operands->right));
  }
}

uint32_t depth_of(const Length& length) {
  const LengthExpr* expression = length.get_if<Length::Expr>();
  if (!expression || expression->is(LengthExpr::Invalid)) return 0;
  if (expression->is(LengthExpr::Calc)) return depth_of(*expression->get<LengthExpr::Calc>());
  return 1 + depth_of(*expression->get<LengthExpr::Env>().fallback);
}

}  // namespace bo
