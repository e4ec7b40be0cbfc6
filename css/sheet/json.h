#pragma once

// Stylesheets and import indexes as JSON, for programs that don't know the stored form. All values
// are texts that any CSS reader understands.

#include <string>

#include "css/sheet/resource.h"

namespace bo {

// {"version", "imports": [{"path", "media"}], "rules": [{"selector", "media": [outermost, ...],
// "declarations": [{"name", "value", "important"}]}], "fontFaces": [{descriptor: value}],
// "keyframes": [{"name", "frames": [{"selector", "declarations"}]}]}
std::string to_json(const StyleSheet& sheet);

// {path: [import, ...]}
std::string to_json(const StyleSheetImportIndex& index);

}  // namespace bo
