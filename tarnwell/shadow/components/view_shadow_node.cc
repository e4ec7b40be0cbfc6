/*
 * Gives boxes their default display and their attributes, and lets a swiper item differ from a
 * plain box by a mark on its layout node. The defaults are set once in the constructor, from the
 * flags of the tree and the type and tag of the node. Attributes go to two handlers, one for
 * semantics and one for what elements share.
 */
#include <string_view>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

// A box, and every tag that nobody knows.
class ViewShadowNode : public ShadowNode {
 public:
  ViewShadowNode(ShadowTree& tree, ShadowNodeType type, const base::AtomString& tag)
      : ShadowNode(tree, type, tag) {
    // With the flag off, or for a block, the defaults stay as they are.
    if (!IsInlineByDefault(tree.feature_flags())) return;
    // The initial style is cloned before its display is set, so the change is confined to this
    // node's defaults.
    const auto inline_style = ComputedStyle::Initial(tree.feature_flags()).Clone();
    inline_style->SetDisplay(bo::Display::Inline);
    style_data.defaults = inline_style;
  }

  // Has to match HandleSetAttributes: a name is known here if one of the two groups handled there
  // knows it.
  bool KnowsAttribute(std::string_view name) const override {
    return NodeSemantics::KnowsAttribute(name) || IsSharedAttribute(name);
  }

 private:
  // With blocks in place of flex columns, all others stand in a line, as unknown tags in a browser.
  bool IsInlineByDefault(const FeatureFlags& flags) const {
    static const base::AtomString kBlocks[] = {
        base::AtomString::FromUtf8("view"), base::AtomString::FromUtf8("page"),
        base::AtomString::FromUtf8("host"), base::AtomString::FromUtf8("body")};
    // Type and tag must both fit. With default_block_layout on, a "view" of type kView stays a
    // block, while a node of another type, such as a swiper item, becomes inline whatever its tag.
    const bool is_block = type() == ShadowNodeType::kView &&
                          std::ranges::find(kBlocks, tag_name()) != std::end(kBlocks);
    return flags.default_block_layout && !is_block;
  }

  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    HandleSemanticsAttributes(attributes);
    HandleSharedAttributes(*this, attributes);
  }
};

// A page of a swiper: a box that its swiper recognises.
class SwiperItemShadowNode final : public ViewShadowNode {
 public:
  using ViewShadowNode::ViewShadowNode;

 private:
  WidgetMaker CreateConcreteWidget() override {
    // Sets no concrete widget and only marks the layout node, which must therefore exist in the
    // chain when this runs.
    return [](WidgetManager& chain) { chain.layout_node()->MarkAsSwiperItem(); };
  }
};

}  // namespace

const ElementClass kViewElement = {.script = {"ViewShadowNode", {binding::kNodeMembers}},
                                   .type = ShadowNodeType::kView,
                                   .tags = {"view"},
                                   .make = &MakeElement<ViewShadowNode>};
const ElementClass kSwiperItemElement = {.script = {"SwiperItemShadoNode", {binding::kNodeMembers}},
                                         .type = ShadowNodeType::kSwiperItem,
                                         .tags = {"swiper-item"},
                                         .make = &MakeElement<SwiperItemShadowNode>};

}  // namespace tarnwell
