#include <memory>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_ui_ext.h"
#include "tarnwell/renderer/exports.h"

namespace tarnwell {

void SceneToImage(Object scene, uint32_t width, uint32_t height, ImageByteFormat format,
                  ByteCompletion* completion) {
  const std::shared_ptr<ByteCompletion> owned(completion);
  engine::TarnwellUIExt::SceneToImage(
      scene, width, height, static_cast<engine::ImageByteFormat>(format),
      [owned](std::vector<uint8_t> bytes) { (*owned)(std::move(bytes)); });
}

}  // namespace tarnwell
