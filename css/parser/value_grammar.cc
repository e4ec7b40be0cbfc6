/*
 * Reads single CSS values off a token stream and returns each as a typed value, or nothing when
 * the tokens don't fit. The simple readers take one token and decide by its kind; functions such
 * as calc(), env() and rgb() go on into the block that the token opened, by way of nested(). An
 * expression passes through read_sum(), read_product() and read_operand(), which call each other
 * and build one tree while carrying its depth along. Its caller then tries to compute the tree to
 * a plain value and otherwise keeps the expression. The stream is the only state that the readers
 * share, and a refusal may leave it behind tokens already taken.
 */
#include "css/parser/value_grammar.h"

#include <limits>

#include "css/values/calc.h"
#include "css/values/color.h"

namespace bo::grammar {
namespace {

// Casting a float that is out of range, or NaN, to an integer is undefined, so the ends are
// handled before the cast.
template <class Integer>
Integer truncate(float value) {
  constexpr auto lowest = std::numeric_limits<Integer>::min();
  constexpr auto highest = std::numeric_limits<Integer>::max();
  // float(highest) rounds up, for int32_t to 2147483648, which no longer fits. With >= that value
  // itself is caught too, and whatever passes can be cast.
  if (value >= float(highest)) return highest;
  if (value <= float(lowest)) return lowest;
  // NaN fails both comparisons above and is the one value that differs from itself; it becomes 0.
  return value == value ? Integer(value) : 0;
}

template <class Tag>
struct Unit {
  std::string_view name;
  Tag tag;
};
constexpr Unit<Length::Tag> length_units[] = {
    {"px", Length::Px}, {"rpx", Length::Rpx}, {"em", Length::Em},     {"rem", Length::Rem},
    {"vw", Length::Vw}, {"vh", Length::Vh},   {"vmin", Length::Vmin}, {"vmax", Length::Vmax},
};
constexpr Unit<Angle::Tag> angle_units[] = {
    {"deg", Angle::Deg}, {"turn", Angle::Turn}, {"rad", Angle::Rad}, {"grad", Angle::Grad}};

// Units are case-sensitive.
template <class Value, size_t count>
std::optional<Value> with_unit(TokenStream& in, const Unit<decltype(Value().tag())> (&units)[count],
                               const Token& token) {
  for (const auto& unit : units) {
    if (unit.name != token.text()) continue;
    // The value is made with its tag alone and the number is written into it afterwards, so a
    // table may only list tags that hold a number.
    Value value(unit.tag);
    *number_of(value) = token.number;
    return value;
  }
  return in.fail();
}

// Takes the fraction as the token holds it: 50% arrives as 0.5.
Length ratio(float fraction) { return Length(as<Length::Ratio>, fraction); }

bool is_function(const Token& token, std::string_view name) {
  return token.is(TokenKind::Function) && token.text() == name;
}

// --- calc() ---

// The values that an expression may contain besides numbers.
enum class ExpectValueType { Number, NumberAndLength, AngleAndLength };

// A part of an expression. Its depth is carried along, for counting it anew at every operator
// would cost more and more.
struct Term {
  CalcExpr expression;
  // 0 for a single value; each operator that stays in the tree stands one above its deeper side.
  uint32_t depth = 0;
};

// Declared ahead because parentheses and an inner calc() lead from an operand back to a whole sum.
std::optional<Term> read_sum(TokenStream& in, ExpectValueType expected);

// Looks at the token before taking it, so that angle() and length() below still find it in the
// stream.
std::optional<Term> read_operand(TokenStream& in, ExpectValueType expected) {
  const Token& token = in.peek();
  if (token.is(TokenKind::Parenthesis)) {
    in.next();
    return in.nested([&] { return read_sum(in, expected); });
  }
  if (is_function(token, "calc")) {
    in.next();
    auto inner = in.nested([&] { return read_sum(in, expected); });
    if (!inner) return std::nullopt;
    CalcExpr operand = operand_of(std::move(inner->expression));
    // Measured on what operand_of() made of the inner expression, as that is what goes into the
    // tree, not on the depth the inner sum reported.
    const uint32_t depth = depth_of(operand);
    return Term{std::move(operand), depth};
  }
  if (token.is(TokenKind::Number)) {
    return Term{CalcExpr(as<CalcExpr::Number>, Number(in.next().number))};
  }
  // From here on only values with a unit or percentages could follow. Refusing them leaves nothing
  // but numbers in the tree, which number() relies on.
  if (expected == ExpectValueType::Number) return in.fail();
  if (expected == ExpectValueType::AngleAndLength && token.is(TokenKind::Dimension)) {
    // A dimension may be a length here as well: for 10px angle() finds no such unit, attempt()
    // puts the stream back, and length() reads the same token again.
    if (auto value = in.attempt([&] { return angle(in); })) {
      return Term{CalcExpr(as<CalcExpr::Angle>, std::move(*value))};
    }
  }
  auto value = length(in);
  if (!value) return std::nullopt;
  // An env() can bring a tree of its own in its default. The depth has to be taken before the next
  // line moves the value away.
  const uint32_t depth = depth_of(*value);
  return Term{CalcExpr(as<CalcExpr::Length>, std::move(*value)), depth};
}

// Puts two terms together; nothing if the tree gets too deep.
template <class Operation>
std::optional<Term> combine(TokenStream& in, Term left, Term right, Operation operation) {
  // Depths 2 and 0 give 3. Chains lean to the left, so in a long sum every operator that can't be
  // folded adds a level, and the limit also stops expressions without any parentheses.
  const uint32_t depth = 1 + std::max(left.depth, right.depth);
  CalcExpr expression = operation(std::move(left.expression), std::move(right.expression));
  // Rests on the order of CalcExpr's tags: those before Plus hold a single value, those from Plus
  // on an operation. A folded result counts as depth 0 again.
  const bool folded = expression.tag() < CalcExpr::Plus;
  if (!folded && depth > max_tree_depth) return in.fail();
  return Term{std::move(expression), folded ? 0 : depth};
}

// Works from left to right, so 12px / 2 * 3 is (12px / 2) * 3.
std::optional<Term> read_product(TokenStream& in, ExpectValueType expected) {
  auto left = read_operand(in, expected);
  while (left) {
    const bool division = in.peek().is('/');
    if (!division && !in.peek().is('*')) break;
    in.next();
    auto right = read_operand(in, expected);
    if (!right) return std::nullopt;
    // Points into the right term, so it must not be used once combine() has been given that term.
    const auto* divisor = right->expression.get_if<CalcExpr::Number>();
    if (division) {
      // A divisor that is no number, as in 10px / 2px, is refused here with the same message as a
      // zero.
      if (!divisor || to_f32(**divisor) == 0) return in.fail("Divided by zero");
      left = combine(in, std::move(*left), std::move(*right), divide);
    } else {
      // One side has to be a number: 2 * 10px and 10px * 2 pass, 10px * 2em doesn't.
      if (!divisor && !left->expression.is(CalcExpr::Number)) return in.fail();
      left = combine(in, std::move(*left), std::move(*right), multiply);
    }
  }
  return left;
}

// Reads whole products between the signs, which is what makes * and / bind tighter: 1px + 2 * 3px
// adds 1px and the product.
std::optional<Term> read_sum(TokenStream& in, ExpectValueType expected) {
  auto left = read_product(in, expected);
  while (left && (in.peek().is('+') || in.peek().is('-'))) {
    const Token& sign = in.next();
    // Without whitespace around it the sign could belong to a number.
    if (!sign.space_before || !in.peek().space_before) return in.fail();
    auto right = read_product(in, expected);
    if (!right) return std::nullopt;
    const auto tag = sign.is('+') ? CalcExpr::Plus : CalcExpr::Sub;
    left = combine(in, std::move(*left), std::move(*right),
                   [&](CalcExpr a, CalcExpr b) { return add(tag, std::move(a), std::move(b)); });
  }
  return left;
}

// The contents of the calc() that the stream has just passed.
std::optional<CalcExpr> read_calc(TokenStream& in, ExpectValueType expected) {
  auto sum = in.nested([&] { return read_sum(in, expected); });
  if (!sum) return std::nullopt;
  return std::move(sum->expression);
}

std::optional<Length> read_calc_length(TokenStream& in) {
  auto expression = read_calc(in, ExpectValueType::NumberAndLength);
  if (!expression) return std::nullopt;
  // What can be computed becomes a plain length, which lets factor() recognise a percentage by its
  // tag. The rest stays an expression.
  if (auto value = try_compute<Length>(*expression)) return value;
  return Length(as<Length::Expr>, LengthExpr(as<LengthExpr::Calc>, std::move(*expression)));
}

// --- env() ---

Length read_env_default(TokenStream& in) {
  // Taken before length() moves the stream, so that the warning covers the refused tokens. With
  // nothing behind the comma there is no token to ask, and the stream's offset serves instead.
  const uint32_t start = in.at_end() ? in.offset() : in.peek().start;
  if (auto value = length(in)) return std::move(*value);
  in.warn("env(): the second parameter must be length", start, in.offset());
  // A bad default doesn't make the env() fail; it counts as 0px.
  return Length(as<Length::Px>, 0.0f);
}

// Name and default, the contents of an env().
std::optional<Length> read_env(TokenStream& in) {
  const Token& name = in.next();
  if (!name.is(TokenKind::Ident)) return in.fail();
  // Stays Undefined when the env() has a name only, which keeps it apart from a default of 0px.
  Length fallback = Length::Undefined;
  if (!in.at_end()) {
    if (!in.accept(TokenKind::Comma)) return in.fail();
    fallback = read_env_default(in);
  }
  // The env() itself stands one level above its default, so a default that has already reached the
  // limit is one too deep.
  if (depth_of(fallback) >= max_tree_depth) return in.fail();
  return Length(as<Length::Expr>,
                LengthExpr(as<LengthExpr::Env>, in.string(name.text()), std::move(fallback)));
}

// --- Colours ---

std::optional<uint8_t> read_alpha(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Number) || token.is(TokenKind::Percentage)) {
    // Both spellings need no conversion: 0.5 is written as a fraction, and the token of 50% holds
    // 0.5 as well.
    return color_byte(token.number);
  }
  return in.fail();
}

