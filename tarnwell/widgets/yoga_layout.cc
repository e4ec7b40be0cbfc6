/*
 * Runs the layout engine for a node that starts a layout of its own and carries the results to the
 * framework and to the scripts' listeners. CalculateLayout decides whether the engine has to run;
 * ApplyLayout then walks the boxes, and ReadBox copies them into layout_, whose address Mount
 * gives to the framework. Boxes to report are gathered in a Pass and posted to the script thread
 * in one task. Questions about geometry wait in layout_finished_ until FlushLayoutFinishedQueue,
 * or are answered at once by AnswerNow.
 */
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "tarnwell/renderer/exports.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

// From the boxes of the layout engine to the framework and the scripts.
namespace tarnwell {

namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

float RoundUp(float points) { return std::ceil(points * 100000) / 100000; }

}  // namespace

// What scripts are to hear of one layout.
struct YogaNode::Pass {
  std::vector<std::pair<uint32_t, Rect>> reports;  // By view tag.
};

// Of a scroll view, which isn't laid out by the engine.
bool YogaNode::IsAbsoluteRow() const {
  return chain() && parent() && parent()->ContainerOfChildren() &&
         style().non_inherited().position == bo::Position::Absolute;
}

// A scroll view stands for the column around its own rows, or for the line if it scrolls sideways.
// Where its style tells the other way, and for lists in it, which have no style, rows stretch.
KeywordByte<bo::AlignItems> YogaNode::AlignmentOfRow(bool in_column) const {
  if (parent()->type() != WidgetType::kScrollView) return bo::AlignItems::Stretch;
  const ComputedStyle& around = parent()->style();
  const bo::Display display = around.non_inherited().display;
  const bool is_flex = display == bo::Display::Flex || display == bo::Display::InlineFlex;
  const bo::FlexDirection direction = around.flexible().flex_direction;
  const bool is_column =
      direction == bo::FlexDirection::Column || direction == bo::FlexDirection::ColumnReverse;
  // A flex scroll view with direction row that is laid out in a column has is_column false and
  // in_column true, so its align_items isn't used and the rows stretch.
  if (!is_flex || is_column != in_column) return bo::AlignItems::Stretch;
  return around.flexible().align_items;
}

bool YogaNode::IsLayoutRoot() const {
  // Children of a connector are boxes in their parent's engine tree and get their layout from
  // there; other nodes start one themselves.
  return !parent() || parent()->type() != WidgetType::kYGConnector;
}

// Takes the room that the framework offers, where infinity means unbounded. The engine runs if the
// node is dirty, or if the containing size or the alignment differs from last time.
void YogaNode::CalculateLayout(float width, float height) {
  if (std::isnan(available_width_)) {
    // What is below answers from what it remembers, which knows the room that it is for.
    BONodeMarkDirty(bo_node_);
  } else if (!(width == available_width_ && height == available_height_)) {
    MarkDescendantsDirty();
  }
  available_width_ = width;
  available_height_ = height;
  const YogaNode* container = parent() ? parent()->ContainerOfChildren() : nullptr;
  layout_.is_absolute_row = IsAbsoluteRow();
  // In an item that scripts build it has the room of that.
  const bool has_own_room = std::isfinite(width) && std::isfinite(height);
  // Without a container the size stays empty. A row in the flow refers to the room that the
  // container leaves for children. An absolute one refers to the container's padding box, as in
  // CSS, unless both sides it was given are finite.
  const Size containing = !container                 ? Size()
                          : !layout_.is_absolute_row ? container->RoomOfChildren()
                          : has_own_room             ? Size{width, height}
                                                     : container->PaddingBox();
  // An unbounded height means that the rows run in a column.
  const KeywordByte alignment = container ? AlignmentOfRow(!std::isfinite(height)) : alignment_;
  // The layout engine knows which boxes refer to the container; the others stay as they are.
  const bool is_new_container = std::exchange(containing_, containing) != containing;
  const bool is_new_alignment = std::exchange(alignment_, alignment) != alignment;
  // Asked again for 320 by infinity, with nothing dirty and the same container, it stops here and
  // the last boxes stand.
  if (!BONodeIsDirty(bo_node_) && !is_new_container && !is_new_alignment) return;
  if (surroundings().window.window.expired()) return;

  const Size viewport = surroundings().window.data->metrics().viewport;
  if (container) {
    BONodeCalculateRowLayout(bo_node_, width, height, viewport.width, viewport.height,
                             containing.width, containing.height, alignment.value());
  } else {
    BONodeCalculateLayout(bo_node_, width, height, viewport.width, viewport.height);
  }

  Pass pass;
  ApplyLayout(pass);
  if (pass.reports.empty()) return;
  surroundings().task_runners.js->PostTask(
      [listener_of = surroundings().listener_of, reports = std::move(pass.reports)] {
        for (const auto& [view_tag, box] : reports) {
          if (GeometryListener* listener = listener_of(view_tag)) listener->DidLayOut(box);
        }
      });
}

