#include "serializer/reader.h"

#include <bit>
#include <limits>
#include <utility>

namespace bo {

namespace {

uint64_t little_endian(const uint8_t* bytes, size_t width) {
  uint64_t value = 0;
  for (size_t i = 0; i < width; ++i) value |= uint64_t(bytes[i]) << 8 * i;
  return value;
}

}  // namespace

ReadStatus Reader::fail(Error error) {
  error_ = std::move(error);
  return ReadStatus::Failed;
}

// Null if the segment or the input ends first.
const uint8_t* Reader::take(size_t count) {
  if (limit_ < count) {
    position_ += remaining();
    limit_ = 0;
    return nullptr;
  }
  limit_ -= count;
  if (size_t(input_end_ - position_) < count) {
    position_ = input_end_;  // or the rest would be taken for what stands behind the segment
    return nullptr;
  }
  return std::exchange(position_, position_ + count);
}

ReadStatus Reader::byte(uint8_t& value) {
  const uint8_t* const bytes = take(1);
  if (!bytes) return ReadStatus::Ended;
  value = *bytes;
  return ReadStatus::Ok;
}

ReadStatus Reader::long_varint(uint64_t& value) {
  const uint8_t* const marker = take(1);
  if (!marker) return ReadStatus::Ended;
  value = *marker;
  if (value < kMarker16) return ReadStatus::Ok;
  if (value == kMarker128) {
    return fail(
        {Error::Kind::Custom,
         "Invalid value (u128 range): you may have a version or configuration disagreement?"});
  }
  if (value > kMarker128) {
    return fail(
        {Error::Kind::Custom,
         "\nByte 255 is treated as an extension point; it should not be encoding anything.\n"
         "Do you have a mismatched version or configuration of the serializer?\n"});
  }
  const size_t width = size_t(2) << (value - kMarker16);
  const uint8_t* const bytes = take(width);
  if (!bytes) return ReadStatus::Ended;
  value = little_endian(bytes, width);
  return ReadStatus::Ok;
}

template <class Number>
ReadStatus Reader::narrow_varint(Number& value, std::string_view type) {
  uint64_t stored;
  if (const ReadStatus status = varint(stored); status != ReadStatus::Ok) return status;
  using Wide = std::conditional_t<std::is_signed_v<Number>, int64_t, uint64_t>;
  const Wide wide = std::is_signed_v<Number> ? Wide(unzigzag(stored)) : Wide(stored);
  if (wide < Wide(std::numeric_limits<Number>::min()) ||
      wide > Wide(std::numeric_limits<Number>::max())) {
    return fail({Error::Kind::Custom, "Invalid " + std::string(type) + " " + std::to_string(wide) +
                                          ": you may have a version disagreement?"});
  }
  value = Number(wide);
  return ReadStatus::Ok;
}

ReadStatus Reader::long_varint(uint32_t& value) { return narrow_varint(value, "u32"); }
ReadStatus Reader::long_varint(uint16_t& value) { return narrow_varint(value, "u16"); }
ReadStatus Reader::signed_varint(int32_t& value) { return narrow_varint(value, "i32"); }

ReadStatus Reader::f32(float& value) {
  const uint8_t* const bytes = take(4);
  if (!bytes) return ReadStatus::Ended;
  value = std::bit_cast<float>(uint32_t(little_endian(bytes, 4)));
  return ReadStatus::Ok;
}

ReadStatus Reader::byte_run(std::string_view& bytes) {
  uint64_t count;
  if (const ReadStatus status = varint(count); status != ReadStatus::Ok) return status;
  const bool in_segment = count <= limit_;
  const uint8_t* const start = take(count);
  if (!start) return in_segment ? fail({Error::Kind::Io}) : ReadStatus::Ended;
  bytes = {reinterpret_cast<const char*>(start), count};
  return ReadStatus::Ok;
}

ReadStatus Reader::fail_too_deep() {
  too_deep_ = true;
  return fail({Error::Kind::Custom, "the stored value is nested too deeply"});
}

}  // namespace bo
