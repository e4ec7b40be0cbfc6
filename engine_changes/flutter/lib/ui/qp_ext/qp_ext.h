#pragma once

#include <functional>
#include <memory>

#include "engine/ui/ui_dart_state.h"

namespace engine {

// Brings callbacks to the UI thread as long as the isolate lives. Each state has one.
class QPExt {
 public:
  explicit QPExt(UIDartState* state) : state_(state->shared_from_this()) {}

  static std::weak_ptr<QPExt> GetCurrent(UIDartState* state);

  // Any thread. At once when it already is the right one.
  void PostTaskOnUIRunner(std::function<void()> callback) const;

 private:
  const std::weak_ptr<UIDartState> state_;
};

}  // namespace engine
