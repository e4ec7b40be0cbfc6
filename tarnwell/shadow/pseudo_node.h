#pragma once

#include <string>

#include "tarnwell/css/stylesheet.h"
#include "tarnwell/shadow/components/text_white_space.h"
#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

// What `::before` or `::after` shows. It has its host as a parent, but stands among no children.
class PseudoNode final : public ShadowNode {
 public:
  PseudoNode(ShadowTree& tree, css::PseudoElementType pseudo_element);

  css::PseudoElementType pseudo_element() const { return pseudo_element_; }
  const std::string& content() const { return words_.raw; }
  void SetContent(std::string content);
  Words& words() { return words_; }

 private:
  bool HasLayoutNode() const override;
  WidgetMaker CreateConcreteWidget() override;
  void FinishUpdate() override;
  base::RefPtr<PseudoNode> CreatePseudoNode(css::PseudoElementType) override { return nullptr; }

  const css::PseudoElementType pseudo_element_;
  Words words_;
};

}  // namespace tarnwell
