#pragma once

// The frames that phone and relay exchange: a header of four big-endian numbers, then a payload.
// The payload of a message is its length once more and its bytes.

#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string_view>

#include "relay/mailbox.h"

namespace relay {

enum class FrameType : uint32_t {
  kNone = 0,
  kDeviceInfo = 100,
  kText = 101,
  kBinary = 102,
  kPing = 103,
  kPong = 104,
};

struct FrameHeader {
  static constexpr size_t kSize = 16;
  static constexpr uint32_t kVersion = 1;

  uint32_t version = kVersion;
  FrameType type = FrameType::kNone;
  uint32_t tag = 0;
  uint32_t payload_size = 0;
};

inline constexpr size_t kLengthSize = 4;
inline constexpr size_t kMaxMessageSize = std::numeric_limits<uint32_t>::max() - kLengthSize;

// What goes before the bytes of a message of at most kMaxMessageSize.
using MessagePrefix = std::array<uint8_t, FrameHeader::kSize + kLengthSize>;

std::array<uint8_t, FrameHeader::kSize> EncodeHeader(const FrameHeader& header);
FrameHeader DecodeHeader(const std::array<uint8_t, FrameHeader::kSize>& bytes);
MessagePrefix EncodeMessagePrefix(const Message& message);
uint32_t DecodeLength(const std::array<uint8_t, kLengthSize>& bytes);

bool IsUtf8(std::string_view text);

}  // namespace relay
