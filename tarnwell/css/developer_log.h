#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace tarnwell::css {

// Tells the developer of a page that something in its styles isn't supported. Each text is reported
// once in the life of the process, whoever reports it and however often.
void ReportUnsupported(std::string_view text, const char* file = __builtin_FILE(),
                       int32_t line = __builtin_LINE());

// Where reports go beside standard error, for the host's developer tools. Called on whatever thread
// reports; an empty handler turns it off.
using DeveloperLogHandler = std::function<void(const std::string& text)>;
void SetDeveloperLogHandler(DeveloperLogHandler handler);

}  // namespace tarnwell::css
