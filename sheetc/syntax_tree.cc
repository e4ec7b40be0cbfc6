/*
 * Parses the tokens of a stylesheet into a tree and writes trees out again. `Tree::Parse` works
 * without recursion: one stack holds the symbols that are expected next, and a second one the
 * finished nodes that wait for a parent. Nodes, and the texts given to `Keep`, lie in the memory
 * of the tree and are freed with it. `RenderCode` and `Print2Stream` follow the child lists and
 * change nothing in them.
 */
#include "sheetc/syntax_tree.h"

#include <algorithm>
#include <new>

#include "sheetc/grammar.h"

namespace sheetc {
namespace {

// All walks over a tree are recursive, so the parser limits how deep it gets.
class Nesting {
 public:
  // Notes what the parser does next. Returns false when that goes too deep.
  bool Enter(Symbol symbol) {
    const Kind kind = Kind(symbol.id);
    if (symbol.type == Symbol::kToken) {
      if (kind == "$MULTI_EXPR"_kind || kind == "("_kind) ++open_;
      if (kind == ")"_kind) --open_, terms_ = 0;
    } else if (symbol.type == Symbol::kBuild) {
      if (kind == "MULTIRULE"_kind) --open_;
      if (kind == "EXPRESS"_kind) ++terms_;  // each term holds all terms before it
    }
    // The limit holds for the sum: 600 open parentheses and 401 terms are too deep.
    return open_ + terms_ <= kLimit;
  }

