#pragma once

#include <source_location>
#include <string_view>

namespace framework {

// An error line with the place in the code.
void LogFailure(std::string_view message,
                const std::source_location& place = std::source_location::current());

}  // namespace framework
