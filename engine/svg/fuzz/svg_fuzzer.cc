#include "engine/svg/svg_document.h"

// The font library keeps what it has found out until the process ends.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto document = engine::SvgDocument::Parse({data, size});
  if (!document) return 0;
  if (const auto view_box = document->view_box_size()) document->set_container_size(*view_box);
  std::string error;
  document->Draw(64, 64, 64 / document->size().width, 64 / document->size().height, error);
  return 0;
}
