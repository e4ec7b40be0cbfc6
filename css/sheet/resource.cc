/*
 * Keeps the sheets of one compilation in a map by path key and answers which sheets an import
 * brings in. Sheets arrive parsed, stored or ready made, and each way in ends in keep(), which
 * wraps them in a shared Kept. Readers get pointers into that Kept, so replacing or prefixing a
 * sheet leaves those who share the old one undisturbed. The import index is a separate graph of
 * path strings with its own marks; generate_import_indexes() fills one from the sheets held here.
 */
#include "css/sheet/resource.h"

#include <cstdio>
#include <cstdlib>
#include <set>

#include "css/parser/stylesheet_parser.h"

namespace bo {

// Returns a view into the argument, so the caller's text must outlive it. One extension is removed
// at most: "a.ztss" gives "a", "a.ztss.ztss" gives "a.ztss".
std::string_view path_key(std::string_view path) {
  constexpr std::string_view kExtension = ".ztss";
  if (path.ends_with(kExtension)) path.remove_suffix(kExtension.size());
  return path;
}

// On success the warnings stay as the caller passed them; on failure they are replaced by a single
// one.
StyleSheet load_or_warn(const LentBytes& bytes, Array<Warning>& warnings) {
  StyleSheet sheet;
  if (const std::optional<Error> error = load(bytes, sheet)) {
    warnings = Array<Warning>::of(Warning{
        "Failed to deserialize bincode formatted style sheet: " + error->message(), 0, 0, 0, 0});
    return empty_style_sheet();
  }
  return sheet;
}

// --- Import index ---

// Lists what can be reached from a path, imports first. Imports may go in circles and be as deep as
// there are sheets, so the way back is kept in a list.
template <class F>
Array<StrRef> StyleSheetImportIndex::walk(std::string_view path, F&& is_first_visit) const {
  struct Step {
    Entries::const_iterator entry;
    size_t next_import = 0;
  };
  std::vector<Step> way;
  std::vector<StrRef> result;
  const auto visit = [&](std::string_view path) {
    auto entry = entries_.find(path);
    // An import is looked up as written first, then without its extension. Names that the index
    // doesn't know are passed over and don't show up in the result.
    if (entry == entries_.end()) entry = entries_.find(path_key(path));
    // The test also records the visit, so it must run before the push. With a importing b and b
    // importing a, the second a is refused and the result is b, a.
    if (entry != entries_.end() && is_first_visit(entry->first)) way.push_back({entry});
  };

  visit(path_key(path));
  while (!way.empty()) {
    Step& step = way.back();
    const auto& [name, entry] = *step.entry;
    if (step.next_import < entry.imports.size()) {
      // The push in visit() may move the steps and leave `step` dangling, so the counter is
      // advanced before the call and `step` isn't touched after it.
      visit(entry.imports[step.next_import++]);
    } else {
      result.push_back(name);
      way.pop_back();
    }
  }
  return Array<StrRef>::take(result);
}

Array<StrRef> StyleSheetImportIndex::query_and_mark_dependencies(std::string_view path) {
  return walk(path, [&](const std::string& name) {
    // Marks outlast the call. If a and b both import c, asking for a gives c, a, and asking for b
    // afterwards gives just b.
    return !std::exchange(entries_.find(name)->second.marked, true);
  });
}

Array<StrRef> StyleSheetImportIndex::list_dependencies(std::string_view path) const {
  std::set<std::string_view> visited;
  return walk(path, [&](const std::string& name) { return visited.insert(name).second; });
}

void StyleSheetImportIndex::insert(std::string_view path, const Array<StrRef>& imports) {
  std::string scratch;
  Entry entry;
  for (const StrRef& import : imports) {
    entry.imports.emplace_back(valid_utf8(import.text(), scratch));
  }
  // The fresh entry is unmarked, so a path that is inserted again can be named by a later query
  // again.
  entries_.insert_or_assign(std::string(valid_utf8(path, scratch)), std::move(entry));
}

void StyleSheetImportIndex::merge_bincode(const LentBytes& bytes) {
  Array<ImportIndexEntry> stored;
  if (load(bytes, stored)) return;
  for (const ImportIndexEntry& entry : stored) insert(entry.path.text(), entry.imports);
}

Array<ImportIndexEntry> StyleSheetImportIndex::entries() const {
  std::vector<ImportIndexEntry> entries;
  for (const auto& [path, entry] : entries_) {
    std::vector<StrRef> imports(entry.imports.begin(), entry.imports.end());
    entries.push_back({path, Array<StrRef>::take(imports)});
  }
  return Array<ImportIndexEntry>::take(entries);
}

OwnedBytes StyleSheetImportIndex::serialize_bincode() const { return store(entries()); }

// --- Resource ---

// Frees its sheet at once, without a walk through the records, if they still are what the parser
// has made.
class StyleSheetResource::Kept {
 public:
  explicit Kept(StyleSheet sheet) : sheet_(std::move(sheet)) {}
  explicit Kept(ParsedSheet parsed)
      : sheet_(std::move(parsed.sheet)), chunks_(std::move(parsed.chunks)) {
    // Counted once the sheet has moved in: this is the number of references to the buffer that are
    // there before anybody can copy a text.
    if (chunks_) text_references_ = texts()->references();
  }
  Kept(const Kept&) = delete;
  Kept& operator=(const Kept&) = delete;
  ~Kept() {
    if (!chunks_) return;
    StrBuffer* const texts = this->texts();
    // The new sheet is built over the old one without destroying it, so the destructors of the old
    // records never run. The references they held are given back below as one number, which is why
    // the buffer's pointer is fetched first.
    std::construct_at(&sheet_);
    // Somebody may have copied a text, which needs the buffer.
    texts->drop(text_references_);
    chunks_.end();
  }

