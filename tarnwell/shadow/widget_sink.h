#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/feature_flags.h"
#include "tarnwell/style/style_sink.h"

namespace tarnwell {

namespace css {
enum class PseudoElementType : uint8_t;
}

class CSSAnimationController;
class PseudoNode;
class SchedulerDelegate;
class ShadowTree;
class WidgetBatch;
class WidgetManager;
struct WidgetSurroundings;
struct WidgetOperation;

// Makes widgets of what happens to the document: collects it in one batch for each update, and
// hands that over to the UI thread. Only values and chains leave, never a node.
class WidgetSink : public StyleSink {
 public:
  WidgetSink(std::shared_ptr<SchedulerDelegate> scheduler,
             std::shared_ptr<WidgetSurroundings> surroundings, FeatureFlags feature_flags,
             CSSAnimationController* animations = nullptr);
  ~WidgetSink() override;

  const WindowRef* window() const override;
  void Made() override;
  void StyleChanged(ShadowNode& node, const ComputedStyle* old_style,
                    const ComputedStyle& new_style, const PropertySet& changed) override;
  void PseudoElementsMayHaveChanged(ShadowNode& node) override;
  void Inflated(ShadowNode& node, WidgetMaker maker) override;
  void Connected(ShadowNode& node) override;
  void Disconnecting(ShadowNode& node) override;
  void Inserted(ShadowNode& parent, std::span<ShadowNode* const> children,
                ShadowNode* next) override;
  void Replaced(ShadowNode& parent, ShadowNode& new_child, ShadowNode& old_child) override;
  void Removed(ShadowNode& parent, ShadowNode& old_child) override;
  void ChangeWidgets(ShadowNode& node, std::function<void(WidgetManager&)> change) override;
  void CallWidgets(ShadowNode& node, std::function<void(WidgetManager&)> call) override;
  void EndUpdate() override;
  void FontFaces(std::span<const base::RefPtr<const CSSFontFaceRule>> font_faces) override;

 private:
  WidgetBatch& batch();
  void AddOperation(WidgetOperation operation, std::initializer_list<ShadowNode*> children = {});
  void AddChild(ShadowNode& child);  // To the last operation.
  void UpdatePseudoNode(ShadowNode& host, css::PseudoElementType type);
  void RemovePseudoNode(ShadowNode& host, PseudoNode& node);
  base::RefPtr<PseudoNode> InsertPseudoNode(ShadowNode& host, css::PseudoElementType type,
                                            const std::string& content);
  void RecalcPositionFixed();
  void FlushWidgetOperations();

  const std::shared_ptr<SchedulerDelegate> scheduler_;
  const std::shared_ptr<WidgetSurroundings> surroundings_;
  const FeatureFlags feature_flags_;
  const base::RefPtr<CSSAnimationController> animations_;  // Null: nothing moves.
  std::unique_ptr<WidgetBatch> batch_;
  size_t new_nodes_ = 0;  // Since the last update.

  ShadowTree* tree_ = nullptr;
  // Nodes that are fixed to the window; hidden ones count.
  bool has_fixed_nodes_ = false;
  bool fixed_nodes_changed_ = false;
};

}  // namespace tarnwell
