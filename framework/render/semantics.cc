#include "framework/render/render_object.h"

namespace framework {

// What an element tells to those who don't see it. No reader of screens asks here, so it only shows
// what is in it.
class RenderSemantics final : public RenderObject {
 public:
  explicit RenderSemantics(RenderObject* child) { AdoptChild(child); }
};

void DeclareSemantics(Slots& slots) {
  slots.On<Slot::kMountSemanticsRenderObject,
           [](Utf8 /*label*/, Utf8 /*role*/, bool /*hidden*/, bool /*disabled*/,
              RenderObject* child) { return std::make_unique<RenderSemantics>(child); }>();
}

}  // namespace framework
