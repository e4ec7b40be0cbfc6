// A rule that can be edited: what the tools of a developer show and change. The rules of a sheet
// stay as they are, a change makes a new rule, and copies share what they have in common.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "css/parser/declarations.h"
#include "css/sheet/records.h"

namespace bo {

// A declaration with the text that it was written as. It may be switched off.
using PropertyMeta = DebugGroup;

// "color: red;", or in a comment if it is switched off.
std::string declaration_text(const PropertyMeta& declaration);

class LinkedRule {
 public:
  // A rule of this sheet.
  LinkedRule(const std::shared_ptr<const StyleSheet>& sheet, const Rule& rule)
      : sheet_(sheet), rule_(sheet, &rule) {}
  // A rule of its own.
  LinkedRule(Selector selector, std::vector<PropertyMeta> declarations);

  const Selector& selector() const { return rule_->selector; }
  std::vector<PropertyMeta> declarations() const;
  // The conditions of the media blocks around the rule, the outermost first.
  std::vector<std::string> media_queries() const;
  // "@media screen { .a { color: red; } }"
  std::string text() const;

  // Calls f(property, is_important, is_disabled) for every property in order.
  template <class F>
  void for_each_property(F&& f) const {
    if (edited_) {
      for (const PropertyMeta& declaration : *edited_) {
        for (const Property& property : declaration.properties) {
          f(property, declaration.important, declaration.disabled);
        }
      }
    } else {
      for (size_t i = 0; i < rule_->properties.size(); ++i) {
        f(rule_->properties[i], rule_->important.contains(i), false);
      }
    }
  }

  // Each gives the changed rule. Nothing if the selector is none (with the reason), or if there is
  // no such declaration.
  std::optional<LinkedRule> modify_selector(std::string_view text, Warning* refused) const;
  std::optional<LinkedRule> set_property_disabled(size_t index, bool disabled) const;
  std::optional<LinkedRule> remove_property(size_t index) const;

  // The same for all copies of a rule, and another one after every change.
  const void* identity() const { return rule_.get(); }

 private:
  LinkedRule with_declarations(std::vector<PropertyMeta> declarations) const;

  std::shared_ptr<const StyleSheet> sheet_;  // knows the media blocks; null for a rule of its own
  std::shared_ptr<const Rule> rule_;
  // Once they were changed, in place of the rule's own properties.
  std::shared_ptr<const std::vector<PropertyMeta>> edited_;
};

}  // namespace bo
