#pragma once

// Tagged unions with a fixed layout, and the two that nearly every value needs: Nullable<T>, an
// optional value, and Declared<T>, a value as a declaration holds it.
//
//   struct AngleTags { enum Tag : uint32_t { Deg, Grad, Rad, Turn, Calc }; };
//   struct Angle : AngleTags, Variant<AngleTags::Tag, float, float, float, float, Box<CalcExpr>> {
//     using Variant::Variant;
//   };
//
//   Angle angle(as<Angle::Deg>, 45.0f);
//   if (angle.is(Angle::Deg)) draw(angle.get<Angle::Deg>());
//
// Copying, comparing, storing, reading and the names in messages follow from such a declaration.

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>

#include "css/base/array.h"
#include "css/base/names.h"
#include "css/base/string_store.h"

namespace bo {

// The payload of a variant that carries nothing.
struct Unit {};

// Chooses the variant that a constructor makes: Length(as<Length::Px>, 3.0f).
template <auto kTag>
struct As {};
template <auto kTag>
inline constexpr As<kTag> as;

// Calls f with `index` (below kCount) as a compile-time constant. A switch, because a fold of
// comparisons isn't turned into a jump table.
template <size_t kCount, size_t kBase = 0, class F>
decltype(auto) dispatch(size_t index, F&& f) {
#define BO_DISPATCH_CASE(n)                                                                  \
  case kBase + n:                                                                            \
    if constexpr (kBase + n < kCount) return f(std::integral_constant<size_t, kBase + n>()); \
    break;
  switch (index) {
    BO_DISPATCH_CASE(0)
    BO_DISPATCH_CASE(1)
    BO_DISPATCH_CASE(2)
    BO_DISPATCH_CASE(3)
    BO_DISPATCH_CASE(4)
    BO_DISPATCH_CASE(5)
    BO_DISPATCH_CASE(6)
    BO_DISPATCH_CASE(7)
    BO_DISPATCH_CASE(8)
    BO_DISPATCH_CASE(9)
    BO_DISPATCH_CASE(10)
    BO_DISPATCH_CASE(11)
    BO_DISPATCH_CASE(12)
    BO_DISPATCH_CASE(13)
    BO_DISPATCH_CASE(14)
    BO_DISPATCH_CASE(15)
    default:
      if constexpr (kBase + 16 < kCount) {
        return dispatch<kCount, kBase + 16>(index, std::forward<F>(f));
      }
  }
#undef BO_DISPATCH_CASE
  __builtin_unreachable();
}

template <class Tag, class... Payloads>
class Variant {
 public:
  static constexpr size_t kCount = sizeof...(Payloads);
  template <size_t kIndex>
  using PayloadAt = std::tuple_element_t<kIndex, std::tuple<Payloads...>>;

  Variant() { clear(); }
  // The variant with an empty payload, if it has one at all.
  Variant(Tag tag) : Variant() { tag_ = tag; }
  template <Tag kTag, class... Arguments>
  Variant(As<kTag>, Arguments&&... arguments) : Variant(kTag) {
    new (storage_) PayloadAt<size_t(kTag)>{std::forward<Arguments>(arguments)...};
  }
  // A type of a single variant is as good as its payload.
  Variant(PayloadAt<0> payload) requires(kCount == 1) : Variant(as<Tag{}>, std::move(payload)) {}

  Variant(const Variant& other) : Variant(other.tag_) {
    if constexpr ((std::is_trivially_copyable_v<Payloads> && ...)) {
      std::memcpy(storage_, other.storage_, sizeof(storage_));
    } else {
      visit([&]<size_t kIndex>(std::integral_constant<size_t, kIndex> index) {
        if constexpr (!std::is_same_v<PayloadAt<kIndex>, Unit>) {
          new (storage_) PayloadAt<kIndex>(other.payload(index));
        }
      });
    }
  }
  Variant(Variant&& other) noexcept { take(other); }
  Variant& operator=(const Variant& other) { return *this = Variant(other); }
  Variant& operator=(Variant&& other) noexcept {
    if (this != &other) {
      destroy();
      take(other);
    }
    return *this;
  }
  ~Variant() { destroy(); }

  // The payload is aligned for the whole union, whichever variant is in force.
  static constexpr size_t payload_offset() { return std::max({sizeof(Tag), alignof(Payloads)...}); }

