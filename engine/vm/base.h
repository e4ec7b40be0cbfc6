// What everything in the machine uses: messages, flags, and memory that ends with a scope.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/vm/include/vm_api.h"

namespace vm {

// ---- Messages -------------------------------------------------------------------------------

enum class Stream : int { kOutput = 0, kError = 1 };

void SetLogHandler(Dart_LogHandler handler);
void Log(Stream stream, const std::string& text);

// Logs the message and ends the process.
[[noreturn]] void Fatal(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Their argument is the name of the function that was called.
inline constexpr char kNoIsolateMessage[] =
    "%s expects there to be a current isolate. Did you forget to call Dart_CreateIsolateGroup or "
    "Dart_EnterIsolate?";
inline constexpr char kNoScopeMessage[] =
    "%s expects to find a current scope. Did you forget to call Dart_EnterScope?";
inline constexpr char kOutOfMemoryMessage[] = "Out of memory.";

// ---- Flags ----------------------------------------------------------------------------------

// Written before the first isolate exists, only read afterwards.
struct Flags {
  bool stress_collections = false;
};
extern Flags flags;

// Returns what is wrong with them, or an empty string.
std::string SetFlags(const std::vector<std::string_view>& arguments);

// ---- Memory that ends with a scope ----------------------------------------------------------

class Zone {
 public:
  Zone() = default;
  Zone(Zone&&) = default;
  Zone& operator=(Zone&&) = default;

  // A copy with a zero behind it.
  char* Copy(std::string_view bytes);

 private:
  std::vector<std::unique_ptr<char[]>> blocks_;
};

}  // namespace vm
