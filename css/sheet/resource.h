#pragma once

// The stylesheets of one compilation by path, and the index of which one imports which.
//
// A path and the same path with ".ztss" behind it name one sheet; path_key() is the form that they
// are kept under.

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "css/sheet/records.h"
#include "css/sheet/sheet_io.h"

namespace bo {

std::string_view path_key(std::string_view path);

// Loads a stored sheet. If that fails, the sheet is empty and the warning says why.
StyleSheet load_or_warn(const LentBytes& bytes, Array<Warning>& warnings);

class StyleSheetImportIndex {
 public:
  // The sheets to load for this path that no earlier call has named, each behind all that it
  // imports.
  Array<StrRef> query_and_mark_dependencies(std::string_view path);
  // The same for all of them, whatever was named before.
  Array<StrRef> list_dependencies(std::string_view path) const;
  bool contains(std::string_view path) const { return entries_.contains(path_key(path)); }

  // Replaces what the index knew of this path.
  void insert(std::string_view path, const Array<StrRef>& imports);
  // Adds a stored index; nothing if the bytes are none.
  void merge_bincode(const LentBytes& bytes);
  OwnedBytes serialize_bincode() const;
  // The imports of each sheet, sorted by path.
  Array<ImportIndexEntry> entries() const;

 private:
  struct Entry {
    std::vector<std::string> imports;
    bool marked = false;
  };
  using Entries = std::map<std::string, Entry, std::less<>>;

  template <class F>
  Array<StrRef> walk(std::string_view path, F&& is_first_visit) const;

  Entries entries_;
};

class StyleSheetResource {
 public:
  // For whoever works on the engine: from now on a warning ends the process and tells its text.
  void set_panic_on_warning(bool panic) { panic_on_warning_ = panic; }
  template <class Warnings>
  void judge(const Warnings& warnings) const {
    if (panic_on_warning_ && warnings.size() > 0) panic(warnings[warnings.size() - 1]);
  }

  // Replaces a sheet that is there already.
  void add(std::string_view path, StyleSheet sheet);
  Array<Warning> add_source(std::string_view path, std::string_view source,
                            const CParserHooks* hooks = nullptr);
  Array<Warning> add_bincode(std::string_view path, const LentBytes& bytes);

  // Null if there is no such sheet.
  const StyleSheet* find(std::string_view path) const { return share(path).get(); }
  // For whoever keeps the sheet, as it is now.
  std::shared_ptr<const StyleSheet> share(std::string_view path) const;
  Array<StrRef> direct_dependencies(std::string_view path) const;
  // Puts the prefix in front of every tag name in the selectors of this sheet.
  void add_tag_name_prefix(std::string_view path, std::string_view prefix);
  // Without data if there is no such sheet.
  OwnedBytes serialize_bincode(std::string_view path) const;
  StyleSheetImportIndex generate_import_indexes() const;

 private:
  class Kept;
  template <class Sheet>
  void keep(std::string_view path, Sheet sheet);
  [[noreturn]] static void panic(const Warning& warning);

  bool panic_on_warning_ = false;
  std::map<std::string, std::shared_ptr<Kept>, std::less<>> sheets_;
};

}  // namespace bo
