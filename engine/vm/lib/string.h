// Strings of the heap and the UTF-8 of everything around it.
#pragma once

#include <string>
#include <string_view>

#include "engine/vm/heap.h"

namespace vm {

// Half a surrogate pair counts as a character here and in NewString.
bool IsWellFormedUtf8(std::string_view text);

// Malformed bytes become U+FFFD.
String& NewString(Heap& heap, std::string_view utf8);
std::u16string UnitsOf(std::string_view utf8);
// Takes them as they are, half surrogate pairs too.
String& NewString(Heap& heap, std::u16string_view units);

std::u16string UnitsOf(String& string);
std::string_view MemoryOf(String& string);  // equal strings are equally wide
bool AreEqual(String& a, String& b);

// Always well-formed: half a surrogate pair becomes U+FFFD.
std::string ToUtf8(std::u16string_view units);
std::string ToUtf8(String& string);

}  // namespace vm
