#include "tarnwell/widgets/swiper.h"

namespace tarnwell {

Dart_Handle Swiper::Mount() {
  return context().slots.Call<Slot::kMountSwiperRenderObject>(this, props, gestures.recognizers(),
                                                              handlers_, ChildrenList());
}

void Swiper::ListenToScroll(OnSwiperScroll handler) {
  if (std::exchange(handlers_.scroll, handler) == handler || !IsMounted()) return;
  context().slots.Call<Slot::kSwiperSetScrollCallback>(object(), handler);
}

}  // namespace tarnwell
