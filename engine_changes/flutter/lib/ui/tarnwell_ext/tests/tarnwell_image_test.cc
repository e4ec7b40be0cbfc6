/*
 * Drives images by hand through two manual task runners that take the places of the UI and the IO
 * thread, so nothing is drawn until a test runs a queue. The fixture opens an image, counts its
 * callbacks and runs both queues dry for each frame. On top of that the tests compare pixels,
 * sizes and picture pointers for still, moving and SVG images, and check failures, the handover to
 * a Dart program and the queueing of several images.
 */
#include "engine_changes/flutter/lib/ui/tarnwell_ext/tarnwell_image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "engine/vm/include/program_image.h"
#include "engine_changes/flutter/lib/ui/tarnwell_ext/image_threads.h"
#include "tarnwell/base/tests/manual_task_runner.h"

namespace engine {
namespace {

using Bytes = std::vector<uint8_t>;

// A file that can't be opened gives no bytes and no error here; the test then fails at its own
// expectations. The path depends on the working directory.
Bytes ReadImage(const std::string& name) {
  std::ifstream file("../engine/codec/tests/images/" + name, std::ios::binary);
  return Bytes(std::istreambuf_iterator<char>(file), {});
}

class TarnwellImageTest : public testing::Test {
 protected:
  // Members are built before this body runs, so both queues exist by now. Each test has its own
  // fixture and with it a fresh pair.
  TarnwellImageTest() { ImageThreads::Set(ui_, io_); }

  // Once this returns, the image alone can keep the bytes alive, and `owner_` shows when it lets
  // go. `is_prepared_` speaks of the image opened last, and `frames_` counts for all of them, as
  // their callbacks share it.
  std::shared_ptr<TarnwellImage> Open(const Bytes& bytes, int width = 0, int height = 0,
                                      bool is_svg = false) {
    const auto owner = std::make_shared<const Bytes>(bytes);
    owner_ = owner;
    const auto image = std::make_shared<TarnwellImage>(owner, *owner, width, height, is_svg);
    is_prepared_ = image->Prepare();
    image->SetOnFrameCallback([this] { ++frames_; });
    return image;
  }
  std::shared_ptr<TarnwellImage> OpenSvg(const std::string& text) {
    return Open(Bytes(text.begin(), text.end()), 0, 0, true);
  }
  // Returns how often the callback came.
  int LoadNextFrame(TarnwellImage& image) {
    frames_ = 0;
    image.LoadNextFrame();
    // A UI task runs only when the IO queue is empty, and tasks posted along the way are run too.
    // The loop ends when both queues have nothing left.
    while (io_->RunOne() || ui_->RunOne()) {
    }
    return frames_;
  }
  // The size isn't part of the result: 2 by 8 and 4 by 4 both give 16 values.
  static std::vector<uint32_t> PixelsOf(const DlImage& picture) {
    const auto bitmap = picture.Pixels();
    std::vector<uint32_t> pixels;
    for (int y = 0; y < bitmap->height(); ++y) {
      pixels.insert(pixels.end(), bitmap->Row(y).begin(), bitmap->Row(y).end());
    }
    return pixels;
  }
  static std::pair<int, int> SizeOf(const TarnwellImage& image) {
    return {image.GetTextureWidth(), image.GetTextureHeight()};
  }

  const base::RefPtr<base::ManualTaskRunner> ui_ = base::MakeRefCounted<base::ManualTaskRunner>();
  const base::RefPtr<base::ManualTaskRunner> io_ = base::MakeRefCounted<base::ManualTaskRunner>();
  std::weak_ptr<const Bytes> owner_;
  bool is_prepared_ = false;
  int frames_ = 0;
};

TEST_F(TarnwellImageTest, DrawsAStillImageOnceAndLetsItsBytesGo) {
  const auto image = Open(ReadImage("png/palette.png"), 10, 0);
  ASSERT_TRUE(is_prepared_);
  EXPECT_EQ(image->GetTextureSize(), 0);
  EXPECT_FALSE(owner_.expired());
  EXPECT_EQ(LoadNextFrame(*image), 1);
  EXPECT_EQ(SizeOf(*image), std::pair(10, image->GetHeight()));
  EXPECT_TRUE(owner_.expired());
  const auto picture = image->picture();
  EXPECT_EQ(LoadNextFrame(*image), 1);
  // Comparing pointers shows that the second request drew nothing new.
  EXPECT_EQ(image->picture(), picture);
}

TEST_F(TarnwellImageTest, TellsOfFailures) {
  Open({1, 2, 3});
  EXPECT_FALSE(is_prepared_);

  // 2 by 2 pixels need 16 bytes, so 15 are one too few.
  const Bytes pixels(15);
  TarnwellImage raw(nullptr, pixels, 2, 2, TarnwellRawDataFormat::kRgba);
  EXPECT_FALSE(raw.Prepare());
  raw.SetOnFrameCallback([this] { ++frames_; });
  EXPECT_EQ(LoadNextFrame(raw), 1);
  EXPECT_FALSE(raw.IsValid());
}

TEST_F(TarnwellImageTest, PlaysFramesInTurnAndKeepsTheLastGoodOne) {
  const Bytes whole = ReadImage("gif/two_frames.gif");
  const auto image = Open(whole);
  ASSERT_EQ(image->GetFrameCount(), 2);
  std::vector<std::vector<uint32_t>> frames;
  // Four requests for two frames go round twice, so results 0 and 2 must match, as must 1 and 3.
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(LoadNextFrame(*image), 1);
    EXPECT_GT(image->GetFrameDuration(), 0);
    frames.push_back(PixelsOf(*image->picture()));
  }
  EXPECT_NE(frames[0], frames[1]);
  EXPECT_EQ(frames[0], frames[2]);
  EXPECT_EQ(frames[1], frames[3]);
  EXPECT_TRUE(Open(ReadImage("gif/endless.gif"))->IsInfinitePlayCount());