// Reads the boxes that are new, those of children before those of their parents.
void YogaNode::ApplyLayout(Pass& pass) {
  // An explicit stack in place of recursion, so the depth of the tree doesn't weigh on the call
  // stack. A node's box is read once its children_left has come down to zero.
  struct Visit {
    YogaNode* node;
    size_t children_left;
    bool has_changed_children = false;
  };
  const auto visit = [](YogaNode& node) {
    // Without a new layout the walk doesn't go below, but the node's own box is still read. A node
    // with words stops here too: their box names the same node as its host, so going into it would
    // lead back here.
    const bool look_below = BONodeTakeNewLayout(node.bo_node_);
    return Visit{&node, look_below && !node.words_ ? BONodeGetChildCount(node.bo_node_) : 0};
  };
  std::vector<Visit> open{visit(*this)};
  while (true) {
    Visit& last = open.back();
    if (last.children_left > 0) {
      const NodePtr parent = last.node->bo_node_;
      const size_t index = BONodeGetChildCount(parent) - last.children_left--;
      YogaNode& child = HostOf(BONodeGetChild(parent, index));
      // push_back can move the entries of the stack and leave last dangling, hence the continue
      // right after it.
      if (!child.IsReplacer()) open.push_back(visit(child));
      continue;
    }
    const bool has_changed = last.node->ReadBox(pass, last.has_changed_children);
    open.pop_back();
    if (open.empty()) return;
    open.back().has_changed_children |= has_changed;
  }
}

// Border and padding, for what lays out its content by itself, and what a text leaves free around
// its words. The engine keeps children within them.
EdgeInsets YogaNode::InsetsOfContent() const {
  if (words_) {
    // Needs the new width and height in layout_. With a width of 100 and words 75 wide at 10,
    // there remain 15 on the right.
    const float left = RoundUp(BONodeLayoutGetLeft(words_));
    const float top = RoundUp(BONodeLayoutGetTop(words_));
    return {left, top, layout_.width - left - BONodeLayoutGetWidth(words_),
            layout_.height - top - BONodeLayoutGetHeight(words_)};
  }
  if (BONodeGetChildCount(bo_node_) > 0) return {};
  return {BONodeLayoutGetBorderLeft(bo_node_) + BONodeLayoutGetPaddingLeft(bo_node_),
          BONodeLayoutGetBorderTop(bo_node_) + BONodeLayoutGetPaddingTop(bo_node_),
          BONodeLayoutGetBorderRight(bo_node_) + BONodeLayoutGetPaddingRight(bo_node_),
          BONodeLayoutGetBorderBottom(bo_node_) + BONodeLayoutGetPaddingBottom(bo_node_)};
}

