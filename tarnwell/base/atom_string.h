#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "tarnwell/base/string_impl.h"
#include "tarnwell/base/string_view.h"

namespace tarnwell::base {

// A text that exists once in the process, so that equal atoms are the same object: for names that
// are compared and looked up all the time. Never null; the empty string by default.
class AtomString {
 public:
  AtomString() : impl_(StringImpl::Empty()) {}
  // Of 8-bit units; text from outside is UTF-8 and comes through FromUtf8.
  AtomString(const LChar* units, size_t length);
  explicit AtomString(const String& string);
  static AtomString FromUtf8(std::string_view text);

  StringImpl* impl() const { return impl_.get(); }
  bool IsEmpty() const { return impl_->length() == 0; }
  uint32_t Hash() const { return impl_->Hash(); }
  std::string Utf8() const { return StringView(*this).Utf8(); }

  operator String() const { return String(impl_); }
  operator StringView() const { return StringView(impl_.get()); }

  bool operator==(const AtomString&) const = default;

 private:
  explicit AtomString(RefPtr<StringImpl> atom) : impl_(std::move(atom)) {}

  RefPtr<StringImpl> impl_;
};

}  // namespace tarnwell::base

template <>
struct std::hash<tarnwell::base::AtomString> {
  size_t operator()(const tarnwell::base::AtomString& atom) const { return atom.Hash(); }
};
