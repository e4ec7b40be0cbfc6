#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/css/feature_flags.h"
#include "tarnwell/renderer/ffi_table.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/embedder_delegate.h"

enum class MeasureMode : int32_t;  // layout/bonode.h

// Widgets: what the document shows, on the UI thread. Each node has a chain of them (see
// widget_manager.h), from its layout node inwards, and each widget stands for one render object of
// the framework.
//
//   class Fader : public WrapperWidget {
//    public:
//     explicit Fader(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kOpacity) {}
//     std::string Description() const override { return "Fader"; }
//     size_t GetAllocationSize() const override { return sizeof(*this); }
//     Dart_Handle Mount() override {
//       return slots().Call<Slot::kMountOpacity>(FirstChildObject(), 0.5);
//     }
//   };
//
// Everything here happens on the UI thread with the window's isolate entered and a scope open, but
// references may be dropped on any thread.
namespace tarnwell {

class ComputedStyle;
class GeometryListener;
class Runtime;
class ShadowNode;
class Widget;
class WidgetManager;
class YogaNode;

// What scripts can set of an element: the document's table for the values of its widget.
template <typename Props>
struct Attribute;

// The numbers reach the framework.
enum class WidgetType : uint8_t {
  kYogaNode = 1,
  kSemantics = 2,
  kYGConnector = 3,
  kText = 4,
  kTextSpan = 5,
  kWidgetSpan = 6,
  kInput = 7,
  kDecoratedBox = 8,
  kOpacity = 9,
  kFilter = 10,
  kBackdropFilter = 11,
  kClipRRect = 12,
  kScrollView = 13,
  kSwiper = 14,
  kTexture = 15,
  kGestureDetector = 16,
  kHero = 17,
  kImage = 18,
  kStickySection = 19,
  kStickyHeader = 20,
  kListView = 21,
  kGridView = 22,
  kListBuilder = 23,
  kListBuilderItem = 24,
  kGridBuilder = 25,
  kGridBuilderItem = 26,
  kPickerViewColumn = 27,
  kSnapshot = 28,
  kDraggableSheet = 29,
  kNestedScrollHeader = 30,
  kNestedScrollBody = 31,
  kOpenContainer = 32,
};

// What all widgets of a document share.
struct WidgetSurroundings {
  FfiTable& slots;
  const WindowRef window;
  const TaskRunners task_runners;
  const base::WeakPtr<Runtime> runtime{};  // For images.

  // The way back to the document, on the thread of its scripts. Null for a node that has gone.
  ShadowNode* (*const node_of)(uint32_t view_tag) = [](uint32_t) -> ShadowNode* { return nullptr; };
  GeometryListener* (*const listener_of)(uint32_t view_tag) = [](uint32_t) -> GeometryListener* {
    return nullptr;
  };

  // For styles that are made on the UI thread: as of the document's last update.
  float root_font_size = 16;
  FeatureFlags feature_flags{};

  // Nothing changes any more, though it may be shown for a while. UI thread.
  bool has_ended = false;
  std::vector<WidgetManager*> chains{};  // The open ones. UI thread.
  // Chains that nobody holds any more, on their way to the UI thread in one task.
  struct DroppedChains;
  std::mutex mutex{};
  std::weak_ptr<DroppedChains> dropped_chains{};
  // The same for widgets whose render objects the last collection has freed. UI thread.
  struct FreedWidgets;
  std::weak_ptr<FreedWidgets> freed_widgets{};
};

class Widget : public base::RefCountedThreadSafe<Widget> {
 public:
  virtual ~Widget();
  void Release() const;  // Ends it on the UI thread.

  const WidgetSurroundings& surroundings() const { return *surroundings_; }
  FfiTable& slots() const { return surroundings_->slots; }  // The framework's functions.
  WidgetType type() const { return type_; }
  uint32_t view_tag() const { return view_tag_; }
  // Null once the node has gone; the framework may go on showing the widget for a while.
  WidgetManager* chain() const { return chain_; }
  // Of the node, as it is shown. Not after the node has gone.
  const ComputedStyle& style() const;

  bool IsMounted() const { return handle_ != nullptr; }
  // Its render object, in a local handle; null (the framework's) if it isn't mounted.
  ObjectOrNull object() const;
  Dart_PersistentHandle persistent_handle() const { return handle_; }

  // --- What each class says of itself ---

  virtual std::string Description() const { return "Widget"; }
  virtual size_t GetAllocationSize() const { return sizeof(*this); }  // For the collector.
  // Makes the render object by one slot call. Null: it stays unmounted and is tried again later.
  virtual Dart_Handle Mount() = 0;
  virtual void OnMounted() {}
  virtual void WillUnmount() {}
  virtual void FinalizeHandle() {}
  // Only the element's own widget is asked. True: nobody else gets the property.
  virtual bool ApplyStyleProperty(CSSPropertyID /*id*/, const ComputedStyle& /*style*/) {
    return false;
  }

  // --- Place: the links own nothing ---

  Widget* parent() const { return parent_; }
  Widget* first_child() const { return first_child_; }
  Widget* last_child() const { return last_child_; }
  Widget* next_sibling() const { return next_sibling_; }
  Widget* previous_sibling() const { return previous_sibling_; }
  int32_t child_count() const { return child_count_; }

  // The child must have no parent. `before` null, or no child of this widget: at the end.
  virtual void InsertBefore(Widget& child, Widget* before);
  // A stranger is ignored.
  virtual void RemoveChild(Widget& child);