  const StyleSheet& sheet() const { return sheet_; }
  // Calls f with the sheet and the buffer for texts that take the place of others.
  template <class F>
  void replace_texts(F&& f) {
    // An unchanged count means that no text has been copied out, so the new texts may go into the
    // sheet's own buffer and the quick way of freeing is kept.
    if (chunks_ && texts()->references() == text_references_) {
      f(sheet_, StrBufferPtr(texts()));
    } else {
      // Somebody else may be reading the sheet's own texts, and they may lie in bytes that were
      // lent.
      chunks_ = {};
      f(sheet_, StrBufferPtr(new StrBuffer));
    }
  }

 private:
  // Needs a version 1 sheet, so it is called only where chunks_ is known to be set.
  StrBuffer* texts() const { return sheet_.get<StyleSheet::V1>().buf.get(); }

  StyleSheet sheet_;
  SheetChunks chunks_;
  size_t text_references_ = 0;
};

template <class Sheet>
void StyleSheetResource::keep(std::string_view path, Sheet sheet) {
  sheets_.insert_or_assign(std::string(path_key(path)), std::make_shared<Kept>(std::move(sheet)));
}

void StyleSheetResource::panic(const Warning& warning) {
  const std::string text(warning.message.text());
  std::fprintf(stderr, "%s (line %u, column %u)\n", text.c_str(), warning.start_line,
               warning.start_col);
  std::abort();
}

void StyleSheetResource::add(std::string_view path, StyleSheet sheet) {
  keep(path, std::move(sheet));
}

Array<Warning> StyleSheetResource::add_source(std::string_view path, std::string_view source,
                                              const CParserHooks* hooks) {
  ParsedSheet parsed = parse_style_sheet_with_hooks(path_key(path), source, hooks);
  // Taken out before keep(), as Kept takes over just the sheet and its chunks.
  Array<Warning> warnings = std::move(parsed.warnings);
  judge(warnings);
  keep(path, std::move(parsed));
  return warnings;
}

Array<Warning> StyleSheetResource::add_bincode(std::string_view path, const LentBytes& bytes) {
  Array<Warning> warnings;
  // A failed load still stores a sheet, the empty one, in place of any earlier sheet of that path.
  add(path, load_or_warn(bytes, warnings));
  judge(warnings);
  return warnings;
}

std::shared_ptr<const StyleSheet> StyleSheetResource::share(std::string_view path) const {
  const auto found = sheets_.find(path_key(path));
  if (found == sheets_.end()) return nullptr;
  // Points at the sheet but shares ownership of the whole Kept. That keeps the texts alive and
  // lets add_tag_name_prefix() see from the count that somebody holds the sheet.
  return {found->second, &found->second->sheet()};
}

Array<StrRef> StyleSheetResource::direct_dependencies(std::string_view path) const {
  const StyleSheet* const sheet = find(path);
  const StyleSheetV1* const body = sheet ? sheet->get_if<StyleSheet::V1>() : nullptr;
  return body ? body->imports : Array<StrRef>();
}

OwnedBytes StyleSheetResource::serialize_bincode(std::string_view path) const {
  const StyleSheet* const sheet = find(path);
  return sheet ? store(*sheet) : OwnedBytes();
}

StyleSheetImportIndex StyleSheetResource::generate_import_indexes() const {
  StyleSheetImportIndex index;
  for (const auto& [path, kept] : sheets_) {
    const StyleSheetV1* const body = kept->sheet().get_if<StyleSheet::V1>();
    // A sheet without imports gets an entry too, so that the index contains it.
    index.insert(path, body ? body->imports : Array<StrRef>());
  }
  return index;
}

// --- Tag-name prefix ---

namespace {

// Every compound gets the prefix, wherever it stands: the elements that they are matched against
// all carry it.
class TagNamePrefixer {
 public:
  TagNamePrefixer(std::string_view prefix, StrBufferPtr names)
      : prefix_(prefix), names_(std::move(names)) {}

