#pragma once

#include "tarnwell/widgets/widget.h"

namespace tarnwell {

// The end of a chain without a widget of the element's own: has the layout nodes of the children,
// and keeps the tree of the layout engine like its list.
class YGConnector final : public ContainerWidget {
 public:
  explicit YGConnector(WidgetManager& chain) : ContainerWidget(chain, WidgetType::kYGConnector) {}

  std::string Description() const override { return "YGConnector"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  bool Shows(const Widget& child) const override { return child.type() == WidgetType::kYogaNode; }
  void InsertBefore(Widget& child, Widget* before) override;
  void RemoveChild(Widget& child) override;

  // Of a child, which has one now or had one before.
  void NotifyZIndexChange(bool had_z_index, bool has_z_index);
  bool HasZIndex() const { return children_with_z_index_ != 0; }

 protected:
  const ChildSlots& child_slots() const override;

 private:
  int32_t children_with_z_index_ = 0;
};

}  // namespace tarnwell
