/*
 * Feeds arbitrary bytes to DescribeDeviceInfo and ignores the text it returns.
 */
#include <cstddef>
#include <cstdint>

#include "relay/device_info.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  relay::DescribeDeviceInfo({reinterpret_cast<const char*>(data), size});
  return 0;
}
