// A program draws through the natives; the same drawing made directly is the judge.
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <numbers>

#include "engine/raster/raster.h"
#include "engine/ui/dart_ui_table.h"
#include "engine/ui/deferred_image.h"
#include "engine/ui/path_op.h"
#include "engine/ui/ui_dart_state.h"
#include "engine/ui/ui_objects.h"
#include "tarnwell/base/tests/manual_task_runner.h"

namespace engine {
namespace {

// Runs a compiled test program in an isolate of its own for each test. The test's thread plays the
// UI thread, while raster and IO work waits in a manual runner until RunThreads lets it go, so a
// test decides when work in the background happens.
class NativesTest : public testing::Test {
 protected:
  void SetUp() override {
    // The VM is started and the program opened once in the process, by the first test; the later
    // ones share the image and make only a new isolate.
    static const vm::ProgramImage* const image = [] {
      EXPECT_EQ(nullptr, Dart_Initialize(nullptr));
      char* error = nullptr;
      const vm::ProgramImage* opened = Dart_OpenProgramImage(TEST_PROGRAM, &error);
      EXPECT_TRUE(opened) << error;
      return opened;
    }();
    char* error = nullptr;
    // An ASSERT, because nothing below works without a current isolate.
    ASSERT_TRUE(Dart_CreateIsolateGroup("test", image, nullptr, &state_, &error)) << error;
    state_->DidCreateIsolate("test");
    // Stays open for the whole test, so handles that Call returns are valid until TearDown.
    Dart_EnterScope();
    // The program's natives are found by name through this resolver, so it must be set before the
    // first Call.
    Dart_SetNativeResolver(Dart_LookupLibrary("dart:ui"), ResolveFfiNativeFunction);
  }
  void TearDown() override {
    // The reverse of SetUp: the scope ends first, and the state is closed while the isolate still
    // exists.
    Dart_ExitScope();
    state_->Close();
    Dart_ShutdownIsolate();
  }
  static base::RefPtr<base::TaskRunner> ThisThread() {
    // A thread has no message loop until it asks for one, and GetCurrent needs it. This runs while
    // the fixture's members are being made, before SetUp.
    base::MessageLoop::EnsureInitializedForCurrentThread();
    return base::MessageLoop::GetCurrent().GetRunner();
  }
  void RunThreads() {
    // Background work goes first, so that the answers it posts to the UI thread are delivered by
    // the flush in the same call. What those answers post to the background in turn waits for the
    // next RunThreads.
    thread_->Advance({});
    base::MessageLoop::GetCurrent().loop()->FlushTasks();
  }
  static Dart_Handle Call(const char* name, std::vector<Dart_Handle> arguments = {}) {
    // Calls a top-level function of the test program. An error in the program fails the test but
    // doesn't stop it, and the error handle is returned like any result.
    const Dart_Handle result =
        Dart_Invoke(Dart_RootLibrary(), name, static_cast<int>(arguments.size()), arguments.data());
    EXPECT_FALSE(Dart_IsError(result)) << Dart_GetError(result);
    return result;
  }

  // The characters belong to the VM's scope; returning a std::string copies them out. On an error
  // the text is empty.
  static std::string TextOf(Dart_Handle string) {
    const char* text = "";
    EXPECT_FALSE(Dart_IsError(Dart_StringToCString(string, &text)));
    return text;
  }

