#pragma once

#include <array>
#include <type_traits>

#include "tarnwell/renderer/ffi_slots.h"

// The framework's functions that the renderer calls, in their slots. The framework fills a table by
// key, each window has one of its own, and every call is checked against the slot's signature:
//
//   data.slots.Call<Slot::kUpdateOpacity>(object, 0.5);
namespace tarnwell {

class FfiTable {
 public:
  // UI thread, in the isolate and in generated code, as Window::RunInIsolate arranges it. A slot
  // that nobody filled logs an error and gives an empty result.
  template <Slot slot, typename... Arguments>
  auto Call(Arguments&&... arguments) const {
    using Function = typename SlotOf<slot>::Function;
    static_assert(std::is_invocable_v<Function, Arguments...>, "Not the arguments of this slot");
    using Result = std::invoke_result_t<Function, Arguments...>;
    const auto function = reinterpret_cast<Function>(functions_[static_cast<size_t>(slot)]);
    if (!function) [[unlikely]] {
      LogEmptySlot(SlotOf<slot>::name);
      return Result();
    }
    return function(std::forward<Arguments>(arguments)...);
  }

  // A negative key and a null function are ignored, an unknown key with a warning.
  void Register(int32_t key, void* function);

 private:
  static void LogEmptySlot(std::string_view name);

  std::array<void*, kSlotCount> functions_{};
};

}  // namespace tarnwell
