// What the parser knows about property names: the declarations that each stands for, and the reader
// of its values.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "css/parser/token_stream.h"
#include "css/values/property.h"

namespace bo {

struct Route {
  std::string_view name;
  std::span<const PropertyTag> longhands;  // in the order in which they are declared
  // Appends the properties that the value sets. A shorthand may set only some of its longhands.
  bool (*read)(TokenStream& in, std::vector<Property>& out);
};

// Nothing for a name that can't be declared. Upper and lower case are different names.
const Route* find_route(std::string_view name);

// Takes a keyword that every property has, if the value starts with one.
bool declare_common_keyword(const Route& route, TokenStream& in, std::vector<Property>& out);

// Declares a value that refers to variables and can only be read once they are known.
void declare_variable_text(const Route& route, TokenStream& in, std::string_view text,
                           std::vector<Property>& out);

}  // namespace bo
