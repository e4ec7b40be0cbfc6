/*
 * Defines the scrolling elements: lists, grids, their builders and items, sticky sections and
 * headers, and the two parts of a nested scroll view. Attribute tables say how a script's value is
 * read into the props and which slot carries it to the widget; the node classes then make the
 * widgets, and the ElementClass constants tie tags, types and script members to them. None of
 * these nodes has a layout node. Builders and sticky headers also call back into scripts: a
 * builder's handlers are fixed when its widget is made, while a sticky header can start to listen
 * later.
 */
#include <utility>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/components/element_event.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/widgets/lists.h"

namespace tarnwell {

// ---- Attributes -----------------------------------------------------------------------------

namespace {

using Word = std::pair<std::string_view, bool>;
// The word is stored as the bool that Grid::masonry holds. Unlike the two tables below, this one
// has no row for the empty word.
constexpr Word kGridViewTypes[] = {{"masonry", true}, {"aligned", false}};
constexpr Word kGridBuilderTypes[] = {{"masonry", true}, {"", false}};
constexpr Word kListBuilderTypes[] = {{"dynamic", true}, {"", false}};

using Grid = GridProps;
using Builder = ListBuilderProps;

}  // namespace

constexpr Attribute<ListViewProps> ListView::kAttributes[] = {
    {"padding", ReadEdges<&Props::padding>, Send<Slot::kUpdateListViewPadding, &Props::padding>},
};

// The two gap attributes are stored under the name of spacing: mainAxisGap goes to
// main_axis_spacing and crossAxisGap to cross_axis_spacing.
constexpr Attribute<Grid> GridView::kAttributes[] = {
    {"type", ReadWord<&Grid::masonry, kGridViewTypes>,
     Send<Slot::kUpdateGridViewType, &Grid::masonry>},
    {"crossAxisCount", ReadInt<&Grid::cross_axis_count>,
     Send<Slot::kUpdateGridViewCrossAxisCount, &Grid::cross_axis_count>},
    {"mainAxisGap", ReadFloat<&Grid::main_axis_spacing>,
     Send<Slot::kUpdateGridViewMainAxisSpacing, &Grid::main_axis_spacing>},
    {"crossAxisGap", ReadFloat<&Grid::cross_axis_spacing>,
     Send<Slot::kUpdateGridViewCrossAxisSpacing, &Grid::cross_axis_spacing>},
    {"maxCrossAxisExtent", ReadFloat<&Grid::max_cross_axis_extent>,
     Send<Slot::kUpdateGridViewMaxCrossAxisExtent, &Grid::max_cross_axis_extent>},
    {"padding", ReadEdges<&Grid::padding>, Send<Slot::kUpdateGridViewPadding, &Grid::padding>},
};

// Shares GridProps with GridView, but each row that sends uses a slot of the builder's own. A row
// copied from the table above needs its slot changed as well.
constexpr Attribute<Grid> GridBuilder::kAttributes[] = {
    {"type", ReadWord<&Grid::masonry, kGridBuilderTypes>},  // counts when the widget is made
    {"childCount", ReadInt<&Grid::child_count>,
     Send<Slot::kUpdateGridBuilderChildCount, &Grid::child_count>},
    {"crossAxisCount", ReadInt<&Grid::cross_axis_count>,
     Send<Slot::kUpdateGridBuilderCrossAxisCount, &Grid::cross_axis_count>},
    {"mainAxisGap", ReadFloat<&Grid::main_axis_spacing>,
     Send<Slot::kUpdateGridBuilderMainAxisSpacing, &Grid::main_axis_spacing>},
    {"crossAxisGap", ReadFloat<&Grid::cross_axis_spacing>,
     Send<Slot::kUpdateGridBuilderCrossAxisSpacing, &Grid::cross_axis_spacing>},
    {"maxCrossAxisExtent", ReadFloat<&Grid::max_cross_axis_extent>,
     Send<Slot::kUpdateGridBuilderMaxCrossAxisExtent, &Grid::max_cross_axis_extent>},
    {"padding", ReadEdges<&Grid::padding>, Send<Slot::kUpdateGridBuilderPadding, &Grid::padding>},
};

constexpr Attribute<Builder> ListBuilder::kAttributes[] = {
    {"type", ReadWord<&Builder::dynamic, kListBuilderTypes>},  // the same
    {"childCount", ReadInt<&Builder::child_count>,
     Send<Slot::kUpdateListBuilderChildCount, &Builder::child_count>},
    {"childHeight", ReadFloat<&Builder::child_height>,
     [](Widget& widget, const Builder& props) {
       widget.slots().Call<Slot::kUpdateListBuilderChildHeight>(widget.object(),
                                                                props.child_height);
     }},
    {"padding", ReadEdges<&Builder::padding>,
     Send<Slot::kUpdateListBuilderPadding, &Builder::padding>},
};

// One table serves each kind of item. The slot is a parameter of the template, so an index goes to
// the function that belongs to the item's own kind of builder.
template <WidgetType type, Slot mount, Slot append, Slot update>
constexpr Attribute<ItemProps> BuilderItem<type, mount, append, update>::kAttributes[] = {
    {"index", ReadInt<&ItemProps::index>, Send<update, &ItemProps::index>},
};

constexpr Attribute<StickySectionProps> StickySection::kAttributes[] = {
    {"pushPinnedHeader", ReadBool<&Props::push_pinned_header>,
     Send<Slot::kStickySectionSetPushPinnedHeader, &Props::push_pinned_header>},
    {"padding", ReadEdges<&Props::padding>, Send<Slot::kStickySectionSetPadding, &Props::padding>},
};

constexpr Attribute<StickyHeaderProps> StickyHeader::kAttributes[] = {
    {"padding", ReadEdges<&Props::padding>, Send<Slot::kStickyHeaderSetPadding, &Props::padding>},
    {"offsetTop", ReadFloat<&Props::offset_top>,
     Send<Slot::kStickyHeaderSetOffsetTop, &Props::offset_top>},
};

constexpr Attribute<NestedScrollBodyProps> NestedScrollBody::kAttributes[] = {
    {"offsetTop", ReadFloat<&Props::offset_top>,
     Send<Slot::kStickyHeaderSetOffsetTop, &Props::offset_top>},  // one function for both
};

// ---- The elements ---------------------------------------------------------------------------

namespace {

// Base of the nodes whose widget takes its place without a layout node. The makers in this file
// therefore never touch chain.layout_node(); one that is added here must not either.
template <class W>
class SliverNode : public ElementNode<W> {
 public:
  using ElementNode<W>::ElementNode;

