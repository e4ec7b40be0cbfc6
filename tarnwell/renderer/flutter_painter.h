#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "engine/vm/include/vm_api.h"

namespace tarnwell {

class KeptObject;

// How to paint, as the UI engine's drawing calls take it: 14 words in the order of
// engine::PaintWords. A change shows in the next call, for the words themselves are shared. UI
// thread.
class FlutterPainter {
 public:
  using Words = std::array<uint32_t, 14>;

  FlutterPainter();
  ~FlutterPainter();
  FlutterPainter(FlutterPainter&&) noexcept;
  FlutterPainter& operator=(FlutterPainter&&) noexcept;

  Words& words() { return *words_; }

  // Inside the isolate: always the same object. Dart null on failure.
  Dart_Handle ToDart();

 private:
  std::shared_ptr<Words> words_ = std::make_shared<Words>();  // The framework's object shares them.
  std::unique_ptr<KeptObject> object_;
};

}  // namespace tarnwell