// A channel of rgb() or hsl(). "none" is a number too; it needs the notation without commas.
struct Channel {
  // A fraction if is_percentage is set, otherwise the number as written, whose scale the caller
  // knows. For "none" it stays 0, which is how the channel then counts.
  float number = 0;
  bool is_percentage = false;
  bool is_none = false;
};

std::optional<Channel> read_channel(TokenStream& in) {
  if (in.accept("none")) return Channel{.is_none = true};
  const Token& token = in.next();
  if (token.is(TokenKind::Number)) return Channel{token.number};
  if (token.is(TokenKind::Percentage)) return Channel{token.number, true};
  return in.fail();
}

// In degrees.
std::optional<Channel> read_hue(TokenStream& in) {
  // A hue with a unit is an angle; a plain number counts as degrees already, and a percentage is
  // refused.
  if (!in.peek().is(TokenKind::Dimension)) {
    auto hue = read_channel(in);
    if (hue && hue->is_percentage) return in.fail();
    return hue;
  }
  auto value = angle(in);
  if (!value) return std::nullopt;
  // 0.5turn is 0.5 turns and gives 180.
  return Channel{to_turns(*value) * 360};
}

// "1, 2, 3, 0.5" or "1 2 3 / 0.5".
struct ColorArguments {
  std::array<Channel, 3> channels;
  bool with_commas = false;
  uint8_t alpha = 255;
};

