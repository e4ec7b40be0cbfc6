#pragma once

#include <memory>
#include <span>

#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/renderer/dart_api_dl.h"

namespace tarnwell {

// An object of the framework over these bytes, without a copy; it shares their owner. An error
// handle on failure. Inside an isolate.
Dart_Handle NewExternalData(Dart_TypedDataType type, std::span<const uint8_t> bytes,
                            std::shared_ptr<const void> owner);

// Null for no buffer; an empty one gives an empty list.
Dart_Handle NewExternalBytes(const std::shared_ptr<const BufferWrap>& buffer);

}  // namespace tarnwell
