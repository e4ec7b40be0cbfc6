/*
 * Turns a declaration with var() into a value for one property. The text is substituted and parsed
 * once for each set of variables, and the resulting declarations are remembered; every call then
 * picks its property from them.
 */
#include "tarnwell/style/variable_resolver.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "tarnwell/css/css_parser.h"

namespace tarnwell {

namespace {

std::vector<CSSPropertyValue> ParseWithVariables(const StyleVariables& variables,
                                                 std::string_view property,
                                                 const base::AtomString& text) {
  auto substituted = css::CSSParser::SubstituteVariable(variables, text);
  // An empty list makes every lookup end in "unset".
  if (!substituted) return {};
  return css::CSSParser::ParseProperty(property, substituted->Utf8());
}

// Both axes of "overflow" declare the same property: as in a rule, the last one counts.
CSSValuePtr ValueOf(CSSPropertyID id, const std::vector<CSSPropertyValue>& declarations) {
  // Searches from the back: "overflow:scroll hidden" gives hidden.
  auto found = std::ranges::find(declarations.rbegin(), declarations.rend(), id,
                                 [](const CSSPropertyValue& value) { return value.name.id; });
  if (found == declarations.rend() || found->value->kind() == CSSValue::Kind::kVariableReference) {
    return UnsetKeyword();
  }
  return found->value;
}

}  // namespace

// Equal sources need equal hashes. What is left out here can only cost collisions, as operator==()
// compares all members.
size_t VariableResolver::SourceHash::operator()(const Source& source) const {
  const size_t text = source.text.text.Hash() * 31 + static_cast<size_t>(source.id);
  return text * 0x9E3779B97F4A7C15 + reinterpret_cast<uintptr_t>(source.variables.get());
}

CSSValuePtr VariableResolver::ResolveVariable(const StyleVariables& variables, CSSPropertyID id,
                                              const CSSVariableText& reference) {
  // One entry serves all longhands: flex-flow:var(--x) is parsed for flex-direction and found
  // again for flex-wrap.
  const CSSPropertyID written_for = reference.shorthand ? CSSPropertyID::kInvalid : id;
  const auto [parsed, is_new] =
      parsed_.try_emplace({base::RefPtr(&variables), written_for, reference});
  // Failures are remembered too, as empty lists.
  if (is_new) {
    parsed->second =
        reference.shorthand
            ? ParseWithVariables(variables, reference.shorthand->Utf8(), reference.text)
            : ParseWithVariables(variables, css::GetProperty(id).GetPropertyName(), reference.text);
  }
  return ValueOf(id, parsed->second);
}

}  // namespace tarnwell
