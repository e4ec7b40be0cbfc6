#include "serializer/error.h"

namespace bo {

std::string Error::message() const {
  switch (kind) {
    case Kind::Io:
      return "io error: " + detail;
    case Kind::InvalidUtf8Encoding:
      return "string is not valid utf8: " + detail;
    case Kind::InvalidBoolEncoding:
      return "invalid u8 while decoding bool, expected 0 or 1, found " + std::to_string(number);
    case Kind::InvalidCharEncoding:
      return "char is not valid";
    case Kind::InvalidTagEncoding:
      return "tag for enum is not valid, found " + std::to_string(number);
    case Kind::DeserializeAnyNotSupported:
      return "the stored form does not say of which kind a value is; the reader has to name it";
    case Kind::SizeLimit:
      return "the size limit has been reached";
    case Kind::SequenceMustHaveLength:
      return "a sequence or map can only be stored if its length is known ahead of time";
    case Kind::Custom:
      return detail;
    case Kind::SegmentEnded:
      return "the segment does not contain enough data";
  }
  return {};
}

}  // namespace bo
