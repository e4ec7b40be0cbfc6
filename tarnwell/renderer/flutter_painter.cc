#include "tarnwell/renderer/flutter_painter.h"

#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/external_data.h"
#include "tarnwell/renderer/flutter_engine.h"

namespace tarnwell {

FlutterPainter::FlutterPainter() = default;
FlutterPainter::~FlutterPainter() = default;
FlutterPainter::FlutterPainter(FlutterPainter&&) noexcept = default;
FlutterPainter& FlutterPainter::operator=(FlutterPainter&&) noexcept = default;

Dart_Handle FlutterPainter::ToDart() {
  if (!object_) {
    const std::span bytes(reinterpret_cast<const uint8_t*>(words_->data()), sizeof(Words));
    const Dart_Handle data = NewExternalData(kDartByteData, bytes, words_);
    if (Dart_IsError_DL(data)) {
      TARNWELL_LOG(kError) << "Failed to create external typed data: " << Dart_GetError_DL(data);
      return Dart_Null_DL();
    }
    object_ = std::make_unique<KeptObject>(data);
  }
  return object_->Get();
}

}  // namespace tarnwell
