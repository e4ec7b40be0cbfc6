#pragma once

#include <optional>
#include <vector>

#include "framework/render/alarm.h"
#include "framework/render/render_object.h"

namespace framework {

class RenderLayoutNode;

// How a node moves whose matrix changes again and again.
struct Motion {
  Alarm ends;                       // unless the matrix changes once more
  bool is_listed = false;           // in the window's motions: this is more than one change
  std::optional<bool> holds_glass;  // unknown when its content has changed
  bool glides = false;              // it may lie between pixels
};

// The nodes of a window that move. At rest a node lies on whole pixels, and all in it is sharp. On
// its way that would be a row of little jumps, so it glides wherever nothing else looks worse for
// it.
class Motions {
 public:
  void Visit(vm::Visitor& visitor) const;
  void Add(RenderLayoutNode& node) { nodes_.push_back(&node); }
  void Remove(RenderLayoutNode& node) { std::erase(nodes_, &node); }
  // Before a frame is painted.
  void ChooseWhoGlides(Size window);

 private:
  std::vector<RenderLayoutNode*> nodes_;
};

}  // namespace framework
