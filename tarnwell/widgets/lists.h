/*
 * Defines the widgets that lie directly in a scroll view, each a thin layer between its props and
 * the calls that create and update its render object. Sliver gives them their common answers about
 * styles and percentages. ListView and GridView take their rows from LazyMountableContainerWidget,
 * which mounts them bit by bit, while the others hand over their children at the mount and name a
 * slot for appending more, or wrap a single child. What is set before the mount is kept in the
 * members and goes out with Mount(); a background that changes later is sent by itself.
 */
#pragma once

#include <string>
#include <utility>

#include "tarnwell/css/computed_style.h"
#include "tarnwell/widgets/lazy_container.h"
#include "tarnwell/widgets/widget_manager.h"

// The parts of a scroll view: lists, grids, and what sticks. They have no box of their own, so no
// layout node and of all styles at most a background.
namespace tarnwell {

// Put between a widget and its base, so that lazy containers, plain containers and wrappers can
// share this behaviour. As the base is a template parameter, its members have to be reached
// through `this->`.
template <class Base>
class Sliver : public Base {
 public:
  // Percentages of the rows refer to the scroll view.
  const YogaNode* ContainerOfChildren() const override {
    // Goes up from sliver to sliver until a widget gives another answer: an item asks its builder,
    // and the builder asks its own parent. Without a parent there is no container yet.
    return this->parent() ? this->parent()->ContainerOfChildren() : nullptr;
  }
  // True even though nothing is done: a property that means nothing here counts as dealt with.
  // Widgets with a background override this and return true as well.
  bool ApplyStyleProperty(CSSPropertyID, const ComputedStyle&) override { return true; }

 protected:
  using Base::Base;

  // The slot is a parameter because each kind of list has its own call for the same change.
  // `Props` can be any struct with a `background`.
  template <Slot slot, typename Props>
  void ApplyBackground(CSSPropertyID id, const ComputedStyle& style, Props& props) {
    if (id != CSSPropertyID::kBackgroundColor) return;
    // Stored before the check, so that a widget which isn't mounted yet takes the colour along in
    // its mount.
    props.background = style.background().color;
    if (this->IsMounted()) this->slots().template Call<slot>(this->object(), props.background);
  }
};

// --- Lists whose rows are mounted as they are needed ---

struct ListViewProps {
  EdgeInsets padding{};
  Color background{};
};

// Its rows may be null in the framework's list until they are mounted, in idle time or on request.
// It names no slot for appending a child, as the base writes changes straight into that list.
class ListView final : public Sliver<LazyMountableContainerWidget> {
 public:
  using Props = ListViewProps;
  static const Attribute<Props> kAttributes[1];
  ListView(WidgetManager& chain, const Props& given)
      : Sliver(chain, WidgetType::kListView), props(given) {}
  std::string Description() const override { return "ListView"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override {
    ApplyBackground<Slot::kUpdateListViewBackgroundColor>(id, style, props);
    return true;
  }
  Props props;

 private:
  // The base class calls this after it has brought the list up to date, and when a row that takes
  // no place has been mounted in idle time. It uses the render object, so the widget has to be
  // mounted.
  void ForceUpdateLazyMountContainer() override;
};

// Works like ListView, but hands over its props as a whole.
class GridView final : public Sliver<LazyMountableContainerWidget> {
 public:
  using Props = GridProps;
  static const Attribute<Props> kAttributes[6];
  GridView(WidgetManager& chain, const Props& given)
      : Sliver(chain, WidgetType::kGridView), props(given) {}
  std::string Description() const override { return "GridView"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override {
    ApplyBackground<Slot::kUpdateGridViewBackgroundColor>(id, style, props);
    return true;
  }
  Props props;

 private:
  void ForceUpdateLazyMountContainer() override;
};

// --- Lists whose rows scripts build when they come near ---

class ListBuilder final : public Sliver<ContainerWidget> {
 public:
  using Props = ListBuilderProps;
  static const Attribute<Props> kAttributes[4];
  ListBuilder(WidgetManager& chain, const Props& given, const BuilderHandlers& handlers = {})
      : Sliver(chain, WidgetType::kListBuilder), props(given), handlers_(handlers) {}
  std::string Description() const override { return "ListBuilder"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override {
    ApplyBackground<Slot::kUpdateListBuilderBackgroundColor>(id, style, props);
    return true;
  }
  Props props;

 private:
  // Which call adds a child to a render object that exists already. Those that are there at the
  // mount go with ChildrenList() instead.
  const ChildSlots& child_slots() const override {
    return kChildSlots<Slot::kListBuilderAppendChild>;
  }
  // Fixed from the construction on, since only the mount passes them on.
  const BuilderHandlers handlers_;
};

class GridBuilder final : public Sliver<ContainerWidget> {
 public:
  using Props = GridProps;
  static const Attribute<Props> kAttributes[7];
  GridBuilder(WidgetManager& chain, const Props& given, const BuilderHandlers& handlers = {})
      : Sliver(chain, WidgetType::kGridBuilder), props(given), handlers_(handlers) {}
  std::string Description() const override { return "GridBuilder"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override {
    ApplyBackground<Slot::kUpdateGridBuilderBackgroundColor>(id, style, props);
    return true;
  }
  Props props;

 private:
  const ChildSlots& child_slots() const override {
    return kChildSlots<Slot::kGridBuilderAppendChild>;
  }
  const BuilderHandlers handlers_;
};

struct ItemProps {
  // Stays at -1 until an index is given, which no row has when counting starts at 0.
  int32_t index = -1;
};

// One class for the items of lists and grids, which differ only in their numbers. Each set of
// arguments makes a type of its own, with its own `kAttributes`.
template <WidgetType type_number, Slot mount, Slot append, Slot update>
class BuilderItem final : public Sliver<ContainerWidget> {
 public:
  using Props = ItemProps;
  static const Attribute<Props> kAttributes[1];
  BuilderItem(WidgetManager& chain, const Props& given)
      : Sliver(chain, type_number), props(given) {}
  std::string Description() const override { return "BuilderItem"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override { return slots().Call<mount>(props.index, ChildrenList()); }
  Props props;

 private:
  const ChildSlots& child_slots() const override { return kChildSlots<append>; }
};
using ListBuilderItem =
    BuilderItem<WidgetType::kListBuilderItem, Slot::kMountListBuilderItem,
                Slot::kListBuilderItemAppendChild, Slot::kUpdateListBuilderItemIndex>;
using GridBuilderItem =
    BuilderItem<WidgetType::kGridBuilderItem, Slot::kMountGridBuilderItem,
                Slot::kGridBuilderItemAppendChild, Slot::kUpdateGridBuilderItemIndex>;

// --- What sticks, and what scrolls in two steps ---

struct StickySectionProps {
  bool push_pinned_header = true;
  EdgeInsets padding{};
};

class StickySection final : public Sliver<ContainerWidget> {
 public:
  using Props = StickySectionProps;
  static const Attribute<Props> kAttributes[2];
  StickySection(WidgetManager& chain, const Props& given)
      : Sliver(chain, WidgetType::kStickySection), props(given) {}
  std::string Description() const override { return "StickySection"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  // Passes plain values and the children, but not the widget itself, as there is no callback that
  // would have to find it.
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountStickySectionRenderObject>(props.push_pinned_header,
                                                               props.padding, ChildrenList());
  }
  Props props;

