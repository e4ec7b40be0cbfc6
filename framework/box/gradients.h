#pragma once

#include <memory>
#include <vector>

#include "engine/ui/include/ui_library.h"
#include "framework/slots.h"

namespace framework {

// The gradient behind a box, as a stylesheet tells it.
class Gradient : public vm::NativeObject {
 public:
  void Visit(vm::Visitor&) const override {}
  // Fills the box, of which the canvas shows no more than the clip.
  virtual void Paint(ui::Ref<ui::Canvas> canvas, const ui::Rect& box) const = 0;
};

}  // namespace framework
