/*
 * Puts a page together from its roots and takes it through its updates. SetRoot places the page
 * root in a container, which stands inside the outer root if there is one. StartRender connects
 * the top node and runs the first update at once; later ones come from the scheduler through
 * OnScheduled. An update computes styles, finishes nodes, ends the update at the sink and then
 * fires completion tasks. needs_update_ carries over whatever was marked too late for the current
 * round.
 */
#include "tarnwell/shadow/shadow_tree.h"

#include <algorithm>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/css/css_apply_context.h"
#include "tarnwell/css/developer_log.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/style/style_sink.h"

namespace tarnwell {

namespace {

// Stands around the page and has nothing of its own.
class ContainerShadowNode final : public ShadowNode {
 public:
  explicit ContainerShadowNode(ShadowTree& tree) : ShadowNode(tree, ShadowNodeType::kRoot) {}

 private:
  base::RefPtr<PseudoNode> CreatePseudoNode(css::PseudoElementType) override { return nullptr; }
};

}  // namespace

// HostOfStyleEngine() reads host_, so that member has to be initialized before style_engine_. The
// nodes share context_, which may outlive the tree.
ShadowTree::ShadowTree(Host host, StyleSink& sink)
    : context_(std::make_shared<ShadowContext>(this)),
      host_(std::move(host)),
      sink_(sink),
      style_engine_(HostOfStyleEngine(), sink) {
  if (!host_.parser) {
    TARNWELL_LOG(kError) << "creating ShadowTree, but runtime is unavailable";
  }
  // A weak pointer, so the scheduler doesn't keep a bare pointer to a tree that is gone.
  host_.scheduler->SetSchedulerClient(weak_factory_.GetWeakPtr(this));
}

StyleEngine::Host ShadowTree::HostOfStyleEngine() {
  return {.tree = this,
          .parser = host_.parser,
          .feature_flags = host_.feature_flags,
          .color_scheme = host_.color_scheme,
          .mark_tree = [this] { MarkNeedsRecalcStyle(); },
          .schedule_update =
              [this] {
                needs_update_ = true;
                host_.scheduler->ScheduleUpdate();
              }};
}

ShadowTree::~ShadowTree() {
  // Has to come before context_->tree is cleared, while the nodes can still reach the tree.
  // Afterwards their requests to widgets find null and do nothing.
  DisconnectTopNode();
  // Scripts may still hold nodes.
  context_->tree = nullptr;
}

// --- Roots ---

ShadowNode* ShadowTree::TopNode() const {
  return outer_root_ ? outer_root_.get() : root_container_.get();
}

void ShadowTree::DisconnectTopNode() {
  // Scripts may have moved it into another page.
  ShadowNode* top = TopNode();
  if (top && top->IsConnectedTo(*this)) top->DisconnectFromShadowTree();
}

// Returns true only if rendering has started and a new container was connected, so the top may be
// another node than before. False means that the shown container was kept, or that StartRender
// still has to connect it.
bool ShadowTree::SetRoot(base::RefPtr<ShadowNode> page_root, base::RefPtr<ShadowNode> outer_root,
                         bool pointer_events_none) {
  if (render_started_ && root_container_ && outer_root_ == outer_root &&
      root_container_->IsConnectedTo(*this)) {
    // This very container is what the window shows.
    if (page_root_) root_container_->RemoveChild(*page_root_);
    page_root_ = std::move(page_root);
    if (!page_root_) return false;
    // The new page may itself be a child of the outer root. The container then takes its place
    // before the page moves inside; otherwise it stays where it is.
    if (outer_root_) outer_root_->InsertBefore(*root_container_, page_root_.get());
    PutPageIntoContainer();
    return false;
  }
  // Has to come before the roots are overwritten, since TopNode() reads them.
  DisconnectTopNode();
  if (root_container_ && root_container_->parent_node()) {
    root_container_->parent_node()->RemoveChild(*root_container_);
  }
  page_root_ = std::move(page_root);
  outer_root_ = std::move(outer_root);
  if (outer_root_) TakeOver(*outer_root_);

  root_container_ = base::MakeRefCounted<ContainerShadowNode>(*this);
  if (pointer_events_none) {
    root_container_->SetInlineStyle(base::String::FromUtf8("pointer-events: none;"));
  }
  // As the window does where there is nothing around it.
  if (outer_root_) root_container_->UpdateInlineStyle(*FullSize(), true);
  // In the place of the page, or last.
  if (outer_root_ && !outer_root_->InsertBefore(*root_container_, page_root_.get())) {
    outer_root_->AppendChild(*root_container_);
  }
  if (page_root_) PutPageIntoContainer();

  if (!render_started_) return false;
  // Connects once the tree is complete, so container and page go in together.
  TopNode()->ConnectToShadowTree(*this);
  MarkNeedsRecalcStyle();
  return true;
}

// It leaves its place, as all nodes do that are put elsewhere. Another page may have made it, or
// have shown it with a container of its own.
void ShadowTree::TakeOver(ShadowNode& top) {
  // Comes before AdoptContext, which looks at the parent to tell whether the node stands in text.
  ShadowNode::Detach(top);
  top.AdoptContext(context_);
  ShadowNode* child = top.first_child();
  while (child && child->type() != ShadowNodeType::kRoot) child = child->next_sibling();
  if (child) top.RemoveChild(*child);
}

base::RefPtr<const CSSStyleDeclaration> ShadowTree::FullSize() {
  return style_engine_.ParseInlineStyle(base::String::FromUtf8("width: 100%;height: 100%;"));
}

void ShadowTree::PutPageIntoContainer() {
  // The container now stands in the page's old place, so the flag moves to it.
  if (page_root_->HasFlag(ShadowNodeFlags::kDetached)) {
    page_root_->ClearFlag(ShadowNodeFlags::kDetached);
    root_container_->SetFlag(ShadowNodeFlags::kDetached);
  }
  if (!root_container_->AppendChild(*page_root_)) {
    TARNWELL_LOG(kError) << "the root node of the page contains its outer root node";
    return;
  }
  page_root_->UpdateInlineStyle(*FullSize(), true);
}

// Works once; further calls return without calling on_started.
void ShadowTree::StartRender(const std::function<void()>& on_started) {
  if (render_started_) return;
  if (ShadowNode* top = TopNode()) {
    // Scripts may have moved it since. Where it is shown it stays.
    if (!top->IsConnected()) ShadowNode::Detach(*top);
    top->ConnectToShadowTree(*this);
  } else {
    css::TellDeveloper(css::DeveloperLogLevel::kError,
                       "nothing is shown: startRender has to come after attach");
  }
  MarkNeedsRecalcStyle();
  Update();
  // Set even if there was nothing to show: from now on SetRoot connects a new top itself. Until
  // here OnScheduled refuses to update, so the flag has to precede FlushTasks.
  render_started_ = true;
  host_.scheduler->FlushTasks();
  if (on_started) on_started();
}

// Maybe in something that is shown with another element, and that one in the top node.
bool ShadowTree::IsShownIn(const ShadowNode& top, const ShadowNode& element) const {
  // Serves as queue and as list of those already seen, which ends the search if nodes show each
  // other in a circle. Say the element is in N, and N is shown with F: the first round adds F, and
  // the second finds F in the top node. The loop goes by index because the vector grows meanwhile.
  std::vector<const ShadowNode*> elements{&element};  // Several may show the same node.
  for (size_t i = 0; i < elements.size(); ++i) {
    const ShadowNode* shown = elements[i];
    if (top.Contains(*shown)) return true;
    while (shown->parent()) shown = shown->parent();
    for (const FurtherTopNode& other : further_top_nodes_) {
      const bool is_new = std::ranges::find(elements, other.element) == elements.end();
      if (other.node == shown && is_new) elements.push_back(other.element);
    }
  }
  return false;
}

void ShadowTree::AddTopNode(ShadowNode& node, const ShadowNode& element) {
  // The entry holds a reference before TakeOver detaches the node from a parent that may have held
  // the last one. The element is a bare pointer, so RemoveTopNode has to be called before it dies.
  further_top_nodes_.push_back({base::RefPtr(&node), &element});
  TakeOver(node);
  node.ConnectToShadowTree(*this);
  node.MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
}

void ShadowTree::RemoveTopNode(const ShadowNode& element) {
  const auto found = std::ranges::find(further_top_nodes_, &element, &FurtherTopNode::element);
  if (found == further_top_nodes_.end()) return;
  // Keeps the node alive past the erasure, for the checks below.
  const base::RefPtr<ShadowNode> node = std::move(found->node);
  further_top_nodes_.erase(found);
  // Scripts may have put it elsewhere meanwhile: into an element, into another page, or with
  // another element.
  const bool is_shown_again = std::ranges::any_of(
      further_top_nodes_, [&](const FurtherTopNode& other) { return other.node == node; });
  const bool is_left_alone =
      node->IsConnectedTo(*this) && !node->parent_node() && node != TopNode() && !is_shown_again;
  if (is_left_alone) node->DisconnectFromShadowTree();
}

// --- Updates ---

void ShadowTree::SetViewport(Size size, EdgeInsets safe_area) {
  viewport_size_ = size;
  safe_area_ = safe_area;
  MarkNeedsRecalcStyle();
}

void ShadowTree::SetAccessibilityEnabled(bool enabled) {
  accessibility_enabled_ = enabled;
  MarkNeedsRecalcStyle();
}

void ShadowTree::MarkNeedsRecalcStyle() {
  if (ShadowNode* top = TopNode()) top->MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
  for (const FurtherTopNode& top : further_top_nodes_) {
    top.node->MarkNeedsStyleRecalc(ShadowNodeFlags::kSubtreeStyleChange);
  }
}

bool ShadowTree::OnScheduled() {
  if (!render_started_) return false;
  Update();
  // True if something was marked after RecalcStyle cleared the flag, or if a completion task ran.
  return needs_update_;
}

void ShadowTree::Update() {
  RecalcStyle();
  FinishNodes();
  sink_.EndUpdate();
  FireRenderCompletionTasks();
}

void ShadowTree::AddNodeToFinish(ShadowNode& node) {
  // Keeps a node from being listed twice, however often it asks in one round.
  if (node.HasFlag(ShadowNodeFlags::kAsksForFinish)) return;
  node.SetFlag(ShadowNodeFlags::kAsksForFinish);
  nodes_to_finish_.emplace_back(&node);
  host_.scheduler->ScheduleUpdate();
}

void ShadowTree::FinishNodes() {
  // Takes the list away first, so a node that asks again in FinishUpdate lands in the new list,
  // for the next update. The flag is cleared before the call, or that request would be ignored.
  for (const base::RefPtr<ShadowNode>& node : std::exchange(nodes_to_finish_, {})) {
    node->ClearFlag(ShadowNodeFlags::kAsksForFinish);
    node->FinishUpdate();
  }
}

void ShadowTree::FireRenderCompletionTasks() {
  while (!render_completion_tasks_.empty()) {
    // Moved out and popped before it runs, because it may add tasks. Those still run in this loop.
    const base::Closure task = std::move(render_completion_tasks_.front());
    render_completion_tasks_.pop_front();
    needs_update_ = true;  // The widgets hear at its end what the task asks of them.
    task();
  }
}

css::CSSApplyContext ShadowTree::ApplyContext() const {
  css::CSSApplyContext context;
  context.SetRoom(viewport_size_, safe_area_);
  context.feature_flags = host_.feature_flags;
  return context;
}

void ShadowTree::RecalcStyle() {
  css::CSSApplyContext context = ApplyContext();
  context.preload_image = host_.preload_image;

  style_engine_.ApplyStylesheets();
  style_engine_.InvalidateStyle();
  // Marks made while RecalcStyle runs set the flag again and lead to another round; clearing it
  // afterwards would lose them.
  needs_update_ = false;  // The next step does all that has been marked by now.
  style_engine_.RecalcStyle(std::move(context), page_root_.get());
}

}  // namespace tarnwell