 private:
  const ChildSlots& child_slots() const override {
    return kChildSlots<Slot::kStickySectionAppendChild>;
  }
};

struct StickyHeaderProps {
  EdgeInsets padding{};
  float offset_top = 0;
};

// Wraps one child, so it hands over that child's object rather than a list, and needs no slot for
// appending.
class StickyHeader final : public Sliver<WrapperWidget> {
 public:
  using Props = StickyHeaderProps;
  static const Attribute<Props> kAttributes[2];
  StickyHeader(WidgetManager& chain, const Props& given, OnPeerBool stuck = nullptr)
      : Sliver(chain, WidgetType::kStickyHeader), props(given), stuck_(stuck) {}
  std::string Description() const override { return "StickyHeader"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountStickyHeaderRenderObject>(this, props.padding, props.offset_top,
                                                              stuck_, FirstChildObject());
  }
  // Scripts have begun to listen.
  void Listen(OnPeerBool stuck);
  Props props;

 private:
  // Not const, unlike the handlers of the builders: Listen() may replace it, before the mount or
  // after.
  OnPeerBool stuck_;
};

class NestedScrollHeader final : public Sliver<ContainerWidget> {
 public:
  explicit NestedScrollHeader(WidgetManager& chain)
      : Sliver(chain, WidgetType::kNestedScrollHeader) {}
  std::string Description() const override { return "NestedScrollHeader"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountNestedScrollHeader>(ChildrenList());
  }

 private:
  const ChildSlots& child_slots() const override {
    return kChildSlots<Slot::kNestedScrollHeaderAppendChild>;
  }
};

struct NestedScrollBodyProps {
  float offset_top = 0;
};

// Ends the search for a container that Sliver passes upwards. A ListView in this body asks it and
// gets null as well, and so doesn't reach the scroll view around it.
class NestedScrollBody final : public Sliver<ContainerWidget> {
 public:
  using Props = NestedScrollBodyProps;
  static const Attribute<Props> kAttributes[1];
  NestedScrollBody(WidgetManager& chain, const Props& given)
      : Sliver(chain, WidgetType::kNestedScrollBody), props(given) {}
  std::string Description() const override { return "NestedScrollBody"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override {
    return slots().Call<Slot::kMountNestedScrollBody>(props.offset_top, ChildrenList());
  }
  // Its children fill what `offset_top` leaves of the scroll view: percentages refer to that.
  const YogaNode* ContainerOfChildren() const override { return nullptr; }
  Props props;

 private:
  const ChildSlots& child_slots() const override {
    return kChildSlots<Slot::kNestedScrollBodyAppendChild>;
  }
};

}  // namespace tarnwell
