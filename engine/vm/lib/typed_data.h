// Typed data: numbers of one size, in the heap or outside.
#pragma once

#include <cstdint>
#include <span>

#include "engine/vm/heap.h"

namespace vm {

constexpr int64_t ElementSize(Dart_TypedDataType type) {
  // In bytes and in the order of Dart_TypedDataType; the assertion checks how many there are, not
  // their order.
  constexpr int64_t kSizes[] = {1, 1, 1, 2, 2, 4, 4, 8, 8, 4, 8, 1, 16, 16, 16};
  static_assert(std::size(kSizes) == kDartTypedDataTypes);
  return kSizes[type];
}

// Needs the typed data classes in VM_CLASSES to keep the order of the enum; TypedData::type() goes
// the same way back.
constexpr uint32_t ClassIdOf(Dart_TypedDataType type) {
  return uint32_t{kByteDataClass} + static_cast<uint32_t>(type);
}

inline std::span<uint8_t> BytesIn(TypedData& typed_data) {
  // The length counts elements: three of an Int32List are 12 bytes.
  return {typed_data.data, static_cast<size_t>(typed_data.length * ElementSize(typed_data.type()))};
}

inline TypedData& NewExternalTypedData(Heap& heap, Dart_TypedDataType type, void* data,
                                       int64_t length) {
  // Asks for no room behind the object: `data` isn't copied and has to stay valid as long as the
  // elements are used.
  TypedData& typed_data = heap.New<TypedData>(ClassIdOf(type), 0);
  typed_data.length = length;
  typed_data.data = static_cast<uint8_t*>(data);
  return typed_data;
}

// Zeros, in the heap.
inline TypedData& NewTypedDataOfLength(Heap& heap, Dart_TypedDataType type, int64_t length) {
  TypedData& typed_data = heap.New<TypedData>(ClassIdOf(type), length * ElementSize(type));
  typed_data.length = length;
  // The elements start right behind the object. It never moves, so the pointer stays right.
  typed_data.data = reinterpret_cast<uint8_t*>(&typed_data + 1);
  return typed_data;
}

}  // namespace vm
