// The texts that programs see of their values, as opposed to what messages say of them (ToText).
#pragma once

#include <string>

#include "engine/vm/object.h"

namespace vm {

// What "toString" gives, in units of a String. Objects of the program say it themselves, also those
// in a collection or record.
std::u16string ToStringOf(Value value);

}  // namespace vm
