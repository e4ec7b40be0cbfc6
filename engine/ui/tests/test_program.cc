// A program that draws with the natives, for ui_test.
#include <cmath>
#include <numbers>

#include "engine/ui/include/ui_library.h"

namespace {

// The corners come out as (50, 5), (70, 35) and (30, 35): the second is given relative to the
// first, and closing adds the edge back to the start.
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
  // The line runs from x = 0 to 100, so the stops 0.25 and 1 keep red up to x = 25 and reach blue
  // at x = 100.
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
  // Clipped before the rotation, so the clip stays upright while the circle's centre (30, 15),
  // turned by 22.5 degrees about the origin, lands near (22, 25) inside it.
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
  // The ring goes into the layer opaque; the alpha of 0x80 applies to the layer as a whole when
  // restoreToCount closes it, before the shadow is drawn.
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
  // Breaks the lines for a width of 90, which painting needs done first; painted from x = 5, the
  // text can reach x = 95.
  ui::Paragraph_layout(paragraph, 90);
  ui::Paragraph_paint(paragraph, canvas, {5, 50});

  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture.value();
}

constexpr int kIntersect = 1;  // how a clip is added

// Filled by KeepImage and read by DrawFields, so the program has to call loadImage, and its frame
// has to arrive, before drawFields.
vm::FieldRef image;
vm::FunctionRef ignore, keep_image;

// Red, with a green square of half its size in the middle, twice as large as its bytes have it.
vm::Value LoadImage(const vm::Arguments&) {
  std::vector<uint8_t> bytes;
  for (int i = 0; i < 16; ++i) {
    // In rows of four, 5 and 6 are the middle of the second row, 9 and 10 that of the third.
    const bool is_middle = i == 5 || i == 6 || i == 9 || i == 10;
    for (const int part : {is_middle ? 0 : 255, is_middle ? 255 : 0, 0, 255}) {
      bytes.push_back(static_cast<uint8_t>(part));
    }
  }
  const auto buffer = ui::Make<ui::ImmutableBuffer>();
  // LoadImage goes straight on to the descriptor instead of waiting for this callback, so one that
  // does nothing is enough.
  ui::ImmutableBuffer_init(buffer, bytes, ignore.Closure());
  const auto descriptor = ui::Make<ui::ImageDescriptor>();
  ui::ImageDescriptor_initRaw(descriptor, buffer, 4, 4, 16, 0);
  const auto codec = ui::Make<ui::Codec>();
  // Width 8 doubles the 4 pixels of a row, so green runs from 2 to 6 in the image, and the source
  // rectangle from 3 to 5 in DrawFields lies inside it.
  ui::ImageDescriptor_instantiateCodec(descriptor, codec, 8, 0);
  ui::Codec_getNextFrame(codec, keep_image.Closure());
  return {};
}
vm::Value KeepImage(const vm::Arguments& arguments) {
  image.SetStatic(arguments[0]);
  return {};
}

