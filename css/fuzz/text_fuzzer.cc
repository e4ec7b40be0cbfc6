// Whatever a style attribute sets must come back the same when it is written as CSS and read again.

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "css/base/string_store.h"
#include "css/parser/declarations.h"
#include "css/values/css_text.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (std::memchr(data, 0, size)) return 0;  // ends every text that we are given
  std::string scratch;
  const std::string_view text =
      bo::valid_utf8({reinterpret_cast<const char*>(data), size}, scratch);
  std::vector<bo::Warning> warnings;
  const bo::InlineRule rule = bo::parse_inline_style(text, warnings);
  for (const bo::Property& property : rule.properties) {
    const std::string value = bo::css_text(property, bo::TextFor::CssReaders);
    // Variables keep their text, the size of a layer says "auto" in two ways, and a list without
    // filters reads "none" like the keyword.
    const bool is_size =
        property.is(bo::Property::BackgroundSize) || property.is(bo::Property::MaskSize);
    if (value.find("var(") != value.npos || property.is(bo::Property::CustomProperty) ||
        (is_size && value.find("auto") != value.npos) || value == "none") {
      continue;
    }
    const std::string declaration = std::string(property.get_property_name()) + ":" + value;
    const bo::InlineRule again = bo::parse_inline_style(declaration, warnings);
    if (again.properties.empty() || !(again.properties[0] == property)) {
      std::fprintf(stderr, "%s\n", declaration.c_str());
      std::abort();
    }
  }
  return 0;
}
