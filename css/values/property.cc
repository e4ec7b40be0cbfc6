/*
 * Holds the operations of Property that must find the value's type from a tag known only at run
 * time: copying, creating, destroying, comparing, and writing or reading the stored form. Stored
 * data names a property by its stored id, since tags shift with the rows of the table;
 * kTagOfStoredId leads back from id to tag.
 */
#include "css/values/property.h"

#include "css/base/stored.h"

namespace bo {

namespace {

// Evaluated by the compiler, so reaching the throw, or an id above 250, stops the build.
constexpr auto kTagOfStoredId = [] {
  std::array<PropertyTag, 251> tags{};
  for (size_t tag = 1; tag < kPropertyCount; ++tag) {
    PropertyTag& slot = tags[kProperties[tag].stored_id];
    if (slot != Property::Unknown) throw "two properties share a stored id";
    slot = PropertyTag(tag);
  }
  return tags;
}();

}  // namespace

PropertyTag property_with_stored_id(uint32_t stored_id) {
  return stored_id < kTagOfStoredId.size() ? kTagOfStoredId[stored_id] : Property::Unknown;
}

Property::Property(const Property& other) : Property() {
  // visit() doesn't accept Unknown; the blank made by Property() is already the copy.
  if (other.is(Unknown)) return;
  tag_ = other.tag_;
  other.visit(
      [&]<PropertyTag kTag>(As<kTag>, const auto& value) { new (storage_) StoredOf<kTag>(value); });
}

void* Property::choose(PropertyTag tag) {
  tag_ = tag;
  return with_tag(tag, [&]<PropertyTag kTag>(As<kTag>) -> void* {
    // Only a boxed value needs constructing. Others keep the zero bytes from Property() as their
    // empty form.
    if constexpr (is_boxed<kTag>) new (storage_) StoredOf<kTag>(DeclaredOf<kTag>());
    return &get<kTag>();
  });
}

void Property::destroy_value() {
  with_tag(tag_, [&]<PropertyTag kTag>(As<kTag>) {
    std::destroy_at(reinterpret_cast<StoredOf<kTag>*>(storage_));
  });
}

void Property::write(StoredWriter& out) const {
  out.varint(info_of(tag_).stored_id);
  out.segment([&] {
    // Unknown is written as id 0 with an empty segment.
    if (!is(Unknown)) visit([&](auto, const auto& value) { write_stored(out, value); });
  });
}

ReadStatus Property::read(StoredReader& in) {
  uint32_t stored_id;
  if (const ReadStatus status = in.varint(stored_id); status != ReadStatus::Ok) return status;
  const PropertyTag tag = property_with_stored_id(stored_id);
  return in.segment([&] {
    if (tag == Unknown) return ReadStatus::Ok;
    // Doesn't destroy an earlier value, so read() needs a blank property.
    choose(tag);
    return visit(
        [&]<PropertyTag kTag>(As<kTag>, const auto&) { return read_stored(in, get<kTag>()); });
  });
}

bool operator==(const Property& a, const Property& b) {
  // Must come first: b.get() below uses the type that belongs to a's tag.
  if (a.tag() != b.tag()) return false;
  return a.is(Property::Unknown) || a.visit([&]<PropertyTag kTag>(As<kTag>, const auto& value) {
    return equal(value, b.get<kTag>());
  });
}

}  // namespace bo
