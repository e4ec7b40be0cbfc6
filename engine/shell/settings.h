#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace engine {

// What an engine is started with. The switches of the command line set the members that
// settings.cc lists beside them.
struct Settings {
  // ---- The program and its files ----
  std::string assets_path;
  std::string icu_data_path;
  std::string icu_symbol_prefix;
  std::string icu_native_lib_path;
  std::string application_library_path;
  std::string vmservice_snapshot_library_path;
  std::string snapshot_asset_path;
  std::string vm_snapshot_data_path;
  std::string vm_snapshot_instr_path;
  std::string isolate_snapshot_data_path;
  std::string isolate_snapshot_instr_path;
  std::string temp_directory_path;
  std::string route;

  // ---- Updates ----
  bool use_aot_reload = false;
  std::string update_path;
  std::string update_assets_path;
  // The kernels to put into the program before its main runs. Read when called.
  std::function<std::vector<std::vector<uint8_t>>()> update_kernels;

  // ---- The virtual machine ----
  std::string dart_flags;
  bool leak_vm = true;
  bool bind_cpu_cores = false;
  bool disable_dart_asserts = false;
  bool start_paused = false;
  bool enable_checked_mode = false;
  bool enable_dart_profiling = false;
  bool enable_serial_gc = false;
  int64_t old_gen_heap_size = -1;

  // ---- Drawing ----
  bool enable_software_rendering = false;
  bool skia_deterministic_rendering = false;
  bool enable_impeller = false;
  bool enable_wide_gamut = false;
  std::string impeller_backend;
  bool enable_vulkan_validation = false;
  bool use_test_fonts = false;
  bool disable_asset_fonts = false;
  bool prefetched_default_font_manager = false;
  bool dump_skp_on_shader_compilation = false;
  bool cache_sksl = false;
  bool purge_persistent_cache = false;
  int64_t resource_cache_max_bytes_threshold = 0;
  int64_t msaa_samples = 0;

  // ---- Looking into it ----
  bool verbose_logging = false;
  bool endless_trace_buffer = false;
  bool trace_startup = false;
  bool trace_systrace = false;
  std::string trace_allowlist;
  bool disable_vm_service = false;
  bool disable_vm_service_publication = false;
  std::string vm_service_host;
  int64_t vm_service_port = 0;
  bool ipv6 = false;
  bool disable_service_auth_codes = false;
  bool enable_service_port_fallback = false;
  bool disallow_insecure_connections = false;
  std::string domain_network_policy;
  bool enable_embedder_api = false;

  // ---- Callbacks ----
  std::function<void()> root_isolate_create_callback;    // in the isolate
  std::function<void()> root_isolate_shutdown_callback;  // in the isolate, which ends then
  std::function<void(int64_t deadline_micros)> idle_notification_callback;
  std::function<void(const std::string& tag, const std::string& text)> log_message_callback;
  std::function<void(int64_t frame_number)> frame_rasterized_callback;
  std::function<void(const std::string& stack)> slow_runner_report_callback;
};

// `command_line` begins with the program's name. A switch is --name or --name=value; what isn't
// one, or isn't known, is ignored.
Settings SettingsFromCommandLine(const std::vector<std::string>& command_line);

// The flags that the virtual machine starts with.
std::vector<std::string> VMFlags(const Settings& settings);

}  // namespace engine
