// A program that draws with every native, for ui_test.
#include "engine/ui/include/ui_library.h"

namespace {

vm::Value DrawFrame(const vm::Arguments&) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {0, 0, 100, 100});
  ui::Canvas_drawRect(canvas, {10, 10, 30, 30}, {.color = 0xFFFF0000});
  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture.value();
}

}  // namespace

void DescribeProgram(vm::ProgramImage& b) {
  b.Library("package:app/main.dart")
      .Function("draw", b.Returns(b.Any()).Takes({b.Any()}), DrawFrame);
  ui::DeclareUiLibrary(b, {.draw_frame = DrawFrame});
}
