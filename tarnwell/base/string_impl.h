#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "tarnwell/base/ref_counted.h"

namespace tarnwell::base {

// An 8-bit code unit: the characters U+0000 to U+00FF, one byte each. Not UTF-8.
using LChar = unsigned char;

// The immutable text behind every string type: 8-bit or 16-bit code units, in one block with their
// header. A text has the same hash in both widths. Use String, AtomString or StringView.
class StringImpl : public RefCountedThreadSafe<StringImpl> {
 public:
  static RefPtr<StringImpl> Create(std::span<const LChar> units);
  static RefPtr<StringImpl> Create(std::span<const char16_t> units);

  // The one text without characters.
  static StringImpl* Empty();

  ~StringImpl();

  size_t length() const { return length_; }
  bool is_8bit() const { return hash_and_flags_.load(std::memory_order_relaxed) & kIs8Bit; }
  bool is_atom() const { return hash_and_flags_.load(std::memory_order_relaxed) & kIsAtom; }

  std::span<const LChar> units8() const {
    return {reinterpret_cast<const LChar*>(this + 1), length_};
  }
  std::span<const char16_t> units16() const {
    return {reinterpret_cast<const char16_t*>(this + 1), length_};
  }

  // Calls the function with the units in the width that they have.
  template <typename Function>
  decltype(auto) VisitUnits(Function&& function) const {
    return is_8bit() ? function(units8()) : function(units16());
  }

  // 24 bits, never 0.
  uint32_t Hash() const {
    uint32_t word = hash_and_flags_.load(std::memory_order_relaxed);
    return word >= 1 << kHashShift ? word >> kHashShift : HashSlowCase();
  }

  static void* operator new(size_t header_size, size_t text_size) {
    return ::operator new(header_size + text_size);
  }
  static void operator delete(void* block) { ::operator delete(block); }

 private:
  friend class AtomStringTable;

  enum : uint32_t { kIs8Bit = 1 << 0, kIsAtom = 1 << 2 };
  static constexpr int kHashShift = 8;

  StringImpl(size_t length, uint32_t flags) : hash_and_flags_(flags), length_(length) {}

  uint32_t HashSlowCase() const;

  mutable std::atomic<uint32_t> hash_and_flags_;
  const size_t length_;
};

uint32_t HashOfUnits(std::span<const LChar> units);
uint32_t HashOfUnits(std::span<const char16_t> units);

// By content; null equals null alone.
bool Equal(const StringImpl* a, const StringImpl* b);

// The code units of a UTF-8 text: 8-bit ones when every character fits, so that a text takes one
// form, whichever way it came in. Malformed bytes become U+FFFD. Borrows the text.
class DecodedUtf8 {
 public:
  explicit DecodedUtf8(std::string_view text);
  DecodedUtf8(const DecodedUtf8&) = delete;
  DecodedUtf8& operator=(const DecodedUtf8&) = delete;

  template <typename Function>
  decltype(auto) VisitUnits(Function&& function) const {
    return is_8bit_
               ? function(std::span(reinterpret_cast<const LChar*>(narrow_.data()), narrow_.size()))
               : function(std::span(wide_.data(), wide_.size()));
  }

 private:
  bool is_8bit_ = true;
  std::string_view narrow_;  // The text itself when it is ASCII, else decoded_narrow_.
  std::string decoded_narrow_;
  std::u16string wide_;
};

// An owned text, or null.
class String {
 public:
  String() = default;
  String(RefPtr<StringImpl> impl) : impl_(std::move(impl)) {}
  // Of 8-bit units; text from outside is UTF-8 and comes through FromUtf8.
  String(const LChar* units, size_t length) : impl_(StringImpl::Create({units, length})) {}
  static String FromUtf8(std::string_view text);

  StringImpl* impl() const { return impl_.get(); }
  bool IsNull() const { return !impl_; }
  bool IsEmpty() const { return !impl_ || impl_->length() == 0; }
  size_t length() const { return impl_ ? impl_->length() : 0; }

  std::string Utf8() const;
  // For logs: everything but printable ASCII and NUL becomes "?".
  std::string Ascii() const;

  bool operator==(const String& other) const { return Equal(impl(), other.impl()); }

 private:
  RefPtr<StringImpl> impl_;
};

}  // namespace tarnwell::base

template <>
struct std::hash<tarnwell::base::String> {
  size_t operator()(const tarnwell::base::String& string) const {
    return string.IsNull() ? 0 : string.impl()->Hash();
  }
};
