// What programs find in "dart:core".
#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>

#include "engine/vm/lib/map.h"
#include "engine/vm/tests/vm_fixture.h"

namespace {

class CoreLibraryTest : public VmTest {
 protected:
  // The C++ type of the argument picks the kind of number. A plain int would fit both overloads
  // equally well and not compile, hence int64_t{step} below.
  static vm::Value New(int64_t number) { return vm::NewInteger(number); }
  static vm::Value New(double number) { return vm::NewDouble(number); }
};

// Equal keys have to have the same hash, or one of them isn't found.
TEST_F(CoreLibraryTest, NumbersAreKeysByTheirValue) {
  const vm::ProgramEntry entry;
  constexpr int64_t kLarge = int64_t{1} << 62;
  // Beyond 2^53 a double can't hold every integer: 2^53 + 1 converted to double gives 2^53.
  // Comparing after such a conversion would wrongly call the two equal.
  constexpr int64_t kPrecise = int64_t{1} << 53;
  // The ends of the range differ: INT64_MIN is exactly -2^63, while INT64_MAX is 2^63 - 1 and only
  // rounds to 2^63.
  const struct {
    int64_t integer;
    double number;
    bool are_equal;
  } kRows[] = {{0, -0.0, true},
               {7, 7.0, true},
               {7, 7.5, false},
               {kLarge, 0x1p62, true},
               {-kLarge, -0x1p62, true},
               {INT64_MIN, -0x1p63, true},
               {INT64_MAX, 0x1p63, false},
               {kPrecise, 0x1p53, true},
               {kPrecise + 1, 0x1p53, false},
               {0, NAN, false}};
  for (const auto& row : kRows) {
    const vm::Value integer = New(row.integer), number = New(row.number);
    EXPECT_EQ(row.are_equal, vm::AreEqual(group(), integer, number)) << row.integer;
    EXPECT_EQ(row.are_equal, vm::AreEqual(group(), number, integer)) << row.integer;
    // Unequal numbers may share a hash, so only equal ones are compared.
    if (row.are_equal) {
      EXPECT_EQ(vm::HashCodeOf(group(), integer), vm::HashCodeOf(group(), number)) << row.integer;
    }
  }
  const vm::Value nan = New(NAN);
  // Both sides are the very same value, so a shortcut by identity would fail here.
  EXPECT_FALSE(vm::AreEqual(group(), nan, nan));
}

// The same steps on a map of the standard library; the order is that of adding.
TEST_F(CoreLibraryTest, MapsDoWhatTheyShould) {
  const vm::ProgramEntry entry;
  vm::HashedCollection& map = vm::NewMap(group());
  std::map<int64_t, int64_t> twin;
  std::vector<int64_t> order;
  // The fixed seed gives the same steps in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int step = 0; step < 5000; ++step) {
    // With 200 keys in 5000 steps, keys are often overwritten, removed and added again.
    const int64_t key = random() % 200;
    // Either kind of number finds the key.
    const vm::Value value = random() % 2 ? New(key) : New(static_cast<double>(key));
    if (random() % 3 == 0) {
      EXPECT_EQ(twin.erase(key) > 0, vm::Remove(group(), map, value));
      std::erase(order, key);
    } else {
      const bool is_new = twin.insert_or_assign(key, step).second;
      EXPECT_EQ(is_new, vm::Put(group(), map, value, New(int64_t{step})));
      // A key that is overwritten keeps its place; one that was removed and comes back goes to the
      // end.
      if (is_new) order.push_back(key);
    }
    ASSERT_EQ(static_cast<int64_t>(twin.size()), vm::SizeOf(map));
  }
  size_t i = 0;
  // An element is a key followed by its value. The key may be stored as either kind of number, so
  // it is read as a double.
  vm::ForEachElement(map, [&](const vm::Value* element) {
    ASSERT_LT(i, order.size());
    EXPECT_EQ(order[i], vm::ToDouble(element[0]));
    EXPECT_EQ(twin[order[i++]], vm::ToInteger(element[1]));
  });
  // Finds elements that the walk left out; the assertion inside only finds surplus ones.
  EXPECT_EQ(order.size(), i);
}

TEST_F(CoreLibraryTest, MapsTakeMapsAndListsAndSetsTakeNone) {
  // Each value is made inside an entry of its own and leaves it as a handle, which the calls below
  // can use.
  const auto make = [](auto make_value) {
    vm::ProgramEntry entry;
    return entry.Return(make_value());
  };
  const auto number = [](int64_t value) { return vm::SmallInteger(value); };
  const Dart_Handle list = make([&] { return vm::NewList({number(1), number(2)}); });
  const Dart_Handle set = make([&] {
    vm::HashedCollection& made = vm::NewSet(group());
    vm::Put(group(), made, number(3));
    return made.value();
  });
  const Dart_Handle map = make([&] {
    vm::HashedCollection& made = vm::NewMap(group());
    vm::Put(group(), made, number(4), number(5));
    return made.value();
  });
  const struct {
    Dart_Handle to, from;
    const char* error;
  } kRows[] = {{map, list, "[1, 2] isn't a map."},
               {map, set, "{3} isn't a map."},
               {list, map, "{4: 5} isn't a list or set."},
               {set, map, "{4: 5} isn't a list or set."}};
  for (const auto& row : kRows) {
    EXPECT_THAT(Text(Call(row.to, "addAll", {row.from})), testing::HasSubstr(row.error));
  }
  // The list is first added to itself, giving [1, 2, 1, 2], and then gets the 3 of the set.
  for (const Dart_Handle other : {list, set}) Call(list, "addAll", {other});
  Call(set, "addAll", {list});
  // In the set, 3 keeps its first place and repeated numbers are dropped. The map is unchanged, so
  // the refused calls left nothing behind.
  EXPECT_EQ("[1, 2, 1, 2, 3] {3, 1, 2} {4: 5}", Text(list) + " " + Text(set) + " " + Text(map));
}

TEST_F(CoreLibraryTest, HalvesOfACharacterComeTogetherAgain) {
  const Dart_Handle smile = String("😀");
  // The character takes two UTF-16 units, so each index gives half of a surrogate pair. Joined,
  // they must become one character again in UTF-8, not two broken ones.
  const Dart_Handle first = Call(smile, "[]", {Int(0)});
  const Dart_Handle second = Call(smile, "[]", {Int(1)});
  EXPECT_EQ("😀", Text(Call(first, "+", {second})));
  EXPECT_EQ("false", Text(Call(first, "==", {second})));
  EXPECT_EQ("bc", Text(Call(String("abc"), "substring", {Int(1)})));
  // What is left of a wide string equals the narrow one.
  EXPECT_EQ("true",
            Text(Call(Call(String("ab日"), "substring", {Int(0), Int(2)}), "==", {String("ab")})));
}

TEST_F(CoreLibraryTest, ShiftsFillWithZerosOnRequest) {
  // All 64 bits of -1 are set; with a zero moved in at the top, 2^63 - 1 remains.
  EXPECT_EQ("9223372036854775807", Text(Call(Int(-1), ">>>", {Int(1)})));
  // C++ leaves a shift of 64 bits by 64 undefined, so this count needs a case of its own: zeros
  // fill everything here, copies of the sign below.
  EXPECT_EQ("0", Text(Call(Int(-1), ">>>", {Int(64)})));
  EXPECT_EQ("-1", Text(Call(Int(-1), ">>", {Int(64)})));
}

}  // namespace
