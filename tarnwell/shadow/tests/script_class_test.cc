/*
 * Checks how plain C++ functions, getters and callback fields become members that scripts can
 * call. A table of members is built for a small class, and each is called through a
 * ScriptCallDouble; the class logs what reached it. The second test fixes how loosely values turn
 * into numbers and booleans.
 */
#include "tarnwell/shadow/script_class.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/tests/script_call_double.h"

namespace tarnwell::binding {
namespace {

struct Swiper : qp::BindingBase {
  ScriptFunctionPtr on_change;
  std::string log;
};
struct Stranger : qp::BindingBase {};

// Logs "-" for text that wasn't given and "0" for a missing or unsuitable object, so the log tells
// these cases apart.
int32_t Move(Swiper& swiper, int32_t steps, const std::optional<std::string>& how,
             const Swiper* other) {
  swiper.log += std::to_string(steps) + how.value_or("-") + (other ? "+" : "0");
  return steps + 1;
}

constexpr ScriptMember kSwiperMembers[] = {
    Method<&Move>("move", 1, "move requires 1 argument"),
    Accessor<[](Swiper& swiper) { return swiper.log; }>("log"),
    Method<&SetCallback<&Swiper::on_change>>("onChangeEvent"),
};

struct FunctionDouble final : ScriptFunction {
  void Call(std::initializer_list<PlainJSValue>, This) const override {}
  std::optional<PlainJSValue> CallForValue(std::initializer_list<PlainJSValue>,
                                           This) const override {
    return std::nullopt;
  }
};

TEST(ScriptClass, MembersAreFunctions) {
  auto swiper = base::MakeRefCounted<Swiper>();
  auto stranger = base::MakeRefCounted<Stranger>();

  ScriptCallDouble with_all(swiper.get(), {2.9, "fast", swiper});
  kSwiperMembers[0].call(with_all);
  EXPECT_EQ(with_all.result.ToNumber(), 3);
  // The text is given, but null, and so arrives empty rather than absent. An object of another
  // class arrives as null.
  ScriptCallDouble with_stranger(swiper.get(), {"-1px", nullptr, stranger});
  kSwiperMembers[0].call(with_stranger);
  ScriptCallDouble with_one(swiper.get(), {1});
  kSwiperMembers[0].call(with_one);
  // With a receiver of another class Move isn't reached: the log stays as it is and there is no
  // result.
  ScriptCallDouble of_stranger(stranger.get(), {1});
  kSwiperMembers[0].call(of_stranger);
  EXPECT_TRUE(of_stranger.result.As<std::monostate>());

  ScriptCallDouble read(swiper.get(), {});
  kSwiperMembers[1].call(read);
  // The three calls logged "2fast+", "-10" and "1-0".
  EXPECT_EQ(*read.result.As<std::string>(), "2fast+-101-0");

  ScriptCallDouble keep(swiper.get(), {1});
  keep.function = base::MakeRefCounted<FunctionDouble>();
  kSwiperMembers[2].call(keep);
  EXPECT_EQ(swiper->on_change, keep.function);
}

// Text gives the number it begins with, after spaces, or 0; "1e99" is infinity though a double
// could hold it. Any text but the empty one is true, even "px", whose number is 0.
TEST(PlainJSValue, LooseReadings) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const struct {
    PlainJSValue value;
    double number;
    bool boolean;
  } kCases[] = {
      {nullptr, 0, false},
      {true, 1, true},
      {-2.5, -2.5, true},
      {"  3.5px", 3.5, true},
      {base::AtomString::FromUtf8("12.5"), 12.5, true},
      {"px", 0, true},
      {"1e99", kInfinity, true},
      {"", 0, false},
      {PlainJSValue::Array{1}, 0, true},
      {PlainJSValue::Object{}, 0, true},
      {PlainJSValue::Native(), 0, false},
  };
  for (const auto& [value, number, boolean] : kCases) {
    SCOPED_TRACE(&value - &kCases[0].value);
    EXPECT_EQ(value.ToNumber(), number);
    EXPECT_EQ(value.ToBoolean(), boolean);
  }

  // Stands apart from the table because NaN equals nothing, itself included, and would fail the
  // comparison of numbers.
  EXPECT_FALSE(PlainJSValue(std::nan("")).ToBoolean());

  // Of two properties with the same name the first counts.
  const PlainJSValue object = PlainJSValue::Object{{"a", 1}, {"a", 2}};
  EXPECT_EQ(object["a"].ToNumber(), 1);
  // A missing property is an empty value, which can be asked for properties again.
  EXPECT_TRUE(object["b"]["c"].As<std::monostate>());
}

}  // namespace
}  // namespace tarnwell::binding
