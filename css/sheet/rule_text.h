#pragma once

// What a rule applies to, its selectors and media blocks, written back as text.

#include <string>
#include <vector>

#include "css/sheet/records.h"
#include "css/values/css_text.h"

namespace bo {

// The alternatives of a selector list.
std::string selector_text(const Array<SelectorFragment>& fragments,
                          TextFor reader = TextFor::Tools);

std::string media_text(const Media& media);
// The conditions under which a block of the sheet's media table applies, the outermost first.
// Nothing for an index that is none.
std::vector<std::string> media_query_string_list(const Array<Media>& table,
                                                 const Nullable<uint64_t>& index);

}  // namespace bo
