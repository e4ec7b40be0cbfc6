#pragma once

#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {

enum class Slot : uint16_t {
#define SLOT(number, key, name, ...) k##name = number,
#include "tarnwell/renderer/ffi_slots.inc"
};

inline constexpr size_t kSlotCount = 0
#define SLOT(...) +1
#define UNCALLED(...) +1
#include "tarnwell/renderer/ffi_slots.inc"
    ;

template <Slot slot>
struct SlotOf;
#define SLOT(number, slot_key, slot_name, Result, ...)   \
  template <>                                            \
  struct SlotOf<Slot::k##slot_name> {                    \
    using Function = Result (*)(__VA_ARGS__);            \
    static constexpr int32_t key = slot_key;             \
    static constexpr std::string_view name = #slot_name; \
  };
#include "tarnwell/renderer/ffi_slots.inc"

}  // namespace tarnwell
