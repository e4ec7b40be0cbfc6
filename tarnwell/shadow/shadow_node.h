#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/geometry.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/shadow/node.h"
#include "tarnwell/shadow/node_geometry.h"
#include "tarnwell/shadow/node_gestures.h"
#include "tarnwell/shadow/node_semantics.h"
#include "tarnwell/shadow/plain_js_value.h"
#include "tarnwell/style/node_style.h"
#include "tarnwell/widgets/widget_maker.h"

namespace tarnwell {

class PseudoNode;
class ShadowTree;
class Widget;
struct ShadowContext;

namespace css {
enum class PseudoElementType : uint8_t;
}

// A class name that belongs to a style scope.
struct ScopedClass {
  uint32_t scope = 0;
  base::AtomString name;

  bool operator==(const ScopedClass&) const = default;
};

enum class ShadowNodeType : uint8_t {
  kDefault = 0,
  kPseudo = 1,
  kView = 2,
  kText = 3,
  kImage = 4,
  kInput = 5,
  kShareElement = 6,
  kScrollView = 7,
  kTexture = 8,
  kSwiper = 9,
  kSwiperItem = 10,
  kStickySection = 11,
  kStickyHeader = 12,
  kListView = 13,
  kGridView = 14,
  kListBuilder = 15,
  kListBuilderItem = 16,
  kGridBuilder = 17,
  kGridBuilderItem = 18,
  kPickerViewColumn = 19,
  kSnapshot = 20,
  kDraggableSheet = 21,
  kNestedScrollHeader = 22,  // The open container as well.
  kNestedScrollBody = 23,
  kRoot = 25,
};

enum class ShadowNodeFlags : uint32_t {
  // How much of the style is out of date. Each level includes the ones before it.
  kInlineStyleChange = 1 << 0,
  kLocalStyleChange = 1 << 1,
  kSubtreeStyleChange = 1 << 2,
  kStyleChangeMask = 7,

  kNeedsInvalidation = 1 << 3,        // The style engine keeps something for this node.
  kChildInheritsExplicitly = 1 << 4,  // A child may depend on values that aren't inherited.
  kNotifySubtreeChange = 1 << 5,      // DidSubtreeChange() is to be called.
  kConnected = 1 << 6,                // Part of a page that is shown.
  kDetached = 1 << 7,                 // Laid out on its own, apart from its parent.
  kListItem = 1 << 12,
  kInListItem = 1 << 13,         // An ancestor is a list item.
  kTouchStartPassive = 1 << 14,  // Its listener lets the framework go on, as the next one's.
  kTouchMovePassive = 1 << 15,
  kAriaHiddenSet = 1 << 16,
  kRepaintBoundary = 1 << 17,
  kPositionFixed = 1 << 18,  // Shown in front of the page, apart from its parent.
  kTouchLocalCoords = 1 << 19,
  kHasRef = 1 << 20,
  kHasAnimatedStyle = 1 << 21,
  kPreventSnapshot = 1 << 22,
  kRawText = 1 << 23,        // No element: selectors don't see it.
  kAsksForFinish = 1 << 24,  // FinishUpdate() is to be called.
};

constexpr ShadowNodeFlags operator|(ShadowNodeFlags a, ShadowNodeFlags b) {
  return static_cast<ShadowNodeFlags>(static_cast<uint32_t>(a) | static_cast<uint32_t>(b));
}

// An element of a page, or a raw text: its names, its inline style and its place in the tree. Every
// change of a connected node reaches the page's style engine and its StyleSink.
//
// Everything happens on the thread of the scripts. Nodes may outlive their page.
class ShadowNode : public Node {
 public:
  ShadowNode(ShadowTree& tree, ShadowNodeType type, base::AtomString tag_name = {});
  ~ShadowNode() override;

  ShadowNodeType type() const { return type_; }
  uint32_t view_tag() const { return view_tag_; }  // Unique in the process, never 0.
  const base::AtomString& tag_name() const { return tag_name_; }

  // --- For scripts ---

  const binding::ScriptClass* script_class() const override { return script_class_; }
  void SetScriptClass(const binding::ScriptClass& script_class) { script_class_ = &script_class; }
  // Whether it makes anything of this one. The values of others aren't even read: an object may
  // lead to all that a program has.
  virtual bool KnowsAttribute(std::string_view /*name*/) const { return false; }
  // Names and values. One that was removed is false.
  void SetAttributes(const binding::JSArguments& attributes) { HandleSetAttributes(attributes); }

