#pragma once

#include "engine/vm/include/vm_api.h"

namespace framework {

// Every native leaves handles behind; those that are made in here end with the scope.
class HandleScope {
 public:
  HandleScope() { Dart_EnterScope(); }
  ~HandleScope() { Dart_ExitScope(); }
  HandleScope(const HandleScope&) = delete;
  HandleScope& operator=(const HandleScope&) = delete;
};

}  // namespace framework
