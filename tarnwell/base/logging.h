#pragma once

#include <cstdint>
#include <functional>
#include <sstream>

// Diagnostic lines on standard error:
//
//   TARNWELL_LOG(kWarning) << "no such page: " << id;
//   TARNWELL_CHECK(loop != nullptr) << "called on a thread without a loop";
//
// A failed check and a message of the severity kFatal end the process.
namespace tarnwell::base {

enum class LogSeverity : int32_t { kInfo = 0, kWarning = 1, kError = 2, kFatal = 3 };

// One line. It is written when the object goes out of scope.
class LogMessage {
 public:
  // `file` and `condition` must live as long as the message; `condition` names a failed check.
  LogMessage(LogSeverity severity, const char* file, int32_t line, const char* condition = nullptr);
  ~LogMessage();
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;

  std::ostream& stream() { return stream_; }

 private:
  std::ostringstream stream_;
  const LogSeverity severity_;
};

using LogHandler = std::function<void(int32_t severity, const char* file, const char* message)>;

namespace internal {
// Gives both arms of the check below the type void.
struct DiscardStream {
  void operator&(std::ostream&) const {}
};
}  // namespace internal

}  // namespace tarnwell::base

// Keeps the embedding host's handler until the next one comes. Log lines go to standard error
// alone: what the host wants to hear is sent to it by the development shell.
extern "C" [[gnu::visibility("default")]] void SetLogHandler(tarnwell::base::LogHandler handler);

#define TARNWELL_LOG(severity) \
  ::tarnwell::base::LogMessage(::tarnwell::base::LogSeverity::severity, __FILE__, __LINE__).stream()

#define TARNWELL_CHECK(condition)                                                                 \
  (condition) ? void(0)                                                                           \
              : ::tarnwell::base::internal::DiscardStream() &                                     \
                    ::tarnwell::base::LogMessage(::tarnwell::base::LogSeverity::kFatal, __FILE__, \
                                                 __LINE__, #condition)                            \
                        .stream()
