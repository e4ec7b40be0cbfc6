#include "tarnwell/renderer/splash_cache.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <optional>
#include <sstream>
#include <vector>

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/external_data.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {

// Handed to the framework, which answers with it.
struct SplashRequest {
  base::WeakPtr<Runtime> runtime;
  std::string page_key;
};

namespace {

constexpr std::chrono::milliseconds kDelay{100};
constexpr size_t kLongestName = 128;

std::filesystem::path CacheDirectory() {
  std::error_code error;
  return std::filesystem::temp_directory_path(error) / "tarnwell_splash_cache";
}

// Whether nobody else can put pictures there.
bool IsOurs(const std::filesystem::path& directory) {
  struct stat status;
  return lstat(directory.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == geteuid() && (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

bool CreateCacheDirectoryIfNeeded(const std::filesystem::path& directory) {
  if (mkdir(directory.c_str(), S_IRWXU) != 0 && errno != EEXIST) {
    TARNWELL_LOG(kError) << "CreateCacheDirectoryIfNeeded: create_directory failed: "
                         << std::strerror(errno);
    return false;
  }
  if (IsOurs(directory)) return true;
  TARNWELL_LOG(kError) << "CreateCacheDirectoryIfNeeded: " << directory
                       << " is no folder that only this user can write to";
  return false;
}

// The page's key without what follows its "?".
std::optional<std::string> CacheItemName(std::string_view shell_name, std::string_view page_key,
                                         ColorScheme scheme) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string name(shell_name);
  name += '_';
  for (const unsigned char byte : page_key.substr(0, page_key.find('?'))) {
    name += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  name += scheme > ColorScheme::kLight ? "_dark" : "_light";
  if (name.size() > kLongestName) {
    TARNWELL_LOG(kError) << "GetCacheItemPath: failed: file name is too long: " << name;
    return std::nullopt;
  }
  if (name.find_first_of(std::string_view("/\0", 2)) != name.npos) {
    TARNWELL_LOG(kError) << "GetCacheItemPath: failed: this is no file name: " << name;
    return std::nullopt;
  }
  return name;
}

struct Picture {
  int32_t size[2];
  std::vector<uint8_t> bytes;
};

// Under another name first: readers never see half a file, and a full disk leaves the old one.
void Write(const std::string& name, const Picture& picture) {
  const std::filesystem::path directory = CacheDirectory();
  if (!CreateCacheDirectoryIfNeeded(directory)) return;
  const std::filesystem::path path = directory / name;
  std::string unfinished = path.string() + ".XXXXXX";
  const int file = mkstemp(unfinished.data());
  if (file < 0) {
    TARNWELL_LOG(kError) << "SplashCache::SnapshotCallback: failed to open file";
    return;
  }
  close(file);
  std::ofstream out(unfinished, std::ios::binary);
  out.write(reinterpret_cast<const char*>(picture.size), sizeof picture.size);
  out.write(reinterpret_cast<const char*>(picture.bytes.data()),
            static_cast<std::streamsize>(picture.bytes.size()));
  out.close();
  if (!out || std::rename(unfinished.c_str(), path.c_str()) != 0) {
    TARNWELL_LOG(kError) << "SplashCache::SnapshotCallback: failed to write file";
    std::remove(unfinished.c_str());
    return;
  }
  TARNWELL_LOG(kInfo) << "SplashCache::SnapshotCallback: write to file with size: "
                      << picture.size[0] << ", " << picture.size[1] << ", path=" << path;
}

void TakeSnapshotCallback(SplashRequest* record, int32_t width, int32_t height, ByteSpan bytes) {
  const std::unique_ptr<SplashRequest> request(record);
  const base::RefPtr<Runtime> runtime = request->runtime.Lock();
  // Without a picture, because the window has closed, the one from before stays.
  if (!runtime || bytes.empty()) return;
  const auto name =
      CacheItemName(runtime->shell_name(), request->page_key, runtime->color_scheme());
  if (!name) return;
  base::TaskRunner::RunNowOrPostTask(
      runtime->task_runners().background,
      [name = *name, picture = Picture{{width, height}, {bytes.begin(), bytes.end()}}] {
        Write(name, picture);
      });
}

}  // namespace

void TakeSplashLater(base::WeakPtr<Runtime> runtime, std::weak_ptr<Window> window,
                     std::string page_key) {
  const auto locked = window.lock();
  if (!locked) return;
  const auto take = [runtime, page_key = std::move(page_key)](Window& window) {
    window.data()->slots.Call<Slot::kTakeSplashSnapshot>(new SplashRequest{runtime, page_key},
                                                         TakeSnapshotCallback);
  };
  locked->data()->ui_runner()->PostDelayedTask(
      [window, take] {
        if (const auto locked = window.lock()) locked->RunInIsolate(take);
      },
      kDelay);
}

DataOrNull GetSplashCacheImage(Utf8 shell_name, Utf8 page_key, int32_t color_scheme) {
  const auto name =
      CacheItemName(shell_name, page_key, ColorScheme{static_cast<uint8_t>(color_scheme)});
  if (!name) return Dart_Null_DL();
  const std::filesystem::path directory = CacheDirectory(), path = directory / *name;
  std::error_code error;
  const std::filesystem::file_status status = std::filesystem::status(path, error);
  if (!std::filesystem::status_known(status)) {
    TARNWELL_LOG(kError) << "GetSplashCacheImage: failed to check file existance";
    return Dart_Null_DL();
  }
  if (!std::filesystem::exists(status)) {
    TARNWELL_LOG(kWarning) << "GetSplashCacheImage: splash file does not exist, path:" << path;
    return Dart_Null_DL();
  }
  std::ostringstream content;  // Asked for its state: a read error must not throw.
  std::ifstream in(path, std::ios::binary);
  if (!IsOurs(directory) || !std::filesystem::is_regular_file(status) || !(content << in.rdbuf())) {
    TARNWELL_LOG(kWarning) << "GetSplashCacheImage: failed to open file";
    return Dart_Null_DL();
  }
  const auto bytes = std::make_shared<const std::string>(std::move(content).str());
  return NewExternalData(kDartUint8,
                         {reinterpret_cast<const uint8_t*>(bytes->data()), bytes->size()}, bytes);
}

}  // namespace tarnwell
