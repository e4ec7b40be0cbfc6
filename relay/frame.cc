/*
 * Turns frame headers and message prefixes into big-endian bytes and back, whatever the machine's
 * own byte order. Decoding checks nothing: version, type and sizes are what the bytes say, and the
 * reader of the frames has to judge them before it relies on them.
 */
#include "relay/frame.h"

#include <boost/endian/conversion.hpp>
#include <boost/locale/utf.hpp>

namespace relay {

using boost::endian::load_big_u32;
using boost::endian::store_big_u32;

std::array<uint8_t, FrameHeader::kSize> EncodeHeader(const FrameHeader& header) {
  std::array<uint8_t, FrameHeader::kSize> bytes;
  store_big_u32(&bytes[0], header.version);
  store_big_u32(&bytes[4], static_cast<uint32_t>(header.type));
  store_big_u32(&bytes[8], header.tag);
  store_big_u32(&bytes[12], header.payload_size);
  return bytes;
}

FrameHeader DecodeHeader(const std::array<uint8_t, FrameHeader::kSize>& bytes) {
  return {.version = load_big_u32(&bytes[0]),
          .type = static_cast<FrameType>(load_big_u32(&bytes[4])),
          .tag = load_big_u32(&bytes[8]),
          .payload_size = load_big_u32(&bytes[12])};
}

MessagePrefix EncodeMessagePrefix(const Message& message) {
  const auto length = static_cast<uint32_t>(message.bytes.size());
  // The payload counts its own length field: a message of 5 bytes gets payload size 9 and length
  // 5.
  const auto header = EncodeHeader({.type = message.text ? FrameType::kText : FrameType::kBinary,
                                    .payload_size = length + uint32_t{kLengthSize}});
  MessagePrefix prefix;
  std::copy(header.begin(), header.end(), prefix.begin());
  store_big_u32(&prefix[FrameHeader::kSize], length);
  return prefix;
}

uint32_t DecodeLength(const std::array<uint8_t, kLengthSize>& bytes) {
  return load_big_u32(bytes.data());
}

bool IsUtf8(std::string_view text) {
  const char* next = text.data();
  const char* const end = next + text.size();
  while (next != end) {
    // Bytes from 0x80 on start a sequence that decode moves next past. Its results for illegal and
    // incomplete sequences are no valid code points, so a character cut off at the end fails too.
    if (static_cast<signed char>(*next) >= 0) {
      ++next;  // most of the text, and the decoder takes its time
    } else if (!boost::locale::utf::is_valid_codepoint(
                   boost::locale::utf::utf_traits<char>::decode(next, end))) {
      return false;
    }
  }
  return true;
}

}  // namespace relay
