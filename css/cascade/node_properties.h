// The computed values of one element, one for each property.
//
//   NodeProperties element(&parent);
//   element.merge_property(declaration, &parent, font_size);
//   element.get<Property::Width>()   // a Length
//
// Which declaration wins is decided elsewhere (css/cascade/matching.h).
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "css/values/property.h"

namespace bo {

class NodeProperties;

namespace detail {

// Base classes instead of a tuple: a tuple of this length takes the compiler half a minute.
template <PropertyTag tag>
struct ComputedValue {
  explicit ComputedValue(const NodeProperties* parent);
  ValueOf<tag> value;
};

template <class>
struct ComputedValues;
template <size_t... indices>
struct ComputedValues<std::index_sequence<indices...>>
    : ComputedValue<PropertyTag(indices + 1)>... {
  explicit ComputedValues(const NodeProperties* parent)
      : ComputedValue<PropertyTag(indices + 1)>(parent)... {}
};

}  // namespace detail

class NodeProperties {
 public:
  // Initial values, and those of the parent where a property is inherited.
  explicit NodeProperties(const NodeProperties* parent = nullptr);

  template <PropertyTag tag>
  ValueOf<tag>& get() {
    return static_cast<detail::ComputedValue<tag>&>(values_).value;
  }
  template <PropertyTag tag>
  const ValueOf<tag>& get() const {
    return static_cast<const detail::ComputedValue<tag>&>(values_).value;
  }

  // Sets what a declaration declares, with lengths in "em" turned into pixels. A text that still
  // refers to variables sets nothing. `font_size` is the element's own, in pixels.
  void merge_property(const Property& declaration, const NodeProperties* parent, float font_size);

  // The CSS name and the value's text for every property, in the order of the table.
  std::vector<std::pair<std::string_view, std::string>> to_property_name_value_list() const;

 private:
  detail::ComputedValues<std::make_index_sequence<kPropertyCount - 1>> values_;
};

}  // namespace bo
