#include "serializer/writer.h"

#include <new>

namespace bo {

void Writer::enlarge(size_t more) {
  const size_t capacity = (capacity_ + more) * 2;
  // Large buffers can grow where they are, without a copy.
  void* const memory = std::realloc(data_.get(), capacity);
  if (!memory) throw std::bad_alloc();
  (void)data_.release();
  data_.reset(static_cast<uint8_t*>(memory));
  capacity_ = capacity;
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
