#pragma once

// The syntax tree of one stylesheet. The parser builds it, the passes (passes.h) prepare it for the
// output, and from then on it is only read.

#include <cstdint>
#include <memory_resource>
#include <string>
#include <string_view>
#include <vector>

#include "sheetc/tokenizer.h"

namespace sheetc {

// A node lives as long as its tree. The shapes that the parser builds can be read off the grammar.
struct Node {
  Kind kind{};
  bool good = true;  // false: left out of the output
  // The rule styles the component's host element: 1 for ":host", 2 for ":host(.class)".
  uint8_t host = 0;
  uint32_t start = 0;  // of its source text, in bytes
  uint32_t end = 0;
  const Token* token = nullptr;  // of a leaf
  std::string_view replacement;  // what the output has in place of the token's text, if not empty
  Node* first_child = nullptr;
  Node* last_child = nullptr;
  Node* next = nullptr;  // sibling

  std::string_view SourceText() const { return token ? token->text : std::string_view(); }
  // The first child of a kind, or null.
  Node* Child(Kind kind) const;
  // The child with an index from 0, or null.
  Node* ChildAt(size_t index) const;
  void Append(Node* child);
};

// What the functions that can fail return, and the program reports in its messages.
enum Result : int {
  kOk = 0,
  kSyntaxError = -1,
  kNotAnInput = 1,
  kImportNotFound = 3,
  kImportCycle = 4,
  kTooLarge = 5,
  kCompilerFailed = 6,
};

class Tree {
 public:
  Tree(std::string path, std::string text) : path_(std::move(path)), text_(std::move(text)) {}
  Tree(const Tree&) = delete;  // the tokens point into the text
  Tree& operator=(const Tree&) = delete;

  // Returns `kOk`, or an error code with a message that names the file, line and column.
  int Parse(std::string& error);

  const std::string& path() const { return path_; }
  const std::string& text() const { return text_; }
  Node* root() const { return root_; }  // "RULES"

  // The token of a selector that a component's stylesheet may not have, or null.
  const Token* forbidden_selector = nullptr;

  // For the passes: both live as long as the tree.
  Node* NewNode(Kind kind);
  std::string_view Keep(std::string_view text);

 private:
  Node* NewLeaf(Kind kind, const Token& token);

  std::string path_;
  std::string text_;
  std::vector<Token> tokens_;
  std::pmr::monotonic_buffer_resource memory_;
  Node* root_ = nullptr;
};

// Appends the stylesheet text of a node: what the source has, with one blank wherever it has any
// blanks or comments between two children. `text_start` is where the text of the current stylesheet
// begins in `out`.
void RenderCode(const Node& node, bool use_replacement, std::string& out, size_t text_start = 0);

// Appends one line for each node, for people to read. A node that is left out of the output is
// indented with "- ".
void Print2Stream(const Node& node, int level, std::string& out);

}  // namespace sheetc
