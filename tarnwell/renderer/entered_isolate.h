#pragma once

#include "tarnwell/renderer/dart_api_dl.h"

namespace tarnwell {

// Enters an isolate, a scope in it and the framework's code, and goes back to where the thread was.
// Inside, slots may be called. UI thread.
class EnteredIsolate {
 public:
  explicit EnteredIsolate(Dart_Isolate isolate) : previous_(Dart_CurrentIsolate_DL()) {
    if (previous_ != isolate) Switch(isolate);
    Dart_EnterScope_DL();
    generated_ = Dart_EnterGenerated_DL();
  }
  ~EnteredIsolate() {
    Dart_ExitGenerated_DL(generated_);
    if (Dart_CurrentIsolate_DL()) Dart_ExitScope_DL();
    if (Dart_CurrentIsolate_DL() != previous_) Switch(previous_);
  }
  EnteredIsolate(const EnteredIsolate&) = delete;
  EnteredIsolate& operator=(const EnteredIsolate&) = delete;

 private:
  static void Switch(Dart_Isolate isolate) {
    if (Dart_CurrentIsolate_DL()) Dart_ExitIsolate_DL();
    if (isolate) Dart_EnterIsolate_DL(isolate);
  }

  const Dart_Isolate previous_;
  intptr_t generated_;
};

}  // namespace tarnwell
