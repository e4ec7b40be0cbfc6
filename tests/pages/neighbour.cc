// Another add-on in the host's process. It has brought a library that the renderer links with, too:
// a copy of its own, which it relies on.
#include <node_api.h>

extern "C" [[gnu::visibility("default")]] int cairo_version() { return 7; }

NAPI_MODULE_INIT() {
  napi_value version;
  napi_create_int32(env, cairo_version(), &version);
  napi_set_named_property(env, exports, "version", version);
  return exports;
}
