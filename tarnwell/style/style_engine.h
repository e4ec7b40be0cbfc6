#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/css_parser.h"
#include "tarnwell/style/rule_set.h"
#include "tarnwell/style/style_resolver.h"

namespace tarnwell {

class ShadowNode;
class ShadowTree;
class StyleSink;
struct ScopedClass;

// Holds the stylesheets of one page and keeps the styles of its nodes up to date. Nodes report what
// happens to them; an update cycle then calls, in this order:
//
//   engine.ApplyStylesheets();
//   engine.InvalidateStyle();
//   engine.RecalcStyle(context, page_root);
//
// Everything happens on the thread of the scripts.
class StyleEngine {
 public:
  // What the runtime gives. Without a parser, because the runtime has gone, nothing is done.
  struct Host {
    const ShadowTree* tree;
    std::shared_ptr<css::CSSParser> parser;
    FeatureFlags feature_flags;
    ColorScheme color_scheme = ColorScheme::kLight;
    std::function<void()> mark_tree;        // Marks the whole tree for recalculation.
    std::function<void()> schedule_update;  // Asks for an update cycle.
  };

  // The sink has to outlive this object.
  StyleEngine(Host host, StyleSink& sink);
  ~StyleEngine();

  // --- Stylesheets ---

  void AddStylesheetFromString(uint32_t scope, const base::String& text);

  // Compiled sheets that ApplyStylesheets waits for. Their scope may change until then.
  struct AsyncStyleSheets {
    uint32_t scope;
    std::future<css::CSSParser::StyleSheets> sheets;
  };
  std::shared_ptr<AsyncStyleSheets> AddAsyncStylesheets(
      uint32_t scope, std::future<css::CSSParser::StyleSheets> sheets);

  void ClearStylesheets();
  void SetColorScheme(ColorScheme scheme);

  // --- For scripts and elements ---

  base::RefPtr<const CSSStyleDeclaration> ParseInlineStyle(const base::String& text);
  bool Matches(const ShadowNode& node, uint32_t scope, const base::String& selector) const;

  // The rule of the scope or else of scope 0, the last one first; null if there is none. It is the
  // stylesheet's own object unless a var() had to be replaced in it.
  base::RefPtr<const CSSKeyframesRule> FindKeyframes(uint32_t scope, const base::AtomString& name,
                                                     const ComputedStyle& style) const;

  // What this style's values refer to, for those that are applied to it later on.
  css::CSSApplyContext ContextOf(const ComputedStyle& style, const ComputedStyle* parent) const;

  // --- What happens to nodes ---

  // For each node of a subtree, the links standing.
  void DidConnect(ShadowNode& node);
  void WillDisconnect(ShadowNode& node);

  // After the change, with what was there before.
  void DidChangeId(ShadowNode& node, const base::AtomString& old_id);
  void DidChangeClasses(ShadowNode& node, std::span<const ScopedClass> old_classes);

  // After children were inserted or removed between these two; null where there is none.
  void DidChangeChildren(ShadowNode& parent, ShadowNode* previous, ShadowNode* next);

  // For ShadowNode::MarkNeedsStyleRecalc. Asks for an update cycle.
  void AddDirtyNode(ShadowNode& node);

  // --- The update cycle ---

  void ApplyStylesheets();
  void InvalidateStyle();
  // `context` has the viewport and the preloading of images; the rest is filled in here.
  void RecalcStyle(css::CSSApplyContext context, const ShadowNode* page_root);

  // The style of a pseudo-element that the notes of the host's style name. There is something to
  // show if it has content. Null if the rules have changed since the host got its own style.
  base::RefPtr<const ComputedStyle> ResolvePseudoElement(const ShadowNode& host,
                                                         css::PseudoElementType pseudo_element,
                                                         const ComputedStyle* old_style);

  // What rem means.
  float root_font_size() const { return context_.root_font_size; }

 private:
  using Sheets = std::span<const base::RefPtr<const CSSStyleSheet>>;

  void AddSheets(uint32_t scope, Sheets sheets);
  void LoadFontFaces(uint32_t scope);
  void Invalidate(ShadowNode& node, const InvalidationSet* set);
  void InvalidateSiblings(ShadowNode& node, const InvalidationSet& set);
  void InvalidateDescendants(ShadowNode& node, const InvalidationSet& set);
  bool IsInvalidated(const ShadowNode& node, const InvalidationSet& set) const;

  const Host host_;
  StyleSink& sink_;
  ColorScheme color_scheme_;

  std::vector<std::pair<uint32_t, base::RefPtr<const CSSStyleSheet>>> applied_sheets_;  // By scope.
  std::deque<std::shared_ptr<AsyncStyleSheets>> pending_sheets_;
  RuleSetGroup rules_;
  SelectorFilter filter_;
  StyleResolver resolver_;

  std::vector<base::RefPtr<ShadowNode>> dirty_nodes_;
  // Something has changed about these nodes that the rules of others look at.
  std::vector<base::RefPtr<ShadowNode>> invalidated_nodes_;
  std::unordered_map<const ShadowNode*, std::vector<const InvalidationSet*>> invalidations_;
  css::CSSApplyContext context_;  // Of the last pass.
};

}  // namespace tarnwell
