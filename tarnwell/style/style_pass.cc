/*
 * Walks down from a marked node and gives new styles to those nodes that need them. For each node
 * visited, NewStyle picks the cheapest sufficient way to a style; RecalcOwnStyle stores it, tells
 * the sink and returns what it means for the children. The walk carries that value down and ends
 * where nothing is left to do. The parent's style has to be stored before a child's turn, since
 * the child reads it from there. The pass also owns the change of the root font size, and its end
 * empties the resolver's caches.
 */
#include "tarnwell/style/style_pass.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/style/style_resolver.h"
#include "tarnwell/style/style_sink.h"

namespace tarnwell {

namespace {

// Styles keep the groups in which they agree with the previous style of their node.
bool InheritsTheSame(const ComputedStyle& a, const ComputedStyle& b) {
  // Comparing addresses is therefore enough for the inherited group.
  return &a.inherited() == &b.inherited() && a.variables() == b.variables();
}

}  // namespace

StylePass::StylePass(StyleResolver& resolver, const RuleSetGroup& rules,
                     css::CSSApplyContext& context, const ShadowNode* page_root, StyleSink& sink)
    : resolver_(resolver),
      rules_(rules),
      context_(context),
      page_root_(page_root),
      sink_(sink),
      preload_image_(std::exchange(context.preload_image, nullptr)),
      root_font_size_(context.root_font_size) {}

StylePass::~StylePass() { resolver_.EndPass(); }

void StylePass::RecalcStyle(ShadowNode& start) {
  // In the order of the document, without recursion, for a tree may be of any depth.
  std::vector<std::pair<ShadowNode*, StyleRecalcChange>> waiting;
  // The start has no change from above; its own flags say what to do.
  waiting.emplace_back(&start, StyleRecalcChange::kNoChange);
  while (!waiting.empty()) {
    const auto [node, change] = waiting.back();
    waiting.pop_back();
    // Pushed before the first child, so that the child is popped first. For A with children B and
    // C, and D in B, the order is A, B, D, C. Siblings get the change that came from their parent,
    // not the one this node passes on to its children.
    if (node != &start && node->next_sibling()) waiting.emplace_back(node->next_sibling(), change);

    // Those that aren't shown with their parent get a style when they are.
    if (node != &start && node->HasFlag(ShadowNodeFlags::kDetached) && !node->IsInflated())
      continue;
    const StyleRecalcChange child_change = RecalcOwnStyle(*node, change);
    // Marked nodes further down aren't lost, as they have a turn of their own as a start.
    if (child_change == StyleRecalcChange::kNoChange) continue;
    // The children visited next set it again if they still inherit explicitly.
    node->ClearFlag(ShadowNodeFlags::kChildInheritsExplicitly);
    if (node->first_child()) waiting.emplace_back(node->first_child(), child_change);
  }
}

StyleRecalcChange StylePass::RecalcOwnStyle(ShadowNode& node, StyleRecalcChange change) {
  if (node.HasFlag(ShadowNodeFlags::kSubtreeStyleChange)) change = StyleRecalcChange::kForceRecalc;
  // A reference of its own, because the node's is overwritten below while the old style is still
  // compared and passed to the sink.
  const base::RefPtr<const ComputedStyle> old_style = node.style_data.computed;
  const base::RefPtr<const ComputedStyle> style = NewStyle(node, change);
  // Not earlier, since NewStyle reads these flags. A null style comes only with kNoChange, so
  // returning the change ends the walk here.
  node.ClearFlag(ShadowNodeFlags::kStyleChangeMask);
  if (!style) return change;

  node.style_data.computed = style;
  if (style->notes().inherits_explicitly && node.parent()) {
    node.parent()->SetFlag(ShadowNodeFlags::kChildInheritsExplicitly);
  }
  // The resolver returns the old object if nothing differs, so comparing pointers will do. A style
  // that stays still carries the changes from when it was made, which must not be reported again.
  const bool is_new = style != old_style;
  if (is_new) node.style_data.shown = node.style_data.styled = nullptr;
  PropertySet changed = is_new ? style->changed() : PropertySet();
  changed.Remove(CSSPropertyID::kVariable);  // Only matters through the values made with it.
  PreloadImages(*style, changed);
  if (!changed.IsEmpty() || (old_style && old_style->IsInMotion()) || style->IsInMotion()) {
    sink_.StyleChanged(node, old_style.get(), *style, changed);
  }
  // The old style counts too, so that the sink also hears when the last pseudo-element goes.
  if (style->notes().pseudo_elements || (old_style && old_style->notes().pseudo_elements)) {
    sink_.PseudoElementsMayHaveChanged(node);
  }
  node.style_data.was_away = false;

  // Lengths in rem now mean something else in the whole subtree. The maximum keeps a kForceRecalc
  // from being weakened.
  if (&node == page_root_ && UpdateRootFontSizeIfChanged(*style)) {
    change = std::max(change, StyleRecalcChange::kDeclarationsChanged);
  }
  // These levels go down to the leaves, even if this node's own style stayed the same.
  // kInheritedChanged, in contrast, is decided anew at each node.
  if (change >= StyleRecalcChange::kDeclarationsChanged) return change;
  // A child with "width: inherit" looks at a value outside the inherited group, so with the flag
  // set any new style concerns the children.
  const bool concerns_children =
      is_new && (!old_style || !InheritsTheSame(*style, *old_style) ||
                 node.HasFlag(ShadowNodeFlags::kChildInheritsExplicitly));
  return concerns_children ? StyleRecalcChange::kInheritedChanged : StyleRecalcChange::kNoChange;
}

// Null if the old one stays.
base::RefPtr<const ComputedStyle> StylePass::NewStyle(ShadowNode& node, StyleRecalcChange change) {
  NodeStyle& data = node.style_data;
  const ComputedStyle* parent = node.parent() ? node.parent()->style_data.computed.get() : nullptr;

  // Each condition means that the known list of rules is missing or may be wrong. If none holds,
  // computed and matched_rules are both set, which the code below relies on.
  const bool has_other_rules = change == StyleRecalcChange::kForceRecalc ||
                               node.HasFlag(ShadowNodeFlags::kLocalStyleChange) || !data.computed ||
                               !data.matched_rules ||
                               data.matched_rules->generation != rules_.generation();
  const bool has_other_declarations = has_other_rules ||
                                      change == StyleRecalcChange::kDeclarationsChanged ||
                                      node.HasFlag(ShadowNodeFlags::kInlineStyleChange);
  if (!has_other_declarations) {
    if (change == StyleRecalcChange::kNoChange) return nullptr;
    // The page root always takes the full way, since that is where its font size becomes the
    // meaning of rem.
    if (parent && &node != page_root_ && StyleResolver::CanJustInherit(*parent, *data.computed)) {
      return resolver_.InheritStyle(*parent, *data.computed);
    }
  }

  if (has_other_rules) data.matched_rules = resolver_.CollectAndSortRules(node);
  const ComputedStyle& initial = ComputedStyle::Initial(context_.feature_flags);
  return resolver_.ResolveStyle(context_,
                                {.defaults = data.defaults ? data.defaults.get() : &initial,
                                 .parent = parent,
                                 .rules = data.matched_rules.get(),
                                 .inline_style = node.inline_style(),
                                 .is_page_root = &node == page_root_},
                                data.computed.get());
}

// Compared with a copy of its own, as resolving the page root has already overwritten the size in
// the context and would hide the change.
bool StylePass::UpdateRootFontSizeIfChanged(const ComputedStyle& style) {
  const float font_size = style.inherited().font_size.GetValue();
  context_.root_font_size = font_size;
  if (font_size == root_font_size_) return false;
  root_font_size_ = font_size;
  // The sources that styles are shared by don't include the root font size, so a style made with
  // the old one could be found again.
  resolver_.ClearStyleSharingCache();
  return true;
}

void StylePass::PreloadImages(const ComputedStyle& style, const PropertySet& changed) const {
  if (!preload_image_) return;
  for (const auto& [property, images] :
       {std::pair(CSSPropertyID::kBackgroundImage, &style.background().image),
        std::pair(CSSPropertyID::kMaskImage, &style.mask().image)}) {
    // Otherwise each new style of the node would ask for the same image again.
    if (!changed.Has(property)) continue;
    for (const BackgroundImageDatum* image : {&images->first, &images->second}) {
      if (auto* url = std::get_if<std::string>(image)) preload_image_(*url);
    }
  }
}

}  // namespace tarnwell
