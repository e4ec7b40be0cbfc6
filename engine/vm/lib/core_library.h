// What every program finds in "dart:core": core_members.inc lists it.
#pragma once

#include <cstdint>

#include "engine/vm/isolate.h"

namespace vm {

// Gives the predefined classes and the library's own class their members.
void BuildCoreLibrary(IsolateGroup& group, Class& top_level);

// The operator == of "Object": own classes compare by identity.
bool AreEqualObjects(Value a, Value b);

// The operators of "int" where C++ has other rules, or none: they throw, or wrap.
int64_t Quotient(int64_t number, int64_t by);
int64_t Modulo(int64_t number, int64_t by);  // never negative
int64_t ShiftedLeft(int64_t number, int64_t by);
int64_t ShiftedRight(int64_t number, int64_t by);

}  // namespace vm
