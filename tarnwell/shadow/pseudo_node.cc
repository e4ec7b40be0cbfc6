/*
 * Keeps the words of a pseudo-element and shows them as a span in its host's text or as a
 * paragraph in a box of its own. The words are asked for when a widget is made and when the
 * content changes later, and FinishUpdate shows them.
 */
#include "tarnwell/shadow/pseudo_node.h"

#include <utility>

#include "tarnwell/shadow/components/text_shadow_node.h"
#include "tarnwell/shadow/shadow_node_binding.h"

namespace tarnwell {

PseudoNode::PseudoNode(ShadowTree& tree, css::PseudoElementType pseudo_element)
    : ShadowNode(tree, ShadowNodeType::kPseudo,
                 base::AtomString::FromUtf8(
                     pseudo_element == css::PseudoElementType::kBefore ? "::before" : "::after")),
      pseudo_element_(pseudo_element) {
  SetScriptClass(binding::kPseudoNodeClass);
}

void PseudoNode::SetContent(std::string content) {
  if (content == words_.raw) return;
  words_.raw = std::move(content);
  // Before that, storing them is enough: CreateConcreteWidget asks for the words itself.
  if (IsInflated()) TextShadowNode::AskForWords(*this);
}

// In text it is a span, else a box with a paragraph of its own.
bool PseudoNode::HasLayoutNode() const { return !ShowsInText(); }

WidgetMaker PseudoNode::CreateConcreteWidget() {
  words_.shown.clear();
  TextShadowNode::AskForWords(*this);
  if (!HasLayoutNode()) return &MakeSpan;
  if (words_.raw.empty()) return nullptr;  // Just a box.
  return [](WidgetManager& chain) { MakeParagraph(chain, TextProps()); };
}

void PseudoNode::FinishUpdate() { TextShadowNode::ShowWords(*this); }

}  // namespace tarnwell
