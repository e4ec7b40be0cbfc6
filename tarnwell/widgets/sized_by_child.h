#pragma once

#include "layout/bonode.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/widgets/widget_maker.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// An element that is as large as the one in it, as far as its style leaves that open. The layout
// engine knows it as a leaf, which answers with the size of its first child; whenever something in
// that changes, the leaf is measured anew.
class SizedByChild : public WrapperWidget, public LayoutMeasurable {
 public:
  Size MeasureContent(Size /*min*/, Size given, MeasureMode width_mode, MeasureMode height_mode,
                      Size room) override {
    if (!chain()) return {};  // The page goes on being shown for a while.
    Size size;
    if (const YogaNode* child = ChildNode()) {
      size = SizeWithMargins(*child, given.width);
      const bool is_too_wide = width_mode == MeasureMode::AtMost && size.width > room.width;
      if (is_too_wide) size = SizeWithMargins(*child, room.width);
    }
    // A length of its own counts, but not one that it would only be stretched to.
    const auto is_own = [](const Length& length, MeasureMode mode) {
      return mode == MeasureMode::Exactly && length.kind() != Length::Kind::Auto;
    };
    const ComputedStyle::BoxData& own = style().box();
    return {is_own(own.width, width_mode) ? given.width : size.width,
            is_own(own.height, height_mode) ? given.height : size.height};
  }

  void ChildBecameDirty(const Widget& child) override {
    if (&child == first_child()) MarkDirty();
  }
  void InsertBefore(Widget& child, Widget* before) override {
    WrapperWidget::InsertBefore(child, before);
    ChildBecameDirty(child);
  }
  void RemoveChild(Widget& child) override {
    const bool was_first = &child == first_child();
    WrapperWidget::RemoveChild(child);
    if (was_first) MarkDirty();
  }

 protected:
  using WrapperWidget::WrapperWidget;

 private:
  static Size SizeWithMargins(const YogaNode& child, float available) {
    const Size size = child.CalculateDryLayout(available);
    const NodePtr node = child.bo_node();
    return {size.width + BONodeLayoutGetMarginLeft(node) + BONodeLayoutGetMarginRight(node),
            size.height + BONodeLayoutGetMarginTop(node) + BONodeLayoutGetMarginBottom(node)};
  }
  YogaNode* ChildNode() const {
    Widget* child = first_child();
    return child && child->type() == WidgetType::kYogaNode ? static_cast<YogaNode*>(child)
                                                           : nullptr;
  }
};

// The maker of such a widget: it measures the element's own layout node.
template <class W, class Props>
WidgetMaker MakeSizedByChild(Props props) {
  return [props = std::move(props)](WidgetManager& chain) {
    const auto widget = base::MakeRefCounted<W>(chain, props);
    chain.Set(WidgetIdentifier::kConcreteWidget, widget);
    chain.layout_node()->SetMeasurableNode(*widget);
  };
}

}  // namespace tarnwell
