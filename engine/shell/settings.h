#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace engine {

// What an engine is started with. The switches of the command line set the members that
// settings.cc lists beside them; others are accepted, without effect.
struct Settings {
  // ---- The program and its files ----
  std::string assets_path;
  std::string route;

  // ---- Updates ----
  bool use_aot_reload = false;
  std::string update_path;
  std::string update_assets_path;
  // The kernels to put into the program before its main runs. Read when called.
  std::function<std::vector<std::vector<uint8_t>>()> update_kernels;

  // ---- The virtual machine ----
  std::string dart_flags;
  bool bind_cpu_cores = false;
  bool disable_dart_asserts = false;
  bool start_paused = false;
  bool enable_dart_profiling = false;
  bool enable_serial_gc = false;
  int64_t old_gen_heap_size = -1;
  bool disable_service_auth_codes = false;
  bool enable_impeller = false;

  // ---- Callbacks ----
  std::function<void()> root_isolate_create_callback;    // in the isolate
  std::function<void()> root_isolate_shutdown_callback;  // in the isolate, which ends then
  std::function<void(int64_t deadline_micros)> idle_notification_callback;
  std::function<void(const std::string& tag, const std::string& text)> log_message_callback;
};

// `command_line` begins with the program's name. A switch is --name or --name=value; what isn't
// one, or isn't known, is ignored.
Settings SettingsFromCommandLine(const std::vector<std::string>& command_line);

// The flags that the virtual machine starts with. It ignores those that it doesn't know.
std::vector<std::string> VMFlags(const Settings& settings);

}  // namespace engine