// Each call in a field of its own, 20 by 20.
vm::Value DrawFields(const vm::Arguments&) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {0, 0, 100, 100});
  ui::Canvas_drawColor(canvas, 0xFFFFFFFF, engine::DlBlendMode::kSrc);
  const ui::Paint blue{.color = 0xFF0000FF}, line{.color = 0xFF0000FF, .stroke_width = 6};
  const ui::Rect middle{3, 3, 5, 5}, all{0, 0, 20, 20};
  // Moves the origin to the field's corner, so (3, 1) starts at (60, 20), and each drawing can use
  // 0 to 20. The restore also drops whatever transform or clip the drawing set, so that the next
  // field starts clean.
  const auto field = [&](int column, int row, auto draw) {
    ui::Canvas_save(canvas);
    ui::Canvas_translate(canvas, 20 * column, 20 * row);
    draw();
    ui::Canvas_restore(canvas);
  };

  field(0, 0, [&] { ui::Canvas_drawOval(canvas, all, blue); });
  field(1, 0, [&] { ui::Canvas_drawArc(canvas, all, 0, std::numbers::pi / 2, true, blue); });
  field(2, 0, [&] { ui::Canvas_drawLine(canvas, {0, 10}, {20, 10}, line); });
  field(3, 0, [&] { ui::Canvas_drawPoints(canvas, 0, std::vector{10.f, 10.f}, line); });
  field(4, 0, [&] {
    const auto triangle = ui::Make<ui::Vertices>();
    ui::Vertices_init(triangle, 0, std::vector{0.f, 0.f, 20.f, 0.f, 0.f, 20.f}, {}, {}, {});
    ui::Canvas_drawVertices(canvas, triangle, engine::DlBlendMode::kSrcOver, blue);
  });

  const ui::Ref<ui::Image> pixels(image.GetStatic());
  field(0, 1, [&] { ui::Canvas_drawImage(canvas, pixels, {0, 0}, {}, 0); });
  // Only green pixels are in the source, so the whole field turns green.
  field(1, 1, [&] { ui::Canvas_drawImageRect(canvas, pixels, middle, all, {}, 0); });
  // The image is 8 wide and its middle runs from 3 to 5: the corners keep their 3 by 3, and the
  // middle grows from 2 to 20 - 3 - 3 = 14.
  field(2, 1, [&] { ui::Canvas_drawImageNine(canvas, pixels, middle, all, {}, 0); });
  field(3, 1, [&] {
    // The transform is cosine 0, sine 4 and the move (20, 0): x becomes 20 - 4y and y becomes 4x.
    // The source, 2 wide and 5 high, thus turns by a quarter into 20 by 8 at the field's top.
    ui::Canvas_drawAtlas(canvas, pixels, std::vector{0.f, 4.f, 20.f, 0.f},
                         std::vector{3.f, 3.f, 5.f, 8.f}, {}, 0, {}, 0);
  });

  field(0, 2, [&] {
    ui::Canvas_scale(canvas, 2, 1);
    ui::Canvas_drawRect(canvas, {0, 0, 5, 5}, blue);
  });
  field(1, 2, [&] {
    // Each row moves right by its own y, so the lower edge, at y = 15, runs from x = 15 to 20 and
    // just stays in the field.
    ui::Canvas_skew(canvas, 1, 0);
    ui::Canvas_drawRect(canvas, {0, 0, 5, 15}, blue);
  });
  field(2, 2, [&] {
    tarnwell::TransformationMatrix turned;  // by a quarter, and moved back into the field
    turned.m[0][0] = turned.m[1][1] = 0;
    // A point (x, y) goes to (20 - y, x), so the strip along the top edge ends up along the right
    // one, from x = 15 to 20.
    turned.m[0][1] = 1, turned.m[1][0] = -1, turned.m[3][0] = 20;
    ui::Canvas_transform(canvas, turned);
    ui::Canvas_drawRect(canvas, {0, 0, 20, 5}, blue);
  });
  field(3, 2, [&] {
    ui::Canvas_clipRect(canvas, {5, 5, 15, 15}, kIntersect, true);
    // A paint fills all that the clip leaves, here a square of 10 by 10; without the clip it would
    // cover the other fields too.
    ui::Canvas_drawPaint(canvas, blue);
  });
  field(4, 2, [&] {
    const auto path = ui::Make<ui::Path>();
    ui::Path_Create(path);
    ui::Path_addOval(path, all);
    ui::Canvas_clipPath(canvas, path, true);
    ui::Canvas_saveLayerWithoutBounds(canvas, {.color = 0x80000000});
    ui::Canvas_drawPaint(canvas, blue);
    // Ends the layer only. Without it, the restore in field would close the layer instead, and the
    // clip and the translation would stay for what follows.
    ui::Canvas_restore(canvas);
  });

  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture.value();
}

// What a canvas tells of itself.
vm::Value AskCanvas(const vm::Arguments&) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {0, 0, 100, 100});
  // A new canvas counts 1, so the answer begins with 2 after this save.
  ui::Canvas_save(canvas);
  ui::Canvas_translate(canvas, 5, 7);
  ui::Canvas_clipRect(canvas, {0, 0, 10, 20}, kIntersect, true);
  std::string answer = std::to_string(ui::Canvas_getSaveCount(canvas));
  // Elements 12 and 13 hold the translation, here 5 and 7. The clip is given in local coordinates
  // after that move, so its corner (10, 20) is (15, 27) on the canvas.
  const ui::Numbers matrix = ui::Canvas_getTransform(canvas);
  for (const ui::Numbers& numbers :
       {ui::Numbers{matrix[12], matrix[13]}, ui::Canvas_getLocalClipBounds(canvas),
        ui::Canvas_getDestinationClipBounds(canvas)}) {
    answer += ",";
    for (const double number : numbers)
      answer.append(" ").append(std::to_string(std::lround(number)));
  }
  return vm::NewString(answer);
}

// Names of ports, and what nobody shows.
vm::Value UseWhatIsAccepted(const vm::Arguments&) {
  // If the first port keeps the name, the digits read 10711: registered, refused, port 7 found,
  // removed, and no longer found.
  const bool first = ui::IsolateNameServerNatives_RegisterPortWithName(7, "p");
  const bool second = ui::IsolateNameServerNatives_RegisterPortWithName(8, "p");
  std::string answer = std::to_string(first) + std::to_string(second);
  answer += std::to_string(vm::ToInteger(ui::IsolateNameServerNatives_LookupPortByName("p")));
  answer += std::to_string(ui::IsolateNameServerNatives_RemovePortNameMapping("p"));
  answer += std::to_string(ui::IsolateNameServerNatives_LookupPortByName("p").IsNull());
  for (const int port : {0, 7}) {
    answer.append("\n").append(
        vm::ToUtf8(ui::PlatformConfigurationNativeApi_SendPortPlatformMessage(7, "channel", 0, port,
                                                                              vm::Value())));
  }
  // The semantics objects carry no data, so this only exercises the calls and adds nothing to the
  // answer.
  const auto builder = ui::Make<ui::SemanticsUpdateBuilder>();
  ui::SemanticsUpdateBuilder_Create(builder);
  ui::SemanticsUpdateBuilder_updateNode(builder, vm::Value());
  const auto update = ui::Make<ui::SemanticsUpdate>();
  ui::SemanticsUpdateBuilder_build(builder, update);
  ui::SemanticsUpdate_dispose(update);
  return vm::NewString(answer);
}

