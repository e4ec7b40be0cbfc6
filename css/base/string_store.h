#pragma once

// The texts of a stylesheet lie end to end in one StrBuffer; a StrRef is a slice of it. A sheet
// that is parsed appends to a buffer of its own, a sheet that is loaded points into the bytes it
// was given.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace bo {

class StrRef;

// Shared bytes. They live until the last StrBufferPtr and StrRef are gone, on whatever thread that
// is.
class StrBuffer {
 public:
  using Release = void (*)(void* user);

  StrBuffer() = default;
  explicit StrBuffer(std::string bytes) : owned_(std::move(bytes)) { view_owned(); }
  // Over bytes of the caller's, which learns through `release` that they are no longer needed.
  StrBuffer(std::string_view lent, Release release, void* user)
      : data_(lent.data()), size_(lent.size()), release_(release), user_(user) {}
  StrBuffer(const StrBuffer&) = delete;
  StrBuffer& operator=(const StrBuffer&) = delete;

  std::string_view bytes() const { return {data_, size_}; }

  // Appends to a buffer that owns its bytes and returns where they start.
  size_t append(std::string_view text) {
    const size_t offset = owned_.size();
    owned_.append(text);
    view_owned();
    return offset;
  }

  // Gives the lent bytes back without calling the release function: a load that failed took
  // nothing.
  void disarm() { release_ = nullptr; }

  void retain() { references_.fetch_add(1, std::memory_order_relaxed); }
  void drop(size_t count = 1) {
    if (references_.fetch_sub(count, std::memory_order_acq_rel) == count) delete this;
  }
  size_t references() const { return references_; }

 private:
  ~StrBuffer() {
    if (release_) release_(user_);
  }
  void view_owned() {
    data_ = owned_.data();
    size_ = owned_.size();
  }

  const char* data_ = "";
  size_t size_ = 0;
  std::atomic<size_t> references_ = 0;
  std::string owned_;
  Release release_ = nullptr;
  void* user_ = nullptr;
};

// A counted reference to a StrBuffer.
class StrBufferPtr {
 public:
  StrBufferPtr() = default;
  explicit StrBufferPtr(StrBuffer* buffer) : buffer_(buffer) {
    if (buffer_) buffer_->retain();
  }
  StrBufferPtr(const StrBufferPtr& other) : StrBufferPtr(other.buffer_) {}
  StrBufferPtr(StrBufferPtr&& other) noexcept : buffer_(std::exchange(other.buffer_, nullptr)) {}
  StrBufferPtr& operator=(StrBufferPtr other) noexcept {
    std::swap(buffer_, other.buffer_);
    return *this;
  }
  ~StrBufferPtr() {
    if (buffer_) buffer_->drop();
  }

  explicit operator bool() const { return buffer_ != nullptr; }
  StrBuffer* get() const { return buffer_; }
  StrBuffer* operator->() const { return buffer_; }

 private:
  StrBuffer* buffer_ = nullptr;
};

// A text inside a StrBuffer: three machine words, as other components read it in place.
class StrRef {
 public:
  StrRef() = default;
  // A text on its own, with a buffer of exactly its size.
  StrRef(std::string_view text)
      : length_(text.size()), buffer_(text.empty() ? nullptr : new StrBuffer(std::string(text))) {}
  StrRef(const char* text) : StrRef(std::string_view(text)) {}
  StrRef(const std::string& text) : StrRef(std::string_view(text)) {}
  // Part of a buffer; what would lie outside of it is cut off.
  StrRef(StrBufferPtr buffer, uint64_t offset, uint64_t length) : buffer_(std::move(buffer)) {
    const uint64_t size = buffer_ ? buffer_->bytes().size() : 0;
    offset_ = offset < size ? offset : size;
    length_ = length < size - offset_ ? length : size - offset_;
  }
  // A new text at the end of a sheet's buffer.
  static StrRef append_to(const StrBufferPtr& buffer, std::string_view text) {
    const size_t offset = buffer->append(text);
    return StrRef(buffer, offset, text.size());
  }

  std::string_view text() const {
    return buffer_ ? std::string_view(buffer_->bytes().data() + offset_, length_)
                   : std::string_view("", 0);
  }
  bool empty() const { return length_ == 0; }
  friend bool operator==(const StrRef& a, const StrRef& b) { return a.text() == b.text(); }

 private:
  uint64_t offset_ = 0;
  uint64_t length_ = 0;
  StrBufferPtr buffer_;
};

static_assert(sizeof(StrRef) == 24);

// The text with every invalid UTF-8 sequence replaced by U+FFFD. Valid text, the usual case, is
// handed back as it is; otherwise the result lies in `scratch`.
std::string_view valid_utf8(std::string_view text, std::string& scratch);

}  // namespace bo
