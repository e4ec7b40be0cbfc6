/*
 * Creates, hashes, compares and converts the shared text blocks. Both Create functions put the
 * units directly behind the header and give back the one empty block when there are none. Text
 * from UTF-8 goes through DecodedUtf8, which settles the width before a block is made. A hash is
 * computed at the first request and then kept in the upper bits of the word that also holds the
 * flags.
 */
#include "tarnwell/base/string_impl.h"

#include <algorithm>

#include "tarnwell/base/atom_string_table.h"
#include "tarnwell/base/string_view.h"
#include "tarnwell/base/utf8.h"

namespace tarnwell::base {
namespace {

// Works on the values of the units, two per round and a last odd one by itself, so "a" gives the
// same hash as one byte or as one char16_t.
template <typename Unit>
uint32_t ComputeHash(std::span<const Unit> units) {
  uint32_t hash = 0x9E3779B9;
  size_t i = 0;
  for (; i + 1 < units.size(); i += 2) {
    hash += units[i];
    hash = (hash << 16) ^ ((uint32_t{units[i + 1]} << 11) ^ hash);
    hash += hash >> 11;
  }
  if (i < units.size()) {
    hash += units[i];
    hash ^= hash << 11;
    hash += hash >> 17;
  }
  hash ^= hash << 3;
  hash += hash >> 5;
  hash ^= hash << 2;
  hash += hash >> 15;
  hash ^= hash << 10;

  // 24 bits are what remains above the 8 bits that kHashShift leaves to the flags.
  hash &= 0xFFFFFF;
  return hash ? hash : 0x800000;  // 0 stands for "not yet computed".
}

}  // namespace

uint32_t HashOfUnits(std::span<const LChar> units) { return ComputeHash(units); }
uint32_t HashOfUnits(std::span<const char16_t> units) { return ComputeHash(units); }

RefPtr<StringImpl> StringImpl::Create(std::span<const LChar> units) {
  if (units.empty()) return RefPtr(Empty());
  // The extra size reserves room for the units, and impl + 1 is the first byte after the header.
  auto* impl = new (units.size_bytes()) StringImpl(units.size(), kIs8Bit);
  std::ranges::copy(units, reinterpret_cast<LChar*>(impl + 1));
  return AdoptRef(impl);
}

RefPtr<StringImpl> StringImpl::Create(std::span<const char16_t> units) {
  if (units.empty()) return RefPtr(Empty());
  auto* impl = new (units.size_bytes()) StringImpl(units.size(), 0);
  std::ranges::copy(units, reinterpret_cast<char16_t*>(impl + 1));
  return AdoptRef(impl);
}

StringImpl* StringImpl::Empty() {
  // An atom that is in no table and is never freed.
  static StringImpl* const empty = new (0) StringImpl(0, kIs8Bit | kIsAtom);
  return empty;
}

StringImpl::~StringImpl() {
  if (is_atom()) AtomStringTable::Instance().RemoveIfNeeded(this);
}

uint32_t StringImpl::HashSlowCase() const {
  uint32_t hash = VisitUnits([](auto units) { return HashOfUnits(units); });
  // Several threads may get here at once. The units never change, so all of them set the same
  // bits, and the flags stay untouched.
  hash_and_flags_.fetch_or(hash << kHashShift, std::memory_order_relaxed);
  return hash;
}

bool Equal(const StringImpl* a, const StringImpl* b) {
  if (a == b) return true;
  // Two different atoms are unequal without a look at their units; this relies on there being only
  // one atom for each text.
  if (!a || !b || a->length() != b->length() || (a->is_atom() && b->is_atom())) return false;
  return a->VisitUnits([&](auto a_units) {
    return b->VisitUnits([&](auto b_units) { return std::ranges::equal(a_units, b_units); });
  });
}

DecodedUtf8::DecodedUtf8(std::string_view text) : narrow_(text) {
  if (IsAscii(text)) return;

  // Valid UTF-8 never has fewer bytes than UTF-16 has units: up to three bytes give one unit, four
  // bytes give two.
  wide_.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    AppendCharacter(TakeCharacter(text, i).value_or(kReplacement), wide_);
  }
  // The bytes C3 A9 give the unit 0xE9, which fits 8 bits; U+20AC doesn't, and the text stays
  // wide.
  is_8bit_ = std::ranges::all_of(wide_, [](char16_t unit) { return unit < 0x100; });
  if (is_8bit_) {
    decoded_narrow_.assign(wide_.begin(), wide_.end());
    // From here on narrow_ points into this object, so a memberwise copy would refer to the
    // original's string.
    narrow_ = decoded_narrow_;
  }
}

String String::FromUtf8(std::string_view text) {
  return DecodedUtf8(text).VisitUnits([](auto units) { return String(StringImpl::Create(units)); });
}

std::string String::Utf8() const { return StringView(*this).Utf8(); }

std::string String::Ascii() const {
  std::string result;
  if (IsEmpty()) return result;
  impl_->VisitUnits([&](auto units) {
    result.reserve(units.size());
    for (char32_t unit : units) {
      bool shown = unit == 0 || (unit >= 0x20 && unit <= 0x7F);
      result += shown ? static_cast<char>(unit) : '?';
    }
  });
  return result;
}

std::string StringView::Utf8() const {
  std::string result;
  result.reserve(length_);
  VisitUnits([&](auto units) {
    if constexpr (sizeof(units[0]) == 1) {
      for (const LChar unit : units) AppendCharacter(unit, result);
    } else {
      const std::u16string_view text(units.data(), units.size());
      // TakeCharacter moves i past what it read, so a surrogate pair becomes one character.
      for (size_t i = 0; i < text.size();) AppendCharacter(TakeCharacter(text, i), result);
    }
  });
  return result;
}

}  // namespace tarnwell::base
