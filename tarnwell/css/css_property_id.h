#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace tarnwell {

// The CSS properties that the renderer knows. The numbers are known to scripts and to the
// framework. All but the last, which stands for every custom property, have a name in stylesheets.
enum class CSSPropertyID : uint8_t {
  kInvalid = 0,
#define LONGHAND(name, ...) k##name,
#define SHORTHAND(name, ...) k##name,
#define PARSED_AS(name, ...) k##name,
#define UNAPPLIED(name) k##name,
#include "tarnwell/css/css_properties.inc"
};
inline constexpr size_t kLastCSSPropertyID = static_cast<size_t>(CSSPropertyID::kVariable);
static_assert(kLastCSSPropertyID == 125,
              "Scripts and the framework know these numbers: a new row goes to the end of "
              "css_properties.inc, before Variable, and only the last number changes here");

// "kBorderLeftWidth", for log lines; empty beyond the last id.
constexpr std::string_view EnumeratorName(CSSPropertyID id) {
  constexpr std::string_view kNames[] = {
      "kInvalid",
#define LONGHAND(name, ...) "k" #name,
#define SHORTHAND(name, ...) "k" #name,
#define PARSED_AS(name, ...) "k" #name,
#define UNAPPLIED(name) "k" #name,
#include "tarnwell/css/css_properties.inc"
  };
  return static_cast<size_t>(id) <= kLastCSSPropertyID ? kNames[static_cast<size_t>(id)] : "";
}

// A set of properties in two machine words.
class PropertySet {
 public:
  constexpr PropertySet() = default;
  constexpr PropertySet(std::initializer_list<CSSPropertyID> ids) {
    for (CSSPropertyID id : ids) Add(id);
  }

  constexpr void Add(CSSPropertyID id) { words_[Word(id)] |= Bit(id); }
  constexpr void Remove(CSSPropertyID id) { words_[Word(id)] &= ~Bit(id); }
  constexpr bool Has(CSSPropertyID id) const { return words_[Word(id)] & Bit(id); }
  constexpr bool HasAny(const PropertySet& other) const { return !(*this & other).IsEmpty(); }
  constexpr bool IsEmpty() const { return !(words_[0] | words_[1]); }

  constexpr PropertySet& operator|=(const PropertySet& other) {
    words_[0] |= other.words_[0];
    words_[1] |= other.words_[1];
    return *this;
  }
  constexpr PropertySet& operator&=(const PropertySet& other) {
    words_[0] &= other.words_[0];
    words_[1] &= other.words_[1];
    return *this;
  }
  constexpr PropertySet operator|(PropertySet other) const { return other |= *this; }
  constexpr PropertySet operator&(PropertySet other) const { return other &= *this; }
  constexpr PropertySet Without(const PropertySet& other) const {
    PropertySet result;
    for (int word : {0, 1}) result.words_[word] = words_[word] & ~other.words_[word];
    return result;
  }
  constexpr bool operator==(const PropertySet&) const = default;

  // In the order in which properties are applied, to styles as to widgets: from 63 down to 0, then
  // from 127 down to 64.
  template <typename Function>
  constexpr void ForEach(Function&& function) const {
    for (int word : {0, 1}) {
      for (uint64_t rest = words_[word]; rest != 0;) {
        const int bit = 63 - std::countl_zero(rest);
        rest &= ~(uint64_t{1} << bit);
        function(static_cast<CSSPropertyID>(64 * word + bit));
      }
    }
  }

 private:
  static constexpr size_t Word(CSSPropertyID id) { return static_cast<size_t>(id) / 64 & 1; }
  static constexpr uint64_t Bit(CSSPropertyID id) {
    return uint64_t{1} << static_cast<size_t>(id) % 64;
  }

  static_assert(kLastCSSPropertyID < 128, "More properties need a third word");
  uint64_t words_[2] = {};
};

// What a row of the table can say of a longhand beside its value.
namespace property_flags {
enum Flag : uint8_t {
  kInherited = 1 << 1,
  kAnimatable = 1 << 2,        // Takes part in transitions.
  kNotInStylesheets = 1 << 3,  // Declarations of it are reported as unsupported.
  kUnmarked = 1 << 4,          // A change concerns no widget, so that styles don't mark it.
};
}

constexpr PropertySet PropertiesWith(property_flags::Flag flag) {
  using namespace property_flags;
  PropertySet properties;
#define LONGHAND(name, group, field, codec, flags) \
  if ((flags)&flag) properties.Add(CSSPropertyID::k##name);
#include "tarnwell/css/css_properties.inc"
  return properties;
}
inline constexpr PropertySet kInheritedProperties = PropertiesWith(property_flags::kInherited);
inline constexpr PropertySet kAnimatableProperties = PropertiesWith(property_flags::kAnimatable);
inline constexpr PropertySet kUnmarkedProperties = PropertiesWith(property_flags::kUnmarked);

}  // namespace tarnwell
