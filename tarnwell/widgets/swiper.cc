/*
 * Mounts a swiper and lets scripts listen to its scrolling later.
 */
#include "tarnwell/widgets/swiper.h"

namespace tarnwell {

Dart_Handle Swiper::Mount() {
  return slots().Call<Slot::kMountSwiperRenderObject>(this, props, gestures.recognizers(),
                                                      handlers_, ChildrenList());
}

void Swiper::ListenToScroll(OnSwiperScroll handler) {
  // Stored before the checks, so a later mount passes it on; an unchanged handler isn't sent.
  if (std::exchange(handlers_.scroll, handler) == handler || !IsMounted()) return;
  slots().Call<Slot::kSwiperSetScrollCallback>(object(), handler);
}

}  // namespace tarnwell
