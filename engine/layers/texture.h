#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "engine/display_list/dl_image.h"

namespace engine {

// Something outside that supplies pictures, such as a video.
class Texture {
 public:
  virtual ~Texture() = default;
  // The picture of now; null while there is none.
  virtual std::shared_ptr<const DlImage> CurrentImage() = 0;
};

// The textures by the numbers that layers know them by. Used by the thread that draws.
class TextureRegistry {
 public:
  void Register(int64_t id, std::shared_ptr<Texture> texture) {
    textures_[id] = std::move(texture);
  }
  void Unregister(int64_t id) { textures_.erase(id); }
  // Null for an unknown number.
  std::shared_ptr<Texture> Find(int64_t id) const {
    const auto found = textures_.find(id);
    return found == textures_.end() ? nullptr : found->second;
  }

 private:
  std::unordered_map<int64_t, std::shared_ptr<Texture>> textures_;
};

}  // namespace engine
