#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/shadow/worklet_nodes.h"
#include "tarnwell/style/style_sink.h"
#include "tarnwell/widgets/gesture_detector.h"
#include "tarnwell/widgets/semantics.h"
#include "tarnwell/widgets/semantics_info.h"
#include "tarnwell/widgets/text.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

// What elements have to do with their widgets on the UI thread: making them, asking them, answers.
namespace tarnwell {

namespace {

constexpr auto kKnownToWorklets = ShadowNodeFlags::kHasRef | ShadowNodeFlags::kHasAnimatedStyle;

uint32_t GenerateViewTag() {
  static std::atomic<uint32_t> last_tag{0};
  return ++last_tag;
}

// Of the nodes that the UI thread may speak of.
std::unordered_map<uint32_t, ShadowNode*>& InflatedNodes() {
  static auto& nodes = *new std::unordered_map<uint32_t, ShadowNode*>;
  return nodes;
}

}  // namespace

ShadowNode::ShadowNode(ShadowTree& tree, ShadowNodeType type, base::AtomString tag_name)
    : Node(/*is_fragment=*/false),
      context_(tree.context()),
      type_(type),
      view_tag_(GenerateViewTag()),
      tag_name_(std::move(tag_name)) {}

ShadowNode::~ShadowNode() {
  if (HasFlag(kKnownToWorklets) && WorkletNodes::instance) {
    WorkletNodes::instance->Forget(view_tag_);
  }
  DropWidgets();
}

ShadowNode* ShadowNode::FromViewTag(uint32_t tag) {
  const auto found = InflatedNodes().find(tag);
  return found == InflatedNodes().end() ? nullptr : found->second;
}

WidgetManager& ShadowNode::widgets() {
  if (!widgets_) {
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
  ConnectCompanion();
  StyleSink& sink = context_->tree->sink();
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
  if (!inflated_) return;
  InflatedNodes().erase(view_tag_);
  inflated_ = false;
  widgets_ = nullptr;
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
  inflated_in_text_ = IsInText();
  InflatedNodes().emplace(view_tag_, this);

  std::vector<std::function<void(WidgetManager&)>> steps;
  if (WidgetMaker maker = CreateConcreteWidget()) steps.push_back(std::move(maker));
  if (HasLayoutNode() && inflated_in_text_) {
    steps.push_back([](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kWidgetSpan, base::MakeRefCounted<WidgetSpan>(chain));
    });
  }
  if (HasLayoutNode() && gesture_handlers_ && !gesture_handlers_->empty()) {
    steps.push_back([handlers = *gesture_handlers_](WidgetManager& chain) {
      chain.Set(WidgetIdentifier::kGestureDetector,
                base::MakeRefCounted<GestureDetector>(chain, handlers));
    });
  }
  if (HasLayoutNode() && context_->tree->accessibility_enabled()) {
    HandleSemantics();
    if (semantics && !(semantics->label.empty() && semantics->role.empty())) {
      steps.push_back([info = *semantics](WidgetManager& chain) {
        chain.Set(WidgetIdentifier::kSemantics, base::MakeRefCounted<Semantics>(chain, info));
      });
    }
  }
  if (HasLayoutNode()) {
    const auto add = [&](std::function<void(YogaNode&)> step) {
      steps.push_back(
          [step = std::move(step)](WidgetManager& chain) { step(*chain.layout_node()); });
    };
    if (type_ == ShadowNodeType::kPseudo || HasFlag(ShadowNodeFlags::kRawText)) {
      add([](YogaNode& node) { node.MarkAsPart(); });
    }
    if (HasFlag(ShadowNodeFlags::kRepaintBoundary)) {
      add([](YogaNode& node) { node.MarkWillChange(); });
    }
    if (HasFlag(ShadowNodeFlags::kTouchStartPassive | ShadowNodeFlags::kTouchMovePassive)) {
      add([](YogaNode& node) { node.SetListenerOption(true); });
    }
    if (geometry_) {
      for (const uint32_t request : std::exchange(geometry_->waiting_for_widgets, {})) {
        add([request](YogaNode& node) { node.EnqueueLayoutFinished(request); });
      }
      if (geometry_->on_layout) add([](YogaNode& node) { node.SetReportsLayout(true); });
      if (geometry_->on_intersection) {
        add([margins = geometry_->intersection_margins,
             thresholds = geometry_->intersection_thresholds](YogaNode& node) {
          node.SetIntersectionListener(margins, thresholds, true);
        });
      }
    }
  } else if (geometry_ && !geometry_->waiting_for_widgets.empty()) {
    // It has become a part of a text, which has no box. Callbacks may edit the tree: not now.
    context_->tree->AddRenderCompletionTask(
        [self = base::RefPtr(this), requests = std::exchange(geometry_->waiting_for_widgets, {})] {
          for (const uint32_t request : requests) self->geometry_->DidAnswer(request, {});
        });
  }
  if (steps.empty()) return nullptr;
  if (steps.size() == 1) return std::move(steps.front());
  return [steps = std::move(steps)](WidgetManager& chain) {
    for (const auto& step : steps) step(chain);
  };
}

// --- Asking them ---

void ShadowNode::ChangeConcreteWidget(std::function<void(Widget&)> change) {
  if (!inflated_ || !context_->tree) return;
  context_->tree->sink().ChangeWidgets(*this, [change = std::move(change)](WidgetManager& chain) {
    if (Widget* widget = chain.Get(WidgetIdentifier::kConcreteWidget)) change(*widget);
  });
}

void ShadowNode::CallOwnWidget(std::function<void(Widget&)> call) {
  CallWidgets([call = std::move(call)](WidgetManager& chain) {
    if (Widget* widget = chain.Get(WidgetIdentifier::kConcreteWidget)) call(*widget);
  });
}

void ShadowNode::CallWidgets(std::function<void(WidgetManager&)> call) {
  if (inflated_ && context_->tree) context_->tree->sink().CallWidgets(*this, std::move(call));
}

void ShadowNode::AskForFinishUpdate() {
  if (context_->tree) context_->tree->AddNodeToFinish(*this);
}

// --- Gestures ---

GestureHandlers& ShadowNode::gesture_handlers() {
  if (!gesture_handlers_) gesture_handlers_ = std::make_unique<GestureHandlers>();
  return *gesture_handlers_;
}

void ShadowNode::ApplyGestures() {
  if (!inflated_ || !HasLayoutNode() || !context_->tree) return;
  context_->tree->sink().ChangeWidgets(
      *this, [handlers = gesture_handlers()](WidgetManager& chain) {
        chain.Ensure<GestureDetector>(WidgetIdentifier::kGestureDetector).SetHandlers(handlers);
      });
}

// --- Geometry ---

NodeGeometry& ShadowNode::geometry() {
  if (!geometry_) geometry_ = std::make_unique<NodeGeometry>();
  return *geometry_;
}

void ShadowNode::AskAfterLayout(NodeGeometry::Callback callback) {
  if (!HasLayoutNode()) {
    NodeGeometry::Answer nothing;
    return callback(nothing);
  }
  const uint32_t request = geometry().Add(std::move(callback));
  if (!inflated_) return geometry_->waiting_for_widgets.push_back(request);
  CallWidgets(
      [request](WidgetManager& chain) { chain.layout_node()->EnqueueLayoutFinished(request); });
}

void ShadowNode::SetOnLayoutFinished(std::function<void(Rect, Rect)> callback) {
  AskAfterLayout([callback = std::move(callback)](NodeGeometry::Answer& answer) {
    callback(answer.in_window, answer.in_parent);
  });
}

void ShadowNode::OnLatestLayoutMetricsAvailable(
    std::function<void(const LayoutMetrics&)> callback) {
  AskAfterLayout(
      [callback = std::move(callback)](NodeGeometry::Answer& answer) { callback(answer.metrics); });
}

void ShadowNode::GetBoundingClientRect(std::function<void(Rect)> callback) {
  if (!inflated_ || !HasLayoutNode()) return callback({});
  const uint32_t request =
      geometry().Add([callback = std::move(callback)](NodeGeometry::Answer& answer) {
        callback(answer.in_window);
      });
  CallWidgets([request](WidgetManager& chain) { chain.layout_node()->AnswerNow(request); });
}

void ShadowNode::SetOnLayoutCallback(std::function<void(Rect)> callback) {
  const bool reports = bool(callback);
  geometry().on_layout = std::move(callback);
  CallWidgets([reports](WidgetManager& chain) {
    if (chain.layout_node()) chain.layout_node()->SetReportsLayout(reports);
  });
}

void ShadowNode::SetIntersectionListener(EdgeInsets margins, std::vector<float> thresholds,
                                         IntersectionListener listener) {
  NodeGeometry& geometry = this->geometry();
  geometry.on_intersection = std::move(listener);
  geometry.intersection_margins = margins;
  geometry.intersection_thresholds = thresholds;
  CallWidgets([margins, thresholds = std::move(thresholds),
               has_listener = bool(geometry.on_intersection)](WidgetManager& chain) {
    if (chain.layout_node()) {
      chain.layout_node()->SetIntersectionListener(margins, thresholds, has_listener);
    }
  });
}

void ShadowNode::TakeSnapshotPrivate(ImageByteFormat format,
                                     std::function<void(std::vector<uint8_t>)> callback) {
  if (!HasFlag(ShadowNodeFlags::kRepaintBoundary)) {
    TARNWELL_LOG(kError) << "[Tarnwell.Critical] takeSnapshotPrivate can only be used in "
                            "repaintBoundary";
    return;
  }
  if (!inflated_ || !HasLayoutNode()) return;
  const uint32_t request =
      geometry().Add([callback = std::move(callback)](NodeGeometry::Answer& answer) {
        if (!answer.snapshot.empty()) callback(std::move(answer.snapshot));
      });
  CallWidgets([request, format](WidgetManager& chain) {
    chain.layout_node()->TakeSnapshot(request, format);
  });
}

// --- Others ---

void ShadowNode::SetListenerOption(const base::AtomString& event, bool option) {
  static const auto kTouchStart = base::AtomString::FromUtf8("touchstart");
  static const auto kTouchMove = base::AtomString::FromUtf8("touchmove");
  const ShadowNodeFlags flag = event == kTouchStart  ? ShadowNodeFlags::kTouchStartPassive
                               : event == kTouchMove ? ShadowNodeFlags::kTouchMovePassive
                                                     : ShadowNodeFlags{};
  if (flag == ShadowNodeFlags{}) return;
  if (option) {
    ClearFlag(flag);
  } else {
    SetFlag(flag);
  }
  const bool is_any =
      HasFlag(ShadowNodeFlags::kTouchStartPassive | ShadowNodeFlags::kTouchMovePassive);
  CallWidgets([is_any](WidgetManager& chain) {
    if (chain.layout_node()) chain.layout_node()->SetListenerOption(is_any);
  });
}

PseudoNode* ShadowNode::pseudo_node(css::PseudoElementType type) const {
  return pseudo_nodes_ ? (*pseudo_nodes_)[type == css::PseudoElementType::kAfter].get() : nullptr;
}

void ShadowNode::SetPseudoNode(css::PseudoElementType type, base::RefPtr<PseudoNode> node) {
  if (!pseudo_nodes_) pseudo_nodes_ = std::make_unique<std::array<base::RefPtr<PseudoNode>, 2>>();
  base::RefPtr<PseudoNode>& place = (*pseudo_nodes_)[type == css::PseudoElementType::kAfter];
  if (place) {  // Scripts may go on holding it.
    Drop(*place);
    place->parent_node_ = nullptr;
  }
  place = std::move(node);
}

base::RefPtr<PseudoNode> ShadowNode::CreatePseudoNode(css::PseudoElementType type) {
  auto node = base::MakeRefCounted<PseudoNode>(*context_->tree, type);
  node->parent_node_ = this;
  return node;
}

void ShadowNode::HandleSemantics() {
  if (semantics && semantics->role == "button" && !HasFlag(ShadowNodeFlags::kAriaHiddenSet)) {
    semantics->hidden = false;
  }
}

void ShadowNode::HandleSemanticsAttributes(const binding::JSArguments& attributes) {
  uint8_t parts = 0;
  // The first one of a name counts; a value of another type changes nothing.
  const auto read = [&]<typename T>(std::string_view name, std::type_identity<T>, auto&& set) {
    const auto found =
        std::ranges::find(attributes, name, &binding::JSArguments::value_type::first);
    if (found == attributes.end()) return;
    if (!semantics) semantics = std::make_unique<SemanticsInfo>();
    if (const T* value = found->second.template As<T>()) set(*value);
  };
  constexpr std::type_identity<std::string> kText;
  read("ariaLabel", kText, [&](const std::string& label) {
    semantics->label = label;
    parts |= Semantics::kLabel;
    if (HasFlag(ShadowNodeFlags::kAriaHiddenSet)) return;
    semantics->hidden = false;
    parts |= Semantics::kHidden;
  });
  read("ariaRole", kText, [&](const std::string& role) {
    semantics->role = role;
    parts |= Semantics::kRole;
  });
  read("ariaHidden", kText, [&](const std::string& hidden) {
    semantics->hidden = hidden == "true";
    parts |= Semantics::kHidden;
    SetFlag(ShadowNodeFlags::kAriaHiddenSet);
  });
  read("ariaDisabled", std::type_identity<bool>(), [&](bool disabled) {
    semantics->disabled = disabled;
    parts |= Semantics::kDisabled;
  });
  if (parts == 0 || !inflated_ || !context_->tree) return;
  context_->tree->sink().ChangeWidgets(*this, [info = *semantics, parts](WidgetManager& chain) {
    if (auto* widget = chain.GetAs<Semantics>(WidgetIdentifier::kSemantics)) {
      widget->Update(info, parts);
    }
  });
}

}  // namespace tarnwell
