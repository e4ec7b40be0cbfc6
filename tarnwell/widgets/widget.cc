/*
 * Links widgets into a tree, mounts each as a Dart object and passes later edits of its children
 * on to the framework. Mounting runs from the innermost widgets outwards, because a parent's mount
 * can take its children's objects. From then on told_in records under which parent the framework
 * has a widget, and TellRemoved and TellChildren work from that mark. Unmounting gives up the
 * persistent handle but leaves a reference that is returned after the Dart collector has freed the
 * object.
 */
#include "tarnwell/widgets/widget.h"

#include <utility>
#include <vector>

#include "tarnwell/base/delete_on.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

Widget::Widget(WidgetManager& chain, WidgetType type)
    : surroundings_(chain.surroundings()),
      chain_(&chain),
      view_tag_(chain.view_tag()),
      type_(type) {}

Widget::~Widget() {
  // The links went with the node, except where a widget was never part of a chain.
  if (chain_) LeaveChain();
}

void Widget::Release() const {
  if (DropRef()) base::DeleteOn(surroundings_->task_runners.ui, this);
}

const ComputedStyle& Widget::style() const {
  TARNWELL_CHECK(chain_);
  return *chain_->shown_style();
}

ObjectOrNull Widget::object() const {
  return handle_ ? Dart_HandleFromPersistent_DL(handle_) : Dart_Null_DL();
}

// Only the tag and the lookup travel to the script thread, not the widget, which may have ended by
// then. The task is dropped if the lookup gives null.
void Widget::PostToShadowNode(std::function<void(ShadowNode&)> task) const {
  surroundings_->task_runners.js->PostTask(
      [node_of = surroundings_->node_of, tag = view_tag_, task = std::move(task)] {
        if (ShadowNode* node = node_of(tag)) task(*node);
      });
}

// --- Place ---

void Widget::InsertBefore(Widget& child, Widget* before) {
  // A sibling under another parent counts as none, so the child goes to the end and not into a
  // foreign list.
  if (before && before->parent_ != this) before = nullptr;
  child.parent_ = this;
  child.previous_sibling_ = before ? before->previous_sibling_ : last_child_;
  child.next_sibling_ = before;
  (child.previous_sibling_ ? child.previous_sibling_->next_sibling_ : first_child_) = &child;
  (before ? before->previous_sibling_ : last_child_) = &child;
  ++child_count_;
}

void Widget::RemoveChild(Widget& child) {
  if (child.parent_ != this) return;
  (child.previous_sibling_ ? child.previous_sibling_->next_sibling_ : first_child_) =
      child.next_sibling_;
  (child.next_sibling_ ? child.next_sibling_->previous_sibling_ : last_child_) =
      child.previous_sibling_;
  child.parent_ = child.previous_sibling_ = child.next_sibling_ = nullptr;
  --child_count_;
}

void Widget::LeaveChain() {
  // The qualified calls bypass overrides and change only the links, which also suits the
  // destructor, where the derived part is gone already.
  if (parent_) parent_->Widget::RemoveChild(*this);
  while (first_child_) {
    if (first_child_->told_in == this) first_child_->told_in = nullptr;
    Widget::RemoveChild(*first_child_);
  }
  told_in = nullptr;
  chain_ = nullptr;
}

// --- Render objects ---

void Widget::MountSubtree() {
  // A walk without recursion. If A has the children B and C, and B has D, then innermost goes from
  // A down to D, and the order is D, B, C, A. It ends when it is back at the widget it started
  // from.
  Widget* widget = this;
  // What is mounted has told its children already; the batch looks after the new ones among them.
  const auto innermost = [](Widget* top) {
    while (!top->IsMounted() && !top->MountsChildrenLater() && top->first_child_) {
      top = top->first_child_;
    }
    return top;
  };
  for (widget = innermost(widget);;) {
    if (!widget->IsMounted()) widget->PerformMount();
    if (widget == this) return;
    widget = widget->next_sibling_ ? innermost(widget->next_sibling_) : widget->parent_;
  }
}

void Widget::PerformMount() {
  const Dart_Handle object = Mount();
  if (!object || Dart_IsNull_DL(object)) return;
  if (Dart_IsError_DL(object)) {
    TARNWELL_LOG(kError) << Description() << " can't be mounted: " << Dart_GetError_DL(object);
    return;
  }
  // Set before the two hooks, which may ask for IsMounted() or object().
  handle_ = Dart_NewPersistentHandle_DL(object);
  DidHandOverChildren();
  OnMounted();
}

void Widget::Unmount() {
  if (!handle_) return;
  WillUnmount();
  // The framework may show the object for a while, and calls the widget for it.
  Ref();
  const auto finalize = [](void*, void* peer) {
    static_cast<const Widget*>(peer)->ReleaseAfterCollection();
  };
  if (!Dart_NewFinalizableHandle_DL(object(), this, static_cast<intptr_t>(GetAllocationSize()),
                                    finalize)) {
    // No finalizer will run, so the reference taken for it is returned here.
    Release();
  }
  // Deleted only now, since object() above reads the handle. It is null before FinalizeHandle
  // runs, while WillUnmount still had the object.
  Dart_DeletePersistentHandle_DL(std::exchange(handle_, nullptr));
  FinalizeHandle();
}

