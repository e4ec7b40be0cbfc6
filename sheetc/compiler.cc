#include "sheetc/compiler.h"

#include <algorithm>
#include <utility>

#include "sheetc/passes.h"
#include "sheetc/prelude.h"
#include "sheetc/rewrite.h"

namespace sheetc {
namespace {

// A handful of files that import each other twice can stand for more text than any memory holds.
constexpr size_t kMaxFullSize = size_t{1} << 30;

// The path inside an "@import" value.
std::string RemoveQuote(std::string_view text) {
  if (text.size() <= 2) return "";
  if (text[0] != '"' && text[0] != '\'') return std::string(text);
  return std::string(text.substr(1, text.size() - 2));
}

std::string JavaScriptString(const std::string& text) { return '"' + ToStringCode2(text) + '"'; }

// The selector of the elements of a component, which carry the path of its stylesheet.
std::string HostSelector(std::string_view path) {
  if (path.starts_with("./")) path.remove_prefix(2);
  if (path.ends_with(".ztss")) path.remove_suffix(5);
  return "[is=\"" + EscapeForCss(path, "\"\\") + "\"]";
}

// Appends the rules for the host element, inside the at-rules that hold them.
void AppendHostRules(const Tree& tree, const Node& rules, std::string& out) {
  for (const Node* item = rules.first_child; item; item = item->next) {
    if (item->host != 0) {
      const Node& selectors = *item->first_child;
      if (item->host == 2) {  // the class in the parentheses of ":host(.class)"
        RenderCode(*selectors.first_child->ChildAt(3), true, out);
      }
      out += HostSelector(tree.path());
      for (const Node* part = selectors.next; part; part = part->next) RenderCode(*part, true, out);
      out += '\n';
    } else if (item->kind == "MULTIRULE"_kind) {
      const size_t block_start = out.size();
      const Node* part = item->first_child;
      for (; part->kind != "RULES"_kind; part = part->next) {
        RenderCode(*part, true, out);
        if (part->next->start > part->end) out += ' ';
      }
      const size_t rules_start = out.size();
      AppendHostRules(tree, *part, out);
      if (out.size() > rules_start) {
        out += "}\n";
      } else {
        out.resize(block_start);
      }
    }
  }
}

}  // namespace

// Walks over the top-level rules of a file in order. At an "@import", the caller may enter the
// imported file, whose rules then come next. Imports may be chained over any number of files, so
// the open ones are kept in a list and not on the call stack.
class Compiler::RuleWalk {
 public:
  explicit RuleWalk(const File& file) { Enter(file, 0); }

  struct Item {
    const Node* rule = nullptr;    // null when the walk is over
    const File* import = nullptr;  // set for an "@import"
  };
  Item Next() {
    while (!open_files_.empty() && !open_files_.back().rule) open_files_.pop_back();
    if (open_files_.empty()) return {};
    OpenFile& current = open_files_.back();
    Item item{current.rule, nullptr};
    current.rule = item.rule->next;
    if (current.import != current.file->imports.end() && current.import->directive == item.rule) {
      item.import = current.import->file;
      ++current.import;
    }
    return item;
  }

  // Goes on with the rules of an imported file. `text_start` is where its text begins.
  void Enter(const File& file, size_t text_start) {
    open_files_.push_back({&file, file.tree.root()->first_child, file.imports.begin(), text_start});
  }

  // Of the file that holds the last item.
  size_t text_start() const { return open_files_.back().text_start; }

