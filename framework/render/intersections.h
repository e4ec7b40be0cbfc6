#pragma once

#include <memory>
#include <vector>

#include "framework/slots.h"

namespace framework {

class RenderLayoutNode;

// What a script wants to know of a node: when its visible part passes one of some shares.
struct Observation {
  explicit Observation(const IntersectionOptions& options);

  std::vector<float> thresholds;  // rising
  EdgeInsets margin;              // around the window, and scroll views in it
  // As told last.
  bool was_told = false;
  size_t passed = 0;
};

// The nodes of a window that are observed.
class Intersections {
 public:
  void Visit(vm::Visitor& visitor) const;
  void Add(RenderLayoutNode& node);
  // Tells the first time, and whenever something worth telling has changed.
  void Report(Size window);

 private:
  std::vector<RenderLayoutNode*> nodes_;
};

}  // namespace framework
