/*
 * Drives the renderer through its slots and looks at the window afterwards. The first test expands
 * the slot table into one call for each row but two, with arguments made from the parameter types
 * of the slot's function, so a new row needs no new line here. The second mounts two coloured
 * children in one kind of element after another and compares pixels and hit tests. Both show a
 * root and let the window settle before they check anything.
 */
#include "framework/tests/host.h"

namespace host {
namespace {

// One value-initialised object for each parameter type. It is static, so a reference to it
// outlives the call, and whatever a slot might write through such a reference is still there for
// the next slot with the same parameter type.
template <typename T>
auto& DefaultOf() {
  static std::remove_cvref_t<T> value{};
  return value;
}
// Chosen for parameters of exactly this type. The config is static as well, so it lives on whether
// the attachment copies it or refers to it.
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
  // With decltype(auto) the handle comes back by value and everything else as a reference to the
  // static object, without a copy.
  [[maybe_unused]] const auto argument = [&]<typename T>(std::type_identity<T>) -> decltype(auto) {
    if constexpr (std::is_same_v<T, Dart_Handle>) {
      return static_cast<Dart_Handle>(object);
    } else {
      return (DefaultOf<T>());
    }
  };
  // Expands to one argument for each parameter, and to an empty list for a slot without
  // parameters.
  window.Call<slot>(argument(std::type_identity<Parameters>())...);
}

// Nothing fails, whatever the renderer calls on whatever element.
TEST(SlotsTest, EveryRowTakesAnyObject) {
  Window window;
  Element root(window);
  root.Width(100).Height(100).Color(0xFFFF0000);
  window.Show(root);
  window.Settle();
  const Held object(window.Call<Slot::kMountNestedScrollHeader>(window.List({})));
// The function pointer is null because Call just deduces the parameter types from it. All rows run
// in the order of the table on the same window and object, so a later slot meets what the earlier
// ones have left. The condition is a plain if, so the calls for the two excluded slots are still
// compiled.
#define SLOT(number, key, name, ...)                                                      \
  if (Slot::k##name != Slot::kRunApplication && Slot::k##name != Slot::kShutdownWindow) { \
    Call<Slot::k##name>(window, object, SlotOf<Slot::k##name>::Function(nullptr));        \
  }
#include "tarnwell/renderer/ffi_slots.inc"
  window.Settle();
  // The root was never handed to a slot, so it must still be drawn as before.
  EXPECT_EQ(0xFFFF0000, window.At(50, 50));
}

// Whatever an element does with its children, one sees and touches them.
TEST(SlotsTest, EveryElementShowsItsContent) {
  using Handle = Dart_Handle;
  struct Case {
    const char* name;
    int shown;  // of two children
    std::function<Handle(Window&, Widget&, const std::vector<Handle>&)> mount;
  };
  // The two adaptors give all cases one signature: this one passes both children as a list.
  const auto list = [](auto mount) {
    return [mount](Window& window, Widget& peer, const std::vector<Handle>& children) {
      return mount(window, peer, window.List(children));
    };
  };
  // Passes the first child alone; the second stays mounted but has no place in the element.
  const auto child = [](auto mount) {
    return [mount](Window& window, Widget& peer, const std::vector<Handle>& children) {
      return mount(window, peer, children[0]);
    };
  };
  const Case cases[] = {
      {"semantics", 1, child([](Window& window, Widget&, Handle child) {
         return window.Call<Slot::kMountSemanticsRenderObject>("label", "role", false, false,
                                                               child);
       })},
      {"hero", 1, child([](Window& window, Widget& peer, Handle child) {
         return window.Call<Slot::kMountHeroRenderObject>(&peer, HeroProps(), nullptr, child);
       })},
      {"open container", 1, child([](Window& window, Widget&, Handle child) {
         return window.Call<Slot::kMountOpenContainerRenderObject>(OpenContainerProps(), child);
       })},
      {"snapshot", 1, child([](Window& window, Widget&, Handle child) {
         return window.Call<Slot::kMountSnapshotRenderObject>(false, child);
       })},
      {"sticky section", 2, list([](Window& window, Widget&, Handle children) {
         return window.Call<Slot::kMountStickySectionRenderObject>(true, EdgeInsets(), children);
       })},
      {"list", 2, list([](Window& window, Widget& peer, Handle children) {
         return window.Call<Slot::kMountListView>(&peer, EdgeInsets(), Color(), children);
       })},
      {"scroll view", 2, list([](Window& window, Widget& peer, Handle children) {
         return window.Call<Slot::kMountScrollView>(&peer, ScrollViewProps{.scroll_y = true},
                                                    GestureRecognizers(), Dart_Null(),
                                                    ScrollViewHandlers(), children);
       })},
      {"swiper", 1, list([](Window& window, Widget& peer, Handle children) {
         return window.Call<Slot::kMountSwiperRenderObject>(
             &peer, SwiperProps(), GestureRecognizers(), SwiperHandlers(), children);
       })},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    Window window;
    Element root(window), first(window), second(window);
    first.Width(30).Height(10).Color(0xFFFF0000).Mount();
    second.Width(30).Height(20).Color(0xFF0000FF).Mount();
    root.Width(100).Height(100).Mount();
    const Held element(test.mount(window, root, {first.object, second.object}));
    window.Call<Slot::kAdoptChild>(root.object, element);
    window.Show(root);
    window.Settle();
    // The first child covers 0 to 10 from the top, so 5 lies in it.
    EXPECT_EQ(0xFFFF0000, window.At(5, 5));
    EXPECT_EQ(&first, window.Call<Slot::kHitTest>(5.0, 5.0));
    if (test.shown < 2) continue;
    // The second child follows below and covers 10 to 30, so 15 and 25 both lie in it.
    EXPECT_EQ(0xFF0000FF, window.At(5, 15));
    EXPECT_EQ(&second, window.Call<Slot::kHitTest>(5.0, 25.0));
  }
}

}  // namespace
}  // namespace host
