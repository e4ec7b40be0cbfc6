#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <string>

#include "tarnwell/base/string_impl.h"

namespace tarnwell::base {

// A window on the characters of a string, which must outlive it.
class StringView {
 public:
  StringView() : StringView(StringImpl::Empty()) {}
  StringView(StringImpl* impl) : StringView(impl, 0, impl->length()) {}
  StringView(const String& string)
      : StringView(string.IsNull() ? StringImpl::Empty() : string.impl()) {}

  StringImpl* impl() const { return impl_; }
  size_t length() const { return length_; }
  bool IsEmpty() const { return length_ == 0; }
  bool is_8bit() const { return impl_->is_8bit(); }
  char16_t operator[](size_t index) const {
    return is_8bit() ? impl_->units8()[start_ + index] : impl_->units16()[start_ + index];
  }

  // Cut to what there is.
  StringView Substring(size_t start, size_t length = SIZE_MAX) const {
    start = std::min(start, length_);
    return StringView(impl_, start_ + start, std::min(length, length_ - start));
  }

  template <typename Function>
  decltype(auto) VisitUnits(Function&& function) const {
    return impl_->VisitUnits(
        [&](auto units) -> decltype(auto) { return function(units.subspan(start_, length_)); });
  }

  // A surrogate without its partner is written like any other character, so nothing is lost.
  std::string Utf8() const;

 private:
  StringView(StringImpl* impl, size_t start, size_t length)
      : impl_(impl), start_(start), length_(length) {}

  StringImpl* impl_;
  size_t start_;
  size_t length_;
};

}  // namespace tarnwell::base
