#include "framework/tests/host.h"

namespace host {
namespace {

template <typename T>
auto& DefaultOf() {
  static std::remove_cvref_t<T> value{};
  return value;
}
template <>
auto& DefaultOf<const PageAttachment&>() {
  static const PageRouteConfig config;
  static const PageAttachment attachment{
      0, RouteType::kNavigateTo, 9, false, config, nullptr, nullptr, nullptr};
  return attachment;
}

// All objects are `object`; numbers are 0, handlers and peers null.
template <Slot slot, typename Result, typename... Parameters>
void Call(Window& window, const Held& object, Result (*)(Parameters...)) {
  [[maybe_unused]] const auto argument = [&]<typename T>(std::type_identity<T>) -> decltype(auto) {
    if constexpr (std::is_same_v<T, Dart_Handle>) {
      return static_cast<Dart_Handle>(object);
    } else {
      return (DefaultOf<T>());
    }
  };
  window.Call<slot>(argument(std::type_identity<Parameters>())...);
}

// Nothing fails, whatever the renderer calls on an element that isn't built.
TEST(SlotsTest, EveryRowTakesAnUnfinishedObject) {
  Window window;
  Element root(window);
  root.Width(100).Height(100).Color(0xFFFF0000);
  window.Show(root);
  window.Settle();
  const Held object(window.Call<Slot::kMountNestedScrollHeader>(window.List({})));
#define SLOT(number, key, name, ...)                                                      \
  if (Slot::k##name != Slot::kRunApplication && Slot::k##name != Slot::kShutdownWindow) { \
    Call<Slot::k##name>(window, object, SlotOf<Slot::k##name>::Function(nullptr));        \
  }
#include "tarnwell/renderer/ffi_slots.inc"
  window.Settle();
  EXPECT_EQ(0xFFFF0000, window.At(50, 50));
}

}  // namespace
}  // namespace host
