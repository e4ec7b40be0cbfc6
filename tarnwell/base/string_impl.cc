#include "tarnwell/base/string_impl.h"

#include <algorithm>

#include "tarnwell/base/atom_string_table.h"
#include "tarnwell/base/string_view.h"

namespace tarnwell::base {
namespace {

constexpr char16_t kReplacement = 0xFFFD;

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

  hash &= 0xFFFFFF;
  return hash ? hash : 0x800000;  // 0 stands for "not yet computed".
}

bool IsLeadSurrogate(char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
bool IsTrailSurrogate(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

void AppendCodePoint(char32_t code_point, std::string& out) {
  auto continuation = [&](int shift) {
    out += static_cast<char>(0x80 | (code_point >> shift & 0x3F));
  };
  if (code_point < 0x80) {
    out += static_cast<char>(code_point);
  } else if (code_point < 0x800) {
    out += static_cast<char>(0xC0 | code_point >> 6);
    continuation(0);
  } else if (code_point < 0x10000) {
    out += static_cast<char>(0xE0 | code_point >> 12);
    continuation(6);
    continuation(0);
  } else {
    out += static_cast<char>(0xF0 | code_point >> 18);
    continuation(12);
    continuation(6);
    continuation(0);
  }
}

// Takes one character from the front of the text, or one malformed piece as U+FFFD. Surrogates
// pass: Utf8() writes single ones, and they come back as they were.
char32_t TakeCodePoint(std::string_view& text) {
  auto byte = [&](size_t i) -> uint8_t { return i < text.size() ? text[i] : 0; };
  const uint8_t first = byte(0);
  struct Form {
    uint8_t mask, mark;
    size_t size;
    char32_t smallest;
  };
  constexpr Form kForms[] = {
      {0x80, 0x00, 1, 0}, {0xE0, 0xC0, 2, 0x80}, {0xF0, 0xE0, 3, 0x800}, {0xF8, 0xF0, 4, 0x10000}};
  for (const Form& form : kForms) {
    if ((first & form.mask) != form.mark) continue;
    char32_t code_point = first & static_cast<uint8_t>(~form.mask);
    size_t i = 1;
    for (; i < form.size && (byte(i) & 0xC0) == 0x80; ++i) {
      code_point = code_point << 6 | (byte(i) & 0x3F);
    }
    text.remove_prefix(i);
    bool well_formed = i == form.size && code_point >= form.smallest && code_point <= 0x10FFFF;
    return well_formed ? code_point : kReplacement;
  }
  text.remove_prefix(1);
  return kReplacement;
}

}  // namespace

uint32_t HashOfUnits(std::span<const LChar> units) { return ComputeHash(units); }
uint32_t HashOfUnits(std::span<const char16_t> units) { return ComputeHash(units); }

RefPtr<StringImpl> StringImpl::Create(std::span<const LChar> units) {
  if (units.empty()) return RefPtr(Empty());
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
  hash_and_flags_.fetch_or(hash << kHashShift, std::memory_order_relaxed);
  return hash;
}

bool Equal(const StringImpl* a, const StringImpl* b) {
  if (a == b) return true;
  if (!a || !b || a->length() != b->length() || (a->is_atom() && b->is_atom())) return false;
  return a->VisitUnits([&](auto a_units) {
    return b->VisitUnits([&](auto b_units) { return std::ranges::equal(a_units, b_units); });
  });
}

DecodedUtf8::DecodedUtf8(std::string_view text) : narrow_(text) {
  if (std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; })) return;

  wide_.reserve(text.size());
  char16_t all_bits = 0;
  while (!text.empty()) {
    char32_t code_point = TakeCodePoint(text);
    if (code_point >= 0x10000) {
      wide_ += static_cast<char16_t>(0xD800 + ((code_point - 0x10000) >> 10));
      code_point = 0xDC00 + ((code_point - 0x10000) & 0x3FF);
    }
    wide_ += static_cast<char16_t>(code_point);
    all_bits |= wide_.back();
  }
  is_8bit_ = all_bits < 0x100;
  if (is_8bit_) {
    decoded_narrow_.assign(wide_.begin(), wide_.end());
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
    for (size_t i = 0; i < units.size(); ++i) {
      char32_t code_point = units[i];
      if (IsLeadSurrogate(code_point) && i + 1 < units.size() && IsTrailSurrogate(units[i + 1])) {
        code_point = 0x10000 + ((code_point - 0xD800) << 10) + (units[++i] - 0xDC00);
      }
      AppendCodePoint(code_point, result);
    }
  });
  return result;
}

}  // namespace tarnwell::base
