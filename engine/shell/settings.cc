#include "engine/shell/settings.h"

#include <algorithm>
#include <charconv>
#include <string_view>
#include <variant>

#include "tarnwell/base/logging.h"

namespace engine {
namespace {

struct Switch {
  std::string_view name;
  std::string_view help;
  std::variant<bool Settings::*, int64_t Settings::*, std::string Settings::*> member;
};

using S = Settings;
const Switch gSwitchDescs[] = {
    {"disable-vm-service", "Serve no tools.", &S::disable_vm_service},
    {"disable-observatory", "The same.", &S::disable_vm_service},
    {"disable-vm-service-publication", "Don't make the service known.",
     &S::disable_vm_service_publication},
    {"disable-observatory-publication", "The same.", &S::disable_vm_service_publication},
    {"vm-service-host", "Where tools connect.", &S::vm_service_host},
    {"observatory-host", "The same.", &S::vm_service_host},
    {"ipv6", "Serve tools over IPv6.", &S::ipv6},
    {"vm-service-port", "Where tools connect; 0 takes any.", &S::vm_service_port},
    {"observatory-port", "The same.", &S::vm_service_port},
    {"disallow-insecure-connections", "Programs connect over TLS alone.",
     &S::disallow_insecure_connections},
    {"domain-network-policy", "Exceptions from that, as JSON.", &S::domain_network_policy},
    {"disable-service-auth-codes", "Tools connect without a code.", &S::disable_service_auth_codes},
    {"enable-service-port-fallback", "Take any port when the given one is taken.",
     &S::enable_service_port_fallback},
    {"disable-dart-asserts", "Run without assertions.", &S::disable_dart_asserts},
    {"start-paused", "Wait for a tool before the program runs.", &S::start_paused},
    {"enable-checked-mode", "Check types at run time.", &S::enable_checked_mode},
    {"enable-dart-profiling", "Let tools profile the program.", &S::enable_dart_profiling},
    {"enable-software-rendering", "Draw on the processor.", &S::enable_software_rendering},
    {"endless-trace-buffer", "Keep all trace events.", &S::endless_trace_buffer},
    {"trace-startup", "Keep the first trace events.", &S::trace_startup},
    {"enable-serial-gc", "Collect garbage on one thread.", &S::enable_serial_gc},
    {"trace-allowlist", "Prefixes of the trace events to keep.", &S::trace_allowlist},
    {"trace-systrace", "Trace to the system.", &S::trace_systrace},
    {"skia-deterministic-rendering", "Draw the same on every machine.",
     &S::skia_deterministic_rendering},
    {"verbose-logging", "Log more.", &S::verbose_logging},
    {"flutter-assets-dir", "The directory of the assets.", &S::assets_path},
    {"aot-shared-library-name", "The precompiled program.", &S::application_library_path},
    {"aot-vmservice-shared-library-name", "The precompiled service.",
     &S::vmservice_snapshot_library_path},
    {"snapshot-asset-path", "The directory of the snapshots.", &S::snapshot_asset_path},
    {"vm-snapshot-data", "A snapshot in it.", &S::vm_snapshot_data_path},
    {"vm-snapshot-instr", "A snapshot in it.", &S::vm_snapshot_instr_path},
    {"isolate-snapshot-data", "A snapshot in it.", &S::isolate_snapshot_data_path},
    {"isolate-snapshot-instr", "A snapshot in it.", &S::isolate_snapshot_instr_path},
    {"route", "What the program shows first.", &S::route},
    {"cache-dir-path", "The directory for caches.", &S::temp_directory_path},
    {"leak-vm", "Keep the machine when the last engine has ended.", &S::leak_vm},
    {"icu-data-file-path", "Data about texts.", &S::icu_data_path},
    {"icu-symbol-prefix", "Names of such data in a library.", &S::icu_symbol_prefix},
    {"icu-native-lib-path", "That library.", &S::icu_native_lib_path},
    {"use-test-fonts", "Set all texts in the test font.", &S::use_test_fonts},
    {"disable-asset-fonts", "Leave the fonts among the assets alone.", &S::disable_asset_fonts},
    {"enable-impeller", "Draw with the other renderer.", &S::enable_impeller},
    {"enable-wide-gamut", "Use more colours.", &S::enable_wide_gamut},
    {"impeller-backend", "What the other renderer draws with.", &S::impeller_backend},
    {"enable-vulkan-validation", "Check the calls of that.", &S::enable_vulkan_validation},
    {"enable-embedder-api", "Let other libraries use the embedding interface.",
     &S::enable_embedder_api},
    {"prefetched-default-font-manager", "Read the system's fonts at once.",
     &S::prefetched_default_font_manager},
    {"dart-flags", "Flags for the virtual machine, with commas between them.", &S::dart_flags},
    {"dump-skp-on-shader-compilation", "Write out pictures that need a new shader.",
     &S::dump_skp_on_shader_compilation},
    {"cache-sksl", "Keep shaders as text.", &S::cache_sksl},
    {"purge-persistent-cache", "Start with empty caches.", &S::purge_persistent_cache},
    {"old-gen-heap-size", "Megabytes of old objects; -1 for no limit.", &S::old_gen_heap_size},
    {"resource-cache-max-bytes-threshold", "Most bytes of cached resources; 0 for no limit.",
     &S::resource_cache_max_bytes_threshold},
    {"msaa-samples", "Samples of each pixel.", &S::msaa_samples},
    {"use-aot-reload", "Use aot reload, halvex specific.", &S::use_aot_reload},
    {"update-path", "The path where update files locate at.", &S::update_path},
    {"bind-cpu-cores",
     "Used to bind ui and raster thread to big cores, and others to little cores.",
     &S::bind_cpu_cores},
};

// Flags that can't do harm; the rest would let a command line change how the program runs.
constexpr std::string_view kAllowedDartFlags[] = {
    "--enable-isolate-groups", "--no-enable-isolate-groups", "--enable-asserts",
    "--stress_collections",    "--max_profile_depth",        "--profile_period",
};

void Append(std::vector<std::string>& flags, std::string_view list) {
  while (!list.empty()) {
    const std::string_view flag = list.substr(0, list.find(','));
    list.remove_prefix(std::min(flag.size() + 1, list.size()));
    const std::string_view name = flag.substr(0, flag.find('='));
    if (std::ranges::find(kAllowedDartFlags, name) == std::end(kAllowedDartFlags)) {
      TARNWELL_LOG(kError) << "Encountered disallowed Dart VM flag: " << flag;
    } else {
      flags.emplace_back(flag);
    }
  }
}

}  // namespace

Settings SettingsFromCommandLine(const std::vector<std::string>& command_line) {
  Settings settings;
  for (size_t i = 1; i < command_line.size(); ++i) {
    std::string_view argument = command_line[i];
    if (argument == "--") break;
    if (!argument.starts_with("--")) continue;
    argument.remove_prefix(2);
    const size_t equals = argument.find('=');
    const std::string_view name = argument.substr(0, equals);
    const std::string_view value =
        equals == std::string_view::npos ? std::string_view() : argument.substr(equals + 1);
    const auto found = std::ranges::find(gSwitchDescs, name, &Switch::name);
    if (found == std::end(gSwitchDescs)) continue;
    if (const auto* flag = std::get_if<bool Settings::*>(&found->member)) {
      settings.** flag = true;
    } else if (const auto* text = std::get_if<std::string Settings::*>(&found->member)) {
      settings.** text = value;
    } else {
      std::from_chars(value.data(), value.data() + value.size(),
                      settings.*std::get<int64_t Settings::*>(found->member));
    }
  }
  return settings;
}

std::vector<std::string> VMFlags(const Settings& settings) {
  std::vector<std::string> flags = {"--ignore-unrecognized-flags"};
  if (settings.enable_dart_profiling) flags.push_back("--profiler");
  if (!settings.disable_dart_asserts) flags.push_back("--enable-asserts");
  if (settings.start_paused) flags.push_back("--pause_isolates_on_start");
  if (settings.enable_serial_gc) flags.push_back("--concurrent_mark=false");
  if (settings.disable_service_auth_codes) flags.push_back("--disable_service_auth_codes");
  if (settings.old_gen_heap_size >= 0) {
    flags.push_back("--old_gen_heap_size=" + std::to_string(settings.old_gen_heap_size));
  }
  Append(flags, settings.dart_flags);
  // Runs the functions of an update beside those that are precompiled.
  flags.push_back("--enable_interpreter");
  return flags;
}

}  // namespace engine