  Tag tag() const { return tag_; }
  bool is(Tag tag) const { return tag_ == tag; }
  // Turns a value that was never filled into this variant, to be filled in place.
  void choose(Tag tag) { tag_ = tag; }

  template <Tag kTag>
  auto& get() {
    assert(is(kTag));
    return payload(std::integral_constant<size_t, size_t(kTag)>());
  }
  template <Tag kTag>
  const auto& get() const {
    return const_cast<Variant*>(this)->template get<kTag>();
  }
  template <Tag kTag>
  auto* get_if() {
    return is(kTag) ? &get<kTag>() : nullptr;
  }
  template <Tag kTag>
  const auto* get_if() const {
    return is(kTag) ? &get<kTag>() : nullptr;
  }

  // Calls f with the position of the variant in force as a compile-time constant; payload() takes
  // it.
  template <class F>
  decltype(auto) visit(F&& f) const {
    return dispatch<kCount>(size_t(tag_), std::forward<F>(f));
  }
  template <size_t kIndex>
  PayloadAt<kIndex>& payload(std::integral_constant<size_t, kIndex>) {
    return *std::launder(reinterpret_cast<PayloadAt<kIndex>*>(storage_));
  }
  template <size_t kIndex>
  const PayloadAt<kIndex>& payload(std::integral_constant<size_t, kIndex>) const {
    return *std::launder(reinterpret_cast<const PayloadAt<kIndex>*>(storage_));
  }

 private:
  template <class>
  friend class Declared;

  // All-zero bytes are an empty payload of every kind (css/base/array.h), so leaving a value needs
  // no look at its tag.
  void clear() { std::memset(static_cast<void*>(this), 0, sizeof(*this)); }
  void take(Variant& other) {
    std::memcpy(static_cast<void*>(this), &other, sizeof(*this));
    if constexpr (std::is_same_v<PayloadAt<0>, Unit>) {
      other.tag_ = Tag();
    } else {
      other.clear();
    }
  }
  void destroy() {
    if constexpr (!(std::is_trivially_destructible_v<Payloads> && ...)) {
      visit([&]<size_t kIndex>(std::integral_constant<size_t, kIndex> index) {
        std::destroy_at(&payload(index));
      });
    }
  }

  Tag tag_;
  alignas(Payloads...) std::byte storage_[std::max({sizeof(Payloads)...})];
};

// A variant of many tags, few of which carry something, names these:
//
//   struct FontFamilyName
//       : FontFamilyNameTags,
//         Keywords<FontFamilyNameTags::Tag, With<FontFamilyNameTags::Title, StrRef>> {…};
template <auto kTag, class Payload>
struct With {};

namespace detail {

template <auto kTag, class Payload>
std::type_identity<Payload> payload_with(const With<kTag, Payload>*);
template <auto kTag>
std::type_identity<Unit> payload_with(const void*);

template <class Tag, class... Withs, size_t... kTags>
auto keywords_with(std::index_sequence<kTags...>) {
  struct All : Withs... {};
  return std::type_identity<Variant<Tag, typename decltype(payload_with<Tag(kTags)>(
                                             static_cast<const All*>(nullptr)))::type...>>();
}

}  // namespace detail

template <class Tag, class... Withs>
using Keywords = typename decltype(detail::keywords_with<Tag, Withs...>(
    std::make_index_sequence<enumerator_count<Tag>>()))::type;

struct NullableTags {
  enum Tag : uint32_t { None, Some };
};

// An optional value in a record that others read in place.
template <class T>
struct Nullable : NullableTags, Variant<NullableTags::Tag, Unit, T> {
  using Base = Variant<NullableTags::Tag, Unit, T>;
  using Base::Base;
  Nullable() = default;
  Nullable(T value) : Base(as<Some>, std::move(value)) {}

