/*
 * Builds, on the first call, a map that is kept until exit and finds a property by its script
 * name.
 */
#include "tarnwell/css/css_property_names.h"

#include "tarnwell/css/css_property.h"

namespace tarnwell {

const std::unordered_map<std::string_view, CSSPropertyID>& css_camel_case_property_map() {
  static const auto& map = *[] {
    auto* names = new std::unordered_map<std::string_view, CSSPropertyID>();
    for (int id = 1; id <= 124; ++id) {
      if (id > 110 && id < 121) continue;  // Animations, which scripts can't read.
      const auto property = static_cast<CSSPropertyID>(id);
      // The keys are views into the constant name table, so they stay valid.
      names->emplace(css::GetProperty(property).GetJSPropertyName(), property);
    }
    return names;
  }();
  return map;
}

}  // namespace tarnwell
