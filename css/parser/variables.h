// Replaces the var() references of a value by the custom properties that are in force.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace bo {

// Where custom properties are looked up: the caller's own store behind two callbacks.
struct CustomPropertyContext {
  void* user_data;
  // The value of a custom property, or null if it isn't defined. The name has its leading "--".
  const char* (*get)(void* user_data, const char* name);
  // Told with a null value about every property that refers to itself, for it then counts as
  // undefined.
  void (*set)(void* user_data, const char* name, const char* value);
};

// Nothing if a reference has neither a value nor a fallback, or if the text is broken or would grow
// without reasonable bound.
std::optional<std::string> parse_and_substitute_var(std::string_view text,
                                                    const CustomPropertyContext& context);

}  // namespace bo
