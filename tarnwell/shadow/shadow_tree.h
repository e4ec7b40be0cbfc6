#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/geometry.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/shadow/binding_base.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/style/style_engine.h"

namespace tarnwell {

class Runtime;
class ShadowNode;
class ShadowTree;
class StyleSink;

// What a tree shares with its nodes, which may outlive it.
struct ShadowContext {
  ShadowTree* tree;  // Null once it has gone.
};

// The elements of one page and all that their look depends on. Scripts build nodes for the tree,
// set the roots, and start rendering; from then on each change leads to an update cycle.
//
// Everything happens on the thread of the scripts.
class ShadowTree final : public SchedulerClient {
 public:
  // What scripts have for the page; null: nothing.
  qp::BindingBase* page = nullptr;

  // What the runtime gives.
  struct Host {
    std::shared_ptr<css::CSSParser> parser;  // Null if the runtime has gone: nothing gets a style.
    std::shared_ptr<SchedulerDelegate> scheduler;
    FeatureFlags feature_flags = {};
    ColorScheme color_scheme = ColorScheme::kLight;
    // Starts loading an image ahead of its first use; may be empty.
    std::function<void(const std::string& url)> preload_image = nullptr;
    base::WeakPtr<Runtime> runtime{};  // For elements that need more of it.
  };

  // The sink has to outlive the tree.
  ShadowTree(Host host, StyleSink& sink);
  ~ShadowTree() override;

  // The page's element gets the size of the view. If it stands in an outer one, that one is shown
  // with it. True: the window shows something else by now, and has to be given the new roots.
  bool SetRoot(base::RefPtr<ShadowNode> page_root, base::RefPtr<ShadowNode> outer_root,
               bool pointer_events_none);
  ShadowNode* page_root() const { return page_root_.get(); }
  ShadowNode* outer_root() const { return outer_root_.get(); }
  ShadowNode* root_container() const { return root_container_.get(); }

  // Shows the page. The size of its view has to be known by then. `on_started`, if there is one, is
  // called after the first style pass; a second call of StartRender does nothing.
  void StartRender(const std::function<void()>& on_started);

  void SetViewport(Size size, EdgeInsets safe_area);
  Size viewport_size() const { return viewport_size_; }
  // Only while a screen reader may listen do elements get widgets for it.
  void SetAccessibilityEnabled(bool enabled);
  bool accessibility_enabled() const { return accessibility_enabled_; }

  // What lengths refer to, but for font sizes.
  css::CSSApplyContext ApplyContext() const;

  // Something that is shown with an element, but stands in no parent. The element must not be shown
  // in it.
  void AddTopNode(ShadowNode& node, const ShadowNode& element);
  void RemoveTopNode(const ShadowNode& element);
  bool IsShownIn(const ShadowNode& top, const ShadowNode& element) const;

  void MarkNeedsRecalcStyle();
  // An update cycle: styles, elements that asked for it, then the widgets.
  void Update();
  // Its first part.
  void RecalcStyle();
  bool OnScheduled() override;
  // Called once, at the end of the next update cycle, or of this one.
  void AddRenderCompletionTask(base::Closure task) {
    render_completion_tasks_.push_back(std::move(task));
  }
  // An element will want it.
  void PreloadImage(const std::string& url) const {
    if (host_.preload_image) host_.preload_image(url);
  }

  // For ShadowNode::AskForFinishUpdate.
  void AddNodeToFinish(ShadowNode& node);

  std::shared_ptr<const ShadowContext> context() const { return context_; }
  StyleEngine& style_engine() { return style_engine_; }
  StyleSink& sink() const { return sink_; }
  const FeatureFlags& feature_flags() const { return host_.feature_flags; }
  const base::WeakPtr<Runtime>& runtime() const { return host_.runtime; }

 private:
  StyleEngine::Host HostOfStyleEngine();
  ShadowNode* TopNode() const;
  void DisconnectTopNode();
  void TakeOver(ShadowNode& top);
  void PutPageIntoContainer();
  base::RefPtr<const CSSStyleDeclaration> FullSize();
  void FinishNodes();
  void FireRenderCompletionTasks();

  const std::shared_ptr<ShadowContext> context_;
  const Host host_;
  StyleSink& sink_;
  StyleEngine style_engine_;

  base::RefPtr<ShadowNode> page_root_;
  base::RefPtr<ShadowNode> outer_root_;
  base::RefPtr<ShadowNode> root_container_;  // Stands between the two and carries the page.

  struct FurtherTopNode {
    base::RefPtr<ShadowNode> node;
    const ShadowNode* element;
  };
  std::vector<FurtherTopNode> further_top_nodes_;

  bool render_started_ = false;
  bool accessibility_enabled_ = false;
  bool needs_update_ = false;  // Something was marked after the last style pass had begun.
  std::vector<base::RefPtr<ShadowNode>> nodes_to_finish_;
  std::deque<base::Closure> render_completion_tasks_;
  Size viewport_size_;
  EdgeInsets safe_area_;
  base::WeakPtrFactory weak_factory_;
};

}  // namespace tarnwell
