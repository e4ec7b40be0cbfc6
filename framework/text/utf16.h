#pragma once

#include <string>
#include <string_view>

// Texts cross the border as UTF-8, and are edited in UTF-16. What isn't well formed is left out.
namespace framework {

std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);

}  // namespace framework
