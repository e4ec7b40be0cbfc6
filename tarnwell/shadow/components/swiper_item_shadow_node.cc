/*
 * Provides the page element of a swiper: it takes just the semantic and shared attributes, and
 * marks its layout node instead of setting a concrete widget.
 */
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/semantics.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

// A page of a swiper: a box that its swiper recognises.
class SwiperItemShadowNode final : public ShadowNode {
 public:
  SwiperItemShadowNode(ShadowTree& tree, ShadowNodeType type, const base::AtomString& tag)
      : ShadowNode(tree, type, tag) {
    // With block layout as the default, an item would become a block. The initial style is cloned
    // before the change, so that other elements don't get the inline display too.
    if (!tree.feature_flags().default_block_layout) return;
    const auto inline_style = ComputedStyle::Initial(tree.feature_flags()).Clone();
    inline_style->SetDisplay(bo::Display::Inline);
    style_data.defaults = inline_style;
  }

 private:
  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    HandleSemanticsAttributes(attributes);
    HandleSharedAttributes(*this, attributes);
  }

  // A button is told even without a label.
  void HandleSemantics() override {
    // What the script has said about hiding wins. A button without that flag becomes visible to
    // semantics, one with the flag keeps its value.
    if (semantics && semantics->role == "button" && !HasFlag(ShadowNodeFlags::kAriaHiddenSet)) {
      semantics->hidden = false;
    }
  }

  WidgetMaker CreateConcreteWidget() override {
    // The swiper finds its pages by this mark on the layout node.
    return [](WidgetManager& chain) { chain.layout_node()->MarkAsSwiperItem(); };
  }
};

}  // namespace

const ElementClass kSwiperItemElement = {.script = {"SwiperItemShadoNode", {binding::kNodeMembers}},
                                         .type = ShadowNodeType::kSwiperItem,
                                         .tags = {"swiper-item"},
                                         .make = &MakeElement<SwiperItemShadowNode>};

}  // namespace tarnwell