// Whether it, or anything below it, is another one.
bool YogaNode::ReadBox(Pass& pass, bool has_changed_children) {
  const Rect box{BONodeLayoutGetLeft(bo_node_), BONodeLayoutGetTop(bo_node_),
                 BONodeLayoutGetWidth(bo_node_), BONodeLayoutGetHeight(bo_node_)};
  const bool has_changed = this->box() != box;
  // layout_ is filled first, because InsetsOfContent, UpdateTransform and Origin compute from the
  // sizes in it.
  layout_.left = RoundUp(box.x);
  layout_.top = RoundUp(box.y);
  layout_.width = RoundUp(box.width);
  layout_.height = RoundUp(box.height);
  layout_.margins = {RoundUp(BONodeLayoutGetMarginLeft(bo_node_)),
                     RoundUp(BONodeLayoutGetMarginTop(bo_node_)),
                     RoundUp(BONodeLayoutGetMarginRight(bo_node_)),
                     RoundUp(BONodeLayoutGetMarginBottom(bo_node_))};
  const EdgeInsets insets = InsetsOfContent();
  const bool has_new_insets = std::exchange(layout_.insets, insets) != insets;

  if (has_changed) {
    if (transform_) {
      if (transform_->operations.BoxSizeDependencies() != 0) UpdateTransform();
    }
    if (chain() && OriginDependsOnBox()) SetTransformOrigin();
    // A layout root is left out here, as its place among the rows isn't known to the engine;
    // FlushLayoutFinishedQueue reports it.
    if (layout_.reports_layout && !IsLayoutRoot()) pass.reports.emplace_back(view_tag(), box);
  }
  if (!layout_finished_.empty() && IsMounted()) {
    slots().Call<Slot::kLayoutFinishedPending>(object());
  }
  // The result is true also when only something deeper has changed, so the news goes up node by
  // node to the one that started the pass.
  const bool looks_different = has_changed || has_new_insets || has_changed_children;
  layout_.changed = looks_different;
  if (has_changed_children && IsMounted()) {
    slots().Call<Slot::kDescendantLayoutChanged>(object());
  }
  return looks_different;
}

Size YogaNode::CalculateDryLayout(float width) const {
  if (surroundings().window.window.expired()) return {};
  const Size viewport = surroundings().window.data->metrics().viewport;
  const YogaNode* container = parent() ? parent()->ContainerOfChildren() : nullptr;
  const BOLayoutSize size =
      container
          ? BONodeCalculateDryLayoutWithContainingSize(
                bo_node_, width, kInfinity, container->RoomOfChildren().width,
                container->RoomOfChildren().height, viewport.width, viewport.height)
          : BONodeCalculateDryLayout(bo_node_, width, kInfinity, viewport.width, viewport.height);
  return {size.width, size.height};
}

// --- Answers ---

bool YogaNode::IsHidden() const {
  for (const Widget* widget = this; widget; widget = widget->parent()) {
    const bool is_node = widget->type() == WidgetType::kYogaNode;
    if (is_node && static_cast<const YogaNode*>(widget)->layout_.display_none != 0) return true;
  }
  return false;
}

void YogaNode::EnqueueLayoutFinished(uint32_t request) {
  layout_finished_.push_back(request);
  // Without a render object the request stays queued, and OnMounted brings it up again.
  if (!IsMounted()) return;
  // The answer comes with the next frame, after its layout. Nobody has asked for one if a child
  // only came and went.
  if (BONodeIsDirty(bo_node_)) NotifyNeedsLayout();
  slots().Call<Slot::kLayoutFinishedPending>(object());
}

void YogaNode::OnMounted() {
  if (!layout_finished_.empty()) slots().Call<Slot::kLayoutFinishedPending>(object());
}

void YogaNode::FlushLayoutFinishedQueue(Rect in_window) {
  GeometryAnswer answer;
  // What a scroll view holds has a layout of its own, which keeps its last boxes.
  if (!IsHidden()) {
    // The framework puts rows one behind the other.
    const Rect in_parent{layout_.left + layout_.row_left, layout_.top + layout_.row_top,
                         layout_.width, layout_.height};
    answer = {.in_window = in_window, .in_parent = in_parent, .metrics = metrics()};
  }
  // The counterpart of the report in ReadBox: for a layout root the box includes the offset of the
  // row. A hidden one reports the default box.
  if (layout_.reports_layout && IsLayoutRoot()) {
    TellListener(
        [box = answer.in_parent](GeometryListener& listener) { listener.DidPlaceRow(box); });
  }
  // The queue is emptied as it is handed over, so a request is answered once.
  if (!layout_finished_.empty()) Answer(std::exchange(layout_finished_, {}), std::move(answer));
}

