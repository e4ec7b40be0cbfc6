#pragma once

#include <cstdint>
#include <map>
#include <set>

#include "tarnwell/animation/css/css_animations.h"
#include "tarnwell/animation/css/sync_style_command.h"
#include "tarnwell/base/callback_list.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/embedder_delegate.h"

namespace tarnwell {

class Runtime;

// Moves the elements of one document, frame by frame, on the UI thread and in the window's isolate:
// a busy script stops nothing. It knows the elements on which something runs, and asks for frames
// only as long as one of them moves. What is out of sight takes part in few.
class CSSAnimationController : public base::RefCountedThreadSafe<CSSAnimationController> {
 public:
  CSSAnimationController(base::WeakPtr<Runtime> runtime, WindowRef window, TaskRunners runners);
  ~CSSAnimationController();
  // Any thread may hold one; it ends on the UI thread.
  void Release() const;

  // Shows the node's style, whether it moves or not.
  void AddAnimation(base::RefPtr<const StyleShadowNode> node);
  // The node leaves: its own style is back.
  void RemoveAnimation(uint32_t view_tag);

 private:
  struct Element {
    base::RefPtr<const StyleShadowNode> node{};
    CSSAnimations animations{};
    bool is_told_moved = false;  // The document has heard of another look than its own.
    int unseen_frames = 0;       // Since it was painted.
    base::TimePoint due{};       // Until then it rests, unless somebody sees it.
  };
  class Events;

  void OnFrame(base::TimePoint now);
  void Show(Element& element);
  static bool IsSeen(const Element& element);
  // Until its next frame, if nobody has seen it for a while.
  static base::TimeDelta RestTime(const Element& element);
  void AskForFrames(base::TimeDelta rest);  // The next one comes after this time at the latest.

  const base::WeakPtr<Runtime> runtime_;
  const WindowRef window_;
  const TaskRunners runners_;
  SyncStyleCommandController sync_;
  std::map<uint32_t, Element> elements_;  // By view tag.
  std::set<uint32_t> moving_;
  base::Subscription frames_;
  bool has_frames_ = false;
  int frame_count_ = 0;
  base::WeakPtrFactory weak_factory_;
};

}  // namespace tarnwell