 protected:
  bool HasLayoutNode() const override { return false; }
};

// Its rows are built by the newest functions, if there were some when it came into the page.
template <class W>
class BuilderNode final : public SliverNode<W> {
 public:
  using SliverNode<W>::SliverNode;
  // The handlers lead to the node and these are looked up there, so a script may replace a
  // function while the widget lives. One that is first set after the widget was made has no
  // handler leading to it.
  binding::ScriptFunctionPtr on_build, on_dispose;

 private:
  WidgetMaker CreateConcreteWidget() override;
};

// A template, because each row names the exact node class that it works on. kBuilderMembers picks
// the rows by their place, so their order counts.
template <class W>
constexpr binding::ElementEvent<BuilderNode<W>, BuilderHandlers> kBuilderEvents[] = {
    EVENT(BuilderNode<W>, "onBuildChild", "OnBuildChild requires 1 argument", on_build, build_child,
          on_build),
    EVENT(BuilderNode<W>, "onDisposeChild", "OnDisposeChild requires 1 argument", on_dispose,
          dispose_child, on_dispose),
};

template <class W>
WidgetMaker BuilderNode<W>::CreateConcreteWidget() {
  BuilderHandlers handlers;
  // Runs when the maker is created, which is the last moment for a script's functions to be
  // noticed by this widget.
  for (const auto& event : kBuilderEvents<W>) event.wire(*this, handlers);
  // props_ needs "this->" since the base class depends on W, and a template doesn't look there for
  // a plain name. Props and handlers are copied, so the maker doesn't need the node.
  return [props = this->props_, handlers](WidgetManager& chain) {
    chain.Set(WidgetIdentifier::kConcreteWidget, base::MakeRefCounted<W>(chain, props, handlers));
  };
}

// The rows are listed by hand: a third event in kBuilderEvents would be wired, but scripts would
// not see it until it is added here too.
template <class W>
constexpr binding::ScriptMember kBuilderMembers[] = {kBuilderEvents<W>[0].script,
                                                     kBuilderEvents<W>[1].script};

// Tells a script when the header begins or ceases to be stuck. There are two ways to the widget:
// Listen reaches one that exists, and CreateConcreteWidget gives kTell to one that is made later.
class StickyHeaderNode final : public SliverNode<StickyHeader> {
 public:
  using SliverNode::SliverNode;

  void Listen(binding::ScriptFunctionPtr callback) {
    // Stored before the widget is told to report, so that the first report finds it. A later call
    // with another function just replaces it, as kTell stays the same.
    on_stuck = std::move(callback);
    MutateConcreteWidgetOnUIThread<StickyHeader>(
        [](StickyHeader& header) { header.Listen(kTell); });
  }
  binding::ScriptFunctionPtr on_stuck;