  // --- For the batch ---

  // Mounts what isn't mounted, children before their parents.
  void MountSubtree();
  void PerformMount();
  // The render object stays as long as the framework uses it, and keeps the widget.
  void Unmount();
  // The node has gone.
  void LeaveChain();

  // Its mount has handed over its children.
  virtual void DidHandOverChildren() {}
  // After edits of the children of a mounted widget. Here: they are mounted, but not shown.
  virtual void TellChildren() {}
  // Forgets a child that the framework still has here.
  virtual void TellRemoved(Widget& /*child*/) {}
  // Later ones than the rest of the subtree.
  virtual bool MountsChildrenLater() const { return false; }
  // Whether it shows all of its children.
  virtual bool IsContainerWidget() const { return false; }
  // Whether the framework ever hears of the child.
  virtual bool Shows(const Widget& /*child*/) const { return true; }
  // A child that is laid out by itself has become dirty.
  virtual void ChildBecameDirty(const Widget& /*child*/) {}
  // What percentages in the styles of the children refer to, if they are laid out by themselves.
  virtual const YogaNode* ContainerOfChildren() const { return nullptr; }

  // The way back, for events and answers: runs on the scripts' thread if the element lives. Include
  // the header of `Node`.
  template <class Node>
  void PostToNode(std::function<void(Node&)> task) const {
    PostToShadowNode([task = std::move(task)](auto& node) {
      if (auto* element = dynamic_cast<Node*>(&node)) task(*element);
    });
  }

  // In whose render object the framework has this one; null for parts of a chain.
  Widget* told_in = nullptr;
  // Marks of one batch.
  bool has_moved = false;
  bool was_touched = false;
  bool was_relinked = false;  // All of its children may have changed.
  int32_t new_children = 0;   // That are to be told.

 protected:
  Widget(WidgetManager& chain, WidgetType type);

 private:
  void PostToShadowNode(std::function<void(ShadowNode&)> task) const;
  void ReleaseAfterCollection() const;

  const std::shared_ptr<WidgetSurroundings> surroundings_;
  WidgetManager* chain_;
  Dart_PersistentHandle handle_ = nullptr;
  const uint32_t view_tag_;
  const WidgetType type_;

  int32_t child_count_ = 0;
  Widget* parent_ = nullptr;
  Widget* first_child_ = nullptr;
  Widget* last_child_ = nullptr;
  Widget* next_sibling_ = nullptr;
  Widget* previous_sibling_ = nullptr;
};

// Has one child, or shows the first one: its mount passes it.
class WrapperWidget : public Widget {
 public:
  void DidHandOverChildren() override;
  void TellChildren() override;
  void TellRemoved(Widget& child) override;

 protected:
  using Widget::Widget;
  ObjectOrNull FirstChildObject() const;
};

struct ChildSlots {
  void (*append)(const Widget& parent, Object child);
  void (*insert)(const Widget& parent, Object child, Object before);
  void (*remove)(const Widget& parent, Object child);
  void (*update)(const Widget& parent, List children);
};

constexpr Slot Behind(Slot slot, int steps) {
  return static_cast<Slot>(static_cast<int>(slot) + steps);
}

// The four rows of CHILDREN follow each other: kChildSlots<Slot::kSwiperAppendChild>.
template <Slot append>
inline constexpr ChildSlots kChildSlots{
    [](const Widget& parent, Object child) { parent.slots().Call<append>(parent.object(), child); },
    [](const Widget& parent, Object child, Object before) {
      parent.slots().Call<Behind(append, 1)>(parent.object(), child, before);
    },
    [](const Widget& parent, Object child) {
      parent.slots().Call<Behind(append, 2)>(parent.object(), child);
    },
    [](const Widget& parent, List children) {
      parent.slots().Call<Behind(append, 3)>(parent.object(), children);
    }};

// Shows all of its children and tells the framework of each edit.
class ContainerWidget : public Widget {
 public:
  bool IsContainerWidget() const override { return true; }
  void DidHandOverChildren() override;
  void TellChildren() override;
  void TellRemoved(Widget& child) override;

 protected:
  using Widget::Widget;
  virtual const ChildSlots& child_slots() const = 0;
  // The mounted ones that it shows, as a growable list, for its mount.
  List ChildrenList() const;

 private:
  int32_t told_children_ = 0;
};

// A widget that knows its own size, as a text does: the second base of its class. Its maker hands
// it to YogaNode::SetMeasurableNode.
class LayoutMeasurable {
 public:
  LayoutMeasurable() = default;
  LayoutMeasurable(const LayoutMeasurable&) = delete;
  LayoutMeasurable& operator=(const LayoutMeasurable&) = delete;
  virtual ~LayoutMeasurable();

  // Whole numbers; text widths rounded up. What isn't constrained is 0 at least and infinite at
  // most.
  virtual Size MeasureContent(Size min, Size available, MeasureMode width_mode,
                              MeasureMode height_mode, Size max) = 0;
  virtual float GetDistanceToBaseline(float /*width*/, float /*height*/) { return 0; }
  virtual ConstraintsType GetConstraintsType() const { return ConstraintsType::kBox; }

  // Null once that one has gone.
  YogaNode* layout_node() const { return layout_node_; }
  // It would answer another size now.
  void MarkDirty() const;

 private:
  friend class YogaNode;
  YogaNode* layout_node_ = nullptr;
};

}  // namespace tarnwell
