#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/widgets/style_shadow_node.h"
#include "tarnwell/widgets/widget_maker.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

class CSSAnimationController;

class YogaNode;

using ChainRef = base::RefPtr<WidgetManager>;

// One edit of the tree of widgets.
struct WidgetOperation {
  enum class Kind : uint8_t {
    kConnectWidgetLink = 0,
    kAppendChild = 1,
    kInsertBefore = 2,
    kAppendFragment = 3,
    kInsertFragmentBefore = 4,
    kReplaceChild = 5,
    kRemoveChild = 6,
    kUpdatePositionFixed = 7,
    kRecoverPositionFixed = 8,
  };

  Kind kind;
  bool is_mounted_by_itself = false;  // Of kConnectWidgetLink: no parent shows it.
  ChainRef parent{};                  // Of the last two kinds: the page's container.
  ChainRef reference{};               // The next sibling, or the old child; null: none.
  // Its part of the batch's children.
  uint32_t first_child = 0;
  uint32_t child_count = 0;
};

// All that one update of the document changes about its widgets: values and chains, collected on
// the thread of the scripts and applied on the UI thread.
class WidgetBatch {
 public:
  struct Creation {
    ChainRef chain;
    WidgetMaker maker;  // May be null.
    bool has_layout_node;
  };
  struct Change {
    ChainRef chain;
    std::function<void(WidgetManager&)> change;
  };
  struct Style {
    ChainRef chain;
    base::RefPtr<const ComputedStyle> style;
    PropertySet changed;
    base::RefPtr<const StyleShadowNode> moving{};  // With animations or transitions.
  };

  std::vector<Creation> creations;
  std::vector<Change> changes;
  std::vector<uint32_t> at_rest;  // View tags of nodes that have left with their animations.
  std::vector<Style> styles;
  std::vector<WidgetOperation> operations;
  std::vector<ChainRef> children;
  std::vector<Change> calls;

  // UI thread, in the window's isolate. Without `animations` nothing moves.
  void Apply(const std::shared_ptr<WidgetSurroundings>& surroundings,
             const ComputedStyle& initial_style, CSSAnimationController* animations = nullptr);

 private:
  // 1 create, 2 change, 3 apply, 4 tell, 5 call.
  void CreateChains(const std::shared_ptr<WidgetSurroundings>& surroundings,
                    const ComputedStyle& initial_style);
  void ChangeWidgets(CSSAnimationController* animations);
  void ApplyOperations();
  void TellFramework();
  void CallWidgets();

  void Apply(const WidgetOperation& operation);
  std::span<const ChainRef> ChildrenOf(const WidgetOperation& operation) const;
  void Link(const WidgetOperation& operation);
  void UpdatePositionFixed(const WidgetOperation& operation);
  void RecoverPositionFixed(const Widget& front, YogaNode& node);
  void Insert(Widget& parent, Widget& child, Widget* before);
  void Remove(Widget& child);
  void Touch(Widget& parent);
  void Note(Widget& child);

  std::vector<Widget*> moved_;    // Have another place.
  std::vector<Widget*> touched_;  // Have other children.
  std::vector<Widget*> roots_;    // To be mounted by themselves.
};

}  // namespace tarnwell
