/*
 * Ties an element to its widgets. ConnectWidgets runs at each connection and, if the element has
 * no widgets yet, calls Inflate, which returns one maker for the element's own widget, its marks
 * and its parts. Later requests go through ChangeWidgets and CallWidgets to the sink of the tree
 * in context_. DropWidgets undoes the inflation. Inflate and DropWidgets change inflated_ and the
 * InflatedNodes map together, so a view tag finds a node only while that node is inflated.
 */
#include <atomic>
#include <memory>
#include <unordered_map>
#include <utility>

#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/shadow/worklet_nodes.h"
#include "tarnwell/style/style_sink.h"
#include "tarnwell/widgets/text.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

// What elements have to do with their widgets on the UI thread: making them, asking them, answers.
namespace tarnwell {

namespace {

constexpr auto kKnownToWorklets = ShadowNodeFlags::kHasRef | ShadowNodeFlags::kHasAnimatedStyle;

// Counts up before it returns, so the first tag is 1. The counter is atomic, so concurrent calls
// get different tags.
uint32_t GenerateViewTag() {
  static std::atomic<uint32_t> last_tag{0};
  return ++last_tag;
}

// Of the nodes that the UI thread may speak of.
std::unordered_map<uint32_t, ShadowNode*>& InflatedNodes() {
  // Allocated once and not deleted, so a node destroyed late at program exit can still erase
  // itself. The pointers own nothing: DropWidgets has to take a node out before it dies.
  static auto& nodes = *new std::unordered_map<uint32_t, ShadowNode*>;
  return nodes;
}

}  // namespace

ShadowNode::ShadowNode(ShadowTree& tree, ShadowNodeType type, base::AtomString tag_name)
    : Node(/*is_fragment=*/false),
      context_(tree.context()),
      type_(type),
      view_tag_(GenerateViewTag()),
      tag_name_(std::move(tag_name)) {
  tree.sink().Made();
}

ShadowNode::~ShadowNode() {
  if (HasFlag(kKnownToWorklets) && WorkletNodes::instance) {
    WorkletNodes::instance->Forget(view_tag_);
  }
  // Takes the node out of InflatedNodes, or FromViewTag would hand out a dangling pointer.
  DropWidgets();
}

ShadowNode* ShadowNode::FromViewTag(uint32_t tag) {
  const auto found = InflatedNodes().find(tag);
  return found == InflatedNodes().end() ? nullptr : found->second;
}

// Creates the geometry part if the node has none yet. Null means that the tag belongs to no
// inflated node.
GeometryListener* ShadowNode::ListenerOf(uint32_t tag) {
  ShadowNode* node = FromViewTag(tag);
  return node ? &node->geometry() : nullptr;
}

WidgetManager& ShadowNode::widgets() {
  if (!widgets_) {
    // The raw text flag is read here once. Setting it later doesn't reach a manager that exists.
    widgets_ = base::MakeRefCounted<WidgetManager>(view_tag_, HasFlag(ShadowNodeFlags::kRawText));
  }
  return *widgets_;
}

// --- Making them ---

bool ShadowNode::IsInText() const { return parent() && parent()->type_ == ShadowNodeType::kText; }

void ShadowNode::AdoptContext(const std::shared_ptr<const ShadowContext>& context) {
  // Another page has shown it, or text, which has other widgets for what stands in it.
  if (context_ != context || inflated_in_text_ != IsInText()) DropWidgets();
  context_ = context;
}

void ShadowNode::ConnectWidgets() {
  WillConnect();
  StyleSink& sink = context_->tree->sink();
  // Widgets outlive a disconnection, so an element that comes back skips this and is just reported
  // as connected.
  if (!inflated_) {
    sink.Inflated(*this, Inflate());
    if (HasFlag(kKnownToWorklets) && WorkletNodes::instance) {
      WorkletNodes::instance->DidInflate(*this);
    }
  }
  sink.Connected(*this);
  if (!pseudo_nodes_) return;
  for (const auto& pseudo_node : *pseudo_nodes_) {
    if (pseudo_node) sink.Connected(*pseudo_node);
  }
}

// The next connection is the first one again.
void ShadowNode::DropWidgets() {
  // Makes a second call harmless, such as the one from the destructor after AdoptContext has
  // dropped them.
  if (!inflated_) return;
  InflatedNodes().erase(view_tag_);
  inflated_ = false;
  widgets_ = nullptr;
  // Without this check SetPseudoNode would allocate the array just to store two nulls.
  if (pseudo_nodes_) {
    SetPseudoNode(css::PseudoElementType::kBefore, nullptr);
    SetPseudoNode(css::PseudoElementType::kAfter, nullptr);
  }
  style_data.computed = nullptr;
  if (geometry_) geometry_->AskAgain();
  MarkChildrenChanged();
}

WidgetMaker ShadowNode::Inflate() {
  inflated_ = true;
  // Kept for AddMarks below, and for AdoptContext, which compares it with the later place.
  inflated_in_text_ = IsInText();
  InflatedNodes().emplace(view_tag_, this);

  // May be empty. It has to run first, because the marks use the layout node of the chain without
  // a null check.
  WidgetMaker own_widget = CreateConcreteWidget();
  WidgetSteps steps;  // Behind that one; most elements have none.
  AddMarks(steps);
  if (gestures_) gestures_->AddStep(steps);
  if (semantics_) semantics_->AddStep(steps);
  if (geometry_) geometry_->AddStep(steps);

  if (steps.empty()) return own_widget;
  if (own_widget) steps.insert(steps.begin(), std::move(own_widget));
  // The steps run in the order they were added. An element in text with a repaint boundary and no
  // parts gives three: its own widget, the WidgetSpan, then MarkWillChange.
  return [steps = std::move(steps)](WidgetManager& chain) {
    for (const auto& step : steps) step(chain);
  };
}

// What its layout node has to know of it.
void ShadowNode::AddMarks(WidgetSteps& steps) const {
  if (!HasLayoutNode()) return;
  if (inflated_in_text_) {
    steps.push_back([](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kWidgetSpan, base::MakeRefCounted<WidgetSpan>(chain));
    });
  }
  if (type_ == ShadowNodeType::kPseudo || HasFlag(ShadowNodeFlags::kRawText)) {
    steps.push_back([](WidgetManager& chain) { chain.layout_node()->MarkAsPart(); });
  }
  if (HasFlag(ShadowNodeFlags::kRepaintBoundary)) {
    steps.push_back([](WidgetManager& chain) { chain.layout_node()->MarkWillChange(); });
  }
  if (HasFlag(ShadowNodeFlags::kTouchStartPassive | ShadowNodeFlags::kTouchMovePassive)) {
    steps.push_back([](WidgetManager& chain) { chain.layout_node()->SetListenerOption(true); });
  }
}

