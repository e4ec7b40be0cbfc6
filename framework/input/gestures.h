#pragma once

#include <chrono>
#include <cmath>
#include <string>
#include <vector>

#include "framework/render/render_object.h"

namespace framework {

// The limits of a tap, for gestures as for what views do when they are tapped. Points.
constexpr float kTapSlop = 18;  // of a finger that is meant to rest
constexpr double kDoubleTapSlop = 100;
constexpr TimeDelta kDoubleTapTime = std::chrono::milliseconds(300);
inline double Distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

// What a script has attached to an element, to hear of a gesture. Its worklets are told and asked
// by the id.
struct GestureHandler {
  int32_t id;
  GestureType type;
  std::string tag;
  std::vector<std::string> simultaneous;  // tags
};
std::vector<GestureHandler> ReadHandlers(GestureRecognizers recognizers);

// Stands around what an element shows. Gestures on the element, and on what is in it, are offered
// to its handlers.
class RenderGestureDetector final : public RenderObject {
 public:
  RenderGestureDetector(GestureRecognizers recognizers, RenderObject* child);

  const std::vector<GestureHandler>& handlers() const { return handlers_; }
  void SetHandlers(GestureRecognizers recognizers) { handlers_ = ReadHandlers(recognizers); }
  bool Animate(TimePoint now) override;

 private:
  std::vector<GestureHandler> handlers_;
};

}  // namespace framework