std::optional<ColorArguments> read_color_arguments(
    TokenStream& in, std::optional<Channel> (*read_first)(TokenStream&)) {
  ColorArguments result;
  for (size_t i = 0; i < 3; ++i) {
    // What follows the first channel settles the notation for the rest. With a comma here, another
    // is required before the third channel; without one, a later comma reaches read_channel() and
    // is refused.
    if (i == 1) result.with_commas = in.accept(TokenKind::Comma);
    if (i == 2 && result.with_commas && !in.accept(TokenKind::Comma)) return in.fail();
    const auto channel = i == 0 ? read_first(in) : read_channel(in);
    if (!channel) return std::nullopt;
    result.channels[i] = *channel;
  }
  if (result.with_commas ? in.accept(TokenKind::Comma) : in.accept('/')) {
    const auto alpha = read_alpha(in);
    if (!alpha) return std::nullopt;
    result.alpha = *alpha;
  }
  // Can only be checked at the end, since a "none" in the first channel is read before the
  // notation is known.
  if (result.with_commas && std::ranges::any_of(result.channels, &Channel::is_none)) {
    return in.fail();
  }
  return result;
}

std::optional<Rgba> read_rgb(TokenStream& in) {
  const auto arguments = read_color_arguments(in, read_channel);
  if (!arguments) return std::nullopt;
  const auto& [red, green, blue] = arguments->channels;
  // With commas the channels are all percentages or all numbers: rgb(10%, 20, 30) is refused,
  // rgb(10% 20 30) isn't.
  if (arguments->with_commas &&
      (red.is_percentage != green.is_percentage || green.is_percentage != blue.is_percentage)) {
    return in.fail();
  }
  const auto byte = [](const Channel& channel) {
    // color_byte() gets a fraction either way: 20% is 0.2, and 51 is 51 / 255 = 0.2.
    return color_byte(channel.is_percentage ? channel.number : channel.number / 255);
  };
  return Rgba{byte(red), byte(green), byte(blue), arguments->alpha};
}

