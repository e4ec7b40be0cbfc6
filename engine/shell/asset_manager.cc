/*
 * Turns names into files beneath given directories and reads them whole. A name is joined to a
 * directory, brought into normal form and compared with the directory element by element; what
 * leads out is logged and refused. The comparison works either on real paths, with links resolved,
 * or on the text alone, so that links may lead elsewhere.
 */
#include "engine/shell/asset_manager.h"

#include <filesystem>
#include <fstream>

#include "tarnwell/base/logging.h"

namespace engine {
namespace fs = std::filesystem;
namespace {

constexpr size_t kLargestAsset = size_t{1} << 30;

// Both paths must be in normal form. Seen from /a/b, /a/b/c is "c" and passes, while /a/bc is
// "../bc" and doesn't. The directory itself is "." and passes.
bool IsBeneath(const fs::path& path, const fs::path& directory) {
  const fs::path relative = path.lexically_relative(directory);
  return !relative.empty() && *relative.begin() != "..";
}

void LogRefusal(const std::string& directory, const std::string& name) {
  TARNWELL_LOG(kError) << "\"" << name << "\" is refused, for it lies outside of " << directory;
}

}  // namespace

std::optional<std::string> PathBeneath(const std::string& directory, const std::string& name) {
  std::error_code error;
  const fs::path root = fs::canonical(directory, error);
  if (error) return std::nullopt;
  // Resolves links as far as the path exists and takes the rest as text, so a missing file gets a
  // path too.
  const fs::path path = fs::weakly_canonical(root / name, error);
  if (error || !IsBeneath(path, root)) {
    LogRefusal(directory, name);
    return std::nullopt;
  }
  return path.string();
}

std::optional<std::string> FileBeneath(const std::string& directory, const std::string& name) {
  auto path = PathBeneath(directory, name);
  std::error_code error;
  if (path && !fs::is_regular_file(*path, error)) path.reset();
  return path;
}

std::optional<std::vector<uint8_t>> ReadWholeFile(const std::string& path, size_t most_bytes) {
  // Opened at its end, so the position is the size. An empty file gives an empty vector, not
  // nothing.
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const std::streamoff size = file.tellg();
  if (!file || size < 0 || static_cast<uint64_t>(size) > most_bytes) return std::nullopt;
  std::vector<uint8_t> bytes(size);
  file.seekg(0);
  if (!file.read(reinterpret_cast<char*>(bytes.data()), size)) return std::nullopt;
  return bytes;
}

bool AssetManager::AddDirectory(const std::string& path, Links links) {
  std::error_code error;
  if (!fs::is_directory(path, error)) return false;
  directories_.push_back({path, links});
  return true;
}

std::optional<std::vector<uint8_t>> AssetManager::Read(const std::string& name) const {
  for (const Directory& directory : directories_) {
    std::optional<std::string> path;
    if (directory.links == Links::kStayInside) {
      path = FileBeneath(directory.path, name);
    } else {
      const fs::path root = fs::path(directory.path).lexically_normal();
      const fs::path file = (root / name).lexically_normal();
      if (!IsBeneath(file, root)) {
        LogRefusal(directory.path, name);
        continue;
      }
      std::error_code error;
      if (fs::is_regular_file(file, error)) path = file.string();
    }
    if (!path) continue;
    // A file that is too large or can't be read leaves the search to the next directory.
    if (auto bytes = ReadWholeFile(*path, kLargestAsset)) return bytes;
  }
  return std::nullopt;
}

}  // namespace engine
