#include "tarnwell/renderer/external_data.h"

#include <utility>

namespace tarnwell {

Dart_Handle NewExternalData(Dart_TypedDataType type, std::span<const uint8_t> bytes,
                            std::shared_ptr<const void> owner) {
  static uint8_t nothing;
  // The framework may only read what we lend.
  void* data = bytes.empty() ? &nothing : const_cast<uint8_t*>(bytes.data());
  const auto size = static_cast<intptr_t>(bytes.size());
  const Dart_Handle object = Dart_NewExternalTypedData_DL(type, data, size);
  if (Dart_IsError_DL(object)) return object;
  using Owner = std::shared_ptr<const void>;
  const auto release = [](void*, void* peer) { delete static_cast<Owner*>(peer); };
  Dart_NewFinalizableHandle_DL(object, new Owner(std::move(owner)), size, release);
  return object;
}

Dart_Handle NewExternalBytes(const std::shared_ptr<const BufferWrap>& buffer) {
  return buffer ? NewExternalData(kDartUint8, buffer->bytes(), buffer) : Dart_Null_DL();
}

}  // namespace tarnwell
