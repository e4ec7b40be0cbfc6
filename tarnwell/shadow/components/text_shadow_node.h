#pragma once

#include <string>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/components/text_white_space.h"
#include "tarnwell/widgets/text.h"

namespace tarnwell {

// All text: text elements, spans in them, and raw texts. The first one on the way down is the root
// of a paragraph, to which all texts below it belong.
class TextShadowNode final : public ElementNode<Text> {
 public:
  using ElementNode::ElementNode;

  // The words of a raw text.
  void SetText(std::string text);
  const std::string& text() const { return words_.raw; }

  // The words change with the next update, once for all of the paragraph.
  static void AskForWords(ShadowNode& node_in_text);
  // Gives the widgets the words that have changed.
  static void ShowWords(ShadowNode& node_in_text);

 private:
  bool HasLayoutNode() const override;
  bool HasOwnWidget() const override { return HasLayoutNode(); }
  WidgetMaker CreateConcreteWidget() override;
  void DidSubtreeChange() override { AskForWords(*this); }
  void FinishUpdate() override { ShowWords(*this); }

  Words words_;
};

}  // namespace tarnwell