 private:
  static constexpr int kLimit = 1000;
  int open_ = 0;  // at-rule blocks and parentheses
  int terms_ = 0;
};

std::string MessageAt(const std::string& path, const Token& token, std::string_view message) {
  return path + '(' + std::to_string(token.line) + ':' + std::to_string(token.column) +
         "): " + std::string(message);
}

std::string Quoted(std::string_view what, std::string_view text) {
  return std::string(what) + " `" + std::string(text) + '`';
}

// A fault in the grammar itself ends in a message and not in a crash.
int InternalError(int code, std::string& error) {
  error = "interal error: " + std::to_string(code);
  return code;
}

}  // namespace

Node* Node::Child(Kind wanted) const {
  Node* child = first_child;
  while (child && child->kind != wanted) child = child->next;
  return child;
}

Node* Node::ChildAt(size_t index) const {
  Node* child = first_child;
  for (; child && index > 0; --index) child = child->next;
  return child;
}

// The child's `next` isn't reset, so the child must not be in another list.
void Node::Append(Node* child) {
  (last_child ? last_child->next : first_child) = child;
  last_child = child;
}

Node* Tree::NewNode(Kind kind) {
  // No destructor runs for a node, so its members must not own anything.
  Node* node = new (memory_.allocate(sizeof(Node), alignof(Node))) Node;
  node->kind = kind;
  return node;
}

Node* Tree::NewLeaf(Kind kind, const Token& token) {
  Node* leaf = NewNode(kind);
  // The leaf points to the token itself, so `tokens_` must not grow once the first leaf exists.
  leaf->token = &token;
  leaf->start = token.position;
  leaf->end = token.position + uint32_t(token.text.size());
  return leaf;
}

std::string_view Tree::Keep(std::string_view text) {
  char* copy = static_cast<char*>(memory_.allocate(text.size(), 1));
  std::copy(text.begin(), text.end(), copy);
  return {copy, text.size()};
}

int Tree::Parse(std::string& error) {
  // An empty sheet and a failed parse leave this empty node as the root.
  root_ = NewNode("RULES"_kind);
  if (!GetTokens(text_, path_, tokens_, error)) return kSyntaxError;
  if (tokens_.empty()) return kOk;
  // The end marker keeps the loop from reading past the last token, and gives a message about the
  // end of the text the place of that token. A "$" in the source can't be mistaken for it, as the
  // tokenizer calls that "$$".
  tokens_.push_back({"$", "$"_kind, 0, tokens_.back().line, tokens_.back().column});

  std::vector<Symbol> expected{{Symbol::kToken, uint8_t("$"_kind), 0}, kSheet};
  std::vector<Node*> nodes;  // those without a parent yet
  Nesting nesting;
  const Token* token = tokens_.data();
  while (!expected.empty()) {
    const Symbol symbol = expected.back();
    expected.pop_back();
    if (!nesting.Enter(symbol)) {
      error = MessageAt(path_, *token, "nested too deeply");
      return kSyntaxError;
    }
    switch (symbol.type) {
      case Symbol::kNonterminal: {
        const auto production = FindProduction(symbol, token->kind);
        if (!production) {
          error = MessageAt(path_, *token, Quoted("unexpected token", token->text));
          return kSyntaxError;
        }
        // The last one pushed is handled next, so a production holds its symbols in reverse order.
        for (const Symbol next : *production) expected.push_back(next);
        break;
      }
      case Symbol::kToken:
        if (Kind(symbol.id) != token->kind) {
          error = MessageAt(path_, *token,
                            token->kind == "$"_kind ? "unexpected end of input or bad input"
                                                    : Quoted("error at token", token->text));
          return kSyntaxError;
        }
        if (token->kind != "$"_kind) nodes.push_back(NewLeaf(token->kind, *token));
        ++token;
        break;
      case Symbol::kBuild: {
        if (nodes.size() < symbol.count) return InternalError(1003, error);
        Node* parent = NewNode(Kind(symbol.id));
        // The last `count` nodes become one: with a count of 2, A B C turns into A P, where P
        // holds B and C. The count must be at least 1, as the source range comes from the first
        // and last child.
        const auto children = nodes.end() - symbol.count;
        parent->start = (*children)->start;
        parent->end = nodes.back()->end;
        for (auto child = children; child != nodes.end(); ++child) parent->Append(*child);
        nodes.erase(children, nodes.end());
        nodes.push_back(parent);
        break;
      }
      case Symbol::kAppend: {
        if (nodes.size() < 2) return InternalError(nodes.empty() ? 1001 : 1002, error);
        Node* child = nodes.back();
        nodes.pop_back();
        // The last node goes under the one before it, whose range grows with it. A list can take
        // its items one by one this way.
        nodes.back()->Append(child);
        nodes.back()->end = child->end;
        break;
      }
    }
  }
  if (nodes.empty()) return InternalError(1004, error);
  root_ = nodes.back();
  return kOk;
}

void RenderCode(const Node& node, bool use_replacement, std::string& out, size_t text_start) {
  if (node.host != 0) return;
  if (node.good) {
    out += use_replacement && !node.replacement.empty() ? node.replacement : node.SourceText();
  }
  const Node* previous = nullptr;
  for (const Node* child = node.first_child; child; previous = child, child = child->next) {
    // The comma behind a part of a selector stays when the part is left out.
    if (!node.good && child->kind != ","_kind) continue;
    // A line break in front of `text_start` belongs to earlier text and doesn't count.
    const bool at_line_start = out.size() > text_start && out.back() == '\n';
    if (previous && child->start > previous->end && !at_line_start) out += ' ';
    RenderCode(*child, use_replacement, out, text_start);
  }
  if (node.kind == "RULE"_kind || node.kind == "DIRECTIVE"_kind) out += '\n';
}

void Print2Stream(const Node& node, int level, std::string& out) {
  for (int i = 0; i < level; ++i) out += node.good ? "  " : "- ";
  out += NameOf(node.kind);
  out += ": ";
  out += node.replacement.empty() ? node.SourceText() : node.replacement;
  out += '\n';
  // Unlike `RenderCode`, this goes on below host rules and nodes that are left out.
  for (const Node* child = node.first_child; child; child = child->next) {
    Print2Stream(*child, level + 1, out);
  }
}

}  // namespace sheetc