std::optional<Rgba> read_hsl(TokenStream& in) {
  const auto arguments = read_color_arguments(in, read_hue);
  if (!arguments) return std::nullopt;
  const auto& [hue, saturation, lightness] = arguments->channels;
  // The notation without commas also takes plain numbers, which then mean percent: 40 becomes 0.4
  // below, the same as 40%.
  if (arguments->with_commas && !(saturation.is_percentage && lightness.is_percentage)) {
    return in.fail();
  }
  const auto fraction = [](const Channel& channel) {
    return channel.is_percentage ? channel.number : channel.number / 100;
  };
  return hsl_color(hue.number, fraction(saturation), fraction(lightness), arguments->alpha);
}

}  // namespace

int32_t to_i32(float value) { return truncate<int32_t>(value); }

// --- Lengths ---

std::optional<Length> length(TokenStream& in) {
  const Token& token = in.next();
  switch (token.kind) {
    case TokenKind::Dimension:
      return with_unit<Length>(in, length_units, token);
    case TokenKind::Percentage:
      return ratio(token.number);
    case TokenKind::Number:
      // Zero is the only number that may go without a unit.
      if (token.number == 0) return Length(as<Length::Px>, 0.0f);
      break;
    case TokenKind::Ident:
      if (token.text() == "auto") return Length(Length::Auto);
      break;
    case TokenKind::Function:
      if (token.text() == "calc") return read_calc_length(in);
      if (token.text() == "env") return in.nested([&] { return read_env(in); });
      break;
    default:
      break;
  }
  return in.fail();
}

std::optional<Length> length_without_percentage(TokenStream& in) {
  // Looks at the first token only; a percentage inside calc() still gets through.
  if (in.peek().is(TokenKind::Percentage)) return in.fail();
  return length(in);
}

std::optional<Length> non_negative_length(TokenStream& in) {
  const Token& token = in.peek();
  // Plain numbers needn't be looked at, as length() refuses all of them but 0.
  const bool has_sign = token.is(TokenKind::Percentage) || token.is(TokenKind::Dimension);
  if (has_sign && token.number < 0) return in.fail();
  return length(in);
}

std::optional<Length> line_width(TokenStream& in) {
  constexpr std::pair<std::string_view, float> widths[] = {
      {"thin", 1}, {"medium", 3}, {"thick", 5}};
  for (const auto& [word, pixels] : widths) {
    // Only peeks, so that a word that doesn't match is still there for non_negative_length(),
    // which takes "auto".
    if (!in.peek().is(TokenKind::Ident) || in.peek().text() != word) continue;
    in.next();
    return Length(as<Length::Px>, pixels);
  }
  return non_negative_length(in);
}

// --- Numbers, angles, times ---

std::optional<Angle> angle(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Dimension)) return with_unit<Angle>(in, angle_units, token);
  if (token.is(TokenKind::Number) && token.number == 0) return Angle(as<Angle::Deg>, 0.0f);
  if (!is_function(token, "calc")) return in.fail();
  auto expression = read_calc(in, ExpectValueType::AngleAndLength);
  if (!expression) return std::nullopt;
  if (auto value = try_compute<Angle>(*expression)) return value;
  return Angle(as<Angle::Calc>, std::move(*expression));
}

std::optional<Number> number(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Number)) return Number(token.number);
  if (!is_function(token, "calc")) return in.fail();
  auto expression = read_calc(in, ExpectValueType::Number);
  if (!expression) return std::nullopt;
  // Numbers alone can always be computed.
  return try_compute<Number>(*expression);
}

