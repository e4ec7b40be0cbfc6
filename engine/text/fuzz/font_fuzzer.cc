// Opens a font, and measures and draws words with it. Packed fonts hardly survive a changed byte;
// in the unpacked one of the starting inputs the tables behind the table of contents are reached as
// well.
#include "engine/raster/raster.h"
#include "engine/text/paragraph_builder.h"

// The font library keeps what it has found out until the process ends, and the one that shapes text
// loses tables of some damaged fonts.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libfontconfig\nleak:libharfbuzz\n";
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto fonts = std::make_shared<engine::FontCollection>();
  if (!fonts->AddFont({data, size}, "Mine")) return 0;
  engine::ParagraphStyle style;
  style.text.font.families = {"Mine"};
  engine::ParagraphBuilder builder(style, fonts);
  builder.AddText(u"a b");
  const auto paragraph = builder.Build();
  paragraph->Layout(20);
  engine::DisplayListBuilder canvas({0, 0, 40, 40});
  paragraph->Paint(canvas, {});
  engine::DrawToBitmap(*canvas.Build(), 40, 40);
  return 0;
}
