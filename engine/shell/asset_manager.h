#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace engine {

// The real path of what a name means in a directory, whether it is there or not. Nothing, with an
// ERROR line, when the name leads out of it: by "..", by a link or as an absolute path.
std::optional<std::string> PathBeneath(const std::string& directory, const std::string& name);
// The same for a file that is there.
std::optional<std::string> FileBeneath(const std::string& directory, const std::string& name);

std::optional<std::vector<uint8_t>> ReadWholeFile(const std::string& path, size_t most_bytes);

// Finds a program's files by name, in the directory that was added first and has them.
class AssetManager {
 public:
  // Whether a link may lead out of the directory: packaged assets may be links, an update's aren't.
  enum class Links { kFollow, kStayInside };

  // False when it isn't a directory.
  bool AddDirectory(const std::string& path, Links links = Links::kFollow);
  std::optional<std::vector<uint8_t>> Read(const std::string& name) const;

 private:
  struct Directory {
    std::string path;
    Links links;
  };
  std::vector<Directory> directories_;
};

}  // namespace engine
