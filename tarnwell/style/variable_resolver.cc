#include "tarnwell/style/variable_resolver.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "tarnwell/css/css_parser.h"

namespace tarnwell {

namespace {

std::vector<CSSPropertyValue> ParseWithVariables(const StyleVariables& variables,
                                                 std::string_view property,
                                                 const base::AtomString& text) {
  auto substituted = css::CSSParser::SubstituteVariable(variables, text);
  if (!substituted) return {};
  return css::CSSParser::ParseProperty(property, substituted->Utf8());
}

// Both axes of "overflow" declare the same property: as in a rule, the last one counts.
CSSValuePtr ValueOf(CSSPropertyID id, const std::vector<CSSPropertyValue>& declarations) {
  auto found = std::ranges::find(declarations.rbegin(), declarations.rend(), id,
                                 [](const CSSPropertyValue& value) { return value.name.id; });
  if (found == declarations.rend() || found->value->kind() == CSSValue::Kind::kVariableReference) {
    return UnsetKeyword();
  }
  return found->value;
}

}  // namespace

CSSValuePtr VariableResolver::ResolveVariable(const StyleVariables& variables, CSSPropertyID id,
                                              const CSSVariableText& reference) {
  if (!reference.shorthand) {
    const std::string_view name = css::GetProperty(id).GetPropertyName();
    return ValueOf(id, ParseWithVariables(variables, name, reference.text));
  }
  auto parsed = std::ranges::find(parsed_shorthands_, reference, &ParsedShorthand::source);
  if (parsed == parsed_shorthands_.end()) {
    Declarations declarations =
        ParseWithVariables(variables, reference.shorthand->Utf8(), reference.text);
    parsed = parsed_shorthands_.insert(parsed, {reference, std::move(declarations)});
  }
  return ValueOf(id, parsed->declarations);
}

}  // namespace tarnwell
