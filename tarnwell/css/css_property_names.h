#pragma once

#include <string_view>
#include <unordered_map>

#include "tarnwell/css/css_property_id.h"

namespace tarnwell {

// The names by which scripts ask for a style: "borderLeftWidth".
const std::unordered_map<std::string_view, CSSPropertyID>& css_camel_case_property_map();

}  // namespace tarnwell
