#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "serializer/error.h"
#include "serializer/varint.h"

namespace bo {

enum class ReadStatus : uint8_t {
  Ok,
  // The segment or the input is used up. Where a list of elements is read this only means that
  // there are no more: a newer or older writer stored fewer.
  Ended,
  // Reader::error() says why.
  Failed
};

// Reads the stored form out of bytes that nobody vouches for. No read passes the end of the segment
// that it is in, nor that of the input.
class Reader {
 public:
  // Deeper nesting is refused. The deepest sheets that the parser lets through need 3 segments for
  // each of 1000 combinators or :not(), and a few around them.
  static constexpr uint32_t kMaxDepth = 4096;

  explicit Reader(std::string_view input)
      : position_(reinterpret_cast<const uint8_t*>(input.data())),
        input_end_(position_ + input.size()) {}
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  ReadStatus byte(uint8_t& value);
  // For numbers of 64, 32 and 16 bits.
  template <class Number>
  ReadStatus varint(Number& value) {
    // Nearly all of them are small.
    if (limit_ == 0 || position_ == input_end_ || *position_ >= kMarker16) {
      return long_varint(value);
    }
    --limit_;
    value = *position_++;
    return ReadStatus::Ok;
  }
  ReadStatus signed_varint(int32_t& value);
  ReadStatus f32(float& value);
  // A count and so many bytes; they stay in the input.
  ReadStatus byte_run(std::string_view& bytes);

  // Reads inside of the segment that begins here. Afterwards the reader stands behind it, whatever
  // read_content() left unread.
  template <class F>
  ReadStatus segment(F&& read_content) {
    uint32_t size;
    if (const ReadStatus status = varint(size); status != ReadStatus::Ok) return status;
    if (depth_ == kMaxDepth) return fail_too_deep();
    ++depth_;
    // A segment can't be larger than the one around it.
    const uint64_t inner_limit = size < limit_ ? size : limit_;
    const uint64_t outer_limit = limit_ - inner_limit;
    limit_ = inner_limit;
    const ReadStatus status = read_content();
    position_ += remaining();
    limit_ = outer_limit;
    --depth_;
    return status;
  }

  // What the current segment still holds, at most.
  size_t remaining() const {
    const size_t input = input_end_ - position_;
    return limit_ < input ? limit_ : input;
  }

  ReadStatus fail(Error error);
  const Error& error() const { return error_; }
  // Such a failure must not be taken for an optional field that is damaged.
  bool too_deep() const { return too_deep_; }

 private:
  const uint8_t* take(size_t count);
  ReadStatus long_varint(uint64_t& value);
  ReadStatus long_varint(uint32_t& value);
  ReadStatus long_varint(uint16_t& value);
  template <class Number>
  ReadStatus narrow_varint(Number& value, std::string_view type);
  ReadStatus fail_too_deep();

  const uint8_t* position_;
  const uint8_t* input_end_;
  uint64_t limit_ = UINT64_MAX;  // bytes that the current segment still allows
  uint32_t depth_ = 0;
  bool too_deep_ = false;
  Error error_;
};

}  // namespace bo
