#pragma once

#include <cstdint>
#include <set>

#include "tarnwell/base/latest_news.h"
#include "tarnwell/renderer/ffi_types.h"

namespace tarnwell {

struct MouseEvent;
struct OwnedMouseEvent;
struct OwnedTouchEvent;
struct RuntimeHandle;
struct TouchEvent;

// What the scripts hear of the fingers and the mouse in a window. Who listens more slowly than they
// move hears where they are by now.
class PointerNews {
 public:
  // They hear nothing of touches while pages come and go, and of each touch all or nothing: one
  // that ends meanwhile is cancelled.
  void Tell(const RuntimeHandle* runtime, const TouchEvent& event, bool is_animating);
  void Tell(const RuntimeHandle* runtime, const MouseEvent& event);

 private:
  Utf8 TypeForScripts(const TouchEvent& event, bool is_animating);

  base::LatestNews<OwnedTouchEvent> touches_;
  base::LatestNews<OwnedMouseEvent> mouse_moves_;
  std::set<int64_t> unheard_;  // Fingers that went down while pages came or went.
};

}  // namespace tarnwell