void YogaNode::AnswerNow(uint32_t request) {
  GeometryAnswer answer;
  // Doesn't wait for a frame or touch the queue. An unmounted node still answers, with the default
  // values, so the request doesn't stay open.
  if (IsMounted()) {
    const NativeRect rect = slots().Call<Slot::kGetBoundingClientRect>(object());
    answer.in_window = {static_cast<float>(rect.left), static_cast<float>(rect.top),
                        static_cast<float>(rect.width), static_cast<float>(rect.height)};
  }
  Answer({request}, std::move(answer));
}

void YogaNode::TellListener(std::function<void(GeometryListener&)> tell) const {
  // Captures the tag and not the node, which may be gone when the task runs. A listener that has
  // left by then is passed over.
  surroundings().task_runners.js->PostTask(
      [listener_of = surroundings().listener_of, tag = view_tag(), tell = std::move(tell)] {
        if (GeometryListener* listener = listener_of(tag)) tell(*listener);
      });
}

void YogaNode::Answer(std::vector<uint32_t> requests, GeometryAnswer answer) const {
  TellListener(
      [requests = std::move(requests), answer = std::move(answer)](GeometryListener& listener) {
        for (const uint32_t request : requests) listener.DidAnswer(request, answer);
      });
}

LayoutMetrics YogaNode::metrics() const {
  return {BONodeLayoutGetWidth(bo_node_),
          BONodeLayoutGetHeight(bo_node_),
          BONodeLayoutGetMarginLeft(bo_node_),
          BONodeLayoutGetMarginTop(bo_node_),
          BONodeLayoutGetMarginRight(bo_node_),
          BONodeLayoutGetMarginBottom(bo_node_),
          BONodeLayoutGetPaddingLeft(bo_node_),
          BONodeLayoutGetPaddingTop(bo_node_),
          BONodeLayoutGetPaddingRight(bo_node_),
          BONodeLayoutGetPaddingBottom(bo_node_),
          BONodeLayoutGetLeft(bo_node_) + layout_.row_left,
          BONodeLayoutGetTop(bo_node_) + layout_.row_top,
          BONodeLayoutGetRight(bo_node_),
          BONodeLayoutGetBottom(bo_node_)};
}

void YogaNode::SetReportsLayout(bool reports) {
  layout_.reports_layout = reports;
  // A listener that comes after the layout would have to wait for the next change, so a clean node
  // reports its present box at once. A layout root asks the framework first, as its place among
  // the rows comes from there.
  if (!reports || !IsMounted() || BONodeIsDirty(bo_node_)) return;
  if (IsLayoutRoot()) return slots().Call<Slot::kLayoutFinishedPending>(object());
  TellListener([box = box()](GeometryListener& listener) { listener.DidLayOut(box); });
}

void YogaNode::SetIntersectionListener(EdgeInsets margins, std::vector<float> thresholds,
                                       bool has_listener) {
  intersection_ = std::make_unique<Intersection>(margins, std::move(thresholds), has_listener);
  if (IsMounted()) {
    slots().Call<Slot::kSetIntersectionListener>(object(), intersection_options());
  }
}

IntersectionOptions YogaNode::intersection_options() const {
  if (!intersection_) return {};
  return {.has_listener = intersection_->has_listener,
          .thresholds = intersection_->thresholds,
          .root_margin = intersection_->margins};
}

void YogaNode::TriggerIntersection(const IntersectionReport& report) {
  TellListener([report](GeometryListener& listener) { listener.DidIntersect(report); });
}

void YogaNode::TakeSnapshot(uint32_t request, ImageByteFormat format) {
  if (!IsMounted()) return Answer({request}, {});  // There is none.
  // The reference keeps the node alive until the bytes are there.
  auto* completion = new ByteCompletion([self = base::RefPtr(this), request](auto bytes) {
    self->Answer({request}, {.snapshot = std::move(bytes)});
  });
  // The completion crosses as a bare pointer, and the callback owns it: it copies the bytes out of
  // the span, runs the completion and deletes it. So it must be called exactly once.
  slots().Call<Slot::kSnapshotYogaNode>(
      object(), format, completion, +[](ByteCompletion* completion, ByteSpan bytes) {
        (*completion)({bytes.begin(), bytes.end()});
        delete completion;
      });
}

}  // namespace tarnwell
