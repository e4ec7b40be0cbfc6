#include "engine/vm/base.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace vm {
namespace {

std::atomic<Dart_LogHandler> log_handler = nullptr;

}  // namespace

void SetLogHandler(Dart_LogHandler handler) { log_handler = handler; }

void Log(Stream stream, const std::string& text) {
  if (Dart_LogHandler handler = log_handler) {
    handler(static_cast<int>(stream), text.c_str());
    return;
  }
  FILE* file = stream == Stream::kOutput ? stdout : stderr;
  std::fputs(text.c_str(), file);
  std::fflush(file);
}

void Fatal(const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  Log(Stream::kError, std::string(text) + "\n");
  std::abort();
}

Flags flags;

std::string SetFlags(const std::vector<std::string_view>& arguments) {
  static constexpr struct {
    std::string_view name;
    bool Flags::*value;
  } kFlags[] = {
      // Collects at every point where a collection is allowed and overwrites what is freed.
      {"--stress_collections", &Flags::stress_collections},
  };

  const bool ignore_unknown =
      std::ranges::find(arguments, "--ignore-unrecognized-flags") != arguments.end();
  std::string unknown;
  for (std::string_view argument : arguments) {
    if (argument == "--ignore-unrecognized-flags") continue;
    const auto flag = std::ranges::find(kFlags, argument, [](const auto& row) { return row.name; });
    if (flag != std::end(kFlags)) {
      flags.*flag->value = true;
    } else if (!ignore_unknown) {
      unknown += unknown.empty() ? "Unrecognized flags: " : ", ";
      unknown += argument;
    }
  }
  return unknown;
}

char* Zone::Copy(std::string_view bytes) {
  auto& block = blocks_.emplace_back(std::make_unique_for_overwrite<char[]>(bytes.size() + 1));
  std::memcpy(block.get(), bytes.data(), bytes.size());
  block[bytes.size()] = '\0';
  return block.get();
}

}  // namespace vm
