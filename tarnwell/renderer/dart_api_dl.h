#pragma once

#include "engine/vm/include/vm_api.h"

// How the renderer calls the virtual machine: Dart_NewDouble_DL(0.5), once InitDartAPIDLTarnwell
// has filled the pointers. A name that the machine doesn't serve has none.
namespace tarnwell {

#define DECLARE(name) inline decltype(&::name) name##_DL = nullptr;
VM_API_TABLE(DECLARE)
#undef DECLARE

}  // namespace tarnwell
