#pragma once

#include <cmath>
#include <memory>
#include <vector>

#include "css/values/keywords.h"
#include "layout/bonode.h"
#include "tarnwell/base/geometry.h"
#include "tarnwell/base/transformation_matrix.h"
#include "tarnwell/common/length.h"
#include "tarnwell/common/transform_operations.h"
#include "tarnwell/css/style_types.h"
#include "tarnwell/widgets/geometry_listener.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell {

class PositionFixedReplacer;
// The layout node of a document's node: owns a node of the layout engine, brings the boxes that
// come out of it to the framework, and is the head of the node's chain.
class YogaNode : public WrapperWidget {
 public:
  explicit YogaNode(WidgetManager& chain);
  ~YogaNode() override;

  std::string Description() const override;
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  void OnMounted() override;
  void WillUnmount() override;

  NodePtr bo_node() const { return bo_node_; }
  const LayoutRecord& layout() const { return layout_; }
  // Whether the rows around it make room for it, if it is one.
  bool TakesPlace() const { return !layout_.is_absolute_row && layout_.display_none == 0; }
  Rect box() const { return {layout_.left, layout_.top, layout_.width, layout_.height}; }

  // --- Style ---

  void SetDisplay(const ComputedStyle& style);
  void SetOverflow(const ComputedStyle& style);
  void SetBorderWidth(const ComputedStyle& style);
  void SetZIndex(const ComputedStyle& style);
  void SetAspectRatio(const ComputedStyle& style);
  void SetPosition(const ComputedStyle& style);
  void SetVisibility(const ComputedStyle& style);
  void SetTransform(const ComputedStyle& style);
  void SetTransformOrigin();
  void SetWillChange(const ComputedStyle& style);
  void SetPointerEvents();
  void NotifyNeedsLayout() const;
  // It has come from elsewhere, and may lie too far away to be laid out.
  void BecameRow();
  void MarkAsMoved() { layout_.was_moved = true; }
  template <Way way>
  void NotePlace() {
    layout_.new_place |= way;
  }
  template <Way way>
  void NoteRoom() {
    layout_.new_room |= way;
  }
  void SetNewRoom(uint8_t ways) { layout_.new_room = ways; }
  void AwaitPaint(bool awaits) { layout_.awaits_paint = awaits; }

  // --- What elements ask for ---

  // Before it is mounted.
  void MarkWillChange() { will_change_ = true; }
  void MarkAsPart() { is_part_ = true; }  // Of the element around it, for who touches it.
  void SetListenerOption(bool option);
  // The content is measured by its widget, which belongs to the same chain.
  void SetMeasurableNode(LayoutMeasurable& measurable);
  // Words have a box of their own in that of their element, which may be larger and align them.
  void SetWords(LayoutMeasurable& words);
  void MeasureAgain();
  void MarkAsSwiperItem() { is_swiper_item_ = true; }
  bool IsSwiperItem() const { return is_swiper_item_; }

  // --- Layout: the framework's calls ---

  void CalculateLayout(float width, float height);
  void MarkDescendantsDirty() { BONodeMarkDirtyAndPropagateToDescendants(bo_node_); }
  // The size at this width, with any height; nothing of the last layout changes.
  Size CalculateDryLayout(float width) const;
  void FlushLayoutFinishedQueue(Rect in_window);
  void TriggerIntersection(const IntersectionReport& report);

  // --- Answers to the document, which knows the numbers ---

  void EnqueueLayoutFinished(uint32_t request);  // After the next layout.
  void AnswerNow(uint32_t request);
  void TakeSnapshot(uint32_t request, ImageByteFormat format);
  // After each layout that changes the box, and now if there is one.
  void SetReportsLayout(bool reports);
  void SetIntersectionListener(EdgeInsets margins, std::vector<float> thresholds,
                               bool has_listener);

  // --- Fixed boxes ---

  // Stands in this node's place while that one is shown in front of the page.
  PositionFixedReplacer& EnsurePositionFixedReplacer();
  PositionFixedReplacer* replacer() const { return replacer_.get(); }
  virtual bool IsReplacer() const { return false; }

 private:
  struct Pass;
  friend class LayoutMeasurable;

  struct Transform {
    TransformOperations operations;
    TransformationMatrix matrix;  // The framework reads it in place.
  };
  struct Intersection {
    EdgeInsets margins;
    std::vector<float> thresholds;
    bool has_listener;
  };

  static YogaNode& HostOf(NodePtr node);
  static BOLayoutSize Measure(NodePtr node, float width, MeasureMode width_mode, float height,
                              MeasureMode height_mode, float min_width, float min_height,
                              float max_width, float max_height);
  static float Baseline(NodePtr node, float width, float height);
  static void BecameDirty(NodePtr node);

  NodePtr measured_node() const { return words_ ? words_ : bo_node_; }
  void ForgetMeasurable();
  bool IsHidden() const;  // It, or something around it, isn't displayed.
  bool IsAbsoluteRow() const;
  KeywordByte<bo::AlignItems> AlignmentOfRow(bool in_column) const;
  void TellListOfPlace() const;
  bool IsLayoutRoot() const;  // The framework puts it where it stands.
  void ApplyLayout(Pass& pass);
  EdgeInsets InsetsOfContent() const;
  Size RoomOfChildren() const {
    return {layout_.width - layout_.insets.left - layout_.insets.right,
            layout_.height - layout_.insets.top - layout_.insets.bottom};
  }
  Size PaddingBox() const {  // In which absolute ones lie.
    return {
        layout_.width - BONodeLayoutGetBorderLeft(bo_node_) - BONodeLayoutGetBorderRight(bo_node_),
        layout_.height - BONodeLayoutGetBorderTop(bo_node_) -
            BONodeLayoutGetBorderBottom(bo_node_)};
  }
  bool ReadBox(Pass& pass, bool has_changed_children);
  void TellListener(std::function<void(GeometryListener&)> tell) const;
  void Answer(std::vector<uint32_t> requests, GeometryAnswer answer) const;
  LayoutMetrics metrics() const;
  void UpdateTransform();
  TransformOrigin Origin() const;
  bool OriginDependsOnBox() const;
  IntersectionOptions intersection_options() const;

  const NodePtr bo_node_;
  NodePtr words_ = nullptr;  // Of a text: the only child of that one.
  LayoutRecord layout_;
  float available_width_ = NAN, available_height_ = NAN;  // Before the first layout as a root.
  // Of the last layout, if children of its parent refer to another box.
  Size containing_;
  KeywordByte<bo::AlignItems> alignment_ = bo::AlignItems::Stretch;
  bool will_change_ = false;
  bool is_part_ = false;
  bool listener_option_ = false;
  bool is_swiper_item_ = false;

  std::unique_ptr<Transform> transform_;
  std::unique_ptr<Intersection> intersection_;
  LayoutMeasurable* measurable_ = nullptr;  // Says so when it goes.
  std::vector<uint32_t> layout_finished_;
  base::RefPtr<PositionFixedReplacer> replacer_;
};

// An empty layout node in the place of a fixed one. It is laid out as absolute, so that it is no
// item of its parent.
class PositionFixedReplacer final : public YogaNode {
 public:
  explicit PositionFixedReplacer(YogaNode& node);

  std::string Description() const override { return "PositionFixedReplacer"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  void OnMounted() override;
  bool IsReplacer() const override { return true; }
};

}  // namespace tarnwell
