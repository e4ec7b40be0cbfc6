#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/runtime/embedder_delegate.h"

namespace tarnwell {

class Runtime;

// Worklets register their handlers by what happens and the number of whom it happens to:
// kOnScroll.Of(12) is "onScroll-12".
struct WorkletKey {
  const char* event;

  std::string Of(int64_t number) const { return std::string(event) + '-' + std::to_string(number); }
};
namespace worklet_keys {

// To an element.
inline constexpr WorkletKey kOnScrollStart{"onScrollStart"};
inline constexpr WorkletKey kOnScroll{"onScroll"};
inline constexpr WorkletKey kOnScrollEnd{"onScrollEnd"};  // of swipers, too
inline constexpr WorkletKey kComputeContentSize{"computeContentSize"};
inline constexpr WorkletKey kOnTransition{"onTransition"};
inline constexpr WorkletKey kOnSizeUpdate{"onsizeupdate"};
inline constexpr WorkletKey kOnFrame{"onFrame"};
// To a gesture handler.
inline constexpr WorkletKey kOnGestureHandlerEvent{"onGestureHandlerEvent"};
inline constexpr WorkletKey kShouldAcceptGesture{"shouldAcceptGesture"};
inline constexpr WorkletKey kShouldResponseOnMove{"shouldResponseOnMove"};
inline constexpr WorkletKey kAdjustDecelerationVelocity{"adjustDecelerationVelocity"};
// To the keyboard; the number is its status.
inline constexpr WorkletKey kOnKeyboardStatusChange{"onKeyboardStatusChange"};

}  // namespace worklet_keys

// What elements, keyboard and frames tell the worklets of a runtime and ask them. UI thread. A
// handler is found by its key; who isn't there answers as if nobody had asked.
class WorkletEvents {
 public:
  virtual bool HasHandler(const std::string& key) = 0;

  virtual void HandleGestureEvent(const std::string& key, GestureType type,
                                  const GestureEvent& event) = 0;
  virtual bool ShouldAcceptGesture(const std::string& key) = 0;
  virtual bool ShouldGestureResponse(const std::string& key,
                                     const NativeOriginalPointerEvent& event) = 0;
  virtual double AdjustDecelerationVelocity(const std::string& key, double velocity) = 0;
  virtual void NotifyUserGestureInProgressChange(const std::string& key, bool in_progress) = 0;
  virtual NativeRect HandleHeroOnFrame(const std::string& key, const NativeRect& from,
                                       const NativeRect& to, const NativeRect& current,
                                       double progress, uint8_t direction) = 0;
  virtual void HandlePageRoute(const std::string& key, uint8_t status, double progress) = 0;

  virtual void DispatchScrollViewOnScrollStartEvent(const ScrollReport& report,
                                                    const std::string& key) = 0;
  virtual void DispatchScrollViewOnScrollEvent(const ScrollReport& report,
                                               const std::string& key) = 0;
  virtual void DispatchScrollViewOnScrollEndEvent(const ScrollReport& report,
                                                  const std::string& key) = 0;
  virtual double DispatchScrollViewComputeContentSizeCallback(int32_t first, int32_t last,
                                                              const std::string& key) = 0;
  virtual void DispatchSwiperViewOnScrollEvent(bool vertical, double delta, uint8_t state,
                                               const std::string& key) = 0;
  virtual void DispatchDraggableSheetOnScrollEvent(double pixels, double size,
                                                   const std::string& key) = 0;
  virtual void DispatchOnKeyboardStatusChanged(double height, double page_bottom_padding,
                                               const std::string& key) = 0;

  virtual void SetFrameTimestamp(std::optional<double> milliseconds) = 0;

 protected:
  ~WorkletEvents() = default;
};

class WorkletUI;

// One for each runtime, shared by all that worklets hold.
struct WorkletEnvironment {
  base::WeakPtr<Runtime> runtime;
  TaskRunners task_runners;
  std::shared_ptr<Engine> engine;
  // UI thread. Both null without worklets.
  WorkletEvents* events = nullptr;
  WorkletUI* ui = nullptr;
};

}  // namespace tarnwell