// For the benchmark: so many rectangles.
vm::Value DrawMany(const vm::Arguments& arguments) {
  const auto recorder = ui::Make<ui::PictureRecorder>();
  ui::PictureRecorder_Create(recorder);
  const auto canvas = ui::Make<ui::Canvas>();
  ui::Canvas_Create(canvas, recorder, {0, 0, 1000, 1000});
  const int64_t count = vm::ToInteger(arguments[0]);
  for (int64_t i = 0; i < count; ++i) {
    // The squares walk down the diagonal and start over after 1000: number 1005 is drawn from 5 to
    // 15. A count of 0 gives an empty picture.
    const double x = i % 1000;
    ui::Canvas_drawRect(canvas, {x, x, x + 10, x + 10}, {.color = 0xFF336699});
  }
  const auto picture = ui::Make<ui::Picture>();
  ui::PictureRecorder_endRecording(recorder, picture);
  return picture.value();
}

// Application, width, and who gets the image.
vm::Value ToImage(const vm::Arguments& arguments) {
  // Draw doesn't look at its arguments, so handing on these is harmless; the height is fixed at
  // 100.
  return ui::Picture_toImage(Draw(arguments), vm::ToInteger(arguments[0]),
                             vm::ToInteger(arguments[1]), 100, arguments[2]);
}
// The width of the last image that came; -1: none.
int64_t width_heard = 0;
// Given to toImage as its callback. WidthHeard can tell the cases apart: 0 until this first runs,
// -1 after a null.
vm::Value Hear(const vm::Arguments& arguments) {
  width_heard = arguments[0].IsNull() ? -1 : ui::Image_width(arguments[0]);
  return vm::Value();
}
vm::Value WidthHeard(const vm::Arguments&) { return vm::NewInteger(width_heard); }
// The argument is the application, as in ToImage, and the size is fixed at 100 by 100; the call
// fills the image object made here.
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
      // For "A\nB\nC" start is 2 and the length 3 + 1 - 2 = 2, which gives "B\n". Where find
      // fails, npos + 1 wraps to 0: a text of one line gives nothing, and a second line without an
      // end is taken to the end of the text.
      const size_t start = text.find('\n') + 1;
      errors += text.substr(start, text.find('\n', start) + 1 - start);
    }
  };
  const auto path = Triangle();
  attempt([] { ui::Canvas_save({}); });
  attempt([&] { ui::Canvas_save(path.value()); });
  // Triangle has already created this path, so this is a second creation of the same object.
  attempt([&] { ui::Path_Create(path); });
  attempt([] { ui::FragmentProgram_Create(); });
  attempt([] { ui::PlatformConfigurationNativeApi_ScheduleFrame(7); });

  // Each of two layers in the other would have no end.
  const auto open_layer = [](const ui::New<ui::SceneBuilder>& builder) {
    ui::SceneBuilder_Create(builder);
    const auto layer = ui::Make<ui::EngineLayer>();
    ui::SceneBuilder_pushOffset(builder, layer, {1, 1});
    return layer;
  };
  const auto first = ui::Make<ui::SceneBuilder>(), second = ui::Make<ui::SceneBuilder>();
  const auto in_first = open_layer(first), in_second = open_layer(second);
  attempt([&] { ui::SceneBuilder_addRetained(first, in_first); });
  attempt([&] { ui::SceneBuilder_addRetained(second, in_first); });
  // From here in_first is closed and can't change any more, which sets the next attempt apart from
  // the one before, though the call is the same.
  ui::SceneBuilder_pop(first);
  attempt([&] { ui::SceneBuilder_addRetained(second, in_first); });
  // The other direction: in_second is still open, and it is the layer that in_first was just
  // offered to.
  attempt([&] { ui::SceneBuilder_addRetained(first, in_second); });
  return vm::NewString(errors);
}

}  // namespace

// The types in Takes have to cover each index that the function reads: ToImage uses arguments[2],
// so three are declared. The references set here are what LoadImage, KeepImage and DrawFields work
// with, so this has to run before them.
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
  image = app.Variable("image", b.Any());
  ignore = app.Function(
      "ignore", b.Returns(b.Any()).Takes({b.Any()}),
      [](const vm::Arguments&) { return vm::Value(); }, vm::kPatchable);
  keep_image = app.Function("keepImage", b.Returns(b.Any()).Takes({b.Any(), b.Any()}), KeepImage,
                            vm::kPatchable);
  app.Function("loadImage", b.Returns(b.Any()), LoadImage);
  app.Function("drawFields", b.Returns(b.Any()), DrawFields);
  app.Function("askCanvas", b.Returns(b.String()), AskCanvas);
  app.Function("useWhatIsAccepted", b.Returns(b.String()), UseWhatIsAccepted);
  ui::DeclareUiLibrary(b, {});
}
