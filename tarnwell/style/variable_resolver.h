#pragma once

#include <vector>

#include "tarnwell/css/css_property.h"
#include "tarnwell/css/css_value.h"
#include "tarnwell/style/style_variables.h"

namespace tarnwell {

// Gives declarations with var() the values that they have for one element. A shorthand with var()
// stands at each of its longhands; what it parses to is remembered, so use one resolver for all
// declarations of the element.
class VariableResolver {
 public:
  // "unset" if a variable is missing or the property doesn't take the text.
  CSSValuePtr ResolveVariable(const StyleVariables& variables, CSSPropertyID id,
                              const CSSVariableText& reference);

  // Before the next element.
  void Clear() { parsed_shorthands_.clear(); }

 private:
  using Declarations = std::vector<CSSPropertyValue>;

  struct ParsedShorthand {
    CSSVariableText source;
    Declarations declarations;
  };
  std::vector<ParsedShorthand> parsed_shorthands_;
};

}  // namespace tarnwell
