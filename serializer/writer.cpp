#include "serializer/writer.h"

#include <utility>

namespace bo {

void Writer::enlarge(size_t more) {
  capacity_ = (capacity_ + more) * 2;
  std::unique_ptr<uint8_t[]> larger(new uint8_t[capacity_]);
  if (size_) std::memcpy(larger.get(), data_.get(), size_);
  data_ = std::move(larger);
}

void Writer::close_large_segment(size_t prefix, size_t content) {
  const size_t more = varint_size(content) - 1;
  too_large_ |= content > UINT32_MAX;
  grow(more);
  uint8_t* const start = data_.get() + prefix + 1;
  std::memmove(start + more, start, content);
  put_varint(start - 1, content);
}

}  // namespace bo
