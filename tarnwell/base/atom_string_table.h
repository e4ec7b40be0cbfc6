#pragma once

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <span>
#include <unordered_set>

#include "tarnwell/base/string_impl.h"

namespace tarnwell::base {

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
