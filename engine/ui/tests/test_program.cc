// A program that draws with the natives, for ui_test.
#include <numbers>

#include "engine/ui/include/ui_library.h"

namespace {

ui::New<ui::Path> Triangle() {
  const auto path = ui::Make<ui::Path>();
  ui::Path_Create(path);
  ui::Path_moveTo(path, {50, 5});
  ui::Path_relativeLineTo(path, {20, 30});
  ui::Path_lineTo(path, {30, 35});
  ui::Path_close(path);
  return path;
}

ui::New<ui::Gradient> RedToBlue() {
  const auto gradient = ui::Make<ui::Gradient>();
  ui::Gradient_Create(gradient);
  ui::Gradient_initLinear(gradient, {0, 0}, {100, 0}, {{0xFFFF0000, 0xFF0000FF}, {0.25, 1}}, {});
  return gradient;
}

// Twin of the drawing in natives_test.cc.
vm::Value Draw(const vm::Arguments&) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {0, 0, 100, 100});

  ui::Canvas_drawColor(canvas, 0xFFFFFFFF, engine::DlBlendMode::kSrc);
  ui::Canvas_drawRect(canvas, {0, 0, 100, 10}, {.shader = RedToBlue()});
  ui::Canvas_save(canvas);
  ui::Canvas_clipRRect(canvas, engine::RRect::FromRadius({5, 15, 45, 45}, 10), true);
  ui::Canvas_rotate(canvas, std::numbers::pi / 8);
  ui::Canvas_drawPaint(canvas, {.color = 0xFF00FF00});
  ui::Canvas_drawCircle(canvas, {30, 15}, 8, {.color = 0x80FF0000});
  ui::Canvas_restore(canvas);
  ui::Canvas_drawPath(canvas, Triangle(),
                      {.color = 0xFF000080,
                       .style = engine::DlDrawStyle::kStroke,
                       .stroke_join = engine::DlStrokeJoin::kRound,
                       .stroke_width = 3});
  ui::Canvas_saveLayer(canvas, {50, 50, 100, 100}, {.color = 0x80000000});
  ui::Canvas_drawDRRect(canvas, engine::RRect::FromRadius({50, 50, 90, 90}, 8),
                        engine::RRect::FromRadius({60, 60, 80, 80}, 2), {.color = 0xFF800080});
  ui::Canvas_restoreToCount(canvas, 1);
  ui::Canvas_drawShadow(canvas, Triangle(), 0xFF000000, 4, false);

  const auto builder = ui::Make<ui::ParagraphBuilder>();
  ui::ParagraphBuilder_Create(builder, {.max_lines = 2});
  ui::TextStyle style;
  style.font = {.families = {"Blocks"}, .weight = 6};
  style.font_size = 12;
  style.color = 0xFF804000;
  ui::ParagraphBuilder_pushStyle(builder, style);
  ui::ParagraphBuilder_addText(builder, "Words and more");
  const auto paragraph = ui::Make<ui::Paragraph>();
  ui::ParagraphBuilder_build(builder, paragraph);
  ui::Paragraph_layout(paragraph, 90);
  ui::Paragraph_paint(paragraph, canvas, {5, 50});

  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture.value();
}

// For the benchmark: so many rectangles.
vm::Value DrawMany(const vm::Arguments& arguments) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {0, 0, 1000, 1000});
  const int64_t count = vm::ToInteger(arguments[0]);
  for (int64_t i = 0; i < count; ++i) {
    const double x = i % 1000;
    ui::Canvas_drawRect(canvas, {x, x, x + 10, x + 10}, {.color = 0xFF336699});
  }
  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture.value();
}

// Application, width, and who gets the image.
vm::Value ToImage(const vm::Arguments& arguments) {
  return ui::Picture_toImage(Draw(arguments), vm::ToInteger(arguments[0]),
                             vm::ToInteger(arguments[1]), 100, arguments[2]);
}
// The width of the last image that came; -1: none.
int64_t width_heard = 0;
vm::Value Hear(const vm::Arguments& arguments) {
  width_heard = arguments[0].IsNull() ? -1 : ui::Image_width(arguments[0]);
  return vm::Value();
}
vm::Value WidthHeard(const vm::Arguments&) { return vm::NewInteger(width_heard); }
vm::Value ToImageSync(const vm::Arguments& arguments) {
  const auto image = ui::Make<ui::Image>();
  ui::Picture_toImageSync(Draw(arguments), vm::ToInteger(arguments[0]), 100, 100, image);
  return image.value();
}
vm::Value BytesCount(const vm::Arguments& arguments) {
  return vm::NewInteger(ui::Image_bytesCount(arguments[0]));
}

// Calls that can't work: each is an error that the program can catch.
vm::Value Misuse(const vm::Arguments&) {
  std::string errors;
  const auto attempt = [&errors](auto call) {
    try {
      call();
      errors += "no error\n";
    } catch (const vm::ProgramError& error) {
      const std::string text = error.what();  // the message is its second line
      const size_t start = text.find('\n') + 1;
      errors += text.substr(start, text.find('\n', start) + 1 - start);
    }
  };
  const auto path = Triangle();
  attempt([] { ui::Canvas_save({}); });
  attempt([&] { ui::Canvas_save(path.value()); });
  attempt([&] { ui::Path_Create(path); });
  attempt([] { ui::FragmentProgram_Create(); });
  attempt([] { ui::PlatformConfigurationNativeApi_ScheduleFrame(7); });
  return vm::NewString(errors);
}

}  // namespace

void DescribeProgram(vm::ProgramImage& b) {
  vm::LibraryDeclaration& app = b.Library("package:app/main.dart");
  app.Function("draw", b.Returns(b.Any()), Draw);
  app.Function("drawMany", b.Returns(b.Any()).Takes({b.Int()}), DrawMany);
  app.Function("toImage", b.Returns(b.Any()).Takes({b.Int(), b.Int(), b.Any()}), ToImage);
  app.Function("hear", b.Returns(b.Any()).Takes({b.Any()}), Hear);
  app.Function("widthHeard", b.Returns(b.Int()), WidthHeard);
  app.Function("toImageSync", b.Returns(b.Any()).Takes({b.Int()}), ToImageSync);
  app.Function("bytesCount", b.Returns(b.Int()).Takes({b.Any()}), BytesCount);
  app.Function("misuse", b.Returns(b.String()), Misuse);
  ui::DeclareUiLibrary(b, {});
}