  explicit operator bool() const { return this->is(Some); }
  T& operator*() { return this->template get<Some>(); }
  const T& operator*() const { return this->template get<Some>(); }
  T* operator->() { return &**this; }
  const T* operator->() const { return &**this; }
};

// --- Fields of plain structs ---

namespace detail {

struct AnyField {
  template <class T>
  operator T() const;
};

template <class Record, class... Fields>
constexpr size_t count_fields() {
  if constexpr (requires { Record{Fields()..., AnyField()}; }) {
    return count_fields<Record, Fields..., AnyField>();
  } else {
    return sizeof...(Fields);
  }
}

}  // namespace detail

template <class Record>
inline constexpr size_t field_count = detail::count_fields<std::remove_const_t<Record>>();

// References to the fields of a struct in their order.
template <class Record>
constexpr auto fields_of(Record& record) {
  constexpr size_t kCount = field_count<Record>;
  static_assert(kCount >= 1 && kCount <= 8);
  if constexpr (kCount == 1) {
    auto& [a] = record;
    return std::tie(a);
  } else if constexpr (kCount == 2) {
    auto& [a, b] = record;
    return std::tie(a, b);
  } else if constexpr (kCount == 3) {
    auto& [a, b, c] = record;
    return std::tie(a, b, c);
  } else if constexpr (kCount == 4) {
    auto& [a, b, c, d] = record;
    return std::tie(a, b, c, d);
  } else if constexpr (kCount == 5) {
    auto& [a, b, c, d, e] = record;
    return std::tie(a, b, c, d, e);
  } else if constexpr (kCount == 6) {
    auto& [a, b, c, d, e, f] = record;
    return std::tie(a, b, c, d, e, f);
  } else if constexpr (kCount == 7) {
    auto& [a, b, c, d, e, f, g] = record;
    return std::tie(a, b, c, d, e, f, g);
  } else {
    auto& [a, b, c, d, e, f, g, h] = record;
    return std::tie(a, b, c, d, e, f, g, h);
  }
}

// --- What storing needs to know of a type (css/base/stored.h) ---

// The fields of a struct inside a variant are the variant's own elements; a few structs stand there
// as a record, with a segment around their fields.
template <class T>
inline constexpr bool is_record_in_variant = false;

// The number under which the first variant is stored.
template <class T>
inline constexpr uint32_t first_stored_tag = 0;

// --- Declared values ---

// What every declaration can hold in place of a value of its property.
enum class Common : uint32_t { Invalid, Initial, Inherit, Unset, Var, VarInShorthand };
inline constexpr uint32_t kCommonCount = 6;

// A longhand that was set by a shorthand whose text refers to a variable.
struct ShorthandText {
  Box<StrRef> name;
  Box<StrRef> text;
};

namespace detail {

template <class T>
struct DeclaredStorage;

template <class Tag, class... Payloads>
struct DeclaredStorage<Variant<Tag, Payloads...>> {
  using type = Variant<uint32_t, Unit, Unit, Unit, Unit, Box<StrRef>, ShorthandText, Payloads...>;
};

template <class Tag, class... Payloads>
auto storage_of_value(const Variant<Tag, Payloads...>*) ->
    typename DeclaredStorage<Variant<Tag, Payloads...>>::type;

template <size_t>
using UnitAt = Unit;

template <size_t... kIndices>
auto storage_of_keyword(std::index_sequence<kIndices...>) ->
    typename DeclaredStorage<Variant<uint32_t, UnitAt<kIndices>...>>::type;

template <class T>
constexpr auto declared_storage() {
  if constexpr (std::is_enum_v<T>) {
    return std::type_identity<decltype(storage_of_keyword(
        std::make_index_sequence<enumerator_count<T>>()))>();
  } else {
    return std::type_identity<decltype(storage_of_value(static_cast<const T*>(nullptr)))>();
  }
}

template <class T>
struct TagOf {
  using type = decltype(T().tag());
};
template <class T>
requires std::is_enum_v<T>
struct TagOf<T> {
  using type = T;
};

}  // namespace detail

// A property's value as a declaration holds it: one of the Common forms, or a value of T, which may
// be a keyword enum or a Variant. In memory the variants of T follow the common ones directly.
//
//   LengthType width = Length(as<Length::Px>, 3.0f);    // from the plain value
//   LengthType height = Common::Inherit;
//   LengthType left = LengthType::var("calc(var(--a) + 1px)");
template <class T>
class Declared : public decltype(detail::declared_storage<T>())::type {
 public:
  using Base = typename decltype(detail::declared_storage<T>())::type;
  using Value = T;
  using ValueTag = typename detail::TagOf<T>::type;

