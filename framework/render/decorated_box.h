#pragma once

#include "framework/render/render_object.h"

namespace framework {

// The box of an element: its colour and what lies on it.
class RenderDecoratedBox final : public RenderObject {
 public:
  RenderDecoratedBox(Peer peer, const BoxDecoration& decoration, RenderObject* child);

  void Paint(Painter& painter) override;

  void SetColor(Color color);

 private:
  const Peer peer_;
  BoxDecoration decoration_;
};

}  // namespace framework
