#pragma once

#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tarnwell/css/css_parser.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/style/style_engine.h"
#include "tarnwell/style/style_sink.h"

namespace tarnwell {

// A document for tests, with the calls that scripts would make. Nodes are described as in
// "view#id.class.class {width: 1px}", or "\"text\"".
class TestDocument : public StyleSink {
 public:
  explicit TestDocument(std::string_view css = "", FeatureFlags flags = {});
  // With a sink and a scheduler of one's own.
  TestDocument(std::string_view css, FeatureFlags flags, StyleSink& sink,
               std::shared_ptr<SchedulerDelegate> scheduler);

  ShadowTree& tree() { return *tree_; }
  StyleEngine& engine() { return tree_->style_engine(); }
  // An element without any style of its own, in the page's root.
  ShadowNode& root() { return *root_; }

  // One line for each node, indented by its depth, below `parent`. Returns the first one.
  ShadowNode& Build(ShadowNode& parent, const std::vector<std::string>& lines);
  ShadowNode& Add(ShadowNode& parent, std::string_view description, ShadowNode* before = nullptr);
  void Remove(ShadowNode& node);
  void Move(ShadowNode& node, ShadowNode& parent, ShadowNode* before);
  void CopyFrom(const TestDocument& other);
  void SetClass(ShadowNode& node, std::string_view classes);
  void SetId(ShadowNode& node, std::string_view id);
  void SetStyle(ShadowNode& node, std::string_view text);

  // In the order of the document; null behind the last one.
  static ShadowNode* NextInOrder(const ShadowNode& node);

  // The styles of an update cycle.
  void Update();

  void StyleChanged(ShadowNode& node, const ComputedStyle* old_style,
                    const ComputedStyle& new_style, const PropertySet& changed) override;

  // What was heard during the last update.
  struct Change {
    const ShadowNode* node;
    PropertySet properties;
  };
  std::vector<Change> changes;
  std::vector<std::string> preloaded_images;  // Since the beginning.

  // Not in the page yet.
  ShadowNode& Create(std::string_view description);
  // Out of the page and of everybody's mind, with all that stands below.
  void Forget(ShadowNode& node);

 private:
  base::RefPtr<ShadowTree> tree_;
  std::deque<base::RefPtr<ShadowNode>> nodes_;  // Removed ones may be inserted again.
  ShadowNode* root_;
};

}  // namespace tarnwell
