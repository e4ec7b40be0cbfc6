#include "tarnwell/renderer/ffi_table.h"

#include <algorithm>
#include <cstring>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/exports.h"

namespace tarnwell {
namespace {

struct KeyedSlot {
  int32_t key;
  uint16_t slot;
};

// Sorted by key.
constexpr auto kSlots = [] {
  std::array slots{
#define SLOT(number, key, ...) KeyedSlot{key, number},
#define UNCALLED(number, key) KeyedSlot{key, number},
#include "tarnwell/renderer/ffi_slots.inc"
  };
  std::ranges::sort(slots, {}, &KeyedSlot::key);
  return slots;
}();
static_assert(std::ranges::adjacent_find(kSlots, {}, &KeyedSlot::key) == kSlots.end(),
              "Two slots have the same key");

// Every number is there once, so a key that is wrong can't hide.
constexpr bool IsComplete() {
  std::array<bool, kSlots.size()> seen{};
  for (const KeyedSlot& row : kSlots) {
    if (row.slot >= seen.size() || seen[row.slot]) return false;
    seen[row.slot] = true;
  }
  return true;
}
static_assert(IsComplete(),
              "The slots have the numbers from 0 on, each once: a new one gets the next");

}  // namespace

void FfiTable::Register(int32_t key, void* function) {
  if (key < 0 || !function) return;
  const auto row = std::ranges::lower_bound(kSlots, key, {}, &KeyedSlot::key);
  if (row == kSlots.end() || row->key != key) {
    TARNWELL_LOG(kWarning) << "unexpected ffi function slot " << key;
    return;
  }
  functions_[row->slot] = function;
}

void FfiTable::LogEmptySlot(std::string_view name) {
  TARNWELL_LOG(kError) << "The framework has no function for the slot " << name;
}

FfiTable* AllocateFfiTable() { return new FfiTable; }

void Register(FfiTable* table, int32_t key, void* function) { table->Register(key, function); }

int InitDartAPIDLTarnwell(const Dart_ApiData* data) {
  if (data->major != kDartApiMajorVersion) return -1;
  const auto find = [data](const char* name) {
    const Dart_ApiEntry* entry = data->functions;
    while (entry->name && std::strcmp(entry->name, name) != 0) ++entry;
    return entry->name ? entry->function : nullptr;
  };
#define FILL(name) name##_DL = reinterpret_cast<decltype(name##_DL)>(find(#name));
  VM_API_TABLE(FILL)
#undef FILL
  return 0;
}

}  // namespace tarnwell
