#pragma once

// Property is the typed value of one declaration: a tag that names the property, and the declared
// value of that property. Sheets hold arrays of it, which the renderer reads in place.
//
//   Property width(as<Property::Width>, Length(as<Length::Px>, 3.0f));
//   Property color(Property::Color, Common::Inherit);   // the common forms need no type
//   if (width.is(Property::Width)) use(width.get<Property::Width>());   // a LengthType
//
// What the engine knows about a property stands in its row of css/values/properties.inc.

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

#include "css/base/variant.h"
#include "css/values/values.h"

namespace bo {

struct StoredReader;
struct StoredWriter;
enum class ReadStatus : uint8_t;

struct PropertyTags {
  enum Tag : uint32_t {
    Unknown,
#define PROPERTY(name, ...) name,
#include "css/values/properties.inc"
  };
};
using PropertyTag = PropertyTags::Tag;

struct PropertyInfo {
  std::string_view name;
  uint8_t stored_id;
  bool inherited;
};

// Indexed by tag.
inline constexpr auto kProperties = [] {
  constexpr bool no = false, yes = true;
  return std::to_array<PropertyInfo>({
      {"-zt-unknown", 0, no},
#define PROPERTY(name, css_name, value, stored_id, inherited, ...) {css_name, stored_id, inherited},
#include "css/values/properties.inc"
  });
}();
inline constexpr size_t kPropertyCount = kProperties.size();

constexpr const PropertyInfo& info_of(PropertyTag tag) { return kProperties[size_t(tag)]; }

// The property with this stored id; Unknown when this build has none.
PropertyTag property_with_stored_id(uint32_t stored_id);

namespace detail {
template <PropertyTag>
struct ValueOfProperty;
#define PROPERTY(name, css_name, value, ...)   \
  template <>                                  \
  struct ValueOfProperty<PropertyTags::name> { \
    using type = value;                        \
  };
#include "css/values/properties.inc"
}  // namespace detail

// The plain value type of a property (Length) and what its declarations hold (LengthType).
template <PropertyTag kTag>
using ValueOf = typename detail::ValueOfProperty<kTag>::type;
template <PropertyTag kTag>
using DeclaredOf = Declared<ValueOf<kTag>>;

// Sheets are mostly declarations. The few values that are larger than the others (corner radii,
// transform-origin) lie behind a pointer, so that no declaration pays for their size.
inline constexpr size_t kLargestValueInPlace = 56;
template <PropertyTag kTag>
inline constexpr bool is_boxed = sizeof(DeclaredOf<kTag>) > kLargestValueInPlace;

class Property : public PropertyTags {
 public:
  Property() { std::memset(static_cast<void*>(this), 0, sizeof(*this)); }
  template <PropertyTag kTag>
  Property(As<kTag>, DeclaredOf<kTag> value) : Property() {
    tag_ = kTag;
    new (storage_) StoredOf<kTag>(std::move(value));
  }
  // The common forms lie alike in the values of all properties.
  Property(PropertyTag tag, Common common) : Property(tag, DisplayType(common)) {}
  static Property var(PropertyTag tag, StrRef text) {
    return Property(tag, DisplayType::var(std::move(text)));
  }
  static Property var_in_shorthand(PropertyTag tag, StrRef name, StrRef text) {
    return Property(tag, DisplayType::var_in_shorthand(std::move(name), std::move(text)));
  }

  Property(const Property& other);
  Property(Property&& other) noexcept { take(other); }
  Property& operator=(const Property& other) { return *this = Property(other); }
  Property& operator=(Property&& other) noexcept {
    if (this != &other) {
      destroy();
      take(other);
    }
    return *this;
  }
  ~Property() { destroy(); }

  PropertyTag tag() const { return tag_; }
  bool is(PropertyTag tag) const { return tag_ == tag; }
  std::string_view get_property_name() const { return info_of(tag_).name; }

  template <PropertyTag kTag>
  DeclaredOf<kTag>& get() {
    assert(is(kTag));
    auto& stored = *std::launder(reinterpret_cast<StoredOf<kTag>*>(storage_));
    if constexpr (is_boxed<kTag>) {
      return *stored;
    } else {
      return stored;
    }
  }
  template <PropertyTag kTag>
  const DeclaredOf<kTag>& get() const {
    return const_cast<Property*>(this)->get<kTag>();
  }

  // Calls f(as<tag>) with a tag that isn't Unknown as a compile-time constant. Costs compile time
  // for 133 cases: best used once in a source file.
  template <class F>
  static decltype(auto) with_tag(PropertyTag tag, F&& f) {
    assert(tag != Unknown);
    return dispatch<kPropertyCount - 1>(size_t(tag) - 1, [&](auto index) -> decltype(auto) {
      return f(as<PropertyTag(index + 1)>);
    });
  }
  // Calls f(as<tag>, value) for the property in force; not for Unknown, which has no value.
  template <class F>
  decltype(auto) visit(F&& f) const {
    return with_tag(tag_, [&]<PropertyTag kTag>(As<kTag> tag) -> decltype(auto) {
      return f(tag, get<kTag>());
    });
  }

  friend bool operator==(const Property& a, const Property& b);

  // The stored form (css/base/stored.h): a property that this build doesn't know is read as
  // Unknown.
  void write(StoredWriter& out) const;
  ReadStatus read(StoredReader& in);

 private:
  template <PropertyTag kTag>
  using StoredOf = std::conditional_t<is_boxed<kTag>, Box<DeclaredOf<kTag>>, DeclaredOf<kTag>>;

  Property(PropertyTag tag, DisplayType common) : Property() {
    std::memcpy(choose(tag), &common, sizeof(common));
    new (&common) DisplayType();
  }
  // Gives a property that was never filled this tag, and returns its empty value.
  void* choose(PropertyTag tag);
  void take(Property& other) {
    std::memcpy(static_cast<void*>(this), &other, sizeof(*this));
    other.tag_ = Unknown;
  }
  void destroy() {
    if (tag_ != Unknown) destroy_value();
  }
  void destroy_value();

  PropertyTag tag_;
  alignas(8) std::byte storage_[kLargestValueInPlace];
};

static_assert(sizeof(Property) == 64);

}  // namespace bo
