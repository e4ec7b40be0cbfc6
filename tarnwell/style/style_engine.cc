/*
 * Collects what happens to stylesheets and nodes and turns it into styles once per update cycle. A
 * changed id, class or child list looks up invalidation sets in the rules and queues them by node;
 * InvalidateStyle later spreads them to descendants and siblings as marks, and RecalcStyle hands
 * the marked nodes to a StylePass. The queued sets are plain pointers into the rules, so they have
 * to be dropped before the rules are cleared. The resolver reads the same rules and the same
 * filter of names that the node callbacks keep up to date, which is why connecting and
 * disconnecting have to be reported in pairs.
 */
#include "tarnwell/style/style_engine.h"

#include <algorithm>
#include <exception>
#include <ranges>

#include "tarnwell/base/logging.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/style/style_pass.h"
#include "tarnwell/style/style_sink.h"
#include "tarnwell/style/variable_resolver.h"

namespace tarnwell {

namespace {

// Of two nodes that wait, the parent comes first.
void SortByDepth(std::vector<base::RefPtr<ShadowNode>>& nodes) {
  // Stable, so nodes of the same depth keep the order in which they were queued.
  std::ranges::stable_sort(nodes, {}, [](const auto& node) { return node->depth(); });
}

// The step is a parameter so that one loop can go forwards or backwards. The node passed in is
// tested too, and null comes back if nothing but raw text is left.
ShadowNode* SkipRawText(ShadowNode* node, ShadowNode* (ShadowNode::*next)() const) {
  while (node && node->IsSkippedBySelectors()) node = (node->*next)();
  return node;
}

bool HasVariables(const CSSStyleDeclaration& declaration) {
  return std::ranges::any_of(declaration.values(), [](const CSSPropertyValue& value) {
    return value.value->kind() == CSSValue::Kind::kVariableReference;
  });
}

// The rule itself if there is nothing to replace in it.
base::RefPtr<const CSSKeyframesRule> WithVariables(const base::RefPtr<const CSSKeyframesRule>& rule,
                                                   const StyleVariables& variables) {
  if (std::ranges::none_of(rule->keyframes, [](const CSSKeyframe& keyframe) {
        return HasVariables(*keyframe.declaration);
      })) {
    return rule;
  }
  // A copy, for the rule belongs to the stylesheet and other elements may use it with other
  // variables. The copied keyframes still share their declarations with the rule, so each gets a
  // new one below instead of a change in place.
  std::vector<CSSKeyframe> keyframes = rule->keyframes;
  for (CSSKeyframe& keyframe : keyframes) {
    VariableResolver resolver;
    std::vector<CSSPropertyValue> values = keyframe.declaration->values();
    for (CSSPropertyValue& value : values) {
      if (auto* reference = value.value->As<CSSVariableReference>()) {
        value.value = resolver.ResolveVariable(variables, value.name.id, reference->value);
      }
    }
    keyframe.declaration = base::MakeRefCounted<CSSStyleDeclaration>(std::move(values));
  }
  return base::MakeRefCounted<CSSKeyframesRule>(rule->name, std::move(keyframes));
}

void MarkIfNamed(ShadowNode& node, const SubjectNames& subjects) {
  if (subjects.HasOneOf(node)) node.MarkNeedsStyleRecalc(ShadowNodeFlags::kLocalStyleChange);
}

}  // namespace

// The color scheme is read from host_, as the parameter has been moved from by then. The resolver
// is given the rules and the filter, so both have to be declared before it.
StyleEngine::StyleEngine(Host host, StyleSink& sink)
    : host_(std::move(host)),
      sink_(sink),
      color_scheme_(host_.color_scheme),
      rules_(host_.feature_flags.share_tag_rules),
      resolver_(rules_, filter_) {
  // What rem means until a page root has its style. RecalcStyle carries the value on from pass to
  // pass.
  context_.root_font_size = kInitialFontSize;
}

StyleEngine::~StyleEngine() = default;

// --- Stylesheets ---

void StyleEngine::AddStylesheetFromString(uint32_t scope, const base::String& text) {
  if (!host_.parser) return;
  const base::RefPtr<const CSSStyleSheet> sheet = css::CSSParser::ParseStyleSheetFromString(text);
  AddSheets(scope, {&sheet, 1});
}

std::shared_ptr<StyleEngine::AsyncStyleSheets> StyleEngine::AddAsyncStylesheets(
    uint32_t scope, std::future<css::CSSParser::StyleSheets> sheets) {
  // The caller and the queue share the entry, so a scope written through the returned pointer is
  // the one that ApplyStylesheets reads.
  return pending_sheets_.emplace_back(std::make_shared<AsyncStyleSheets>(scope, std::move(sheets)));
}

void StyleEngine::ApplyStylesheets() {
  // In the order of the queue, even if a later sheet is ready sooner, since get() waits for the
  // one in front.
  while (!pending_sheets_.empty()) {
    // Off the queue before get() can throw, so that a failed sheet isn't met again; a future gives
    // its result only once.
    const std::shared_ptr<AsyncStyleSheets> pending = std::move(pending_sheets_.front());
    pending_sheets_.pop_front();
    try {
      AddSheets(pending->scope, pending->sheets.get());
    } catch (const std::exception& error) {
      // The page goes on without it.
      TARNWELL_LOG(kError) << "A compiled stylesheet failed to load: " << error.what();
    }
  }
}

void StyleEngine::AddSheets(uint32_t scope, Sheets sheets) {
  if (!host_.parser) return;
  for (const base::RefPtr<const CSSStyleSheet>& sheet : sheets) {
    // Kept along with its scope, so that SetColorScheme can build the rules again without parsing.
    applied_sheets_.emplace_back(scope, sheet);
    rules_.AddRulesFromSheet(scope, *sheet, color_scheme_);
  }
  // After the loop, so that several sheets make one report. It hands over the whole list of the
  // scope, not just what these sheets brought.
  LoadFontFaces(scope);
  host_.mark_tree();
}

void StyleEngine::LoadFontFaces(uint32_t scope) {
  const RuleSet& rule_set = rules_.Find(scope);
  if (!rule_set.font_faces.empty()) sink_.FontFaces(rule_set.font_faces);
}

// Sheets that are still pending stay in the queue and come in with the next ApplyStylesheets.
void StyleEngine::ClearStylesheets() {
  // The invalidations lead into the rules.
  invalidations_.clear();
  applied_sheets_.clear();
  rules_.Clear();
}

void StyleEngine::SetColorScheme(ColorScheme scheme) {
  if (!host_.parser || scheme == color_scheme_) return;
  color_scheme_ = scheme;
  // Has to come before the rules go, as the sets are part of them. The nodes keep their flag and
  // their place in invalidated_nodes_; IsInvalidated and InvalidateStyle both cope with a flagged
  // node that has no entry here.
  invalidations_.clear();
  rules_.Clear();
  std::vector<uint32_t> scopes;
  for (const auto& [scope, sheet] : applied_sheets_) {
    rules_.AddRulesFromSheet(scope, *sheet, scheme);
    scopes.push_back(scope);
  }
  // unique() only removes neighbours, hence the sorting: scopes 2, 0, 2 become 0, 2, and the fonts
  // of scope 2 are reported once.
  std::ranges::sort(scopes);
  const auto duplicates = std::ranges::unique(scopes);
  scopes.erase(duplicates.begin(), duplicates.end());
  for (uint32_t scope : scopes) LoadFontFaces(scope);
  host_.mark_tree();
}

// --- For scripts and elements ---

base::RefPtr<const CSSStyleDeclaration> StyleEngine::ParseInlineStyle(const base::String& text) {
  // Empty rather than null, so that callers get a declaration in this case too.
  if (!host_.parser) return base::MakeRefCounted<CSSStyleDeclaration>();
  return host_.parser->ParseInlineStyle(text);
}

bool StyleEngine::Matches(const ShadowNode& node, uint32_t scope,
                          const base::String& selector) const {
  // A pseudo-element is matched through the element that it belongs to.
  const bool is_pseudo = node.type() == ShadowNodeType::kPseudo;
  const ShadowNode* subject = is_pseudo ? node.parent() : &node;
  if (!host_.parser || !subject) return false;

  SelectorMatcher matcher;
  // One selector of a list is enough. It counts only if it ends in a pseudo-element exactly when
  // the node is one: "view" doesn't match the ::before node of a view, although its parent would
  // match.
  return std::ranges::any_of(
      css::CSSParser::ParseSelector(selector), [&](const Selector& selector) {
        const bool means_pseudo =
            !selector.compounds.empty() &&
            selector.compounds.back().pseudo_element != css::PseudoElementType::kNone;
        return means_pseudo == is_pseudo && matcher.Matches(*subject, selector, {scope});
      });
}

base::RefPtr<const CSSKeyframesRule> StyleEngine::FindKeyframes(uint32_t scope,
                                                                const base::AtomString& name,
                                                                const ComputedStyle& style) const {
  // The own scope goes first and hides a rule of the same name in scope 0. If the scope is 0
  // itself, the second turn finds nothing new.
  for (uint32_t searched : {scope, 0u}) {
    const auto& keyframes = rules_.Find(searched).keyframes;
    // From the back, so the last rule of a name wins. The result is a reverse iterator, which is
    // why it is compared with rend().
    auto found = std::ranges::find(std::views::reverse(keyframes), name,
                                   [](const auto& rule) { return rule->name; });
    if (found != keyframes.rend()) return WithVariables(*found, *style.variables());
  }
  return nullptr;
}

// --- What happens to nodes ---

void StyleEngine::DidConnect(ShadowNode& node) {
  // The resolver drops rules whose names the filter doesn't know, so a connected node that isn't
  // entered here could miss its rules.
  filter_.Add(SelectorFilter::Kind::kTagName, node.tag_name());
  filter_.Add(SelectorFilter::Kind::kId, node.id());
  for (const ScopedClass& scoped_class : node.classes()) {
    filter_.Add(SelectorFilter::Kind::kClass, scoped_class.name);
  }
}

// Takes out the names that the node has now. That balances DidConnect only because DidChangeId and
// DidChangeClasses exchange them in the filter in between.
void StyleEngine::WillDisconnect(ShadowNode& node) {
  filter_.Remove(SelectorFilter::Kind::kTagName, node.tag_name());
  filter_.Remove(SelectorFilter::Kind::kId, node.id());
  for (const ScopedClass& scoped_class : node.classes()) {
    filter_.Remove(SelectorFilter::Kind::kClass, scoped_class.name);
  }
  // The map is keyed by address, so the entry must not outlast the node's stay. The node remains
  // in invalidated_nodes_, where InvalidateStyle finds no entry and goes on. If it returns and
  // changes again before that, it stands there twice, which only repeats the same marks.
  if (node.HasFlag(ShadowNodeFlags::kNeedsInvalidation)) {
    node.ClearFlag(ShadowNodeFlags::kNeedsInvalidation);
    invalidations_.erase(&node);
  }
}

void StyleEngine::DidChangeId(ShadowNode& node, const base::AtomString& old_id) {
  // The names of an unconnected node aren't in the filter; DidConnect will add those that it has
  // by then.
  if (!node.IsConnected() || node.id() == old_id) return;
  filter_.Remove(SelectorFilter::Kind::kId, old_id);
  filter_.Add(SelectorFilter::Kind::kId, node.id());
  // Rules with the old id may stop matching and rules with the new one may start. Invalidate
  // accepts null for an id that has no set.
  Invalidate(node, rules_.features().ForId(old_id));
  Invalidate(node, rules_.features().ForId(node.id()));
}

void StyleEngine::DidChangeClasses(ShadowNode& node, std::span<const ScopedClass> old_classes) {
  const std::span<const ScopedClass> new_classes = node.classes();
  if (!node.IsConnected() || std::ranges::equal(new_classes, old_classes)) return;
  // Only classes on one side count: from "a b" to "b c", the first call invalidates for a and the
  // second for c, while b causes nothing.
  auto invalidate_missing = [&](std::span<const ScopedClass> from,
                                std::span<const ScopedClass> in) {
    for (const ScopedClass& scoped_class : from) {
      if (std::ranges::find(in, scoped_class) != in.end()) continue;
      Invalidate(node, rules_.features().ForClass(scoped_class.name));
    }
  };
  // All the old ones go out and all the new ones in, also those that stay, so that a class listed
  // twice is added and removed equally often.
  for (const ScopedClass& old_class : old_classes) {
    filter_.Remove(SelectorFilter::Kind::kClass, old_class.name);
  }
  for (const ScopedClass& new_class : new_classes) {
    filter_.Add(SelectorFilter::Kind::kClass, new_class.name);
  }
  invalidate_missing(old_classes, new_classes);
  invalidate_missing(new_classes, old_classes);
}

void StyleEngine::DidChangeChildren(ShadowNode& parent, ShadowNode* previous, ShadowNode* next) {
  if (!parent.IsConnected()) return;
  const RuleFeatures& features = rules_.features();
  // Without neighbours the parent was empty before or is empty now, as when its first child comes
  // or its only one goes.
  if (!previous && !next) Invalidate(parent, &features.ForEmptyParent());
  // If C goes from A B C, nothing stands behind and B may have become the last. If B goes, C has
  // another element before it, while A was not the last and still isn't. So one of the two
  // branches is enough.
  if (ShadowNode* behind = SkipRawText(next, &ShadowNode::next_sibling)) {
    Invalidate(*behind, &features.ForElementBehind());
  } else if (ShadowNode* last = SkipRawText(previous, &ShadowNode::previous_sibling)) {
    Invalidate(*last, &features.ForLastElement());
  }
}

void StyleEngine::AddDirtyNode(ShadowNode& node) {
  dirty_nodes_.emplace_back(&node);
  host_.schedule_update();
}

// --- Invalidation ---

void StyleEngine::Invalidate(ShadowNode& node, const InvalidationSet* set) {
  if (!set) return;
  // The node itself is marked at once. Others have to wait for InvalidateStyle, when the changes
  // to the tree up to then have been made.
  if (set->ConcernsSelf()) node.MarkNeedsStyleRecalc(ShadowNodeFlags::kLocalStyleChange);
  if (!set->ConcernsOthers() || IsInvalidated(node, *set)) return;
  invalidations_[&node].push_back(set);
  // The flag stands for a place in invalidated_nodes_, so a node with several sets is listed once
  // and asks for one cycle.
  if (!node.HasFlag(ShadowNodeFlags::kNeedsInvalidation)) {
    node.SetFlag(ShadowNodeFlags::kNeedsInvalidation);
    invalidated_nodes_.emplace_back(&node);
    host_.schedule_update();
  }
}

bool StyleEngine::IsInvalidated(const ShadowNode& node, const InvalidationSet& set) const {
  // Spares the lookup in the map for nodes without the flag, which matters as the walks below ask
  // this for the nodes they visit.
  if (!node.HasFlag(ShadowNodeFlags::kNeedsInvalidation)) return false;
  auto found = invalidations_.find(&node);
  return found != invalidations_.end() &&
         std::ranges::find(found->second, &set) != found->second.end();
}

void StyleEngine::InvalidateStyle() {
  SortByDepth(invalidated_nodes_);
  for (const base::RefPtr<ShadowNode>& node : invalidated_nodes_) {
    auto found = invalidations_.find(node.get());
    if (found == invalidations_.end()) continue;
    for (const InvalidationSet* set : found->second) {
      InvalidateDescendants(*node, *set);
      InvalidateSiblings(*node, *set);
    }
  }
  // Only after all sets have been spread: the walks above stop at nodes that still have the flag,
  // and clearing it on the way would make them cover the same subtrees again.
  for (const base::RefPtr<ShadowNode>& node : invalidated_nodes_) {
    node->ClearFlag(ShadowNodeFlags::kNeedsInvalidation);
  }
  invalidated_nodes_.clear();
  invalidations_.clear();
}

void StyleEngine::InvalidateDescendants(ShadowNode& node, const InvalidationSet& set) {
  const SubjectNames& subjects = set.At(InvalidationSet::kDescendants);
  if (subjects.IsEmpty()) return;
  // Where the same has changed again, that node's turn comes by itself.
  ForEachDescendant(node, [&](ShadowNode& descendant) {
    MarkIfNamed(descendant, subjects);
    // The descendant has been marked by now; only what is below it is left to its own turn. If
    // outer and inner both get class a, the walk from outer ends at inner and the one from inner
    // goes on.
    return !IsInvalidated(descendant, set);
  });
}

void StyleEngine::InvalidateSiblings(ShadowNode& node, const InvalidationSet& set) {
  const SubjectNames& siblings = set.At(InvalidationSet::kFollowingSiblings);
  const SubjectNames& descendants = set.At(InvalidationSet::kDescendantsOfSiblings);
  if (siblings.IsEmpty() && descendants.IsEmpty()) return;
  for (ShadowNode* sibling = node.next_sibling(); sibling; sibling = sibling->next_sibling()) {
    MarkIfNamed(*sibling, siblings);
    if (!descendants.IsEmpty()) {
      ForEachDescendant(*sibling, [&](ShadowNode& descendant) {
        MarkIfNamed(descendant, descendants);
        // No early end here: a descendant with the same set looks for these names below its
        // siblings when its turn comes, not below itself.
        return true;
      });
    }
    // Tested last, because this sibling's own turn starts with the one after it. Its own mark and
    // its subtree have to be dealt with here.
    if (IsInvalidated(*sibling, set)) break;
  }
}

css::CSSApplyContext StyleEngine::ContextOf(const ComputedStyle& style,
                                            const ComputedStyle* parent) const {
  // Viewport and root font size come from the last pass. The other two sizes would be those of
  // whichever node was resolved last, so they are set anew.
  css::CSSApplyContext context = context_;
  context.preload_image = nullptr;
  context.font_size = style.inherited().font_size.GetValue();
  context.parent_font_size = parent ? parent->inherited().font_size.GetValue() : kInitialFontSize;
  return context;
}

// --- The pass ---

void StyleEngine::RecalcStyle(css::CSSApplyContext context, const ShadowNode* page_root) {
  // Marks that are set from here on belong to the next cycle.
  std::vector<base::RefPtr<ShadowNode>> nodes = std::exchange(dirty_nodes_, {});
  if (!host_.parser || nodes.empty()) return;
  // A child inherits from the style that its parent has at that moment, so the parent has to be
  // done first. That may deal with the child as well and clear its marks.
  SortByDepth(nodes);

  // The caller's context doesn't know what rem means, so the size is carried over until the pass
  // comes to the page root.
  const float old_root_font_size = context_.root_font_size;
  context_ = std::move(context);
  context_.root_font_size = old_root_font_size;
  context_.feature_flags = host_.feature_flags;

  // The pass works on context_ itself: it takes the preloading out and writes the font sizes, so
  // the new root font size can be read there afterwards.
  StylePass pass(resolver_, rules_, context_, page_root, sink_);
  // The references keep nodes alive that were removed after they had been marked. Those are passed
  // over, as are nodes already done along with an ancestor.
  for (const base::RefPtr<ShadowNode>& node : nodes) {
    // One that has moved into another page since looks as that one says.
    if (node->IsConnectedTo(*host_.tree) && node->IsInflated() &&
        node->HasFlag(ShadowNodeFlags::kStyleChangeMask)) {
      pass.RecalcStyle(*node);
    }
  }

  // What stands around the page, and had its turn before, may use rem as well.
  const bool stands_in_a_frame = page_root && page_root->depth() > 1;
  // The marks land in the emptied dirty_nodes_ and so bring about one more cycle. If the size
  // stays the same in that one, it ends there.
  if (stands_in_a_frame && context_.root_font_size != old_root_font_size) host_.mark_tree();
}

base::RefPtr<const ComputedStyle> StyleEngine::ResolvePseudoElement(
    const ShadowNode& host, css::PseudoElementType pseudo_element, const ComputedStyle* old_style) {
  const NodeStyle& data = host.style_data;
  // The matched rules are plain pointers into the rule sets, so a list of an older generation must
  // not be followed.
  if (!data.matched_rules || data.matched_rules->generation != rules_.generation()) return nullptr;
  // The host's list has the rules of its pseudo-elements too, and the cascade picks those of the
  // one asked for. The host's own style is the parent to inherit from.
  return resolver_.ResolveStyle(context_,
                                {.defaults = &ComputedStyle::Initial(host_.feature_flags),
                                 .parent = data.computed.get(),
                                 .rules = data.matched_rules.get(),
                                 .pseudo_element = pseudo_element},
                                old_style);
}

}  // namespace tarnwell
