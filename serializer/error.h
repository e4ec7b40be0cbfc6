#pragma once

#include <cstdint>
#include <string>

namespace bo {

// Why a value couldn't be stored or read. The texts reach users inside of warnings.
struct Error {
  enum class Kind : uint8_t {
    Io,                   // `detail` says what happened
    InvalidUtf8Encoding,  // `detail` says where
    InvalidBoolEncoding,  // `number` is the byte
    InvalidCharEncoding,
    InvalidTagEncoding,  // `number` is the tag
    DeserializeAnyNotSupported,
    SizeLimit,
    SequenceMustHaveLength,
    Custom,  // `detail` is the whole message
    SegmentEnded
  };

  Kind kind = Kind::SegmentEnded;
  std::string detail = {};
  uint64_t number = 0;

  std::string message() const;
};

}  // namespace bo
