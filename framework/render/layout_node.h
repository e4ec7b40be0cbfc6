#pragma once

#include <memory>
#include <vector>

#include "framework/render/intersections.h"
#include "framework/render/motions.h"
#include "framework/render/neighbours.h"
#include "framework/render/render_object.h"

namespace framework {

class RenderLayoutNode;

// What holds the layout nodes of an element's children. The layout engine places them.
class RenderConnector final : public RenderObject {
 public:
  RenderConnector(bool has_z_index, const Children& children);

  void Layout(Size size) override { SetSize(size); }
  void Paint(Painter& painter) override;
  bool HitTest(HitPath& path, Point point) const override;

  void SetHasZIndex(bool has_z_index);

 protected:
  engine::Rect FindReach() override;
  void ForgetReachOf(const RenderObject& child) override { order_.ForgetReachOf(child); }
  void ChildrenChanged() override;

 private:
  // Most connectors hold a single node, which needs no place in a list.
  bool HasOrder() const { return first_child() != last_child(); }
  Neighbours& InOrder() const;

  bool has_z_index_;
  mutable Neighbours order_;  // empty until somebody asks
};

// The box of an element, as the layout engine has computed it. It paints its first child, the chain
// of wrappers at whose end lies what the element shows. A layout node whose parent is no connector
// is a layout root: the container around it has its boxes computed.
class RenderLayoutNode : public RenderObject {
 public:
  RenderLayoutNode(Peer peer, const LayoutNodeState& state, RenderObject* content,
                   RenderObject* first_child);

  void Visit(vm::Visitor& visitor) const override;

  Peer peer() const { return peer_; }
  Peer target() const override { return is_part_ ? nullptr : peer_; }
  const LayoutRecord& layout() const { return *layout_; }
  bool listener_option() const { return listener_option_; }
  float z_index() const { return layout_->z_index; }
  // The boxes that the layout engine has placed in it; none if it shows something itself.
  Children Boxes() const {
    return dynamic_cast<const RenderConnector*>(content_) ? content_->children() : Children();
  }
  // It only takes room.
  bool IsEmpty() const {
    return dynamic_cast<const RenderConnector*>(first_child()) && !content_->first_child();
  }

  // The room that it takes before and behind it, as a row.
  float Margins(bool horizontal) const {
    const EdgeInsets& margins = layout_->margins;
    return horizontal ? margins.left + margins.right : margins.top + margins.bottom;
  }

  // As a layout root: in this room, or as a row of a column. The answer contains the margins.
  void Layout(Size size) override;
  float LayoutPart(const VisiblePart& part) override;
  void PutAt(Point start) override;
  bool StandsApart() const override { return stands_apart_; }
  bool TakesPlace() const override { return !stands_apart_ && !is_hidden_; }

  bool IsGone() const override { return is_gone_; }
  void Attached() override;
  bool Animate(TimePoint now) override;
  bool KeepsLayer() const override { return will_change_ || matrix_; }
  int PushLayer(ui::Ref<ui::SceneBuilder> scene) const override;
  void Paint(Painter& painter) override;
  void ToParent(TransformationMatrix& matrix) const override;
  bool HitTest(HitPath& path, Point point) const override;

  void SetMatrix(const double* matrix);
  void TransformChanged();
  Motion* motion() const { return motion_.get(); }  // null at rest
  // Since the last frame in which it was painted.
  bool has_new_content() const { return content_changed_; }
  void SetOrigin(TransformOrigin origin);
  void SetPointerEvents(PointerEvents mode) { pointer_events_ = mode; }
  void SetListenerOption(bool option);
  void SetVisible(bool visible);
  void DescendantLayoutChanged();
  void StyleChanged();  // and its box with it
  NativeRect BoundingClientRect();
  // Somebody waits for its box: as soon as it is part of a frame.
  void LayoutFinishedPending();
  void ReportBox();
  void SetIntersectionListener(const IntersectionOptions& options);
  Observation* observation() const { return observation_.get(); }

 private:
  // Takes over the boxes that the last pass has changed.
  void ReadBoxes();
  void ReadSize();
  void ReadWhetherItTakesPlace();
  bool Covers(Point point) const;
  void TellSeen() const;
  TransformationMatrix MatrixAroundOrigin() const;
  Point PlaceInParent() const;

  const Peer peer_;
  LayoutRecord* const layout_;
  const double* matrix_;
  RenderObject* const content_;  // a connector, or what the element itself shows
  TransformOrigin origin_;
  PointerEvents pointer_events_;
  const bool will_change_;
  const bool is_part_;
  bool listener_option_;
  std::unique_ptr<Observation> observation_;
  std::unique_ptr<Motion> motion_;
  tarnwell::EdgeInsets insets_;  // that the content has been laid out with
  // Kept, for lists ask until they hear that the element has gone.
  bool stands_apart_ = false, is_hidden_ = false;
  bool was_read_ = false;
  bool has_to_report_ = false;
  bool is_gone_ = true;  // not displayed, or never laid out
};

// Whether it and all around it are, up to an object below which nobody looks further. Pages that
// are covered count: their elements keep their boxes.
bool IsDisplayed(const RenderObject& object, const RenderObject* below = nullptr);

}  // namespace framework
