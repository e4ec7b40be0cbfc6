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
    {"disable-service-auth-codes", "Tools connect without a code.", &S::disable_service_auth_codes},
    {"disable-dart-asserts", "Run without assertions.", &S::disable_dart_asserts},
    {"start-paused", "Wait for a tool before the program runs.", &S::start_paused},
    {"enable-dart-profiling", "Let tools profile the program.", &S::enable_dart_profiling},
    {"enable-serial-gc", "Collect garbage on one thread.", &S::enable_serial_gc},
    {"flutter-assets-dir", "The directory of the assets.", &S::assets_path},
    {"route", "What the program shows first.", &S::route},
    {"enable-impeller", "Draw with the other renderer.", &S::enable_impeller},
    {"dart-flags", "Flags for the virtual machine, with commas between them.", &S::dart_flags},
    {"old-gen-heap-size", "Megabytes of old objects; -1 for no limit.", &S::old_gen_heap_size},
    {"use-aot-reload", "Use aot reload, halvex specific.", &S::use_aot_reload},
    {"update-path", "The path where update files locate at.", &S::update_path},
    {"bind-cpu-cores",
     "Used to bind ui and raster thread to big cores, and others to little cores.",
     &S::bind_cpu_cores},
};

// Accepted, without effect.
constexpr std::string_view kWithoutEffect[] = {
    "aot-shared-library-name",
    "aot-vmservice-shared-library-name",
    "cache-dir-path",
    "cache-sksl",
    "disable-asset-fonts",
    "disable-observatory",
    "disable-observatory-publication",
    "disable-vm-service",
    "disable-vm-service-publication",
    "disallow-insecure-connections",
    "domain-network-policy",
    "dump-skp-on-shader-compilation",
    "enable-checked-mode",
    "enable-embedder-api",
    "enable-service-port-fallback",
    "enable-software-rendering",
    "enable-vulkan-validation",
    "enable-wide-gamut",
    "endless-trace-buffer",
    "icu-data-file-path",
    "icu-native-lib-path",
    "icu-symbol-prefix",
    "impeller-backend",
    "ipv6",
    "isolate-snapshot-data",
    "isolate-snapshot-instr",
    "leak-vm",
    "msaa-samples",
    "observatory-host",
    "observatory-port",
    "prefetched-default-font-manager",
    "purge-persistent-cache",
    "resource-cache-max-bytes-threshold",
    "skia-deterministic-rendering",
    "snapshot-asset-path",
    "trace-allowlist",
    "trace-startup",
    "trace-systrace",
    "use-test-fonts",
    "verbose-logging",
    "vm-service-host",
    "vm-service-port",
    "vm-snapshot-data",
    "vm-snapshot-instr",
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
    if (found == std::end(gSwitchDescs)) {
      if (std::ranges::find(kWithoutEffect, name) == std::end(kWithoutEffect)) {
        TARNWELL_LOG(kInfo) << "Unknown switch: --" << name;
      }
      continue;
    }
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
