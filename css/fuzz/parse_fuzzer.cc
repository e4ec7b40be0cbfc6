// Any text compiles into a sheet that loads again and is stored as the same bytes.
#include <cstdint>
#include <cstdlib>
#include <string>

#include "css/sheet/exports.h"

namespace {

// Owns a buffer that the library handed out and gives it back with its size, so the size has to
// stay as the library set it. A copy would free the same buffer twice.
struct Bytes {
  uint8_t* data = nullptr;
  uint64_t size = 0;
  ~Bytes() { BOBufferFree(data, size); }
  std::string_view view() const { return {reinterpret_cast<const char*>(data), size}; }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // The copy adds the zero at the end that c_str() promises. The calls below get no length, so
  // they see the input up to its first zero byte.
  std::string text(reinterpret_cast<const char*>(data), size);
  BOStyleSheetResource resource = BOStyleSheetResourceNew();
  bo::Array<bo::Warning>* warnings = nullptr;
  BOStyleSheetResourceAddSource(&resource, "pages/a", text.c_str(), &warnings);
  BOArrayWarningFree(warnings);
  BOStyleSheetResourceAddTagNamePrefix(&resource, "pages/a", "zt-");

  // Stores the sheet, loads the bytes under a second name and stores that one: both results must
  // be equal byte for byte.
  Bytes stored;
  stored.data = BOStyleSheetResourceSerializeBincode(&resource, "pages/a", &stored.size);
  BOStyleSheetResourceAddBincode(&resource, "b", stored.data, stored.size, nullptr, nullptr,
                                 &warnings);
  // This is the list of the second load, the first one being freed above. A stored sheet has to
  // load without a warning.
  if (warnings->size() != 0) abort();
  BOArrayWarningFree(warnings);
  Bytes again;
  again.data = BOStyleSheetResourceSerializeBincode(&resource, "b", &again.size);
  if (again.view() != stored.view()) abort();
  Bytes json;
  json.data = BOStyleSheetResourceSerializeJson(&resource, "b", &json.size);
  BOStyleSheetResourceFree(&resource);

  BOInlineStyleFree(BOParseInlineStyle(text.c_str(), nullptr));
  // Every variable holds the text itself.
  auto get = [](void* user, const char*) { return static_cast<const char*>(user); };
  BOStrFree(
      BOSubstituteVariable(text.c_str(), text.data(), get, [](void*, const char*, const char*) {}));
  return 0;
}