 private:
  // Captures nothing, so that it can be a constant shared by all headers; the peer leads to the
  // right node.
  static constexpr OnPeerBool kTell = [](Peer peer, bool stuck) {
    peer->PostToNode<StickyHeaderNode>([stuck](StickyHeaderNode& node) {
      // Looked up when the posted call runs: the newest function hears the report, and an empty
      // one is skipped.
      if (node.on_stuck) node.on_stuck->Call({stuck});
    });
  };

  WidgetMaker CreateConcreteWidget() override {
    // Without a function the widget gets nullptr and has nothing to call until Listen gives it
    // kTell.
    return [props = props_, stuck = on_stuck ? kTell : nullptr](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kConcreteWidget,
                base::MakeRefCounted<StickyHeader>(chain, props, stuck));
    };
  }
};

constexpr binding::ScriptMember kStickyHeaderMembers[] = {
    binding::Method<[](StickyHeaderNode& node, binding::ScriptFunctionPtr callback) {
      node.Listen(std::move(callback));
    }>("onStickOnTopChangeEvent", 1, "onStickOnTopChangeEvent requires 1 argument", 1),
};

// Built on ShadowNode and not on ElementNode: there are no props to copy, so its maker captures
// nothing.
class NestedScrollHeaderNode final : public ShadowNode {
 public:
  using ShadowNode::ShadowNode;

 private:
  bool HasLayoutNode() const override { return false; }
  WidgetMaker CreateConcreteWidget() override {
    return [](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kConcreteWidget, base::MakeRefCounted<NestedScrollHeader>(chain));
    };
  }
};

using binding::kNodeMembers;

}  // namespace

// In each of these constants, .make must create the class that the listed script members expect.
// Plain elements need no class of their own, just SliverNode with their widget.
const ElementClass kListViewElement = {.script = {"ListViewShadowNode", {kNodeMembers}},
                                       .type = ShadowNodeType::kListView,
                                       .tags = {"listview"},
                                       .make = &MakeElement<SliverNode<ListView>>};
const ElementClass kGridViewElement = {.script = {"GridViewShadowNode", {kNodeMembers}},
                                       .type = ShadowNodeType::kGridView,
                                       .tags = {"gridview"},
                                       .make = &MakeElement<SliverNode<GridView>>};
// The members take a BuilderNode<ListBuilder>, so the widget named in kBuilderMembers and the one
// in .make must change together. The same holds for the grid below.
const ElementClass kListBuilderElement = {
    .script = {"ListBuilderShadowNode", {kNodeMembers, kBuilderMembers<ListBuilder>}},
    .type = ShadowNodeType::kListBuilder,
    .tags = {"listbuilder"},
    .make = &MakeElement<BuilderNode<ListBuilder>>};
const ElementClass kGridBuilderElement = {
    .script = {"GridBuilderShadowNode", {kNodeMembers, kBuilderMembers<GridBuilder>}},
    .type = ShadowNodeType::kGridBuilder,
    .tags = {"gridbuilder"},
    .make = &MakeElement<BuilderNode<GridBuilder>>};
const ElementClass kListBuilderItemElement = {
    .script = {"ListBuilderItemShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kListBuilderItem,
    .tags = {"listbuilderitem"},
    .make = &MakeElement<SliverNode<ListBuilderItem>>};
const ElementClass kGridBuilderItemElement = {
    .script = {"GridBuilderItemShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kGridBuilderItem,
    .tags = {"gridbuilderitem"},
    .make = &MakeElement<SliverNode<GridBuilderItem>>};
const ElementClass kStickySectionElement = {.script = {"StickySectionShadowNode", {kNodeMembers}},
                                            .type = ShadowNodeType::kStickySection,
                                            .tags = {"stickysection"},
                                            .make = &MakeElement<SliverNode<StickySection>>};
// Needs StickyHeaderNode and not a plain SliverNode, because onStickOnTopChangeEvent calls Listen
// on it.
const ElementClass kStickyHeaderElement = {
    .script = {"StickyHeaderShadowNode", {kNodeMembers, kStickyHeaderMembers}},
    .type = ShadowNodeType::kStickyHeader,
    .tags = {"stickyheader"},
    .make = &MakeElement<StickyHeaderNode>};
const ElementClass kNestedScrollHeaderElement = {
    .script = {"NestedScrollHeaderShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kNestedScrollHeader,
    .tags = {"nestedscrollheader"},
    .make = &MakeElement<NestedScrollHeaderNode>};
const ElementClass kNestedScrollBodyElement = {
    .script = {"NestedScrollBodyShadowNode", {kNodeMembers}},
    .type = ShadowNodeType::kNestedScrollBody,
    .tags = {"nestedscrollbody"},
    .make = &MakeElement<SliverNode<NestedScrollBody>>};

}  // namespace tarnwell