  void add_to(Array<SelectorFragment>& fragments) {
    for (SelectorFragment& fragment : fragments) {
      // Follows the chain of compounds to its end: with the prefix "p-", "view > text" becomes
      // "p-view > p-text". Compounds without a tag name stay as they are.
      for (SelectorFragment* compound = &fragment; compound; compound = related(*compound)) {
        add_to(*compound);
      }
    }
  }

 private:
  void add_to(SelectorFragment& compound) {
    if (!compound.tag_name.empty()) {
      name_.assign(prefix_).append(compound.tag_name.text());
      compound.tag_name = StrRef::append_to(names_, name_);
    }
    if (auto* const negated = compound.pseudo_classes.get_if<PseudoClassesType::NotExpr>()) {
      // The selectors inside :not(), and below those behind "of", are lists of their own with
      // chains of their own.
      add_to(*negated);
    }
    if (auto* const nth = compound.pseudo_classes.get_if<PseudoClassesType::NthChild>()) {
      if (nth->of) add_to(**nth->of);
    }
  }

  std::string_view prefix_;
  std::string name_;
  StrBufferPtr names_;
};

}  // namespace

void StyleSheetResource::add_tag_name_prefix(std::string_view path, std::string_view prefix) {
  const auto found = sheets_.find(path_key(path));
  if (prefix.empty() || found == sheets_.end()) return;
  std::shared_ptr<Kept>& kept = found->second;
  if (!kept->sheet().is(StyleSheet::V1)) return;
  // Somebody shares this sheet and must go on seeing it unchanged, so the map gets a copy to work
  // on. The copy has no chunks, hence replace_texts() gives it a new buffer.
  if (kept.use_count() > 1) kept = std::make_shared<Kept>(StyleSheet(kept->sheet()));
  kept->replace_texts([&](StyleSheet& sheet, StrBufferPtr texts) {
    TagNamePrefixer prefixer(prefix, std::move(texts));
    for (Rule& rule : sheet.get<StyleSheet::V1>().rules) {
      prefixer.add_to(rule.selector.fragments);
    }
  });
}

}  // namespace bo
