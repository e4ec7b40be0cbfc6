#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "tarnwell/renderer/exports.h"

namespace tarnwell {

// The events of exports.h, with texts and lists of their own, on their way to the scripts. Targets
// are view tags.
struct OwnedTouchEvent {
  uint32_t target = 0;
  std::vector<TouchPoint> touches{}, changed_touches{};
  std::string type{};
  int64_t time_stamp = 0;
  bool bubbles = false, cancelable = false, composed = false;
};
struct OwnedMouseEvent {
  uint32_t target = 0;
  std::string type{};
  double client_x = 0, client_y = 0, screen_x = 0, screen_y = 0, page_x = 0, page_y = 0;
  int64_t time_stamp = 0;
  bool bubbles = false, cancelable = false, composed = false;
};
struct AnimationEvent {
  uint32_t target;
  std::string_view type;
  std::string name;
  double elapsed_time;
};

// What a runtime tells its scripts. Set, cleared and called on their thread.
class ScriptEvents {
 public:
  virtual void OnTouch(const OwnedTouchEvent& event) = 0;
  virtual void OnMouse(const OwnedMouseEvent& event) = 0;
  virtual void OnTimings(int32_t page_id, const std::array<double, 5>& times) = 0;
  virtual void OnNavigateBackIntercept(int32_t value) = 0;
  virtual void OnFontFace(int32_t first, int32_t second) = 0;  // As the framework tells them.
  virtual void OnTransition(const AnimationEvent& event) = 0;
  virtual void OnAnimation(const AnimationEvent& event) = 0;

 protected:
  ~ScriptEvents() = default;
};

}  // namespace tarnwell
