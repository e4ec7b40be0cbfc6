#include "tarnwell/base/logging.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <utility>

namespace tarnwell::base {
namespace {

constexpr std::string_view kColorCyan = "\033[0;36m";
constexpr std::string_view kColorYellow = "\033[1;33m";
constexpr std::string_view kColorRed = "\033[0;31m";
constexpr std::string_view kColorReset = "\033[0m";

struct SeverityStyle {
  std::string_view name;
  std::string_view color;
};
constexpr SeverityStyle kSeverityStyles[] = {
    {"INFO", kColorCyan},
    {"WARNING", kColorYellow},
    {"ERROR", kColorRed},
    {"FATAL", kColorRed},
};

// The build records paths relative to its own folder. Short lines for everyday messages, the whole
// path where somebody has to find the place.
std::string_view ShownPath(LogSeverity severity, std::string_view path) {
  if (severity == LogSeverity::kInfo) return path.substr(path.rfind('/') + 1);
  while (path.starts_with("../")) path.remove_prefix(3);
  return path;
}

struct HandlerSlot {
  std::mutex mutex;
  LogHandler handler;
};

// Never destroyed: other threads may still run while the process exits.
HandlerSlot& GetHandlerSlot() {
  static auto& slot = *new HandlerSlot;
  return slot;
}

}  // namespace

LogMessage::LogMessage(LogSeverity severity, const char* file, int32_t line, const char* condition)
    : severity_(severity) {
  const SeverityStyle& style = kSeverityStyles[static_cast<size_t>(severity)];
  stream_ << style.color << "[" << style.name << ":" << ShownPath(severity, file) << "(" << line
          << ")] ";
  if (condition) stream_ << "Check failed: " << condition << ". ";
}

LogMessage::~LogMessage() {
  stream_ << kColorReset << "\n";
  std::string_view text = stream_.view();
  std::fwrite(text.data(), 1, text.size(), stderr);
  std::fflush(stderr);
  if (severity_ >= LogSeverity::kFatal) std::abort();
}

}  // namespace tarnwell::base

void SetLogHandler(tarnwell::base::LogHandler handler) {
  auto& slot = tarnwell::base::GetHandlerSlot();
  {
    std::lock_guard lock(slot.mutex);
    std::swap(slot.handler, handler);
  }
  // The previous handler dies here, free to call anything.
}
