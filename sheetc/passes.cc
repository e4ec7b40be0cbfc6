#include "sheetc/passes.h"

#include "sheetc/rewrite.h"

namespace sheetc {
namespace {

void SetReplacement(Tree& tree, Node& leaf, std::string_view text) {
  if (text != leaf.SourceText()) leaf.replacement = tree.Keep(text);
}

// The name of a pseudo-class or pseudo-element; null for "nth-child" and its kin.
Node* PseudoName(const Node& pseudo) { return pseudo.Child("$NAME"_kind); }

// The selector in the parentheses of a pseudo-class, or null.
Node* PseudoArgument(const Node& pseudo) {
  return pseudo.Child("("_kind) ? pseudo.ChildAt(3) : nullptr;
}

// The elements of a page are custom elements named "zt-...", and the page itself is the body.
std::string PrefixTagName(const std::string& name) {
  if (EqualsIgnoringCase(name, "page")) return "body";
  const bool is_tag_name = (name[0] | 0x20) >= 'a' && (name[0] | 0x20) <= 'z';
  const bool is_keyframe = EqualsIgnoringCase(name, "from") || EqualsIgnoringCase(name, "to");
  if (!is_tag_name || is_keyframe || EqualsIgnoringCase(name, "not")) return name;
  return name.starts_with("zt-") ? name : "zt-" + name;
}

// Rewrites the names in one part of a selector. Tag names in parentheses stay what they are, for
// they may be something else, like the language in ":lang(en)"; those of ":not" are known.
void RewriteSelectorRule(Tree& tree, Node& part, bool has_tag_names) {
  if (part.kind == "SELECTOR"_kind) {
    for (Node* leaf = part.first_child; leaf; leaf = leaf->next) {
      if (leaf->kind != "$NAME"_kind && leaf->kind != "$ID"_kind) continue;
      const std::string name = AddClassSuffixSlots(leaf->SourceText());
      const bool is_tag_name = leaf->kind == "$NAME"_kind && has_tag_names;
      SetReplacement(tree, *leaf, is_tag_name ? PrefixTagName(name) : name);
    }
  } else if (Node* name = PseudoName(part); name && part.kind == "F_SELECTOR"_kind) {
    SetReplacement(tree, *name, AddClassSuffixSlots(name->SourceText()));
    Node* argument = PseudoArgument(part);
    if (argument && name->SourceText() != "host") {
      RewriteSelectorRule(tree, *argument, EqualsIgnoringCase(name->SourceText(), "not"));
    }
  }
}

// The page has another root element, so ":root" is left out.
void DropRoot(Node& selectors) {
  bool is_selector_left_out = true;  // the one up to the next comma, so far
  Node* last_comma = nullptr;        // of those that stay
  for (Node* part = selectors.first_child; part; part = part->next) {
    Node* name = part->kind == "F_SELECTOR"_kind ? PseudoName(*part) : nullptr;
    if (name && EqualsIgnoringCase(name->SourceText(), "root")) name->good = part->good = false;
    if (part->good) is_selector_left_out = false;
    if (Node* comma = part->Child(","_kind)) {
      if (is_selector_left_out) {
        comma->good = false;
      } else {
        last_comma = comma;
      }
      is_selector_left_out = true;
    } else if (!part->next && is_selector_left_out && last_comma) {
      last_comma->good = false;
    }
  }
}

// The token that makes a part of a selector unfit for a component's stylesheet, or null.
// `is_attached`: nothing stands between the part and the one before it.
const Token* ForbiddenToken(const Node& part, bool is_attached) {
  if (part.kind == "F_SELECTOR"_kind) {
    const Node* name = part.ChildAt(1);
    const bool is_host = name->kind == "$NAME"_kind && name->SourceText() == "host";
    return is_attached || is_host ? nullptr : part.first_child->token;
  }
  if (part.kind != "SELECTOR"_kind) return part.first_child->token;
  for (const Node* leaf = part.first_child; leaf; leaf = leaf->next) {
    const std::string_view text = leaf->SourceText();
    const bool is_allowed_name = text.starts_with('.') || text.starts_with('@') || text == "from" ||
                                 text == "to" || text.ends_with('%');
    if (leaf->kind == "$ID"_kind || (leaf->kind == "$NAME"_kind && !is_allowed_name)) {
      return leaf->token;
    }
  }
  return nullptr;
}

// The last rule with a forbidden selector is the one that is reported, with its first such part.
void MarkSelectorRule(Tree& tree, const Node& selectors) {
  const Node* previous = nullptr;
  for (const Node* part = selectors.first_child; part; previous = part, part = part->next) {
    const bool is_attached = previous && part->start <= previous->end;
    if (const Token* token = ForbiddenToken(*part, is_attached)) {
      tree.forbidden_selector = token;
      return;
    }
  }
}

// Adds a declaration that only the debugging tools read.
void AppendMarker(Tree& tree, Node& parent, uint32_t start, const std::string& text) {
  Node* marker = tree.NewNode("FAKE_ATTR"_kind);
  marker->replacement = tree.Keep(text);
  marker->start = start;
  marker->end = start + 1;
  parent.Append(marker);
}

void RewriteDeclaration(Tree& tree, Node& declaration, bool debug) {
  Node* value = declaration.Child("$ESV"_kind);
  if (!value) return;
  const Token& token = *value->token;
  const RewrittenValue rewritten = RewriteValue(token.text, tree.path(), token.line, token.column);
  SetReplacement(tree, *value, rewritten.text);
  if (debug && rewritten.has_rpx) {
    AppendMarker(tree, declaration, declaration.end + 1,
                 ";ztcs_style_" + std::string(declaration.first_child->SourceText()) + " : " +
                     std::string(token.text) + ';');
  }
}

// Names the selectors of a rule as they were written, where the output has others.
void InsertOriginSelectorInfo(Tree& tree, const Node& selectors, uint32_t start, Node& target) {
  std::string original, compiled;
  RenderCode(selectors, false, original);
  RenderCode(selectors, true, compiled);
  if (original != compiled) {
    AppendMarker(tree, target, start, ";ztcs_originclass: " + original + ';');
  }
}

void RuleDebugRule(Tree& tree, Node& rule) {
  Node* declarations = rule.Child("ATTRS"_kind);
  Node& target = declarations ? *declarations : *rule.Child("{"_kind);
  const Node& selectors = *rule.first_child;
  const Token& first = *selectors.first_child->first_child->token;
  const uint32_t end = target.end;
  InsertOriginSelectorInfo(tree, selectors, end + 1, target);
  // A quotation mark would begin a string that takes in the rules behind this one.
  const std::string path = EscapeForCss(tree.path(), "\"'");
  AppendMarker(tree, target, end + 2,
               ";ztcs_fileinfo: " + path + ' ' + std::to_string(first.line) + ' ' +
                   std::to_string(first.column) + ';');
}

void MarkHostRule(Tree& tree, Node& rule) {
  const Node& selectors = *rule.first_child;
  const Node& pseudo = *selectors.first_child;
  if (pseudo.next || pseudo.kind != "F_SELECTOR"_kind) return;
  const Node* name = pseudo.ChildAt(1);
  if (name->kind != "$NAME"_kind || !name->SourceText().starts_with("host")) return;
  rule.host = 1;

  const Node* argument = PseudoArgument(pseudo);
  if (!argument || argument->kind != "SELECTOR"_kind) return;
  Node* class_name = argument->first_child;
  if (class_name->kind == "$NAME"_kind && class_name->SourceText().starts_with('.')) {
    rule.host = 2;
    SetReplacement(
        tree, *class_name,
        '.' + std::string(kClassSuffixSlot) + std::string(class_name->SourceText().substr(1)));
  }
}

void MarkRule(Tree& tree, Node& rule, bool debug) {
  Node& selectors = *rule.first_child;
  for (Node* part = selectors.first_child; part; part = part->next) {
    RewriteSelectorRule(tree, *part, true);
  }
  DropRoot(selectors);
  MarkSelectorRule(tree, selectors);
  if (const Node* declarations = rule.Child("ATTRS"_kind)) {
    for (Node* attr = declarations->first_child; attr; attr = attr->next) {
      RewriteDeclaration(tree, *attr, debug);
    }
  }
  if (debug) RuleDebugRule(tree, rule);
  MarkHostRule(tree, rule);
}

void MarkRules(Tree& tree, Node& rules, bool debug) {
  for (Node* item = rules.first_child; item; item = item->next) {
    if (item->kind == "RULE"_kind) MarkRule(tree, *item, debug);
    if (item->kind == "MULTIRULE"_kind) MarkRules(tree, *item->Child("RULES"_kind), debug);
  }
}

}  // namespace

void MarkGood(Tree& tree, bool debug) { MarkRules(tree, *tree.root(), debug); }

}  // namespace sheetc
