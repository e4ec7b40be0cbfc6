/*
 * Joins a sheet and its imports into one numbered list of rules, matches elements against it and
 * takes edits. `link` walks the imports and appends each sheet once its own imports are done, so
 * an importing sheet comes later and wins. The number of a rule is its place in `rules_`, its
 * entry in the class index and a part of its weight; rules are added at the end or replaced in
 * place, so numbers stay valid. `StyleSheetGroup` holds linked sheets in order, checks the place
 * and hands the call on.
 */
#include "css/cascade/linked_sheets.h"

#include <algorithm>
#include <string>
#include <unordered_set>
#include <utility>

namespace bo {

// --- Linked sheets ---

void LinkedStyleSheet::append(std::shared_ptr<const StyleSheet> sheet) {
  // This has to be noted before the rules are added. After sheets of 3 and 2 rules it is 3, so the
  // last sheet counts 5 - 3 = 2 rules, and one more after `add_rule`.
  first_of_last_sheet_ = rules_count();
  if (const StyleSheetV1* body = sheet->get_if<StyleSheet::V1>()) {
    for (const Rule& rule : body->rules) add_rule(LinkedRule(sheet, rule));
  }
  sheets_.push_back(std::move(sheet));
}

std::vector<const FontFace*> LinkedStyleSheet::get_font_face() const {
  std::vector<const FontFace*> faces;
  for (const auto& sheet : sheets_) {
    const StyleSheetV1* body = sheet->get_if<StyleSheet::V1>();
    if (!body) continue;
    for (const FontFace& face : body->font_face) faces.push_back(&face);
  }
  return faces;
}

std::optional<uint32_t> LinkedStyleSheet::rules_count(size_t sheet_index) const {
  // Adding 1 to the index avoids taking 1 from a size of 0, which would wrap around.
  if (sheet_index + 1 != sheets_.size()) return std::nullopt;
  return rules_count() - first_of_last_sheet_;
}

const LinkedRule* LinkedStyleSheet::get_rule(uint32_t number) const {
  // The pointer is into the vector, so adding a rule may make it invalid.
  return number < rules_.size() ? &rules_[number] : nullptr;
}

uint32_t LinkedStyleSheet::add_rule(LinkedRule rule) {
  const uint32_t number = rules_count();
  rules_.push_back(std::move(rule));
  // The index reads the selector from `rules_`, so the rule has to be there first.
  add_to_index(number);
  return number;
}

std::optional<LinkedRule> LinkedStyleSheet::replace_rule(uint32_t number, LinkedRule rule) {
  if (number >= rules_.size()) return std::nullopt;
  LinkedRule old = std::exchange(rules_[number], std::move(rule));
  // The index is built anew because its keys are views of the selectors' text. Those of the old
  // rule must be gone before the caller gets it and may drop it. The cost grows with the number of
  // all rules.
  update_index();
  return old;
}

void LinkedStyleSheet::match(std::span<const StyleQuery> chain, uint16_t sheet_index,
                             MatchedRuleList& matched) const {
  // `chain.back()` below needs at least one element.
  if (chain.empty()) return;
  // Rules filed without a class can match any element, so they are always candidates. The list is
  // copied because the rules found by class are added to it.
  std::vector<uint32_t> candidates = rules_without_class_;
  for (const StyleQuery::Class& name : chain.back().classes) {
    const auto found = rules_by_class_.find(name.name);
    if (found == rules_by_class_.end()) continue;
    candidates.insert(candidates.end(), found->second.begin(), found->second.end());
  }
  // A rule with the selector ".a, .b" is found twice by an element that has both classes. Sorting
  // puts the equal numbers side by side, which `unique` needs, and brings the candidates into the
  // order of the rules.
  std::ranges::sort(candidates);
  candidates.erase(std::unique(candidates.begin(), candidates.end()), candidates.end());

  // Scope 0 means no component and is passed on as no value rather than as a scope with the number
  // 0.
  const std::optional<uint64_t> scope = scope_ ? std::optional(scope_) : std::nullopt;
  for (uint32_t number : candidates) {
    // The index only narrows the choice by one class. Whether the whole selector matches is
    // decided here, and no weight means no match.
    const auto weight = match_query(rules_[number].selector(), chain, scope);
    if (!weight) continue;
    matched.rules.push_back(
        {rules_[number], RuleWeight::of_rule(*weight, sheet_index, number), scope});
  }
}

void LinkedStyleSheet::update_index() {
  rules_by_class_.clear();
  rules_without_class_.clear();
  // Numbers go in from low to high, which the check for duplicates in `add_to_index` relies on.
  for (uint32_t number = 0; number < rules_.size(); ++number) add_to_index(number);
}

void LinkedStyleSheet::add_to_index(uint32_t number) {
  // Each selector of a list is filed once. Its first class is enough, since an element without
  // that class can't match it.
  for (const SelectorFragment& fragment : rules_[number].selector().fragments) {
    std::vector<uint32_t>& list = fragment.classes.empty()
                                      ? rules_without_class_
                                      : rules_by_class_[fragment.classes[0].text()];
    // For ".a.b, .a.c" both selectors go to the list of "a". The second finds its own number at
    // the end and isn't added again.
    if (list.empty() || list.back() != number) list.push_back(number);
  }
}

// --- Linking ---

namespace {

// Sheets that import each other in layers multiply: a dozen of them could fill the memory.
constexpr size_t max_linked_sheets = 4096;

// A sheet whose imports are being linked.
struct OpenSheet {
  std::shared_ptr<const StyleSheet> sheet;
  // Keeps the place in the list of imports while one of them is being linked, so that the walk
  // goes on behind it.
  size_t next_import = 0;
};

const StrRef* take_next_import(OpenSheet& open) {
  // Gives null when all imports are taken or the sheet has no `V1` content. The place moves on as
  // an import is taken, so one that is refused isn't tried again.
  const StyleSheetV1* body = open.sheet->get_if<StyleSheet::V1>();
  if (!body || open.next_import == body->imports.size()) return nullptr;
  return &body->imports[open.next_import++];
}

}  // namespace

LinkedStyleSheet link(const StyleSheetResource& resource, std::string_view path, uint64_t scope,
                      std::vector<Warning>& warnings) {
  LinkedStyleSheet linked(scope);
  std::vector<OpenSheet> open;
  // Holds just the sheets on the stack. A sheet that two others import is linked twice, and only
  // an import that leads back to an unfinished sheet is refused.
  std::unordered_set<const StyleSheet*> is_open;
  const auto warn = [&](std::string_view before, std::string_view path, std::string_view behind) {
    warnings.push_back({std::string(before).append(path).append(behind)});
  };
  const auto enter = [&](std::string_view path) {
    std::shared_ptr<const StyleSheet> sheet = resource.share(path);
    if (!sheet) {
      warn("Target style sheet ", path, " is not found.");
    } else if (!is_open.insert(sheet.get()).second) {
      warn("Detected recursive style sheet import for ", path, ". Ignored recursive ones.");
    } else {
      open.push_back({std::move(sheet)});
    }
  };

  // If the first sheet is missing, the stack stays empty and the result has no sheets, only a
  // warning.
  enter(path);
  while (!open.empty()) {
    // If a imports b and c, the stack goes a, a b, a, a c, a, and the sheets are appended in the
    // order b, c, a.
    const StrRef* import = take_next_import(open.back());
    // Each open sheet will become a linked one, so both are counted. The total can reach 4096 but
    // not pass it.
    if (import && linked.sheets().size() + open.size() < max_linked_sheets) {
      // The text of the import belongs to a sheet that the stack keeps alive, so it stays valid
      // even if the stack grows and moves its entries.
      enter(import->text());
    } else if (import) {
      warn("Too many style sheets are imported. Ignored ", import->text(), ".");
    } else {
      // The entry is removed first, because the next line moves the pointer away and leaves null
      // in its place.
      is_open.erase(open.back().sheet.get());
      linked.append(std::move(open.back().sheet));
      open.pop_back();
    }
  }
  resource.judge(warnings);
  return linked;
}

// --- Groups ---

std::optional<uint16_t> StyleSheetGroup::append(LinkedStyleSheet sheet) {
  // The 65,536th sheet gets the place 65,535, the highest that fits into 16 bits.
  if (sheets_.size() == max_size) return std::nullopt;
  sheets_.push_back(std::move(sheet));
  return uint16_t(sheets_.size() - 1);
}

bool StyleSheetGroup::replace(size_t index, LinkedStyleSheet sheet) {
  if (index >= sheets_.size()) return false;
  sheets_[index] = std::move(sheet);
  return true;
}

std::optional<uint16_t> StyleSheetGroup::append_from_resource(const StyleSheetResource& resource,
                                                              std::string_view path,
                                                              uint64_t scope) {
  std::vector<Warning> warnings;
  return append(link(resource, path, scope, warnings));
}

bool StyleSheetGroup::replace_from_resource(const StyleSheetResource& resource, size_t index,
                                            std::string_view path, uint64_t scope) {
  std::vector<Warning> warnings;
  return replace(index, link(resource, path, scope, warnings));
}

const LinkedStyleSheet* StyleSheetGroup::style_sheet(size_t index) const {
  // The pointer holds until the group is changed: appending may move the sheets, and clearing
  // removes them.
  return index < sheets_.size() ? &sheets_[index] : nullptr;
}

std::vector<const FontFace*> StyleSheetGroup::get_font_face(size_t index) const {
  const LinkedStyleSheet* sheet = style_sheet(index);
  return sheet ? sheet->get_font_face() : std::vector<const FontFace*>();
}

const LinkedRule* StyleSheetGroup::get_rule(size_t index, uint32_t number) const {
  const LinkedStyleSheet* sheet = style_sheet(index);
  return sheet ? sheet->get_rule(number) : nullptr;
}

std::optional<uint32_t> StyleSheetGroup::add_rule(size_t index, LinkedRule rule) {
  if (index >= sheets_.size()) return std::nullopt;
  return sheets_[index].add_rule(std::move(rule));
}

std::optional<LinkedRule> StyleSheetGroup::replace_rule(size_t index, uint32_t number,
                                                        LinkedRule rule) {
  if (index >= sheets_.size()) return std::nullopt;
  return sheets_[index].replace_rule(number, std::move(rule));
}

MatchedRuleList StyleSheetGroup::match(std::span<const StyleQuery> chain) const {
  MatchedRuleList matched;
  // The cast loses nothing, as `append` keeps the group within `max_size`. The matches come in the
  // order of the sheets and, within a sheet, of the rule numbers; they aren't sorted by weight
  // here.
  for (size_t i = 0; i < sheets_.size(); ++i) sheets_[i].match(chain, uint16_t(i), matched);
  return matched;
}

}  // namespace bo
