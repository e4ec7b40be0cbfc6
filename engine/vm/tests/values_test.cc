// Values on their way in and out.
#include <gmock/gmock.h>

#include <functional>
#include <utility>

#include "engine/vm/tests/vm_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ValuesTest : public VmTest {};

TEST_F(ValuesTest, StringsKeepTheirText) {
  // The last text is given its length, because a std::string made from the bare literal would stop
  // at the zero after "a".
  const std::string kTexts[] = {"",     "plain",        "Grün",
                                "日本", "mixed é 日 😀", std::string("a\0b", 3)};
  for (const std::string& text : kTexts) {
    const Dart_Handle string =
        Dart_NewStringFromUTF8(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    uint8_t* bytes;
    intptr_t length;
    ASSERT_FALSE(Dart_IsError(Dart_StringToUTF8(string, &bytes, &length)));
    // The reported length ends the text, so a zero inside it doesn't cut the comparison short.
    EXPECT_EQ(text, std::string(reinterpret_cast<char*>(bytes), length));
  }
  // A script has cut an emoji in two.
  EXPECT_EQ("hi \uFFFD", Text(Dart_NewStringFromCString("hi \xED\xA0\xBD")));
  const char* text;
  // \xC3 opens a two-byte sequence, but "(" can't be its second byte, so no string is made and
  // Text hands back the message.
  EXPECT_THAT(Text(Dart_NewStringFromCString("\xC3(")), HasSubstr("well-formed UTF-8"));
  EXPECT_THAT(Text(Dart_NewStringFromCString(nullptr)), HasSubstr("non-null"));
  // A reader of C strings would see just "a" of these three characters, so the call has to fail
  // instead of shortening the text.
  EXPECT_THAT(Text(Dart_StringToCString(
                  Dart_NewStringFromUTF8(reinterpret_cast<const uint8_t*>("a\0b"), 3), &text)),
              HasSubstr("without a zero character"));
}

TEST_F(ValuesTest, NumbersKeepTheirValue) {
  // Besides 0, -1 and the ends of the range, these are the limits of a 63-bit integer, 2^62 - 1
  // and -2^62, with the neighbour just outside each.
  for (int64_t number : {int64_t{0}, int64_t{-1}, INT64_MAX / 2, INT64_MAX / 2 + 1, INT64_MIN / 2,
                         INT64_MIN / 2 - 1, INT64_MAX, INT64_MIN}) {
    int64_t result = 0;
    Dart_IntegerToInt64(Int(number), &result);
    EXPECT_EQ(number, result);
  }
  EXPECT_EQ("9223372036854775807", Text(Dart_NewIntegerFromUint64(INT64_MAX)));
  // 2^63 is one more than INT64_MAX and must end in an error, not wrap round to INT64_MIN.
  EXPECT_TRUE(Dart_IsError(Dart_NewIntegerFromUint64(uint64_t{1} << 63)));
  // The rows sit on both sides of where the text changes form: 1.2e20 is written out but 1e21
  // isn't, -0.00000125 is but 1.25e-7 isn't. Digits beyond those that tell the double apart become
  // zeros, as in 123456789012345680000.0.
  for (const auto& [number, text] : std::initializer_list<std::pair<double, const char*>>{
           {-0.0, "-0.0"},
           {0.1, "0.1"},
           {100000, "100000.0"},
           {-1234.5, "-1234.5"},
           {123456789012345678901.0, "123456789012345680000.0"},
           {1e21, "1e+21"},
           {-0.00000125, "-0.00000125"},
           {1.25e-7, "1.25e-7"},
           {-INFINITY, "-Infinity"}}) {
    EXPECT_EQ(text, Text(Dart_NewDouble(number)));
  }
  double number = 0;
  EXPECT_FALSE(Dart_IsError(Dart_DoubleValue(Int(3), &number)));
  EXPECT_EQ(3.0, number);
}

TEST_F(ValuesTest, GrowableListsRefuseWildIndices) {
  const Dart_PersistentHandle a = Dart_NewPersistentHandle(String("a"));
  // A persistent handle, a null and a weak handle go into one list, and the weak one must yield
  // the same "a" as the handle it was made from.
  const Dart_GenericHandle elements[] = {
      {kDartGenericPersistent, a},
      {kDartGenericNull, nullptr},
      {kDartGenericWeak,
       Dart_NewWeakPersistentHandle(Dart_HandleFromPersistent(a), nullptr, 0, nullptr)}};
  const Dart_PersistentHandle list =
      Dart_NewPersistentHandle(Dart_NewGrowableListOfGenericHandles(elements, 3));
  const auto text = [&] { return Text(Dart_HandleFromPersistent(list)); };
  ASSERT_EQ("[a, null, a]", text());

  // An insertion at the length appends. From [a, null, a] the steps give [a, null, a, 1], then [2,
  // a, null, a, 1], then [2, a, a, a, 1], and the removal at 3 leaves [2, a, a, 1]. The last
  // argument is true where the element is a persistent handle.
  EXPECT_TRUE(Dart_IsNull(Dart_GrowableListInsert(list, 3, Int(1), false)));
  EXPECT_TRUE(Dart_IsNull(Dart_GrowableListInsert(list, 0, Int(2), false)));
  EXPECT_TRUE(Dart_IsNull(Dart_GrowableListSetAt(list, 2, a, true)));
  EXPECT_TRUE(Dart_IsNull(Dart_GrowableListRemoveAt(list, 3)));
  ASSERT_EQ("[2, a, a, 1]", text());

  // With four elements, 4 is still a place to insert at but not one to read, set or remove. The
  // array has three elements, so a count of 2^59 has to be refused before they are read.
  const Dart_Handle kRefused[] = {
      Dart_GrowableListInsert(list, -1, a, true),
      Dart_GrowableListInsert(list, 5, a, true),
      Dart_GrowableListRemoveAt(list, -1),
      Dart_GrowableListRemoveAt(list, 4),
      Dart_GrowableListSetAt(list, 4, a, true),
      Dart_GrowableListGetAt(list, 4),
      Dart_GrowableListRemoveAt(a, 0),
      Dart_GrowableListRemoveAt(nullptr, 0),
      Dart_NewGrowableListOfGenericHandles(elements, intptr_t{1} << 59),
      Dart_NewGrowableListOfGenericHandles(elements, -1),
      Dart_NewList(intptr_t{1} << 40),
  };
  for (const Dart_Handle& result : kRefused) {
    // The row number comes from the element's address, so result has to stay a reference; a copy
    // would have an unrelated address.
    EXPECT_TRUE(Dart_IsError(result)) << "row " << &result - kRefused;
  }
  EXPECT_EQ("[2, a, a, 1]", text());
  EXPECT_EQ("[]", Text(Dart_NewGrowableListOfGenericHandles(nullptr, 0)));

  // Every insertion at 4 pushes the earlier ones back by one, so the last number, 99, ends up at 4
  // and the first, 0, at 4 + 99 = 103.
  for (int i = 0; i < 100; ++i) Dart_GrowableListInsert(list, 4, Int(i), false);
  intptr_t length = 0;
  Dart_GrowableListGetLength(list, &length);
  EXPECT_EQ(104, length);
  EXPECT_EQ("99", Text(Dart_GrowableListGetAt(list, 4)));
  EXPECT_EQ("0", Text(Dart_GrowableListGetAt(list, 103)));
}

TEST_F(ValuesTest, TypedDataBelongsToItsObject) {
  static int released;
  // The finalizer is a plain function pointer and can't capture, hence the static counter. It
  // outlives a run of the test, so a repeated run has to start it from 0 again.
  released = 0;
  auto* data = new uint16_t[3]{1, 2, 0x0403};
  Dart_EnterScope();
  // The buffer is passed both as the data and as the peer, which gives the finalizer the pointer
  // to delete. 3 counts elements, 6 counts bytes.
  const Dart_Handle object =
      Dart_NewExternalTypedDataWithFinalizer(kDartUint16, data, 3, data, 6, [](void*, void* peer) {
        delete[] static_cast<uint16_t*>(peer);
        ++released;
      });
  Dart_TypedDataType type;
  void* acquired;
  intptr_t length;
  EXPECT_TRUE(Dart_IsNull(Dart_TypedDataAcquireData(object, &type, &acquired, &length)));
  EXPECT_EQ(kDartUint16, type);
  EXPECT_EQ(data, acquired);
  EXPECT_EQ(3, length);
  EXPECT_TRUE(Dart_IsNull(Dart_TypedDataReleaseData(object)));
  uint8_t bytes[2] = {};
  // The offset counts bytes: 4 skips two elements, and 0x0403 lies in memory as 3, 4 on a
  // little-endian machine.
  EXPECT_TRUE(Dart_IsNull(Dart_ListGetAsBytes(object, 4, bytes, 2)));
  EXPECT_THAT(bytes, ElementsAre(3, 4));
  EXPECT_TRUE(Dart_IsError(Dart_ListGetAsBytes(object, 5, bytes, 2)));
  // Offset plus length overflows here. Wrapped round, the sum is -2, which a plain comparison with
  // the 6 bytes would let through.
  EXPECT_TRUE(Dart_IsError(Dart_ListGetAsBytes(object, INTPTR_MAX, bytes, INTPTR_MAX)));
  // The handle has to go before the collection, or it would keep the object alive and released
  // would stay 0.
  Dart_ExitScope();
  Dart_CollectGarbage();
  EXPECT_EQ(1, released);

  const Dart_Handle list = Dart_NewList(2);
  Dart_ListSetAt(list, 0, Int(200));
  EXPECT_TRUE(Dart_IsNull(Dart_ListGetAsBytes(list, 0, bytes, 1)));
  EXPECT_EQ(200, bytes[0]);
  // The second element was not set and is still null, which has no byte value, so reading both
  // fails.
  EXPECT_TRUE(Dart_IsError(Dart_ListGetAsBytes(list, 0, bytes, 2)));
}

// What program code uses in place of handles.
TEST_F(ValuesTest, ProgramCodeReadsWhatItExpectsOrRaises) {
  using vm::Value;
  const Value fixed_list = vm::ValueOf(Dart_NewList(1));
  // Nothing collects from here on.
  const Value list = vm::NewList({vm::NewInteger(3), vm::NewDouble(0.5), Value::Boolean(true)});
  // \xFF can't occur in UTF-8. vm::NewString puts U+FFFD in its place, as the check below shows,
  // where Dart_NewStringFromCString reports an error for a broken sequence.
  vm::ListAdd(list, vm::NewString("x\xFF"));
  vm::ListSetAt(list, 2, Value::Boolean(false));
  EXPECT_EQ(4u, vm::ListLength(list));
  EXPECT_EQ(3.5, vm::ToDouble(vm::ListAt(list, 0)) + vm::ToDouble(vm::ListAt(list, 1)));
  EXPECT_FALSE(vm::ToBoolean(vm::ListAt(list, 2)));
  EXPECT_EQ("x\uFFFD", vm::ToUtf8(vm::ListAt(list, 3)));
  const uint8_t kBytes[] = {1, 2, 3, 4};
  EXPECT_THAT(vm::BytesOf(vm::NewTypedData(kDartUint32, kBytes)), ElementsAre(1, 2, 3, 4));

  const Value text = vm::NewString("text");
  // The calls are wrapped in functions so that they run inside the try block below, one row at a
  // time. In the row for kDartUint64, four bytes are half an element.
  const std::pair<std::function<void()>, const char*> kWrong[] = {
      {[&] { vm::ListAt(list, 4); }, "The list has 4 elements, none at 4."},
      {[&] { vm::ListLength(text); }, "text isn't a list."},
      {[&] { vm::ListAdd(fixed_list, text); }, "[null] isn't a growable list."},
      {[&] { vm::ToInteger(vm::NewDouble(1)); }, "1.0 isn't an integer."},
      {[&] { vm::ToDouble(text); }, "text isn't a number."},
      {[&] { vm::ToBoolean({}); }, "null isn't a boolean."},
      {[&] { vm::ToUtf8(list); }, "isn't a string."},
      {[&] { vm::BytesOf(list); }, "isn't typed data."},
      {[&] { vm::NewTypedData(kDartUint64, kBytes); }, "The bytes end within an element."},
      {[&] { vm::FunctionRef()(text); }, "A reference of the program stands for nothing here"},
      {[&] { vm::ClassRef().New(); }, "A reference to a class stands for nothing here"},
  };
  for (const auto& [function, message] : kWrong) {
    try {
      function();
      // Reached when the call returned without raising anything, which is a failure of its row.
      ADD_FAILURE() << message;
    } catch (const vm::ProgramError& error) {
      EXPECT_THAT(error.what(), HasSubstr(message));
    }
  }
}

TEST_F(ValuesTest, NativeFieldsAreTheEmbedders) {
  const Dart_Handle picture = Dart_GetClass(Objects(), "Picture");
  const intptr_t values[] = {0x1235, 7};  // the first looks like a heap object
  const Dart_Handle instance = Dart_NewInstanceWithNativeFields(picture, 2, values);
  // A collector that took 0x1235 for a reference would follow or rewrite it here; the field must
  // hold the same number afterwards.
  Dart_CollectGarbage();
  EXPECT_TRUE(Dart_IsNull(Dart_SetNativeInstanceField(instance, 1, 9)));
  intptr_t first = 0, second = 0;
  Dart_GetNativeInstanceField(instance, 0, &first);
  Dart_GetNativeInstanceField(instance, 1, &second);
  EXPECT_EQ(0x1235, first);
  EXPECT_EQ(9, second);
  EXPECT_EQ("null", Text(Dart_GetField(instance, "name")));
  EXPECT_TRUE(Dart_IsError(Dart_GetNativeInstanceField(instance, 2, &first)));
  EXPECT_TRUE(Dart_IsError(Dart_GetNativeInstanceField(Int(1), 0, &first)));
  // The number of values has to match the class: Picture accepts two, so one is refused.
  EXPECT_TRUE(Dart_IsError(Dart_NewInstanceWithNativeFields(picture, 1, values)));
  // Only the program can make an object that stands for one of its own.
  EXPECT_TRUE(
      Dart_IsError(Dart_NewInstanceWithNativeFields(Dart_GetClass(Objects(), "Node"), 1, values)));
}

TEST_F(ValuesTest, TheTableServesEveryNameThatItHas) {
  const Dart_ApiData* data = Dart_GetApiData();
  EXPECT_EQ(2, data->major);
  int count = 0;
  // The table has no length; an entry without a name ends it.
  for (const Dart_ApiEntry* entry = data->functions; entry->name; ++entry, ++count) {
    EXPECT_TRUE(entry->function) << entry->name;
    if (std::string(entry->name) == "Dart_NewInteger") {
      const auto make = reinterpret_cast<decltype(&Dart_NewInteger)>(entry->function);
      EXPECT_EQ("5", Text(make(5)));
    }
  }
  // Adding or removing a function of the table means changing this number too.
  EXPECT_EQ(56, count);
}

}  // namespace
