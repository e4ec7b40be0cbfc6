#pragma once

#include <optional>
#include <vector>

#include "framework/render/render_object.h"

namespace framework {

// Where a child is seen, in the coordinates of its parent.
struct ChildPlace {
  RenderObject* child;  // may stand in the list more than once
  TransformationMatrix matrix{};
  Point in_row{};  // where it lies in a row that moves as a whole, as a part of that matrix
  float opacity = 1;
  std::optional<ui::RRect> clip{};
  bool is_near = true;  // to what is seen; a child that isn't anywhere keeps no layer
};

// Shows its children where FindPlaces says. Composing, touches and geometry follow the same list;
// geometry takes the frontmost of several places. A movement changes places only, so nothing is
// laid out or painted for it.
class PlacedChildren : public RenderObject {
 public:
  bool KeepsLayer() const override { return true; }
  void AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen) override;
  // Its own pictures.
  void Paint(Painter& /*painter*/) override {}
  bool HitTest(HitPath& path, Point point) const override;
  void PlaceChild(TransformationMatrix& matrix, const RenderObject& child) const override;

 protected:
  PlacedChildren() : RenderObject(LayoutRole::kHost) {}

  virtual void FindPlaces(std::vector<ChildPlace>& places) const = 0;  // from back to front
  // Whether its own pictures lie under the children, not above them.
  virtual bool PaintsBehind() const { return false; }
  engine::Rect FindReach() override { return engine::Rect::Largest(); }  // wherever they are seen
  void MarkMoved() { MarkContentChanged(); }

 private:
  static void DropFarLayers(const std::vector<ChildPlace>& places);

  std::vector<ChildPlace> Places() const {
    std::vector<ChildPlace> places;
    FindPlaces(places);
    return places;
  }
};

// Those that pass by behind its box, which takes drags where it is empty, too.
class CutChildren : public PlacedChildren {
 public:
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override;
  bool ClipsTo(Rect& clip) const override;
  bool HitTest(HitPath& path, Point point) const override;
};

}  // namespace framework
