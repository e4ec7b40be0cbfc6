#pragma once

#include <cstddef>
#include <unordered_map>
#include <vector>

#include "tarnwell/css/css_property.h"
#include "tarnwell/css/css_value.h"
#include "tarnwell/css/style_variables.h"

namespace tarnwell {

// Gives declarations with var() the values that they have where these variables are in force. What
// a text parses to is remembered: a shorthand with var() stands at each of its longhands, and most
// elements share their variables with many others.
class VariableResolver {
 public:
  // "unset" if a variable is missing or the property doesn't take the text.
  CSSValuePtr ResolveVariable(const StyleVariables& variables, CSSPropertyID id,
                              const CSSVariableText& reference);

  void Clear() { parsed_.clear(); }

 private:
  struct Source {
    base::RefPtr<const StyleVariables> variables;  // Kept, for another one could take its place.
    CSSPropertyID id;                              // kInvalid for a shorthand.
    CSSVariableText text;

    bool operator==(const Source&) const = default;
  };
  struct SourceHash {
    size_t operator()(const Source& source) const;
  };
  std::unordered_map<Source, std::vector<CSSPropertyValue>, SourceHash> parsed_;
};

}  // namespace tarnwell