 private:
  struct OpenFile {
    const File* file;
    const Node* rule;                            // the next one
    std::vector<Import>::const_iterator import;  // the next one
    size_t text_start;
  };
  std::vector<OpenFile> open_files_;
};

Compiler::Compiler(Texts files, bool debug) {
  for (auto& [path, text] : files) files_.try_emplace(path, path, std::move(text));
  for (auto& [path, file] : files_) {
    std::string error;
    if (const int result = file.tree.Parse(error); result != kOk) {
      Fail(result, error + '\n');
      continue;
    }
    MarkGood(file.tree, debug);
    LinkImports(file);
  }
  if (status_ == kOk) SortByImports();
  if (status_ == kOk) SumUpImports();
}

void Compiler::Fail(int status, const std::string& message) {
  status_ = status;
  ++error_file_count_;
  errors_ += message;
}

const Compiler::File* Compiler::Find(const std::string& path) const {
  const auto file = files_.find(path);
  return file == files_.end() ? nullptr : &file->second;
}

Compiler::File* Compiler::Find(const std::string& path) {
  return const_cast<File*>(std::as_const(*this).Find(path));
}

void Compiler::LinkImports(File& file) {
  for (const Node* item = file.tree.root()->first_child; item; item = item->next) {
    if (item->kind != "DIRECTIVE"_kind || item->first_child->kind != "@import"_kind) continue;
    const std::string target = RemoveQuote(item->ChildAt(1)->SourceText());
    if (File* imported = FindImport(file.tree.path(), target)) {
      file.imports.push_back({item, imported});
    } else {
      Fail(kImportNotFound, "path `" + target + "` not found from `" + file.tree.path() + "`.\n");
    }
  }
}

Compiler::File* Compiler::FindImport(const std::string& from, const std::string& target) {
  if (target.starts_with('/')) {  // from the app's folder
    if (File* file = Find('.' + target + ".ztss")) return file;
    if (File* file = Find('.' + target)) return file;
  }
  const std::string path = PathCombine(from, target);
  File* file = Find(path);
  return file ? file : Find(path + ".ztss");
}

void Compiler::SortByImports() {
  for (auto& [path, file] : files_) {
    for (const Import& import : file.imports) ++import.file->importers_left;
  }
  for (auto& [path, file] : files_) {
    if (file.importers_left == 0) by_imports_.push_back(&file);
  }
  for (size_t i = 0; i < by_imports_.size(); ++i) {
    for (const Import& import : by_imports_[i]->imports) {
      if (--import.file->importers_left == 0) by_imports_.push_back(import.file);
    }
  }
  if (by_imports_.size() < files_.size()) {
    Fail(kImportCycle,
         "I don't know what will happen if a snake eats its tail, but a file can not import "
         "itself.");
  }
}

void Compiler::SumUpImports() {
  for (auto it = by_imports_.rbegin(); it != by_imports_.rend(); ++it) {
    File* file = *it;
    file->full_size = file->tree.text().size();
    file->forbidden_selector = file->tree.forbidden_selector;
    for (const Import& import : file->imports) {
      const File& imported = *import.file;
      file->full_size = std::min(file->full_size + imported.full_size, kMaxFullSize + 1);
      // The one that is the most imports away is reported, among equals the last.
      const int distance = imported.forbidden_selector_distance + 1;
      if (imported.forbidden_selector && distance >= file->forbidden_selector_distance) {
        file->forbidden_selector = imported.forbidden_selector;
        file->forbidden_selector_distance = distance;
      }
    }
  }
}

int Compiler::GetCompiled(const std::string& path, std::string& out) {
  if (status_ != kOk) return kCompilerFailed;
  const File* root = Find(path);
  if (!root) return kNotAnInput;
  if (root->full_size > kMaxFullSize) {
    Fail(kTooLarge, path + ": too large with everything that it imports\n");
    return status_;
  }
  out.reserve(out.size() + root->full_size);
  RuleWalk walk(*root);
  for (RuleWalk::Item item; (item = walk.Next()).rule;) {
    if (item.import) {
      walk.Enter(*item.import, out.size());
    } else {
      RenderCode(*item.rule, true, out, walk.text_start());
    }
  }
  return kOk;
}

int Compiler::GetWellFormattedJSCompiled(const std::string& path, std::string& out) {
  std::string css;
  if (const int result = GetCompiled(path, css); result != kOk) return result;
  out += kPreludeBeforeCommonSheets;
  out += kPreludeAfterCommonSheets;
  out += "setCssToHead([";
  GetStrForMakingCSS(css, out);
  out += "])( typeof __ztAppSuffixCode__ == \"undefined\"? undefined : __ztAppSuffixCode__ );";
  return kOk;
}

void Compiler::MarkImported(const std::vector<std::string>& pages) {
  const auto reach = [](File& file, int count) {
    file.reach_count = std::min(file.reach_count + count, 2);
  };
  for (File* file : by_imports_) file->reach_count = 0;
  for (const std::string& page : pages) {
    if (File* file = Find(page)) reach(*file, 1);
  }
  for (const File* file : by_imports_) {
    for (const Import& import : file->imports) reach(*import.file, file->reach_count);
  }
}

void Compiler::GenExpr(const File& file, std::string& out) const {
  std::string pending;
  RuleWalk walk(file);
  for (RuleWalk::Item item; (item = walk.Next()).rule;) {
    if (!item.import) {
      RenderCode(*item.rule, true, pending);
    } else if (!item.import->is_common()) {
      walk.Enter(*item.import, 0);
    } else {
      GetStrForMakingCSS(pending, out);
      pending.clear();
      out += "[2," + JavaScriptString(item.import->tree.path()) + "],";
    }
  }
  GetStrForMakingCSS(pending, out);
}

void Compiler::GetHostRule(std::string& out) const {
  std::string rules;
  for (const auto& [path, file] : files_) AppendHostRules(file.tree, *file.tree.root(), rules);
  out += "setCssToHead([";
  GetStrForMakingCSS(rules, out);
  out += "])";
}

std::string Compiler::GetCommHead(std::vector<std::string>& pages, const std::string& app_path) {
  if (Find(app_path)) pages.push_back(app_path);
  MarkImported(pages);
  std::string out(kPreludeBeforeCommonSheets);
  for (const auto& [path, file] : files_) {
    if (!file.is_common()) continue;
    const std::string name = '\'' + ToStringCode2(path) + '\'';
    out += "if (!__COMMON_STYLESHEETS__.hasOwnProperty(" + name + "))__COMMON_STYLESHEETS__[" +
           name + "]=[";
    GenExpr(file, out);
    out += "];";
  }
  out += kPreludeAfterCommonSheets;
  GetHostRule(out);
  out += "();";
  return out + GetPageCss(app_path) + "();";
}

std::string Compiler::GetPageCss(const std::string& page) const {
  const std::string name = JavaScriptString(page);
  const File* file = Find(page);
  std::string out = "setCssToHead([";
  if (file && file->is_common()) {
    out += "[2," + name + ']';
  } else if (file) {
    GenExpr(*file, out);
  }
  out += "],";
  if (const Token* selector = file ? file->forbidden_selector : nullptr) {
    out +=
        "\"Some selectors are not allowed in component ztss, including tag name selectors, ID "
        "selectors, and attribute selectors.(" +
        ToStringCode2(page) + ':' + std::to_string(selector->line) + ':' +
        std::to_string(selector->column) + ")\"";
  } else {
    out += "undefined";
  }
  return out + ",{path:" + name + "})";
}

void Compiler::ShowTree(std::string& out) const {
  for (const auto& [path, file] : files_) {
    out += "\n/* " + path + " */\n";
    Print2Stream(*file.tree.root(), 0, out);
  }
}

int LintAndParseCSSList(Texts files, const std::string& root, const ListOptions& options,
                        std::string& out, std::string& errors) {
  Compiler compiler(std::move(files), options.debug);
  int result = compiler.status();
  if (result == kOk && options.print_tree) {
    out = "/*" + std::string(kVersion) + "*/\n";
    compiler.ShowTree(out);
  } else if (result == kOk) {
    result = options.js ? compiler.GetWellFormattedJSCompiled(root, out)
                        : compiler.GetCompiled(root, out);
  }
  errors = compiler.errors();
  return result;
}

int NewLintAndParseCSSList(Texts files, std::vector<std::string> pages, const std::string& app_path,
                           bool debug, std::string& out, std::string& errors) {
  Compiler compiler(std::move(files), debug);
  errors = compiler.errors();
  if (compiler.status() != kOk) return compiler.status();
  const std::string head = compiler.GetCommHead(pages, app_path);
  out = "version=" + std::string(kVersion) + "=comm=" + ToStringCode2(head) + '=';
  for (const std::string& page : pages) {
    for (const char c : page) out += c == '=' ? std::string_view("\\x3d") : std::string_view(&c, 1);
    out += '=' + ToStringCode2(compiler.GetPageCss(page)) + '=';
  }
  return kOk;
}

}  // namespace sheetc