std::optional<Number> non_negative_number(TokenStream& in) {
  if (in.peek().is(TokenKind::Number) && in.peek().number < 0) return in.fail();
  return number(in);
}

std::optional<Number> integer(TokenStream& in) {
  const auto value = number(in);
  if (!value) return std::nullopt;
  // calc(7 / 2) is 3.5 and becomes 3; -2.7 becomes -2.
  return Number(to_i32(to_f32(*value)));
}

std::optional<float> plain_number(TokenStream& in) {
  const Token& token = in.next();
  if (!token.is(TokenKind::Number)) return in.fail();
  return token.number;
}

std::optional<float> factor(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Number) || token.is(TokenKind::Percentage)) return token.number;
  if (!is_function(token, "calc")) return in.fail();
  const auto value = read_calc_length(in);
  // A calc() counts only if it comes down to a percentage; calc(10px) is refused.
  if (!value || !value->is(Length::Ratio)) return in.fail();
  return value->get<Length::Ratio>();
}

std::optional<uint32_t> duration(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Dimension)) {
    // 1.5s gives 1500. The unsigned target turns negative times into 0, and a 0 without a unit is
    // refused.
    if (token.text() == "s") return truncate<uint32_t>(token.number * 1000);
    if (token.text() == "ms") return truncate<uint32_t>(token.number);
  }
  return in.fail();
}

std::optional<int32_t> delay(TokenStream& in) {
  const Token& token = in.next();
  if (token.is(TokenKind::Dimension)) {
    // Unlike durations, delays have always taken their units in any letter case.
    if (equals_ignoring_case(token.text(), "s")) return to_i32(token.number * 1000);
    if (equals_ignoring_case(token.text(), "ms")) return to_i32(token.number);
  }
  return in.fail();
}

// --- Colours and texts ---

std::optional<Color> color(TokenStream& in) {
  const Token& token = in.next();
  // Stays empty for unknown names, functions and other tokens, so that one check at the end
  // refuses them all.
  std::optional<Rgba> rgba;
  if (token.is(TokenKind::Ident)) {
    if (equals_ignoring_case(token.text(), "currentcolor")) return Color(Color::CurrentColor);
    rgba = named_color(token.text());
  } else if (token.is(TokenKind::Hash) || token.is(TokenKind::IdHash)) {
    rgba = hex_color(token.text());
  } else if (token.is(TokenKind::Function)) {
    const auto is = [&](std::string_view name) { return equals_ignoring_case(token.text(), name); };
    // Both names take the same arguments, so the alpha value is optional under either.
    if (is("rgb") || is("rgba")) rgba = in.nested([&] { return read_rgb(in); });
    if (is("hsl") || is("hsla")) rgba = in.nested([&] { return read_hsl(in); });
  }
  if (!rgba) return in.fail();
  return Color(as<Color::Specified>, *rgba);
}

std::optional<std::string_view> string_or_identifier(TokenStream& in) {
  const Token& token = in.next();
  if (!token.is(TokenKind::String) && !token.is(TokenKind::Ident)) return in.fail();
  return token.text();
}

std::optional<std::string_view> url(TokenStream& in) {
  const Token& token = in.next();
  // An address without quotes arrives as one finished token; with quotes it is a function whose
  // block has to hold a string.
  if (token.is(TokenKind::Url)) return token.text();
  if (!token.is(TokenKind::Function) || !equals_ignoring_case(token.text(), "url")) {
    return in.fail();
  }
  return in.nested([&]() -> std::optional<std::string_view> {
    const Token& address = in.next();
    if (!address.is(TokenKind::String)) return in.fail();
    return address.text();
  });
}

// --- Keywords ---

std::optional<size_t> one_of(TokenStream& in, std::span<const std::string_view> words) {
  // The stream moves only on a match, so a caller can offer the same word to another reader after
  // a refusal.
  if (!in.peek().is(TokenKind::Ident)) return in.fail();
  const std::string_view text = in.peek().text();
  for (size_t i = 0; i < words.size(); ++i) {
    if (equals_ignoring_case(text, words[i])) {
      in.next();
      // keyword() casts this index to its enum, so the order of the words has to be the order of
      // the enumerators.
      return i;
    }
  }
  return in.fail();
}

}  // namespace bo::grammar
