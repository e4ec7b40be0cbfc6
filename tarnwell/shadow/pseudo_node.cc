#include "tarnwell/shadow/pseudo_node.h"

#include <utility>

#include "tarnwell/shadow/shadow_node_binding.h"

namespace tarnwell {

PseudoNode::PseudoNode(ShadowTree& tree, css::PseudoElementType pseudo_element)
    : ShadowNode(tree, ShadowNodeType::kPseudo,
                 base::AtomString::FromUtf8(
                     pseudo_element == css::PseudoElementType::kBefore ? "::before" : "::after")),
      pseudo_element_(pseudo_element) {
  SetScriptClass(binding::kPseudoNodeClass);
}

void PseudoNode::SetContent(std::string content) { content_ = std::move(content); }

}  // namespace tarnwell