// --- Asking them ---

void ShadowNode::ChangeWidgets(std::function<void(WidgetManager&)> change) {
  // Without widgets or a living tree the change is dropped, not kept for later. State that must
  // survive has to be stored in the node, where Inflate can read it.
  if (inflated_ && context_->tree) context_->tree->sink().ChangeWidgets(*this, std::move(change));
}

void ShadowNode::CallWidgets(std::function<void(WidgetManager&)> call) {
  if (inflated_ && context_->tree) context_->tree->sink().CallWidgets(*this, std::move(call));
}

// Looks the widget up when the result runs, not now, and skips the task if the chain has no
// concrete widget by then.
std::function<void(WidgetManager&)> ShadowNode::OnOwnWidget(std::function<void(Widget&)> task) {
  return [task = std::move(task)](WidgetManager& chain) {
    if (Widget* widget = chain.Get(WidgetIdentifier::kConcreteWidget)) task(*widget);
  };
}

void ShadowNode::AskForFinishUpdate() {
  if (context_->tree) context_->tree->AddNodeToFinish(*this);
}

// --- Its parts ---

NodeGeometry& ShadowNode::geometry() {
  if (!geometry_) geometry_ = std::make_unique<NodeGeometry>(*this);
  return *geometry_;
}

NodeGestures& ShadowNode::gestures() {
  if (!gestures_) gestures_ = std::make_unique<NodeGestures>(*this);
  return *gestures_;
}

void ShadowNode::HandleSemanticsAttributes(const binding::JSArguments& attributes) {
  // One known attribute is enough to pass on the whole list. With none, no semantics part is made.
  if (!std::ranges::any_of(attributes, NodeSemantics::KnowsAttribute,
                           &binding::JSArguments::value_type::first)) {
    return;
  }
  if (!semantics_) semantics_ = std::make_unique<NodeSemantics>(*this);
  semantics_->HandleAttributes(attributes);
}

void ShadowNode::HandleSemantics(SemanticsInfo& info) {
  if (info.role == "button" && !HasFlag(ShadowNodeFlags::kAriaHiddenSet)) info.hidden = false;
}

// --- Others ---

void ShadowNode::SetListenerOption(const base::AtomString& event, bool option) {
  static const auto kTouchStart = base::AtomString::FromUtf8("touchstart");
  static const auto kTouchMove = base::AtomString::FromUtf8("touchmove");
  const ShadowNodeFlags flag = event == kTouchStart  ? ShadowNodeFlags::kTouchStartPassive
                               : event == kTouchMove ? ShadowNodeFlags::kTouchMovePassive
                                                     : ShadowNodeFlags{};
  // Other events have no flag and change nothing.
  if (flag == ShadowNodeFlags{}) return;
  // The flag stands for the option being off: false sets it and true clears it.
  if (option) {
    ClearFlag(flag);
  } else {
    SetFlag(flag);
  }
  // The layout node has one option for both events, so it is worked out from the two flags
  // together, not from the one just changed.
  const bool is_any =
      HasFlag(ShadowNodeFlags::kTouchStartPassive | ShadowNodeFlags::kTouchMovePassive);
  // Does nothing before inflation. The flags stay set, and AddMarks reads them then.
  CallWidgets([is_any](WidgetManager& chain) {
    if (chain.layout_node()) chain.layout_node()->SetListenerOption(is_any);
  });
}

PseudoNode* ShadowNode::pseudo_node(css::PseudoElementType type) const {
  // The comparison is the index: 0 for kBefore, 1 for kAfter.
  return pseudo_nodes_ ? (*pseudo_nodes_)[type == css::PseudoElementType::kAfter].get() : nullptr;
}

void ShadowNode::SetPseudoNode(css::PseudoElementType type, base::RefPtr<PseudoNode> node) {
  if (!pseudo_nodes_) pseudo_nodes_ = std::make_unique<std::array<base::RefPtr<PseudoNode>, 2>>();
  base::RefPtr<PseudoNode>& place = (*pseudo_nodes_)[type == css::PseudoElementType::kAfter];
  if (place) {  // Scripts may go on holding it.
    Drop(*place);
    // A node still held by a script must not point to a parent that may be gone.
    place->parent_node_ = nullptr;
  }
  place = std::move(node);
}

// Sets the parent but doesn't store the node, which is up to SetPseudoNode. Needs a living tree,
// as context_->tree is dereferenced.
base::RefPtr<PseudoNode> ShadowNode::CreatePseudoNode(css::PseudoElementType type) {
  auto node = base::MakeRefCounted<PseudoNode>(*context_->tree, type);
  node->parent_node_ = this;
  return node;
}

}  // namespace tarnwell
