/*
 * Reads rules and makes changed copies of them. The declarations are in one of two places: in
 * `rule_` as the sheet stores them, or in `edited_`, which takes precedence once it is set.
 * `declarations()` gives both in the same form, and `text()` and the edits of properties build on
 * it. An edit works on a copy and returns a new `LinkedRule` that shares whatever it didn't
 * change, so earlier copies keep their state.
 */
#include "css/cascade/linked_rule.h"

#include "css/parser/selectors.h"
#include "css/parser/text.h"
#include "css/sheet/rule_text.h"
#include "css/values/css_text.h"

namespace bo {

std::string declaration_text(const PropertyMeta& declaration) {
  std::string text = declaration.disabled ? "/* " : "";
  text.append(declaration.name).append(": ").append(trim(declaration.value)).append(";");
  return declaration.disabled ? text + " */" : text;
}

// The declarations go to `edited_` from the start, so the properties of `rule_` stay empty.
// Without a sheet there are no media conditions either.
LinkedRule::LinkedRule(Selector selector, std::vector<PropertyMeta> declarations)
    : edited_(std::make_shared<std::vector<PropertyMeta>>(std::move(declarations))) {
  auto rule = std::make_shared<Rule>();
  rule->selector = std::move(selector);
  rule_ = std::move(rule);
}

std::vector<PropertyMeta> LinkedRule::declarations() const {
  if (edited_) return *edited_;
  std::vector<PropertyMeta> declarations;
  for_each_property([&](const Property& property, bool important, bool disabled) {
    std::string value = css_text(property);
    // `declaration_text` prints only the value and ignores the flag, so the value has to carry the
    // "!important" itself.
    if (important) value += " !important";
    declarations.push_back({std::string(property.get_property_name()), std::move(value),
                            Array<Property>::of(property), important, disabled});
  });
  return declarations;
}

std::vector<std::string> LinkedRule::media_queries() const {
  // There are no conditions for a rule of its own, nor for a sheet whose content isn't `V1`.
  const StyleSheetV1* sheet = sheet_ ? sheet_->get_if<StyleSheet::V1>() : nullptr;
  if (!sheet) return {};
  return media_query_string_list(sheet->media, rule_->media_index);
}

std::string LinkedRule::text() const {
  const std::vector<std::string> media = media_queries();
  std::string text;
  for (const std::string& query : media) text += "@media " + query + " { ";
  text += selector_text(selector().fragments) + " { ";
  for (const PropertyMeta& declaration : declarations())
    text += declaration_text(declaration) + " ";
  text += "}";
  // One brace closes for each condition, so two of them give "@media a { @media b { .x { } } }".
  for (size_t i = 0; i < media.size(); ++i) text += " }";
  return text;
}

std::optional<LinkedRule> LinkedRule::modify_selector(std::string_view text,
                                                      Warning* refused) const {
  std::optional<Selector> selector = parse_selector_only(text, refused);
  if (!selector) return std::nullopt;
  // The copy keeps the properties and the media index. `edited_` is shared through the copy of
  // `*this`, so edited declarations survive a new selector.
  auto rule = std::make_shared<Rule>(*rule_);
  rule->selector = std::move(*selector);
  LinkedRule changed = *this;
  changed.rule_ = std::move(rule);
  return changed;
}

std::optional<LinkedRule> LinkedRule::set_property_disabled(size_t index, bool disabled) const {
  // The index counts the entries of this list. Switching one off leaves it in the list, so the
  // indexes of the others stay valid.
  std::vector<PropertyMeta> changed = declarations();
  if (index >= changed.size()) return std::nullopt;
  changed[index].disabled = disabled;
  return with_declarations(std::move(changed));
}

std::optional<LinkedRule> LinkedRule::remove_property(size_t index) const {
  std::vector<PropertyMeta> changed = declarations();
  if (index >= changed.size()) return std::nullopt;
  // The declarations behind this one move down by one, so indexes taken earlier are out of date
  // for the new rule.
  changed.erase(changed.begin() + index);
  return with_declarations(std::move(changed));
}

LinkedRule LinkedRule::with_declarations(std::vector<PropertyMeta> declarations) const {
  // The properties are left out on purpose: once `edited_` is set, they are no longer read. The
  // media index has to come along, or the rule would lose its media blocks. The new object also
  // gives the rule a new identity.
  auto rule = std::make_shared<Rule>();
  rule->selector = rule_->selector;
  rule->media_index = rule_->media_index;
  LinkedRule changed = *this;
  changed.rule_ = std::move(rule);
  changed.edited_ = std::make_shared<std::vector<PropertyMeta>>(std::move(declarations));
  return changed;
}

}  // namespace bo