  // --- Place ---

  Node* parent_node() const { return parent_node_; }
  // Null if it is a fragment.
  ShadowNode* parent() const {
    return parent_node_ && parent_node_->IsShadowNode() ? static_cast<ShadowNode*>(parent_node_)
                                                        : nullptr;
  }
  ShadowNode* next_sibling() const { return next_sibling_; }
  ShadowNode* previous_sibling() const { return previous_sibling_; }
  int32_t depth() const { return depth_; }  // Of a connected node; the topmost one has 0.

  // For the topmost node of a page; edits take care of all others.
  void ConnectToShadowTree(ShadowTree& tree);
  void DisconnectFromShadowTree();
  bool IsConnected() const { return HasFlag(ShadowNodeFlags::kConnected); }
  bool IsConnectedTo(const ShadowTree& tree) const;
  bool IsInText() const;  // Its parent is one.
  // For which it was made, or where it was shown last; null if that has gone.
  ShadowTree* tree() const;

  // --- Flags ---

  // One of them is enough.
  bool HasFlag(ShadowNodeFlags flags) const { return flags_ & static_cast<uint32_t>(flags); }
  void SetFlag(ShadowNodeFlags flags) { flags_ |= static_cast<uint32_t>(flags); }
  void ClearFlag(ShadowNodeFlags flags) { flags_ &= ~static_cast<uint32_t>(flags); }
  bool IsSkippedBySelectors() const { return HasFlag(ShadowNodeFlags::kRawText); }

  // --- What rules look at ---

  const base::AtomString& id() const { return id_; }
  void SetId(base::AtomString id);

  const std::vector<ScopedClass>& classes() const { return classes_; }
  // Names between spaces, of scope 0. One that is named twice stays there twice.
  void SetClass(const base::String& text);
  void SetClasses(std::vector<ScopedClass> classes);
  void AddScopedClass(const ScopedClass& scoped_class);  // Unless it is there.
  void RemoveScopedClass(const ScopedClass& scoped_class);

  uint32_t style_scope() const { return style_scope_; }
  void SetStyleScope(uint32_t scope);

  // --- Style ---

  const CSSStyleDeclaration* inline_style() const { return inline_style_.get(); }
  void SetInlineStyle(const base::String& text);
  void SetInlineStyle(base::RefPtr<const CSSStyleDeclaration> declaration);
  void UpdateInlineStyle(const base::String& text);
  // Adds to the inline style. Without `recalc` the computed style stays as it is, for changes that
  // have been shown already.
  void UpdateInlineStyle(const CSSStyleDeclaration& declaration, bool recalc);
  // Worklets style the node as well. From now on it knows what scripts have set inline since a
  // time.
  void RememberScriptWrites();
  bool HasScriptSetSince(CSSPropertyID id, base::TimePoint time) const;

  // Ignored if the node isn't connected or has a mark that includes this one.
  void MarkNeedsStyleRecalc(ShadowNodeFlags level);

  NodeStyle style_data;

  // --- Widgets ---

  // Null when it has gone. The listener is its geometry.
  static ShadowNode* FromViewTag(uint32_t tag);
  static GeometryListener* ListenerOf(uint32_t tag);

  // An empty shell, which only the UI thread opens.
  WidgetManager& widgets();
  // Was connected once: from then on there are widgets for it, which follow its edits.
  bool IsInflated() const { return inflated_; }
  // Whether its widgets are those of a text's part; without widgets, whether they would be.
  bool ShowsInText() const { return inflated_ ? inflated_in_text_ : IsInText(); }
  virtual bool HasLayoutNode() const { return true; }  // False: it has no box, as text within text.

  // Values that the widgets show, before anything new is mounted, and calls of their methods, when
  // all is. Nothing happens as long as the node has none.
  void ChangeWidgets(std::function<void(WidgetManager&)> change);
  void CallWidgets(std::function<void(WidgetManager&)> call);
  // The same for the element's own one. Include the header of `W`.
  template <class W>
  void MutateConcreteWidgetOnUIThread(std::function<void(W&)> change) {
    ChangeWidgets(OnOwnWidget(
        [change = std::move(change)](auto& widget) { change(static_cast<W&>(widget)); }));
  }
  template <class W>
  void CallConcreteWidget(std::function<void(W&)> call) {
    CallWidgets(
        OnOwnWidget([call = std::move(call)](auto& widget) { call(static_cast<W&>(widget)); }));
  }

