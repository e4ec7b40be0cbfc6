#pragma once

#include "layout/bonode.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// An element that is as large as the one in it. The layout engine knows it as a leaf, which answers
// with the size of its first child; whenever something in that changes, the leaf is measured anew.
class SizedByChild : public WrapperWidget, public LayoutMeasurable {
 public:
  Size MeasureContent(Size /*min*/, Size available, MeasureMode, MeasureMode, Size) override {
    const YogaNode* child = ChildNode();
    return child ? child->CalculateDryLayout(available.width) : Size();
  }

 protected:
  using WrapperWidget::WrapperWidget;

  // For its mount. The child may move elsewhere and outlive this.
  void FollowChild() {
    YogaNode* child = ChildNode();
    if (!child) return;
    child->SetDirtyListener([weak = weak_factory_.GetWeakPtr(this), child] {
      const auto self = weak.Lock();
      if (self && child->parent() == self.get()) self->MarkDirty();
    });
  }
  void MarkDirty() const {
    if (!layout_node()) return;
    BONodeMarkDirty(layout_node()->bo_node());
    layout_node()->NotifyNeedsLayout();
  }

 private:
  YogaNode* ChildNode() const {
    Widget* child = first_child();
    return child && child->type() == WidgetType::kYogaNode ? static_cast<YogaNode*>(child)
                                                           : nullptr;
  }

  base::WeakPtrFactory weak_factory_;
};

// The maker of such a widget: it measures the element's own layout node.
template <class W, class Props>
WidgetMaker MakeSizedByChild(Props props) {
  return [props = std::move(props)](WidgetManager& chain) {
    const auto widget = base::MakeRefCounted<W>(chain, props);
    chain.Set(WidgetIdentifier::kConcreteWidget, widget);
    chain.layout_node()->SetMeasurableNode(*widget, false);
  };
}

}  // namespace tarnwell
