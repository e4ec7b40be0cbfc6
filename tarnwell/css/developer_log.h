#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace tarnwell::css {

// As base::LogSeverity; negative ones are more and more verbose.
enum class DeveloperLogLevel : int32_t { kInfo = 0, kWarning = 1, kError = 2, kFatal = 3 };

// For the developer of a page. Each text is told once in the life of the process, whoever tells it
// and however often. No level ends the process.
void TellDeveloper(DeveloperLogLevel level, std::string_view text,
                   const char* file = __builtin_FILE(), int32_t line = __builtin_LINE());

// Something in the page's styles isn't supported.
inline void ReportUnsupported(std::string_view text, const char* file = __builtin_FILE(),
                              int32_t line = __builtin_LINE()) {
  TellDeveloper(DeveloperLogLevel::kWarning, text, file, line);
}

// Where it goes beside standard error, for the host's developer tools. Called on whatever thread
// tells something; an empty handler turns it off.
using DeveloperLogHandler = std::function<void(DeveloperLogLevel level, const std::string& text)>;
void SetDeveloperLogHandler(DeveloperLogHandler handler);

}  // namespace tarnwell::css
