#include "tarnwell/renderer/ffi_table.h"

#include <gtest/gtest.h>

#include <bit>

#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/exports.h"

namespace tarnwell {
namespace {

// Every slot can be called with the arguments of its row.
template <Slot slot, typename Result, typename... Parameters>
constexpr bool IsCallable(Result (*)(Parameters...)) {
  return std::is_same_v<
      decltype(std::declval<const FfiTable&>().Call<slot>(std::declval<Parameters>()...)), Result>;
}
#define SLOT(number, key, name, ...) \
  static_assert(IsCallable<Slot::k##name>(SlotOf<Slot::k##name>::Function{}));
#include "tarnwell/renderer/ffi_slots.inc"

using Pointers = std::array<void*, kSlotCount>;

Pointers RegisterAlone(int32_t key) {
  static int function;
  FfiTable* table = AllocateFfiTable();
  Register(table, key, &function);
  const auto pointers = std::bit_cast<Pointers>(*table);
  delete table;
  return pointers;
}

TEST(FfiTable, EachKeyFillsItsOwnSlot) {
  const std::pair<int, int32_t> rows[] = {
#define SLOT(number, key, ...) {number, key},
#define UNCALLED(number, key) {number, key},
#include "tarnwell/renderer/ffi_slots.inc"
  };
  for (const auto& [number, key] : rows) {
    Pointers pointers = RegisterAlone(key);
    EXPECT_NE(std::exchange(pointers[number], nullptr), nullptr) << key;
    EXPECT_EQ(pointers, Pointers()) << key;
  }
}

TEST(FfiTable, UnknownKeysAreToldAndNegativeOnesIgnored) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(RegisterAlone(-1), Pointers());
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  testing::internal::CaptureStderr();
  EXPECT_EQ(RegisterAlone(0), Pointers());
  EXPECT_NE(testing::internal::GetCapturedStderr().find("unexpected ffi function slot 0"),
            std::string::npos);
}

TEST(FfiTable, AnEmptySlotAnswersNothing) {
  FfiTable table;
  testing::internal::CaptureStderr();
  EXPECT_EQ(table.Call<Slot::kGetTextDistanceToBaseline>(nullptr, Size()), 0);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("GetTextDistanceToBaseline"),
            std::string::npos);
  table.Register(SlotOf<Slot::kGetTextDistanceToBaseline>::key,
                 reinterpret_cast<void*>(+[](Object, Size size) { return size.height / 2; }));
  EXPECT_EQ(table.Call<Slot::kGetTextDistanceToBaseline>(nullptr, Size{1, 5}), 2.5f);
}

TEST(MachineFunctions, AreTakenFromATableOfTheRightVersion) {
  const Dart_ApiEntry none{};
  ASSERT_EQ(InitDartAPIDLTarnwell(Dart_GetApiData()), 0);
  const Dart_ApiData newer{3, 0, &none};
  EXPECT_EQ(InitDartAPIDLTarnwell(&newer), -1);
  EXPECT_EQ(Dart_NewDouble_DL, &Dart_NewDouble);
  const Dart_ApiData empty{2, 0, &none};
  EXPECT_EQ(InitDartAPIDLTarnwell(&empty), 0);
#define EXPECT_EMPTY(name) EXPECT_EQ(name##_DL, nullptr);
  VM_API_TABLE(EXPECT_EMPTY)
#undef EXPECT_EMPTY
}

}  // namespace
}  // namespace tarnwell
