// How the paths that a stylesheet names turn into paths of the bundle.
#pragma once

#include <string>
#include <string_view>

namespace bo {

// Whether a text is an address of its own, with a scheme or a leading "//".
bool is_url(std::string_view text);

// The path that `relative` means inside the file `base`; one with a leading "/" starts at the root.
// The extension is taken off the end. Leading ".." stay: whoever opens files has to keep them
// inside.
std::string resolve_relative_path(std::string_view base, std::string_view relative,
                                  std::string_view extension);

}  // namespace bo