  // The others.
  const base::RefPtr<base::ManualTaskRunner> thread_ =
      base::MakeRefCounted<base::ManualTaskRunner>();
  const std::shared_ptr<FontCollection> fonts_ = std::make_shared<FontCollection>();
  // The runners are platform, UI, raster and IO, in that order; there is no platform runner here.
  // The state must be declared after thread_ and fonts_, since members are made in the order of
  // their declaration and it uses both.
  std::shared_ptr<UIDartState> state_ = std::make_shared<UIDartState>(
      TaskRunners{nullptr, ThisThread(), thread_, thread_}, fonts_, true);
};

// The counterpart of the program's function "draw". The test compares every pixel, so a change to
// a step, a number or the order in one of them must be made in the other too.
std::shared_ptr<const DisplayList> DrawDirectly(const std::shared_ptr<FontCollection>& fonts) {
  Path triangle;
  triangle.MoveTo({50, 5});
  triangle.LineTo({70, 35});
  triangle.LineTo({30, 35});
  triangle.Close();

  DisplayListBuilder canvas({0, 0, 100, 100});
  canvas.DrawColor(0xFFFFFFFF, DlBlendMode::kSrc);
  // The first stop is at 0.25, so the left quarter, up to x = 25, is plain red. The test relies on
  // that when it looks at the pixel 5, 5.
  const LinearGradient red_to_blue{{0, 0}, {100, 0}, {{0xFFFF0000, 0xFF0000FF}, {0.25, 1}}};
  canvas.DrawRect({0, 0, 100, 10},
                  {.shader = std::make_shared<const DlShader>(DlShader{red_to_blue, {}})});
  canvas.Save();
  canvas.ClipRRect(RRect::FromRadius({5, 15, 45, 45}, 10));
  // The clip was set before the rotation and stays upright; the fill and the circle after it are
  // turned. Restore ends both.
  canvas.Rotate(std::numbers::pi / 8);
  canvas.DrawPaint(DlPaint::Fill(0xFF00FF00));
  canvas.DrawCircle({30, 15}, 8, DlPaint::Fill(0x80FF0000));
  canvas.Restore();
  DlPaint stroke = DlPaint::Stroke(0xFF000080, 3);
  stroke.stroke_join = DlStrokeJoin::kRound;
  canvas.DrawPath(triangle, stroke);
  // The ring is drawn into a layer and the layer is then blended as a whole with alpha 0x80.
  canvas.SaveLayer(Rect{50, 50, 100, 100}, DlPaint::Fill(0x80000000));
  canvas.DrawDRRect(RRect::FromRadius({50, 50, 90, 90}, 8), RRect::FromRadius({60, 60, 80, 80}, 2),
                    DlPaint::Fill(0xFF800080));
  canvas.Restore();
  // Moves only the blurred triangle. The translation is undone by hand two lines below, as there
  // is no Save around it, and the paragraph must not move.
  canvas.Translate(0, 2);
  canvas.DrawPath(triangle, {.mask_blur = {.sigma = 2}});
  canvas.Translate(0, -2);

  ParagraphBuilder builder({.max_lines = 2}, fonts);
  builder.PushStyle(
      {.font = {.families = {"Blocks"}, .weight = 6}, .font_size = 12, .color = 0xFF804000});
  builder.AddText("Words and more");
  const auto paragraph = builder.Build();
  // Lines are broken for a width of 90 here, so Layout has to come before Paint.
  paragraph->Layout(90);
  paragraph->Paint(canvas, {5, 50});
  return canvas.Build();
}

TEST_F(NativesTest, AProgramDrawsTheSamePixelsAsTheEngine) {
  std::ifstream file(TEST_FONT, std::ios::binary);
  const std::vector<char> font{std::istreambuf_iterator<char>(file), {}};
  // Must come before both drawings: the program and DrawDirectly take their glyphs from the same
  // collection.
  ASSERT_TRUE(fonts_->AddFont({reinterpret_cast<const uint8_t*>(font.data()), font.size()}));

  const auto* picture = PeerOf<Picture>(Call("draw"));
  ASSERT_TRUE(picture);
  const auto drawn = DrawToBitmap(*picture->list, 100, 100);
  const auto expected = DrawToBitmap(*DrawDirectly(fonts_), 100, 100);
  // Differences are counted, so a mismatch gives one failure with a number and not up to 10'000 of
  // them.
  int different = 0;
  for (int y = 0; y < 100; ++y) {
    for (int x = 0; x < 100; ++x) different += drawn->At(x, y) != expected->At(x, y);
  }
  EXPECT_EQ(0, different);
  // Two blank bitmaps would be equal as well; this makes sure that something was drawn.
  EXPECT_EQ(0xFFFF0000, drawn->At(5, 5));
}

TEST_F(NativesTest, EachCallDrawsInItsField) {
  Call("loadImage");
  // The image is loaded in the background, and drawFields needs it.
  RunThreads();
  const auto* picture = PeerOf<Picture>(Call("drawFields"));
  ASSERT_TRUE(picture);
  const auto drawn = DrawToBitmap(*picture->list, 100, 100);
  constexpr uint32_t kWhite = 0xFFFFFFFF, kRed = 0xFFFF0000, kGreen = 0xFF00FF00,
                     kBlue = 0xFF0000FF;
  // The points fit a grid of cells 20 pixels wide and high, one for each call: 33, 13 is in the
  // second cell of the top row. Many calls have a point inside the shape and one just outside it,
  // so a shape that is too large fails too. 0xFF7F7FFF is what blue with alpha 128 gives over
  // white: red and green are 255 - 128 = 127, or 0x7F.
  const struct {
    const char* call;
    int x, y;
    uint32_t color;
  } kPoints[] = {
      {"drawOval", 10, 10, kBlue},
      {"drawOval", 1, 1, kWhite},
      {"drawArc", 33, 13, kBlue},
      {"drawArc", 27, 13, kWhite},
      {"drawLine", 58, 12, kBlue},
      {"drawLine", 50, 14, kWhite},
      {"drawPoints", 70, 10, kBlue},
      {"drawPoints", 75, 10, kWhite},
      {"drawVertices", 85, 5, kBlue},
      {"drawVertices", 95, 15, kWhite},
      {"drawImage", 0, 20, kRed},
      {"drawImage", 4, 24, kGreen},
      {"drawImage", 9, 24, kWhite},
      {"drawImageRect", 21, 21, kGreen},
      {"drawImageNine", 40, 20, kRed},
      {"drawImageNine", 43, 23, kGreen},
      {"drawImageNine", 56, 36, kGreen},
      {"drawAtlas", 76, 24, kGreen},
      {"drawAtlas", 61, 24, kRed},
      {"scale", 9, 44, kBlue},
      {"scale", 9, 46, kWhite},
      {"skew", 33, 52, kBlue},
      {"skew", 22, 52, kWhite},
      {"transform", 57, 58, kBlue},
      {"transform", 42, 42, kWhite},
      {"clipRect", 66, 46, kBlue},
      {"clipRect", 63, 46, kWhite},
      {"clipPath", 81, 41, kWhite},
      {"saveLayerWithoutBounds", 90, 50, 0xFF7F7FFF},
  };
  for (const auto& [call, x, y, color] : kPoints) {
    // The call's name is in the message because a bare colour wouldn't show which cell is wrong.
    EXPECT_EQ(color, drawn->At(x, y)) << call << " at " << x << ", " << y;
  }
  EXPECT_EQ("2, 5 7, 0 0 10 20, 5 7 15 27", TextOf(Call("askCanvas")));
}

TEST_F(NativesTest, WhatNobodyShowsIsAccepted) {
  // The last two lines are the texts that SendPortPlatformMessage returns, for port 0 and for an
  // application without a configuration. They have to change together with the native.
  EXPECT_EQ(
      "10711\nInvalid port specified\n"
      "No platform channel handler registered for background isolate.",
      TextOf(Call("useWhatIsAccepted")));
}

TEST_F(NativesTest, MisuseIsAnErrorThatTheProgramCanCatch) {
  // The program catches each error and returns all the texts as one, so their wording and their
  // order both count. Those about an open layer are what SceneBuilder_addRetained throws.
  EXPECT_EQ(
      "A native was called without an object, or with one of another class.\n"
      "A native was called without an object, or with one of another class.\n"
      "The object has been created already.\n"
      "FragmentProgram::Create isn't available in this engine.\n"
      "No application 7.\n"
      "A layer that is still open can't be added.\n"
      "A layer that is still open can't be added.\n"
      "no error\n"
      "A layer that is still open can't be added.\n",
      TextOf(Call("misuse")));
}

// Draws the snapshots of an application, and counts them.
class Delegate final : public SnapshotDelegate {
 public:
  // DrawSnapshot asks for the surface only when it draws in tiles, so the count goes up with such
  // a drawing and would stay at 0 if the bitmap were drawn without the device.
  SurfaceContext& surface_context() override {
    ++draws;
    return context_;
  }
  SyncSwitch& gpu_disabled() override { return gpu_disabled_; }
  int64_t GetApplicationId() const override { return 0; }
  void SetApplicationId(int64_t) override {}
  int draws = 0;

