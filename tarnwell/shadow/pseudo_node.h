#pragma once

#include <string>

#include "tarnwell/css/stylesheet.h"
#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

// What `::before` or `::after` shows. It has its host as a parent, but stands among no children.
class PseudoNode final : public ShadowNode {
 public:
  PseudoNode(ShadowTree& tree, css::PseudoElementType pseudo_element);

  css::PseudoElementType pseudo_element() const { return pseudo_element_; }
  const std::string& content() const { return content_; }
  void SetContent(std::string content);

 private:
  base::RefPtr<PseudoNode> CreatePseudoNode(css::PseudoElementType) override { return nullptr; }

  const css::PseudoElementType pseudo_element_;
  std::string content_;
};

}  // namespace tarnwell