  // Its second frame has codes that don't exist.
  Bytes damaged = whole;
  // A GIF's image descriptor begins with 0x2C, so the last such byte is taken as the start of the
  // second frame.
  const size_t second_frame = std::string(whole.begin(), whole.end()).rfind('\x2c');
  // Ten bytes of descriptor, the code size and a block length come first if the frame has no
  // colour table of its own. The compressed codes follow at offset 12. Only they are spoiled, so
  // the file still counts two frames.
  std::fill_n(damaged.begin() + second_frame + 12, 6, 0xFF);
  const auto image_with_gap = Open(damaged);
  ASSERT_EQ(image_with_gap->GetFrameCount(), 2);
  LoadNextFrame(*image_with_gap);
  const auto picture = image_with_gap->picture();
  EXPECT_FALSE(image_with_gap->HasFailed());
  EXPECT_EQ(LoadNextFrame(*image_with_gap), 1);
  EXPECT_TRUE(image_with_gap->HasFailed());
  EXPECT_EQ(image_with_gap->picture(), picture);
}

TEST_F(TarnwellImageTest, AMovingPictureIsSharpAsSoonAsItIsShownLarge) {
  for (const char* const name : {"gif/disposing.gif", "webp/animated.webp"}) {
    // Both play the same file in step. `large` keeps its own size throughout and supplies what
    // `changing` must show.
    const auto large = Open(ReadImage(name)), changing = Open(ReadImage(name));
    const int count = large->GetFrameCount();
    ASSERT_GT(count, 2) << name;
    std::vector<std::shared_ptr<const DlImage>> expected, shown;
    for (int i = 0; i < 4 * count; ++i) {
      SCOPED_TRACE(name + (": frame " + std::to_string(i)));
      changing->SetTargetWH(1, 1);
      for (const auto& image : {large, changing}) EXPECT_EQ(LoadNextFrame(*image), 1);
      EXPECT_LT(changing->picture()->width(), changing->GetWidth());
      // The texture size is that of the frame as it is kept, not of the small copy that picture()
      // returns.
      EXPECT_EQ(SizeOf(*changing), SizeOf(*large));
      // With 4 frames, steps 0, 3, 6 and 9 test frames 0, 3, 2 and 1.
      if (i % 3 != 0) continue;
      // No frame is loaded after this, so the sharp picture has to be there at once. Full width is
      // enough for it, even with a height of 1.
      changing->SetTargetWH(large->GetWidth(), 1);
      expected.push_back(large->picture());
      shown.push_back(changing->picture());
    }
    // Whoever shows one still has it when others were drawn.
    for (size_t i = 0; i < shown.size(); ++i) {
      EXPECT_EQ(PixelsOf(*shown[i]), PixelsOf(*expected[i])) << name << ": " << i;
    }
  }
}

TEST_F(TarnwellImageTest, DrawsSvgAtAnySize) {
  const struct {
    const char* attributes;
    int width, height;
  } cases[] = {
      {"width='100' height='50'", 100, 50},         {"viewBox='0 0 24 12'", 24, 12},
      {"width='100' viewBox='0 0 24 12'", 100, 50}, {"height='50' viewBox='0 0 24 12'", 100, 50},
      {"width='1e10' height='50'", 200, 50},
  };
  for (const auto& test : cases) {
    const auto image =
        OpenSvg("<svg xmlns='http://www.w3.org/2000/svg' " + std::string(test.attributes) +
                "><rect width='100%' height='100%' fill='red'/></svg>");
    EXPECT_EQ(std::pair(image->GetWidth(), image->GetHeight()), std::pair(test.width, test.height))
        << test.attributes;
    EXPECT_EQ(LoadNextFrame(*image), 1);
    const auto first = image->picture();
    ASSERT_TRUE(first) << test.attributes;
    // The far corner is red only if the drawing fills the whole size.
    EXPECT_EQ(first->Pixels()->At(test.width - 1, test.height - 1), 0xFFFF0000) << test.attributes;
    image->SetTargetWH(0, 0);
    EXPECT_EQ(LoadNextFrame(*image), 1);
    EXPECT_EQ(image->picture(), first);
    image->SetTargetWH(33, 2'000'000);
    EXPECT_EQ(LoadNextFrame(*image), 1);
    EXPECT_EQ(SizeOf(*image), std::pair(33, 200));
  }
  const auto broken = OpenSvg("no XML");
  EXPECT_TRUE(is_prepared_);
  EXPECT_EQ(LoadNextFrame(*broken), 1);
  EXPECT_FALSE(broken->IsValid());
}

TEST_F(TarnwellImageTest, DrawsAnSvgInTheSizeThatWasAskedForLast) {
  const auto image = OpenSvg("<svg xmlns='http://www.w3.org/2000/svg' width='10' height='10'/>");
  // Called on the image itself, this leaves the drawing in the queue, so the new size arrives
  // before it has run.
  image->LoadNextFrame();
  image->SetTargetWH(30, 30);  // while it is being drawn
  LoadNextFrame(*image);
  EXPECT_EQ(SizeOf(*image), std::pair(30, 30));
}

TEST_F(TarnwellImageTest, ProgramsGetTheCurrentFrameAsAnObjectOfTheirs) {
  // Never destroyed, so the isolate group can't outlast it.
  static vm::ProgramImage& program = *new vm::ProgramImage;
  program.Library("package:app/main.dart");
  // The native field gives an Image object room for the pointer that PeerOf reads back.
  program.Library("dart:ui").Class("Image").NativeFields(1);
  ASSERT_EQ(Dart_Initialize(nullptr), nullptr);
  ASSERT_TRUE(Dart_CreateIsolateGroup("test", &program, nullptr, nullptr, nullptr));
  Dart_EnterScope();
  const auto image = OpenSvg("<svg xmlns='http://www.w3.org/2000/svg' width='10' height='10'/>");
  EXPECT_TRUE(Dart_IsNull(image->GetCanvasImage()));
  EXPECT_EQ(image->GetCanvasImagePtr(), nullptr);
  LoadNextFrame(*image);
  EXPECT_EQ(PeerOf<CanvasImage>(image->GetCanvasImage())->image, image->picture());
  EXPECT_EQ(image->GetCanvasImagePtr()->image, image->picture());
  Dart_ExitScope();
  Dart_ShutdownIsolate();
}

TEST_F(TarnwellImageTest, DrawsAllOfAnSvgOfBrokenSize) {
  const auto image = OpenSvg(
      "<svg xmlns='http://www.w3.org/2000/svg' width='1.5' height='1'>"
      "<rect x='1' width='.5' height='1' fill='red'/></svg>");
  // 1.5 units on 30 pixels make 20 pixels a unit, so the red starts at 20: 19 is empty and 29 is
  // red. With the width rounded up to 2 it would end before 23, and rounded down to 1 it would lie
  // outside.
  image->SetTargetWH(30, 10);
  EXPECT_EQ(LoadNextFrame(*image), 1);
  EXPECT_EQ(image->picture()->Pixels()->At(19, 5), 0u);
  EXPECT_EQ(image->picture()->Pixels()->At(29, 5), 0xFFFF0000);
}

// Whoever waits for the thread's end waits for one drawing at most.
TEST_F(TarnwellImageTest, PutsOneTaskAtATimeIntoTheQueue) {
  std::vector<std::shared_ptr<TarnwellImage>> images;
  for (int i = 0; i < 4; ++i) {
    images.push_back(Open(ReadImage("png/palette.png")));
    images.back()->LoadNextFrame();
    // Later images wait without a task of their own until the one before is done.
    EXPECT_EQ(io_->task_count(), 1u);
  }
  images[1] = nullptr;  // nobody waits for it any more
  int drawings = 0;
  while (io_->RunOne()) {
    ++drawings;
    // Delivers the finished frame, without which the last image would not be valid below.
    ui_->RunOne();
  }
  EXPECT_EQ(drawings, 3);
  EXPECT_TRUE(images[3]->IsValid());
}

}  // namespace
}  // namespace engine