 private:
  SurfaceContext context_{4096};
  // Clear, so snapshots take the way through the surface, which is the one that is counted.
  SyncSwitch gpu_disabled_{false};
};

TEST_F(NativesTest, PicturesBecomeImagesByTheirOwnApplication) {
  const auto first = std::make_shared<Delegate>(), second = std::make_shared<Delegate>();
  state_->AddSnapshotDelegate(1, first);
  state_->AddSnapshotDelegate(2, second);
  const Dart_Handle hear = Dart_GetField(Dart_RootLibrary(), "hear");
  // Gives the error that toImage returns at once, or an empty text when the request was accepted.
  // The image itself comes later, through the callback.
  const auto to_image = [&](int application, int width, Dart_Handle callback) -> std::string {
    const Dart_Handle error =
        Call("toImage", {Dart_NewInteger(application), Dart_NewInteger(width), callback});
    return Dart_IsNull(error) ? "" : TextOf(error);
  };
  const auto number = [](Dart_Handle value) {
    int64_t number = 0;
    Dart_IntegerToInt64(value, &number);
    return number;
  };

  // The second application is asked first: with the first one's count still at 0, the picture
  // can't have been drawn by whichever delegate was added first.
  EXPECT_EQ("", to_image(2, 100, hear));
  RunThreads();
  EXPECT_EQ(100, number(Call("widthHeard")));
  EXPECT_EQ(0, first->draws);
  EXPECT_LT(0, second->draws);
  EXPECT_EQ("", to_image(1, 70, hear));
  RunThreads();
  EXPECT_EQ(70, number(Call("widthHeard")));
  EXPECT_LT(0, first->draws);
  EXPECT_EQ("", to_image(3, 100, hear));  // there is no such application
  RunThreads();
  // An unknown application isn't an error of the call. The callback still runs, and the program
  // hears -1 in place of a width.
  EXPECT_EQ(-1, number(Call("widthHeard")));
  // Bad arguments are refused at once by the result, so there is no RunThreads after these two.
  EXPECT_EQ("Image dimensions for scene were invalid.", to_image(1, 0, hear));
  EXPECT_EQ("Image callback was invalid", to_image(1, 100, Dart_Null()));

  // Drawn when it is needed, and once.
  const Dart_Handle handle = Call("toImageSync", {Dart_NewInteger(1)});
  // Drops the count from the pictures above, so that it shows the drawings of this image alone.
  first->draws = 0;
  // A shared pointer of its own, because the image behind the handle is replaced further down.
  const auto image = PeerOf<CanvasImage>(handle)->image;
  EXPECT_EQ(0, first->draws);
  const auto pixels = image->Pixels();
  ASSERT_TRUE(pixels);
  EXPECT_EQ(0xFFFF0000, pixels->At(5, 5));
  // The same bitmap again and a count of 1: the second request is served from what the first one
  // has drawn.
  EXPECT_EQ(pixels, image->Pixels());
  EXPECT_EQ(1, first->draws);

  const auto bytes = [&] { return number(Call("bytesCount", {handle})); };
  // 100 by 100 pixels of 4 bytes are 40'000 bytes, and 48 come on top. With the flag set in
  // FromBitmap the pixels count a third more: 40'000 * 4 / 3 = 53'333, and with the 48 that is
  // 53'381.
  EXPECT_EQ(40'048, bytes());
  PeerOf<CanvasImage>(handle)->image = DlImage::FromBitmap(pixels, true);
  EXPECT_EQ(53'381, bytes());
}

// A window may close on another thread while its picture is drawn in one that stays.
TEST(DeferredImageTest, EndsAloneWithItsApplication) {
  struct EndingImage final : DlImage {
    explicit EndingImage(SurfaceContext& device) : device(device) {}
    int width() const override { return 1; }
    int height() const override { return 1; }
    std::shared_ptr<const Bitmap> Pixels() const override {
      // Stands in for the closing window: the device is given up in the middle of drawing, at the
      // moment when this image is asked for its pixels.
      device.Abandon();
      return nullptr;
    }
    SurfaceContext& device;
  };
  const auto delegate = std::make_shared<Delegate>();
  const auto red = DlPaint::Fill(0xFFFF0000);
  // part belongs to the application that ends, and page to the one that stays. The deferred image
  // covers the left pixel of page, and page's own rectangle the right one.
  DisplayListBuilder part, page;
  part.DrawImage(std::make_shared<EndingImage>(delegate->surface_context()), {0, 0},
                 ImageQuality::kNearest, {});
  part.DrawRect({0, 0, 1, 1}, red);
  page.DrawImage(std::make_shared<DeferredImage>(part.Build(), 1, 1, delegate), {0, 0},
                 ImageQuality::kNearest, {});
  page.DrawRect({1, 0, 2, 1}, red);
  const auto drawn = DrawToBitmap(*page.Build(), 2, 1);
  // part would have made this pixel red after its first image, but its drawing as a whole is lost
  // and leaves the pixel empty. The page itself goes on to the right pixel.
  EXPECT_EQ(0, drawn->At(0, 0));
  EXPECT_EQ(0xFFFF0000, drawn->At(1, 0));
}

TEST(PathOpTest, CombinesAreas) {
  const auto square = [](float from, float to) { return Path::FromRect({from, from, to, to}); };
  Path frame = square(0, 30);  // with a hole, wound the other way
  const Point hole[] = {{10, 10}, {10, 20}, {20, 20}, {20, 10}};
  frame.AddPolygon(hole, true);
  Path star;  // crosses itself: its middle lies in it twice
  const Point points[] = {{15, 0}, {24, 28}, {0, 11}, {30, 11}, {6, 28}};
  star.AddPolygon(points, true);
  // Under the even-odd rule the middle, which is enclosed twice, is outside, so Combine must
  // respect the fill type of each path.
  star.set_fill_type(FillType::kEvenOdd);
  const Path circle = Path::FromOval({0, 0, 30, 30});
  const struct {
    Path first, second;
  } kPairs[] = {{frame, square(5, 15)}, {star, circle}, {circle, frame}, {frame, star}};
  for (const auto& [first, second] : kPairs) {
    for (int operation = 0; operation <= 4; ++operation) {
      const auto combined = Combine(first, second, static_cast<PathOperation>(operation));
      ASSERT_TRUE(combined);
      int different = 0;
      // 32 by 32 samples, 1024 in all. The fractions keep them off the straight edges at whole
      // numbers, where inside and outside would be a matter of rounding, and the range passes 30
      // so that the outside is tested too.
      for (float y = 0.53f; y < 32; ++y) {
        for (float x = 0.47f; x < 32; ++x) {
          const bool a = first.Contains({x, y}), b = second.Contains({x, y});
          // Indexed by the operation's number: first without second, both, either, exactly one,
          // second without first. The point 12, 12 lies in the hole of frame but in square(5, 15),
          // so the first pair expects false, false, true, true, true.
          const bool expected[] = {a && !b, a && b, a || b, a != b, b && !a};
          different += combined->Contains({x, y}) != expected[operation];
        }
      }
      EXPECT_LE(different, 2) << operation;  // a curve has become lines
    }
  }
  Path endless;
  endless.LineTo({INFINITY, 0});
  // A path with an infinite coordinate has no area to work out, so Combine must return nothing
  // instead of a wrong path.
  EXPECT_FALSE(Combine(endless, frame, PathOperation::kUnion));
}

TEST(PathOpTest, CombinesAreasThatReachVeryFar) {
  Path first, second;
  first.AddPolygon(std::vector<Point>{{50, -1e7}, {100, 1e7}, {50, 1e7}}, true);
  second.AddPolygon(std::vector<Point>{{0, -100}, {100, 0}, {1e7, 1e7}}, true);
  const auto both = Combine(first, second, PathOperation::kUnion);
  ASSERT_TRUE(both);
  // At y = 1000 the first triangle reaches from x = 50 to about 75, so 60 is inside. At y = 100 it
  // starts at 50 and the second is a sliver near x = 200, so 10 is in neither. Lost precision in
  // coordinates of 1e7 would show here.
  EXPECT_TRUE(both->Contains({60, 1000}));
  EXPECT_FALSE(both->Contains({10, 100}));
}

TEST(DartUiTableTest, HasEveryNameAndNoOther) {
  // The list is made from the table itself: each entry becomes the text "owner::name", and CLASS
  // adds nothing. Names marked as unavailable are included, since they must be found as well.
  for (const char* name : {
           "DartPluginRegistrant_EnsureInitialized",
#define CLASS(name)
#define NATIVE(owner, name, result, words) #owner "::" #name,
#define UNAVAILABLE(owner, name) #owner "::" #name,
#include "engine/ui/include/natives.inc"
#undef CLASS
#undef NATIVE
#undef UNAVAILABLE
       }) {
    EXPECT_TRUE(ResolveFfiNativeFunction(name, 0)) << name;
  }
  // Without this a resolver that accepted any name would pass.
  EXPECT_FALSE(ResolveFfiNativeFunction("path::lineTo", 0));
}

}  // namespace
}  // namespace engine
