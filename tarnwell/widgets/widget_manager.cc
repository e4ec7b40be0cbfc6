/*
 * Keeps one node's widgets in places ordered from the outermost to the innermost, and links them
 * so that each wraps the next. Open comes first, then Set fills places, then InsertConnection
 * links them. A parent holds the head, and the node's children go into the tail. At the end
 * Release gathers dropped chains in a shared list, and one UI task unmounts their widgets, unlinks
 * them and deletes the chains.
 */
#include "tarnwell/widgets/widget_manager.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/widgets/yg_connector.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// --- The end ---

struct WidgetSurroundings::DroppedChains {
  ~DroppedChains() {
    for (WidgetManager* chain : chains) delete chain;
  }
  std::vector<WidgetManager*> chains;
};

void WidgetManager::Release() const {
  if (!DropRef()) return;
  if (!surroundings_) {
    delete this;
    return;
  }
  // Kept in a local, because the UI thread may delete this chain once the lock is released.
  const std::shared_ptr<WidgetSurroundings> surroundings = surroundings_;
  auto dropped = std::make_shared<WidgetSurroundings::DroppedChains>();
  auto* const self = const_cast<WidgetManager*>(this);
  {
    std::lock_guard lock(surroundings->mutex);
    // Let go again before the task can run: the chains end with that one, on the UI thread.
    if (const auto waiting = surroundings->dropped_chains.lock()) {
      waiting->chains.push_back(self);
      return;
    }
    dropped->chains.push_back(self);
    surroundings->dropped_chains = dropped;
  }
  // All of one moment in one task. If the thread or the window has gone, so have the widgets, and
  // the chains go with the task.
  surroundings->task_runners.ui->PostTask([surroundings, dropped = std::move(dropped)] {
    {
      // From here on a dropped chain starts a new list, so TakeDown can read this one without the
      // lock.
      std::lock_guard lock(surroundings->mutex);
      surroundings->dropped_chains.reset();
    }
    surroundings->window.RunInIsolate([dropped](Window&) { TakeDown(dropped->chains); });
  });
}

WidgetManager::~WidgetManager() {
  if (!surroundings_) return;
  Leave();
  std::vector<WidgetManager*>& chains = surroundings_->chains;
  if (place_ >= chains.size() || chains[place_] != this) return;  // All have gone before.
  // The last chain fills the gap: when A ends in A, B, C, the list becomes C, B and C's place_
  // becomes 0.
  chains[place_] = chains.back();
  chains[place_]->place_ = place_;
  chains.pop_back();
}

void WidgetManager::TakeDown(std::span<WidgetManager* const> chains) {
  for (const WidgetManager* chain : chains) {
    for (const base::RefPtr<Widget>& widget : chain->places_) {
      if (widget) widget->Unmount();
    }
  }
  // Waits until all are unmounted: WillUnmount may still ask for style(), which fails its check
  // once the widget has left the chain.
  for (WidgetManager* chain : chains) chain->Leave();
}

void WidgetManager::TakeDownAll(WidgetSurroundings& document) {
  // The list is emptied first, which is how the destructor of a chain that ends later finds that
  // it has no entry.
  TakeDown(std::exchange(document.chains, {}));
}

void WidgetManager::Leave() {
  const YogaNode* node = layout_node();
  if (node && node->replacer()) node->replacer()->LeaveChain();
  for (const base::RefPtr<Widget>& widget : places_) {
    if (widget) widget->LeaveChain();
  }
  places_ = {};
}

// --- The chain ---

void WidgetManager::Open(std::shared_ptr<WidgetSurroundings> surroundings,
                         const ComputedStyle& initial_style, bool has_layout_node) {
  // Needed before the layout node is made, as the constructor of Widget reads the surroundings
  // from the chain.
  surroundings_ = std::move(surroundings);
  place_ = surroundings_->chains.size();
  surroundings_->chains.push_back(this);
  shown_style_ = base::RefPtr(&initial_style);
  if (has_layout_node) {
    Set(WidgetIdentifier::kLayoutNode, base::MakeRefCounted<YogaNode>(*this));
  }
}

void WidgetManager::Set(WidgetIdentifier place, base::RefPtr<Widget> widget) {
  places_[static_cast<size_t>(place)] = std::move(widget);
}

void WidgetManager::InsertConnection() {
  // From the innermost widget outwards: each finds what it wraps mounted already.
  const bool is_shown = head() && std::ranges::any_of(places_, [](const auto& widget) {
                          return widget && widget->IsMounted();
                        });
  Widget* inner = nullptr;
  for (const base::RefPtr<Widget>& place : places_ | std::views::reverse) {
    Widget* widget = place.get();
    if (!widget) continue;
    // If a new N is set between a mounted L and W, W is taken out of L and N is mounted around it.
    // Then N goes into L, whose TellChildren runs.
    if (inner && inner->parent() != widget) {
      if (inner->parent()) inner->parent()->RemoveChild(*inner);
      widget->InsertBefore(*inner, widget->first_child());
    }
    if (is_shown) {
      if (widget->IsMounted()) {
        widget->TellChildren();
      } else {
        widget->PerformMount();
      }
    }
    inner = widget;
  }
}

YogaNode* WidgetManager::layout_node() const {
  return GetAs<YogaNode>(WidgetIdentifier::kLayoutNode);
}

YGConnector* WidgetManager::connector() const {
  return GetAs<YGConnector>(WidgetIdentifier::kConnector);
}

Widget* WidgetManager::head() const {
  for (const base::RefPtr<Widget>& widget : places_) {
    if (widget) return widget.get();
  }
  return nullptr;
}

Widget* WidgetManager::tail() const {
  for (const base::RefPtr<Widget>& widget : places_ | std::views::reverse) {
    if (widget) return widget.get();
  }
  return nullptr;
}

}  // namespace tarnwell