struct WidgetSurroundings::FreedWidgets {
  ~FreedWidgets() {
    for (const Widget* widget : widgets) widget->Release();
  }
  std::vector<const Widget*> widgets;
};

// Its end may call the machine, which is still collecting. A page has thousands of widgets, but
// frames want to come in between.
void Widget::ReleaseAfterCollection() const {
  // If 2500 widgets are freed before the UI thread gets a turn, they make three lists, of 1000,
  // 1000 and 500, each with its own task.
  constexpr size_t kMostTogether = 1000;
  const auto waiting = surroundings_->freed_widgets.lock();
  if (waiting && waiting->widgets.size() < kMostTogether) return waiting->widgets.push_back(this);
  auto freed = std::make_shared<WidgetSurroundings::FreedWidgets>();
  freed->widgets.push_back(this);
  // Held weakly: the task owns the list, so once that is destroyed the next freed widget starts a
  // new one.
  surroundings_->freed_widgets = freed;
  // If the thread has ended, this one goes with the task.
  const base::RefPtr<base::TaskRunner> runner = surroundings_->task_runners.ui;
  runner->PostTask([freed = std::move(freed)] {});
}

// --- Wrappers ---

ObjectOrNull WrapperWidget::FirstChildObject() const {
  return first_child() ? first_child()->object() : Dart_Null_DL();
}

void WrapperWidget::DidHandOverChildren() {
  for (Widget* child = first_child(); child; child = child->next_sibling()) {
    child->told_in = child == first_child() && child->IsMounted() ? this : nullptr;
  }
}

void WrapperWidget::TellChildren() {
  Widget* child = first_child();
  new_children = 0;
  // The batch calls no TellRemoved for a relinked parent, so a wrapper that has ended up empty
  // must report that itself.
  if (was_relinked && !child) slots().Call<Slot::kAdoptChild>(object(), Dart_Null_DL());
  if (!child || !child->IsMounted() || child->told_in == this) return;
  slots().Call<Slot::kAdoptChild>(object(), child->object());
  DidHandOverChildren();
}

void WrapperWidget::TellRemoved(Widget& child) {
  child.told_in = nullptr;
  if (IsMounted()) slots().Call<Slot::kAdoptChild>(object(), Dart_Null_DL());
}

// --- Containers ---

List ContainerWidget::ChildrenList() const {
  std::vector<Dart_GenericHandle> children;
  children.reserve(static_cast<size_t>(child_count()));
  for (Widget* child = first_child(); child; child = child->next_sibling()) {
    if (child->IsMounted() && Shows(*child)) {
      children.push_back({kDartGenericPersistent, child->persistent_handle()});
    }
  }
  return Dart_NewGrowableListOfGenericHandles_DL(children.data(),
                                                 static_cast<intptr_t>(children.size()));
}

void ContainerWidget::DidHandOverChildren() {
  told_children_ = 0;
  new_children = 0;
  for (Widget* child = first_child(); child; child = child->next_sibling()) {
    if (!child->IsMounted() || !Shows(*child)) continue;
    child->told_in = this;
    ++told_children_;
  }
}

void ContainerWidget::TellChildren() {
  const ChildSlots& slots = child_slots();
  // With 3 children told and 2 new ones, each new one gets its own call; with 1 told and 2 new,
  // the whole list is sent once.
  if (was_relinked || (new_children > 1 && new_children > told_children_)) {
    slots.update(*this, ChildrenList());
    return DidHandOverChildren();
  }
  // From the end, so that what a new one stands before is there already.
  Widget* behind = nullptr;
  // For A, N, B with only N new, B becomes behind and N is inserted before it. A new last child
  // finds behind null and is appended.
  for (Widget* child = last_child(); child && new_children > 0; child = child->previous_sibling()) {
    if (!child->IsMounted() || !Shows(*child)) continue;
    if (child->told_in != this) {
      if (behind) {
        slots.insert(*this, child->object(), behind->object());
      } else {
        slots.append(*this, child->object());
      }
      child->told_in = this;
      ++told_children_;
      --new_children;
    }
    behind = child;
  }
  new_children = 0;
}

// The child's told_in must be this widget, or the count goes wrong.
void ContainerWidget::TellRemoved(Widget& child) {
  child.told_in = nullptr;
  --told_children_;
  if (IsMounted() && child.IsMounted()) child_slots().remove(*this, child.object());
}

// --- Measured widgets ---

LayoutMeasurable::~LayoutMeasurable() {
  if (layout_node_) layout_node_->ForgetMeasurable();
}

void LayoutMeasurable::MarkDirty() const {
  if (layout_node_) layout_node_->MeasureAgain();
}

}  // namespace tarnwell
