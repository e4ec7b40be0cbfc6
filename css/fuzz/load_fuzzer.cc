// Loads arbitrary bytes as a stylesheet and as an import index. What loads must be storable, and
// what was stored must load again and be stored alike.

#include <cstdlib>

#include "css/sheet/sheet_io.h"

namespace {

template <class T>
void check(std::string_view bytes) {
  T value;
  if (bo::load({bytes}, value)) return;
  const bo::OwnedBytes stored = bo::store(value);
  T again;
  if (bo::load({stored.view()}, again) || bo::store(again).view() != stored.view()) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  check<bo::StyleSheet>(bytes);
  check<bo::Array<bo::ImportIndexEntry>>(bytes);
  return 0;
}
