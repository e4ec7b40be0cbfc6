/*
 * Turns text nodes into paragraph and span widgets and keeps their words up to date. A change of
 * words, of the subtree or of a widget leads to AskForWords, which goes up to the root of the
 * paragraph and asks for a call at the end of the update. ShowWords then gathers the whole
 * paragraph, collapses its white space and sends the widgets what differs from the words sent
 * last. The whole paragraph is needed because a blank at the start of one text depends on how the
 * one before it ends.
 */
#include "tarnwell/shadow/components/text_shadow_node.h"

#include <utility>
#include <vector>

#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/pseudo_node.h"
#include "tarnwell/shadow/shadow_node_binding.h"

namespace tarnwell {

// --- Attributes ---

namespace {

constexpr std::pair<std::string_view, TextOverflow> kOverflowWords[] = {
    {"clip", TextOverflow::kClip},
    {"fade", TextOverflow::kFade},
    {"ellipsis", TextOverflow::kEllipsis},
    {"", TextOverflow::kVisible}};

// A value that is no known word resets the overflow instead of keeping the old one: "clip"
// followed by "Fade" ends as kVisible. It therefore counts as read in either case.
bool ReadOverflow(const binding::PlainJSValue& value, TextProps& props) {
  if (!ReadWord<&TextProps::overflow, kOverflowWords>(value, props)) {
    props.overflow = TextOverflow::kVisible;
  }
  return true;
}

// 0 and empty texts are no answer; "false" is true.
bool ReadUserSelect(const binding::PlainJSValue& value, TextProps& props) {
  if (const bool* boolean = value.As<bool>()) {
    props.user_select = *boolean;
    return true;
  }
  // 2 switches selection on; 0 returns false and leaves user_select as it was. Only a boolean can
  // switch it off here.
  const double* number = value.As<double>();
  const bool selects = number ? *number != 0 : value.ToBoolean();
  if (selects) props.user_select = true;
  return selects;
}

}  // namespace

constexpr Attribute<TextProps> Text::kAttributes[] = {
    {"maxLines", ReadInt<&TextProps::max_lines>,
     [](Widget& text, const TextProps&) { static_cast<const Text&>(text).SendMaxLines(); }},
    {"overflow", ReadOverflow,
     [](Widget& text, const TextProps&) {
       static_cast<const Text&>(text).SendOverflow(text.style());
     }},
    {"userSelect", ReadUserSelect},
    kHiddenAttribute<TextProps>,
    kListItemAttribute<TextProps>,
};

// --- Widgets ---

// A span that was taken out of its text keeps the widgets of a span until it is put somewhere else.
bool TextShadowNode::HasLayoutNode() const { return !ShowsInText(); }

WidgetMaker TextShadowNode::CreateConcreteWidget() {
  // The new widget has not been told its words. Without this, ShowWords would find them equal to
  // those sent to the former widget and skip it.
  words_.shown.clear();
  AskForWords(*this);
  if (IsInText()) return &MakeSpan;
  return [props = props_](WidgetManager& chain) { MakeParagraph(chain, props); };
}

// --- Words ---

void TextShadowNode::SetText(std::string text) {
  words_.raw = std::move(text);
  // Before there is a widget nothing needs to be asked for, since CreateConcreteWidget does so
  // itself.
  if (IsInflated()) AskForWords(*this);
}

namespace {

// Climbs until a node no longer stands in text. A raw text in a span leads to the text element
// around both, but one in a view inside that element is its own root.
ShadowNode& RootOf(ShadowNode& node) {
  ShadowNode* root = &node;
  while (root->IsInText()) root = root->parent();
  return *root;
}

// Spans and navigators share the type kText, so the tag has to decide. Only directly in a text
// element do raw texts keep their line feeds.
bool IsTextElement(const ShadowNode* node) {
  static const auto kText = base::AtomString::FromUtf8("text");
  static const auto kZtText = base::AtomString::FromUtf8("zt-text");
  return node && node->type() == ShadowNodeType::kText &&
         (node->tag_name() == kText || node->tag_name() == kZtText);
}

// The paragraph in its order, by a loop, for spans may lie as deep in each other as elements can.
template <typename Visit>
void ForEachInParagraph(ShadowNode& root, Visit&& visit) {
  // A stack, so things are pushed in reverse: the after pseudo-element, the children from last to
  // first, then the before one. They come off in the order in which they are read.
  std::vector<ShadowNode*> waiting{&root};
  const auto add = [&](ShadowNode* node) {
    if (node && !node->HasFlag(ShadowNodeFlags::kDetached)) waiting.push_back(node);
  };
  while (!waiting.empty()) {
    ShadowNode& node = *waiting.back();
    waiting.pop_back();
    visit(node);
    // A box or a pseudo-element is visited but not entered; what a box contains belongs to other
    // paragraphs.
    if (node.type() != ShadowNodeType::kText) continue;
    add(node.pseudo_node(css::PseudoElementType::kAfter));
    for (ShadowNode* child = node.last_child(); child; child = child->previous_sibling()) {
      add(child);
    }
    add(node.pseudo_node(css::PseudoElementType::kBefore));
  }
}

}  // namespace

void TextShadowNode::AskForWords(ShadowNode& node_in_text) {
  RootOf(node_in_text).AskForFinishUpdate();
}

void TextShadowNode::ShowWords(ShadowNode& node_in_text) {
  std::vector<TextPiece> pieces;
  std::vector<std::pair<ShadowNode*, Words*>> owners;  // of the pieces; none for a box
  ForEachInParagraph(RootOf(node_in_text), [&](ShadowNode& node) {
    if (node.type() == ShadowNodeType::kText) {
      auto* text = dynamic_cast<TextShadowNode*>(&node);
      // Text elements and spans have no words of their own. Leaving before either list grows keeps
      // pieces and owners in step, as both are read with the same index below.
      if (!text || !node.HasFlag(ShadowNodeFlags::kRawText)) return;
      Words& words = text->words_;
      // The piece only views words.raw, so no raw text of the paragraph may change until
      // CollapseWhiteSpace is done.
      pieces.push_back({.raw = words.raw, .keeps_line_feeds = IsTextElement(node.parent())});
      owners.emplace_back(&node, &words);
    } else if (node.type() == ShadowNodeType::kPseudo) {
      Words& words = static_cast<PseudoNode&>(node).words();
      pieces.push_back({.raw = words.raw});
      owners.emplace_back(&node, &words);
    } else {
      pieces.push_back({.is_box = true});
      owners.emplace_back(nullptr, nullptr);
    }
  });
  CollapseWhiteSpace(pieces);
  for (size_t i = 0; i < pieces.size(); ++i) {
    const auto& [node, words] = owners[i];
    // Words for a node without a widget are not recorded as shown, so they still count as new once
    // it has one.
    if (!node || !node->IsInflated() || words->shown == pieces[i].shown) continue;
    words->shown = std::move(pieces[i].shown);
    // The closure has its own copy of the words and does not depend on the node when it runs.
    node->MutateConcreteWidgetOnUIThread<Widget>(
        [shown = words->shown](Widget& widget) { SetWords(widget, shown); });
  }
}

// --- Scripts ---

static constexpr binding::ScriptMember kMembers[] = {
    binding::Method<[](TextShadowNode& node, const std::string& text) { node.SetText(text); }>(
        "setText", 1, "SetText expects 1 parameter", 1),
};
const ElementClass kTextElement = {
    .script = {"TextShadowNode", {binding::kNodeMembers, kMembers}},
    .type = ShadowNodeType::kText,
    .marks = ShadowNodeFlags::kNotifySubtreeChange,
    .tags = {"text", "zt-text", "span", "zt-span", "navigator", "zt-navigator"},
    .make = &MakeElement<TextShadowNode>};

}  // namespace tarnwell
