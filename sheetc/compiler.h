#pragma once

// Compiles all stylesheets of an app at once. The constructor does the work that can fail; after
// it, the other functions only write the outputs:
//
//   Compiler compiler(std::move(texts_by_path), debug);
//   if (compiler.status() != kOk) { ... compiler.errors() ... }

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "sheetc/syntax_tree.h"

namespace sheetc {

inline constexpr std::string_view kVersion = "v0.4me_20200724_db";

using Texts = std::map<std::string, std::string>;  // by path

class Compiler {
 public:
  // `debug` adds declarations that name the source of every rule.
  Compiler(Texts files, bool debug);

  // `kOk`, or the code of the last failure. `errors` has the messages of all of them.
  int status() const { return status_; }
  int error_file_count() const { return error_file_count_; }
  const std::string& errors() const { return errors_; }

  // One stylesheet as plain text, with its imports in place. Returns `kOk` or why there is none.
  int GetCompiled(const std::string& path, std::string& out);
  // A script that installs one stylesheet.
  int GetWellFormattedJSCompiled(const std::string& path, std::string& out);

  // The script that comes before those of the pages: it holds what several of them share, the rules
  // for the host elements of components, and the app's own stylesheet. The latter becomes one more
  // page if it is among the files.
  std::string GetCommHead(std::vector<std::string>& pages, const std::string& app_path);
  // An expression that installs the stylesheet of one of the pages given to `GetCommHead`, or none
  // for a page that isn't among the files.
  std::string GetPageCss(const std::string& page) const;

  // The syntax trees of all files, for people to read.
  void ShowTree(std::string& out) const;

 private:
  struct File;
  struct Import {
    const Node* directive;
    File* file;
  };
  struct File {
    File(const std::string& path, std::string text) : tree(path, std::move(text)) {}
    bool is_common() const { return reach_count >= 2; }

    Tree tree;
    std::vector<Import> imports;
    int importers_left = 0;  // of those that aren't sorted yet
    // How often the pages reach this file over all their imports, counted up to 2.
    int reach_count = 0;
    // The forbidden selector to report for this file, and how many imports away it is.
    const Token* forbidden_selector = nullptr;
    int forbidden_selector_distance = 0;
    // The length of the text with that of all its imports, counted up to a limit.
    size_t full_size = 0;
  };
  class RuleWalk;

  const File* Find(const std::string& path) const;
  File* Find(const std::string& path);
  void Fail(int status, const std::string& message);

  // The steps of the constructor for the imports.
  void LinkImports(File& file);
  File* FindImport(const std::string& from, const std::string& target);
  void SortByImports();
  void SumUpImports();

  void MarkImported(const std::vector<std::string>& pages);
  void GenExpr(const File& file, std::string& out) const;
  void GetHostRule(std::string& out) const;

  std::map<std::string, File> files_;
  std::vector<File*> by_imports_;  // every file stands before those that it imports
  int status_ = kOk;
  int error_file_count_ = 0;
  std::string errors_;
};

// What the program prints without and with a page count. They return the compiler's status, with
// its messages in `errors`, and write the output to `out`.

struct ListOptions {
  bool js = false;  // a script in place of a stylesheet
  bool debug = false;
  bool print_tree = false;  // the syntax trees in place of both
};
int LintAndParseCSSList(Texts files, const std::string& root, const ListOptions& options,
                        std::string& out, std::string& errors);

int NewLintAndParseCSSList(Texts files, std::vector<std::string> pages, const std::string& app_path,
                           bool debug, std::string& out, std::string& errors);

}  // namespace sheetc
