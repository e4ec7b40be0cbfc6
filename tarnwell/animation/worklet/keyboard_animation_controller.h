#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/animator.h"

namespace tarnwell {

struct WorkletEnvironment;

// Follows the on-screen keyboard of one window frame by frame, and tells each of its heights to the
// worklets. UI thread.
class KeyboardAnimationController : public base::RefCountedThreadSafe<KeyboardAnimationController> {
 public:
  explicit KeyboardAnimationController(std::shared_ptr<const WorkletEnvironment> environment)
      : environment_(std::move(environment)) {}

  void AttachBeginFrame(std::shared_ptr<Animator> animator);

  // Heights in points; the duration in milliseconds. Begins where the last movement has come to, if
  // there was one.
  void Move(int32_t status, double begin, double end, int32_t duration);

  // The page gives way to the keyboard by so much, says the input in focus. A movement belongs to
  // the first input that reports.
  void SetPageBottomPadding(uint32_t view_tag, double padding);

 private:
  struct Movement {
    std::string event;
    double begin, delta;
    int32_t duration;
    double progress = 0;
    std::optional<base::TimePoint> start{};
    uint32_t view_tag = 0;
    double page_bottom_padding = 0;

    double height() const { return begin + delta * progress; }
  };

  void OnFrame(base::TimePoint time);

  base::WeakPtrFactory weak_factory_;
  const std::shared_ptr<const WorkletEnvironment> environment_;
  std::shared_ptr<Animator> animator_;
  std::optional<Movement> running_, waiting_;  // The last one stays, at its end.
  base::Subscription subscription_;
};

}  // namespace tarnwell
