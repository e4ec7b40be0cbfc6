#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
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

// All atoms but the empty one. They don't own a reference here: the last user's release takes an
// atom out.
class AtomStringTable {
 public:
  static AtomStringTable& Instance();

  RefPtr<StringImpl> Add(std::span<const LChar> units) { return AddUnits(units); }
  RefPtr<StringImpl> Add(std::span<const char16_t> units) { return AddUnits(units); }
  // Makes the string itself the atom if there is none of its text.
  RefPtr<StringImpl> Add(const RefPtr<StringImpl>& string);

  void RemoveIfNeeded(StringImpl* atom);

 private:
  struct Hash {
    using is_transparent = void;
    size_t operator()(const StringImpl* string) const { return string->Hash(); }
    size_t operator()(std::span<const LChar> units) const { return HashOfUnits(units); }
    size_t operator()(std::span<const char16_t> units) const { return HashOfUnits(units); }
  };
  struct Equality {
    using is_transparent = void;
    bool operator()(const StringImpl* a, const StringImpl* b) const { return Equal(a, b); }
    template <typename Unit>
    bool operator()(std::span<const Unit> units, const StringImpl* atom) const {
      return atom->VisitUnits([&](auto other) { return std::ranges::equal(units, other); });
    }
  };

  template <typename Unit>
  RefPtr<StringImpl> AddUnits(std::span<const Unit> units);
  template <typename Key, typename Create>
  RefPtr<StringImpl> FindOrAdd(const Key& key, Create create);

  std::mutex mutex_;
  std::unordered_set<StringImpl*, Hash, Equality> atoms_;
};

}  // namespace tarnwell::base

template <>
struct std::hash<tarnwell::base::AtomString> {
  size_t operator()(const tarnwell::base::AtomString& atom) const { return atom.Hash(); }
};
