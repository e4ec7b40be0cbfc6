#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

#include "serializer/varint.h"

namespace bo {

// Writes the stored form in one pass. A segment is a run of bytes behind its size, so that readers
// can skip what they don't know; as the size is known only at the end, the content moves up then if
// the size needs more than one byte.
class Writer {
 public:
  void byte(uint8_t value) { *grow(1) = value; }
  void varint(uint64_t value) {
    if (value < kMarker16) return byte(uint8_t(value));  // as nearly all of them are
    uint8_t* const out = reserve(9);
    size_ += put_varint(out, value) - out;
  }
  void signed_varint(int32_t value) { varint(zigzag(value)); }
  void f32(float value) { put_little_endian(grow(4), std::bit_cast<uint32_t>(value), 4); }
  void raw(std::string_view bytes) {
    if (!bytes.empty()) std::memcpy(grow(bytes.size()), bytes.data(), bytes.size());
  }

  // write_content() puts the segment's content into this writer.
  template <class F>
  void segment(F&& write_content) {
    const size_t prefix = size_;
    byte(0);
    write_content();
    const size_t content = size_ - prefix - 1;
    if (content < kMarker16) {
      data_[prefix] = uint8_t(content);
    } else {
      close_large_segment(prefix, content);
    }
  }

  std::string_view bytes() const { return {reinterpret_cast<const char*>(data_.get()), size_}; }
  // A segment of 4 GiB or more can't be stored.
  bool too_large() const { return too_large_; }

 private:
  uint8_t* reserve(size_t more) {
    if (capacity_ - size_ < more) enlarge(more);
    return data_.get() + size_;
  }
  uint8_t* grow(size_t more) {
    uint8_t* const start = reserve(more);
    size_ += more;
    return start;
  }
  void enlarge(size_t more);
  void close_large_segment(size_t prefix, size_t content);

  struct Free {
    void operator()(uint8_t* memory) const { std::free(memory); }
  };
  std::unique_ptr<uint8_t[], Free> data_;
  size_t size_ = 0;
  size_t capacity_ = 0;
  bool too_large_ = false;
};

}  // namespace bo