  // --- What scripts ask of it, and attach to it ---

  NodeGeometry& geometry();
  NodeGestures& gestures();
  // Of what the element itself does with fingers, if it does anything.
  virtual void AttachNativeGestureHandler(uint32_t /*id*/, GestureHandlerInfo /*info*/) {}

  // --- Others ---

  // Of a listener of this event: whether it wants to be asked before the framework goes on.
  void SetListenerOption(const base::AtomString& event, bool option);

  // Null if there is none.
  PseudoNode* pseudo_node(css::PseudoElementType type) const;

  // FinishUpdate() is to be called at the end of this update cycle.
  void AskForFinishUpdate();

 protected:
  // For elements that depend on what stands below them: after each edit of the children.
  virtual void DidSubtreeChange() {}
  virtual void FinishUpdate() {}
  // It comes into the page, or leaves it. What is shown with it but stands in no parent goes along.
  virtual void WillConnect() {}
  virtual void WillDisconnect() {}

  // All that the UI thread needs to make the node's widgets, as values.
  WidgetMaker Inflate();
  // Null, or one that leaves the place of the own widget empty: the node just has its children.
  virtual WidgetMaker CreateConcreteWidget() { return nullptr; }
  virtual base::RefPtr<PseudoNode> CreatePseudoNode(css::PseudoElementType type);

  virtual void HandleSetAttributes(const binding::JSArguments& /*attributes*/) {}
  void HandleSemanticsAttributes(const binding::JSArguments& attributes);
  // Last changes before the widget for it is made. Here: a button is told even without a label.
  virtual void HandleSemantics(SemanticsInfo& info);

 private:
  friend class Node;
  friend class NodeSemantics;
  friend class ShadowTree;
  friend class WidgetSink;

  void AddMarks(WidgetSteps& steps) const;
  static std::function<void(WidgetManager&)> OnOwnWidget(std::function<void(Widget&)> task);
  void SetPseudoNode(css::PseudoElementType type, base::RefPtr<PseudoNode> node);
  void AdoptContext(const std::shared_ptr<const ShadowContext>& context);
  void ConnectWidgets();
  void DropWidgets();

  void WillRemoveChild(ShadowNode& child) override;
  void DidRemoveChild(ShadowNode& child, ShadowNode* previous, ShadowNode* next) override;
  void DidInsertChildren(std::span<ShadowNode* const> children) override;
  void DidReplaceChild(ShadowNode& new_child, ShadowNode& old_child) override;
  void ConnectChildren(std::span<ShadowNode* const> children);
  void NotifySubtreeChange();

  const binding::ScriptClass* script_class_ = nullptr;
  std::shared_ptr<const ShadowContext> context_;
  const ShadowNodeType type_;
  bool inflated_ = false;
  bool inflated_in_text_ = false;
  uint32_t flags_ = 0;
  const uint32_t view_tag_;
  uint32_t style_scope_ = 0;
  int32_t depth_ = 0;
  const base::AtomString tag_name_;
  base::AtomString id_;
  std::vector<ScopedClass> classes_;
  base::RefPtr<const CSSStyleDeclaration> inline_style_;
  // When scripts have set each property inline; kAll: all of them. Null as long as only they do.
  std::unique_ptr<std::map<CSSPropertyID, base::TimePoint>> script_writes_;

  base::RefPtr<WidgetManager> widgets_;
  // Null as long as nobody has asked for them.
  std::unique_ptr<NodeGeometry> geometry_;
  std::unique_ptr<NodeGestures> gestures_;
  std::unique_ptr<NodeSemantics> semantics_;
  std::unique_ptr<std::array<base::RefPtr<PseudoNode>, 2>> pseudo_nodes_;

  Node* parent_node_ = nullptr;
  ShadowNode* next_sibling_ = nullptr;
  ShadowNode* previous_sibling_ = nullptr;
};

// In the order of the document, without the root; by a loop, for trees may be of any depth. `visit`
// says whether to go on below the node.
template <typename Visit>
void ForEachDescendant(ShadowNode& root, Visit&& visit) {
  ShadowNode* node = root.first_child();
  while (node) {
    if (visit(*node) && node->first_child()) {
      node = node->first_child();
      continue;
    }
    while (node != &root && !node->next_sibling()) node = node->parent();
    node = node == &root ? nullptr : node->next_sibling();
  }
}

}  // namespace tarnwell
