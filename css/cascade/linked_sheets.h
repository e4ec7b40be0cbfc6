// Stylesheets together with all that they import, ready to be matched against elements and to be
// edited. An edit stays within the linked sheet: the resource that it came from doesn't change.
//
//   StyleSheetGroup page;
//   page.append(link(resource, "app", 0, warnings));
//   page.append(link(resource, "pages/index", 0, warnings));
//   MatchedRuleList matched = page.match(ancestors_and_element);
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "css/cascade/linked_rule.h"
#include "css/cascade/matching.h"
#include "css/sheet/resource.h"

namespace bo {

class LinkedStyleSheet {
 public:
  LinkedStyleSheet() = default;
  explicit LinkedStyleSheet(uint64_t scope) : scope_(scope) {}

  // Puts a sheet behind all others: its rules win over theirs.
  void append(std::shared_ptr<const StyleSheet> sheet);

  // The component that the sheets belong to; 0 for none.
  uint64_t scope() const { return scope_; }
  const std::vector<std::shared_ptr<const StyleSheet>>& sheets() const { return sheets_; }
  // Of all sheets, in their order. They live as long as the sheets.
  std::vector<const FontFace*> get_font_face() const;

  // Rules are numbered through all sheets.
  uint32_t rules_count() const { return uint32_t(rules_.size()); }
  // Of the last sheet, which gets the rules that are added; nothing for any other one.
  std::optional<uint32_t> rules_count(size_t sheet_index) const;
  const LinkedRule* get_rule(uint32_t number) const;
  // Adds a rule behind all others and gives its number.
  uint32_t add_rule(LinkedRule rule);
  // Gives the old rule, or nothing if there is no rule of this number.
  std::optional<LinkedRule> replace_rule(uint32_t number, LinkedRule rule);

  // Adds the rules whose selectors match the last element of a chain that begins at the root.
  // Whether their media conditions hold is for the caller to see. `sheet_index` is the place of
  // this linked sheet among others.
  void match(std::span<const StyleQuery> chain, uint16_t sheet_index,
             MatchedRuleList& matched) const;

 private:
  void update_index();
  void add_to_index(uint32_t number);

  uint64_t scope_ = 0;
  std::vector<std::shared_ptr<const StyleSheet>> sheets_;
  std::vector<LinkedRule> rules_;
  uint32_t first_of_last_sheet_ = 0;
  // A rule is found by the first class of each of its selectors.
  std::unordered_map<std::string_view, std::vector<uint32_t>> rules_by_class_;
  std::vector<uint32_t> rules_without_class_;
};

// Links a sheet with its imports, each in front of the sheet that imports it. Imports that are
// missing or lead back to a sheet that is being linked are left out, with a warning.
LinkedStyleSheet link(const StyleSheetResource& resource, std::string_view path, uint64_t scope,
                      std::vector<Warning>& warnings);

// The linked sheets of a page; later ones win.
class StyleSheetGroup {
 public:
  // The number of a sheet has 16 bits in the weight of a rule.
  static constexpr size_t max_size = 0x10000;

  size_t len() const { return sheets_.size(); }
  bool is_empty() const { return sheets_.empty(); }
  void clear() { sheets_.clear(); }

  // Gives the place of the sheet, or nothing if the group is full.
  std::optional<uint16_t> append(LinkedStyleSheet sheet);
  // False if there is no such place.
  bool replace(size_t index, LinkedStyleSheet sheet);
  // The same with a sheet that is linked on the spot, for callers who don't look at its warnings.
  std::optional<uint16_t> append_from_resource(const StyleSheetResource& resource,
                                               std::string_view path, uint64_t scope);
  bool replace_from_resource(const StyleSheetResource& resource, size_t index,
                             std::string_view path, uint64_t scope);

  // The sheet at a place, and its operations. Where there is none, they give nothing.
  const LinkedStyleSheet* style_sheet(size_t index) const;
  std::vector<const FontFace*> get_font_face(size_t index) const;
  const LinkedRule* get_rule(size_t index, uint32_t number) const;
  std::optional<uint32_t> add_rule(size_t index, LinkedRule rule);
  std::optional<LinkedRule> replace_rule(size_t index, uint32_t number, LinkedRule rule);

  MatchedRuleList match(std::span<const StyleQuery> chain) const;

 private:
  std::vector<LinkedStyleSheet> sheets_;
};

}  // namespace bo
