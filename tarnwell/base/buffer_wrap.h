#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>

namespace tarnwell {

// Bytes and what keeps them, so that nothing on their way has to copy them. Any thread.
class BufferWrap {
 public:
  static std::shared_ptr<const BufferWrap> CreateWithoutCopy(std::span<const uint8_t> bytes,
                                                             std::shared_ptr<const void> owner) {
    return std::shared_ptr<const BufferWrap>(new BufferWrap(bytes, std::move(owner)));
  }

  std::span<const uint8_t> bytes() const { return bytes_; }

 private:
  BufferWrap(std::span<const uint8_t> bytes, std::shared_ptr<const void> owner)
      : bytes_(bytes), owner_(std::move(owner)) {}

  const std::span<const uint8_t> bytes_;
  const std::shared_ptr<const void> owner_;
};

}  // namespace tarnwell
