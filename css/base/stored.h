#pragma once

// The stored form of every value and record, derived from its declaration:
//
//   number, float, byte   as it is; integers at variable length
//   text                  offset and length in the sheet's text pool
//   struct                a segment with its fields in order
//   Array                 a segment with the count and the items
//   enum, Variant         the tag, then a segment with the payload, its fields side by side
//
// A type may do it itself with write(StoredWriter&) and read(StoredReader&).
//
// A reader copes with what older and newer writers stored: fields it doesn't know are skipped, an
// unknown tag is the first variant, and a list ends where its segment does.

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "css/base/array.h"
#include "css/base/names.h"
#include "css/base/string_store.h"
#include "css/base/variant.h"
#include "serializer/reader.h"
#include "serializer/writer.h"

namespace bo {

// Texts are gathered while their owners are written, so the pool can stand in front of them.
struct StoredWriter : Writer {
  Writer pool;
};

struct StoredReader : Reader {
  using Reader::Reader;
  StrBufferPtr pool;
};

template <class T>
void write_stored(StoredWriter& out, const T& value);
// `value` has to be empty. After a failure it may be filled in part.
template <class T>
ReadStatus read_stored(StoredReader& in, T& value);

// The number of bytes that the stored form takes, without the texts in the pool.
template <class T>
uint64_t serialized_size(const T& value) {
  StoredWriter out;
  write_stored(out, value);
  return out.bytes().size();
}

namespace detail {

template <class T>
struct IsArray : std::false_type {};
template <class T>
struct IsArray<Array<T>> : std::true_type {};
template <class T>
struct IsBox : std::false_type {};
template <class T>
struct IsBox<Box<T>> : std::true_type {};
template <class T>
struct IsFloats : std::false_type {};
template <size_t kCount>
struct IsFloats<std::array<float, kCount>> : std::true_type {};
template <class T>
struct IsDeclared : std::false_type {};
template <class T>
struct IsDeclared<Declared<T>> : std::true_type {};

template <class Tag, class... Payloads>
Variant<Tag, Payloads...>& as_variant(Variant<Tag, Payloads...>& value) {
  return value;
}
template <class T>
concept IsVariant = requires(T& value) {
  as_variant(value);
};

// --- Tags ---

// The values of a property leave room behind the common forms.
inline constexpr uint32_t kFirstOwnStoredTag = 64;

template <class T>
constexpr uint32_t stored_tag(uint32_t position) {
  if constexpr (IsDeclared<T>::value) {
    return position < kCommonCount ? position : position - kCommonCount + kFirstOwnStoredTag;
  } else {
    return position + first_stored_tag<T>;
  }
}

template <class T>
constexpr uint32_t position_of_stored_tag(uint32_t tag, size_t count) {
  uint32_t position = tag - first_stored_tag<T>;
  if constexpr (IsDeclared<T>::value) {
    if (tag >= kCommonCount) position = tag - kFirstOwnStoredTag + kCommonCount;
    if (tag >= kCommonCount && tag < kFirstOwnStoredTag) return 0;
  }
  return position < count ? position : 0;
}

// --- Messages ---

inline ReadStatus missing_element(Reader& in, size_t index, std::string expected, size_t count) {
  return in.fail({Error::Kind::Custom, "invalid length " + std::to_string(index) + ", expected " +
                                           expected + " with " + std::to_string(count) +
                                           (count == 1 ? " element" : " elements")});
}

template <class T>
std::string name_of_type() {
  if constexpr (IsDeclared<T>::value) {
    return std::string(type_name<typename T::Value>) + "Type";
  } else {
    return std::string(type_name<T>);
  }
}

template <class T>
std::string name_of_variant(size_t position) {
  if constexpr (IsDeclared<T>::value) {
    if (position < kCommonCount) return std::string(enumerator_names<Common>[position]);
    return std::string(enumerator_names<typename T::ValueTag>[position - kCommonCount]);
  } else {
    return std::string(enumerator_names<decltype(T().tag())>[position]);
  }
}

// --- Fields ---

template <class T>
void write_fields(StoredWriter& out, const T& record) {
  std::apply([&](const auto&... fields) { (write_stored(out, fields), ...); }, fields_of(record));
}

// describe() names the struct in the message about a field that is missing.
template <class T, class F>
ReadStatus read_fields(StoredReader& in, T& record, F&& describe) {
  size_t index = 0;
  ReadStatus status = ReadStatus::Ok;
  std::apply(
      [&](auto&... fields) {
        const auto read = [&](auto& field) {
          status = read_stored(in, field);
          if (status == ReadStatus::Ended) {
            status = missing_element(in, index, describe(), field_count<T>);
          }
          ++index;
          return status == ReadStatus::Ok;
        };
        (void)(read(fields) && ...);
      },
      fields_of(record));
  return status;
}

// --- Variants ---

template <class Payload>
void write_payload(StoredWriter& out, const Payload& payload) {
  if constexpr (std::is_aggregate_v<Payload> && !IsFloats<Payload>::value) {
    if constexpr (is_record_in_variant<Payload>) {
      write_stored(out, payload);
    } else {
      write_fields(out, payload);
    }
  } else {
    write_stored(out, payload);
  }
}

template <class T, class Payload>
ReadStatus read_payload(StoredReader& in, Payload& payload, size_t position) {
  if constexpr (std::is_empty_v<Payload>) {
    return ReadStatus::Ok;
  } else if constexpr (std::is_aggregate_v<Payload> && !IsFloats<Payload>::value &&
                       !is_record_in_variant<Payload>) {
    return read_fields(in, payload, [&] {
      return "tuple variant " + name_of_type<T>() + "::" + name_of_variant<T>(position);
    });
  } else {
    return read_stored(in, payload);
  }
}

template <class T, class Tag, class... Payloads>
ReadStatus read_variant(StoredReader& in, Variant<Tag, Payloads...>& value) {
  uint32_t tag;
  if (const ReadStatus status = in.varint(tag); status != ReadStatus::Ok) return status;
  const uint32_t position = position_of_stored_tag<T>(tag, sizeof...(Payloads));
  value.choose(Tag(position));
  return in.segment([&] {
    return value.visit(
        [&](auto index) { return read_payload<T>(in, value.payload(index), index); });
  });
}

// --- Arrays ---

template <class Item>
ReadStatus read_items(StoredReader& in, Array<Item>& items) {
  uint64_t count;
  if (const ReadStatus status = in.varint(count); status != ReadStatus::Ok) {
    return status == ReadStatus::Ended ? missing_element(in, 0, "struct Array", 1) : status;
  }
  // A count is only believed as far as items were there already and bytes are left for more:
  // damaged bytes can't claim much memory.
  constexpr uint64_t kFirstSize = 64;
  constexpr uint64_t kGrowth = 16;
  size_t filled = 0;
  for (; filled < count; ++filled) {
    if (filled == items.size()) {
      items.resize(
          std::min({count, std::max(kFirstSize, kGrowth * filled), filled + in.remaining() + 1}));
    }
    const ReadStatus status = read_stored(in, items[filled]);
    if (status == ReadStatus::Failed) return status;
    if (status == ReadStatus::Ended) break;
  }
  items.resize(filled);
  return ReadStatus::Ok;
}

}  // namespace detail

template <class T>
void write_stored(StoredWriter& out, const T& value) {
  if constexpr (requires { value.write(out); }) {
    value.write(out);
  } else if constexpr (std::is_same_v<T, uint8_t>) {
    out.byte(value);
  } else if constexpr (std::is_same_v<T, int32_t>) {
    out.signed_varint(value);
  } else if constexpr (std::is_integral_v<T>) {
    out.varint(value);
  } else if constexpr (std::is_same_v<T, float>) {
    out.f32(value);
  } else if constexpr (std::is_enum_v<T>) {
    out.varint(detail::stored_tag<T>(uint32_t(value)));
    out.byte(0);
  } else if constexpr (std::is_same_v<T, StrRef>) {
    out.varint(out.pool.bytes().size());
    out.varint(value.text().size());
    out.pool.raw(value.text());
  } else if constexpr (detail::IsBox<T>::value) {
    write_stored(out, *value);
  } else if constexpr (detail::IsFloats<T>::value) {
    for (const float number : value) out.f32(number);
  } else if constexpr (detail::IsArray<T>::value) {
    out.segment([&] {
      out.varint(value.size());
      for (const auto& item : value) write_stored(out, item);
    });
  } else if constexpr (detail::IsVariant<T>) {
    out.varint(detail::stored_tag<T>(uint32_t(value.tag())));
    value.visit([&](auto index) {
      const auto& payload = value.payload(index);
      // Most variants hold nothing or a float: their size needs no second look.
      if constexpr (std::is_empty_v<std::remove_cvref_t<decltype(payload)>>) {
        out.byte(0);
      } else if constexpr (std::is_same_v<decltype(payload), const float&>) {
        out.byte(sizeof(float));
        out.f32(payload);
      } else {
        out.segment([&] { detail::write_payload(out, payload); });
      }
    });
  } else {
    out.segment([&] { detail::write_fields(out, value); });
  }
}

template <class T>
ReadStatus read_stored(StoredReader& in, T& value) {
  if constexpr (requires { value.read(in); }) {
    return value.read(in);
  } else if constexpr (std::is_same_v<T, uint8_t>) {
    return in.byte(value);
  } else if constexpr (std::is_same_v<T, int32_t>) {
    return in.signed_varint(value);
  } else if constexpr (std::is_integral_v<T>) {
    return in.varint(value);
  } else if constexpr (std::is_same_v<T, float>) {
    return in.f32(value);
  } else if constexpr (std::is_enum_v<T>) {
    uint32_t tag;
    if (const ReadStatus status = in.varint(tag); status != ReadStatus::Ok) return status;
    value = T(detail::position_of_stored_tag<T>(tag, enumerator_count<T>));
    return in.segment([] { return ReadStatus::Ok; });
  } else if constexpr (std::is_same_v<T, StrRef>) {
    uint64_t offset, length;
    if (const ReadStatus status = in.varint(offset); status != ReadStatus::Ok) return status;
    const ReadStatus status = in.varint(length);
    if (status == ReadStatus::Ended) return detail::missing_element(in, 1, "a tuple", 2);
    if (status == ReadStatus::Ok) value = StrRef(in.pool, offset, length);
    return status;
  } else if constexpr (detail::IsBox<T>::value) {
    return read_stored(in, value.emplace());
  } else if constexpr (detail::IsFloats<T>::value) {
    for (size_t i = 0; i < value.size(); ++i) {
      const ReadStatus status = in.f32(value[i]);
      if (status == ReadStatus::Ended) {
        return detail::missing_element(in, i, "an array", value.size());
      }
    }
    return ReadStatus::Ok;
  } else if constexpr (detail::IsArray<T>::value) {
    return in.segment([&] { return detail::read_items(in, value); });
  } else if constexpr (detail::IsVariant<T>) {
    return detail::read_variant<T>(in, value);
  } else {
    return in.segment([&] {
      return detail::read_fields(in, value, [] { return "struct " + detail::name_of_type<T>(); });
    });
  }
}

}  // namespace bo
