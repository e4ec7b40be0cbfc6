/*
 * Sends messages to a handler that can be set, or else to the standard streams, and turns
 * arguments into fields of the one global flags object. SetFlags hands each argument to SetFlag,
 * which tries it against the rows of VM_FLAGS and lets the Parse overload for the field's type
 * read the value. Zone::Copy adds to a process-wide byte count that the zone's destructor takes
 * back.
 */
#include "engine/vm/base.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <concepts>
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
  // Loaded once into a local, so that a handler cleared by another thread between the test and the
  // call can't lead to a call through null.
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

constinit Flags flags;  // other static objects may set them

namespace {

bool Parse(std::string_view text, bool& value) {
  value = text == "true";
  return value || text == "false";
}
bool Parse(std::string_view text, const char*& value) {
  value = strndup(text.data(), text.size());  // for good
  return true;
}
template <std::integral Number>
bool Parse(std::string_view text, Number& value) {
  // The whole text has to be a number that fits the type: "10" is read, while "10x", an empty text
  // and an overflowing value are refused.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size();
}

// Accepted as well, with any value and without effect.
constexpr std::string_view kFlagsWithoutEffect[] = {
    "check_reloaded",        "interpret_irregexp",     "reload_every",
    "reload_every_back_off", "reload_every_optimized", "use_bytecode_compiler"};

// False when it isn't one of the flags, or its value can't be read.
bool SetFlag(std::string_view argument) {
  if (!argument.starts_with("--")) return false;
  argument.remove_prefix(2);
  const size_t equals = argument.find('=');
  const std::string_view name = argument.substr(0, equals);
  const auto set = [&](std::string_view flag, auto& value) {
    if (equals != std::string_view::npos) {
      return name == flag && Parse(argument.substr(equals + 1), value);
    }
    if constexpr (std::is_same_v<decltype(value), bool&>) {
      if (name == flag) return value = true;
      // For "--no-trace_reload" the name without its first three characters is the flag; the
      // assignment yields false and the negation reports success.
      if (name.starts_with("no-") && name.substr(3) == flag) return !(value = false);
    }
    return false;
  };
#define V(name, type, initial, help) \
  if (set(#name, flags.name)) return true;
  VM_FLAGS(V)
#undef V
  return std::ranges::find(kFlagsWithoutEffect, name.starts_with("no-") ? name.substr(3) : name) !=
         std::end(kFlagsWithoutEffect);
}

}  // namespace

std::string SetFlags(const std::vector<std::string_view>& arguments) {
  const bool ignore_unknown =
      std::ranges::find(arguments, "--ignore-unrecognized-flags") != arguments.end();
  std::string unknown;
  for (std::string_view argument : arguments) {
    // Known flags take effect even when unknown ones are ignored, because SetFlag runs before
    // ignore_unknown is tested.
    if (argument == "--ignore-unrecognized-flags" || SetFlag(argument) || ignore_unknown) continue;
    unknown += unknown.empty() ? "Unrecognized flags: " : ", ";
    unknown += argument;
  }
  return unknown;
}

char* Zone::Copy(std::string_view bytes) {
  // Each copy has a block of its own, so pointers handed out earlier stay good when the vector
  // grows.
  auto& block = blocks_.emplace_back(std::make_unique_for_overwrite<char[]>(bytes.size() + 1));
  std::memcpy(block.get(), bytes.data(), bytes.size());
  block[bytes.size()] = '\0';
  size_ += bytes.size() + 1;
  total_size_ += bytes.size() + 1;
  return block.get();
}

}  // namespace vm
