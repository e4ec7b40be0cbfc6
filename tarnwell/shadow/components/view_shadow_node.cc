#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/semantics.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"

namespace tarnwell {

namespace {

// A box, and every tag that nobody knows.
class ViewShadowNode final : public ShadowNode {
 public:
  ViewShadowNode(ShadowTree& tree, ShadowNodeType type, const base::AtomString& tag)
      : ShadowNode(tree, type, tag) {
    if (!IsInlineByDefault(tree.feature_flags(), tag)) return;
    const auto inline_style = ComputedStyle::Initial(tree.feature_flags()).Clone();
    inline_style->SetDisplay(bo::Display::Inline);
    style_data.defaults = inline_style;
  }

 private:
  // With blocks in place of flex columns, unknown tags stand in a line, as in a browser.
  static bool IsInlineByDefault(const FeatureFlags& flags, const base::AtomString& tag) {
    static const base::AtomString kBlocks[] = {
        base::AtomString::FromUtf8("view"), base::AtomString::FromUtf8("page"),
        base::AtomString::FromUtf8("host"), base::AtomString::FromUtf8("body")};
    return flags.default_block_layout && std::ranges::find(kBlocks, tag) == std::end(kBlocks);
  }

  void HandleSetAttributes(const binding::JSArguments& attributes) override {
    HandleSemanticsAttributes(attributes);
    HandleSharedAttributes(*this, attributes);
  }

  // A button is told even without a label.
  void HandleSemantics() override {
    if (semantics && semantics->role == "button" && !HasFlag(ShadowNodeFlags::kAriaHiddenSet)) {
      semantics->hidden = false;
    }
  }
};

}  // namespace

const ElementClass kViewElement = {.script = {"ViewShadowNode", {binding::kNodeMembers}},
                                   .type = ShadowNodeType::kView,
                                   .tags = {"view"},
                                   .make = &MakeElement<ViewShadowNode>};

}  // namespace tarnwell