  Declared() = default;
  Declared(Common common) : Base(uint32_t(common)) {}
  Declared(T value) {
    if constexpr (std::is_enum_v<T>) {
      this->tag_ = kCommonCount + uint32_t(value);
    } else {
      this->tag_ = kCommonCount + uint32_t(value.tag_);
      std::memcpy(this->storage_, value.storage_, sizeof(value.storage_));
      value.clear();
    }
  }
  Declared(ValueTag tag) requires(!std::is_enum_v<T>) : Declared(T(tag)) {}

  static Declared var(StrRef text) {
    Declared result;
    static_cast<Base&>(result) = Base(as<uint32_t(Common::Var)>, std::move(text));
    return result;
  }
  static Declared var_in_shorthand(StrRef name, StrRef text) {
    Declared result;
    static_cast<Base&>(result) =
        Base(as<uint32_t(Common::VarInShorthand)>, std::move(name), std::move(text));
    return result;
  }

  bool has_value() const { return this->tag_ >= kCommonCount; }
  bool is(Common common) const { return this->tag_ == uint32_t(common); }
  bool is(ValueTag tag) const { return this->tag_ == kCommonCount + uint32_t(tag); }
  // Only with has_value().
  ValueTag value_tag() const { return ValueTag(this->tag_ - kCommonCount); }

  // get<Length::Px>(), get<Common::Var>()
  template <auto kTag>
  auto& get() {
    return Base::template get<position(kTag)>();
  }
  template <auto kTag>
  const auto& get() const {
    return Base::template get<position(kTag)>();
  }

  // The plain value; nothing for the common forms.
  std::optional<T> to_inner_without_global() const {
    if (!has_value()) return std::nullopt;
    if constexpr (std::is_enum_v<T>) {
      return value_tag();
    } else {
      Declared copy = *this;
      T value;
      value.tag_ = value_tag();
      std::memcpy(value.storage_, copy.storage_, sizeof(value.storage_));
      copy.clear();
      return value;
    }
  }

  // The computed value under a parent's; nothing where the element keeps the value that it has.
  std::optional<T> to_inner(const T* parent, T initial, bool inherited) const {
    switch (Common(this->tag_)) {
      case Common::Invalid:
      case Common::Var:
      case Common::VarInShorthand:
        return std::nullopt;
      case Common::Initial:
        return initial;
      case Common::Unset:
        if (!inherited) return initial;
        [[fallthrough]];
      case Common::Inherit:
        return parent ? *parent : std::move(initial);
    }
    return to_inner_without_global();
  }

 private:
  static constexpr uint32_t position(Common common) { return uint32_t(common); }
  static constexpr uint32_t position(ValueTag tag) { return kCommonCount + uint32_t(tag); }
};

// --- Comparing ---

// Floats compare by value, texts by their bytes.
template <class T>
bool equal(const T& a, const T& b);

namespace detail {

template <class Tag, class... Payloads>
bool equal_variants(const Variant<Tag, Payloads...>& a, const Variant<Tag, Payloads...>& b) {
  return a.tag() == b.tag() &&
         a.visit([&](auto index) { return equal(a.payload(index), b.payload(index)); });
}

}  // namespace detail

template <class T>
bool equal(const T& a, const T& b) {
  if constexpr (std::is_same_v<T, Unit>) {
    return true;
  } else if constexpr (requires { detail::equal_variants(a, b); }) {
    return detail::equal_variants(a, b);
  } else if constexpr (requires { a.begin(); }) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](const auto& x, const auto& y) { return equal(x, y); });
  } else if constexpr (requires { *a; }) {
    return bool(a) == bool(b) && (!a || equal(*a, *b));
  } else if constexpr (requires { a == b; }) {
    return a == b;
  } else {
    return [&]<size_t... kIndices>(std::index_sequence<kIndices...>) {
      const auto left = fields_of(a);
      const auto right = fields_of(b);
      return (equal(std::get<kIndices>(left), std::get<kIndices>(right)) && ...);
    }
    (std::make_index_sequence<field_count<T>>());
  }
}

template <class T>
requires requires(const T& value) { detail::equal_variants(value, value); }
bool operator==(const T& a, const T& b) { return equal(a, b); }

}  // namespace bo
