// Both ways to a picture's bytes, on devices that are small, forbidden or lost.
#include <gtest/gtest.h>

#include <cmath>
#include <future>
#include <optional>
#include <random>

#include "engine/raster/tiles.h"
#include "engine_changes/flutter/lib/ui/tarnwell_ext/snapshot/tarnwell_snapshot_impeller.h"
#include "tarnwell/base/answer.h"
#include "tarnwell/base/thread.h"

namespace engine {
namespace {

using Bytes = std::vector<uint8_t>;
// Larger than 64 both ways: cut at that limit, the width gives 64, 64 and 22, the height 64 and
// 36, six tiles in all. A device lost at the third tile is thus lost midway.
constexpr int kWidth = 150, kHeight = 100, kApplication = 3;

// The order counts as well: a column is finished from top to bottom before the next one starts.
// The last tile of each direction takes the rest, as in 10000 - 2 * 4096 = 1808 and 9000 - 2 *
// 4096 = 808.
TEST(TilesTest, SplitImage) {
  using Tiles = std::vector<SnapshotTile>;
  EXPECT_EQ((Tiles{{4096, 3000, 0, 0}, {904, 3000, 4096, 0}}), SplitImage(5000, 3000, 4096));
  EXPECT_EQ((Tiles{{4096, 4096, 0, 0},
                   {4096, 4096, 0, 4096},
                   {4096, 808, 0, 8192},
                   {4096, 4096, 4096, 0},
                   {4096, 4096, 4096, 4096},
                   {4096, 808, 4096, 8192},
                   {1808, 4096, 8192, 0},
                   {1808, 4096, 8192, 4096},
                   {1808, 808, 8192, 8192}}),
            SplitImage(10000, 9000, 4096));
}

// An application's device whose size limit and switch the test chooses. It owns the context that
// LosingImage refers to, so it has to outlive the drawing.
class Delegate final : public SnapshotDelegate {
 public:
  Delegate(int largest_target, bool gpu_disabled)
      : context_(largest_target), gpu_disabled_(gpu_disabled) {}
  SurfaceContext& surface_context() override { return context_; }
  SyncSwitch& gpu_disabled() override { return gpu_disabled_; }
  int64_t GetApplicationId() const override { return kApplication; }
  void SetApplicationId(int64_t) override {}

 private:
  SurfaceContext context_;
  SyncSwitch gpu_disabled_;
};

// Loses the device when it has been drawn so many times.
class LosingImage final : public DlImage {
 public:
  LosingImage(SurfaceContext& device, int draws) : device_(device), draws_left_(draws) {}
  int width() const override { return kWidth; }
  int height() const override { return kHeight; }
  std::shared_ptr<const Bitmap> Pixels() const override {
    // With 3, two calls pass and the third abandons the device. Further calls take the count below
    // zero and do nothing more.
    if (--draws_left_ == 0) device_.Abandon();
    return nullptr;
  }

 private:
  SurfaceContext& device_;
  mutable int draws_left_;
};

std::shared_ptr<const DisplayList> RandomDrawing() {
  // The fixed seed makes each call build the same drawing, without which the bytes of separate
  // runs couldn't be compared.
  std::mt19937 random(7);
  const auto number = [&random](int limit) { return static_cast<float>(random() % limit); };
  DisplayListBuilder builder;
  builder.DrawColor(0xFF336699, DlBlendMode::kSrc);
  for (int i = 0; i < 40; ++i) {
    // The remainder stays within the low 24 bits, so alpha is 0x80 throughout and overlapping
    // shapes show through each other.
    DlPaint paint = DlPaint::Fill(0x80000000 | random() % 0xFFFFFF);
    // Every third shape, from 0 to 39, is blurred with a sigma of 1 to 8. A blur reaches over the
    // edges of tiles, where a seam would show.
    if (i % 3 == 0) paint.mask_blur.sigma = 1 + number(8);
    const float x = number(kWidth), y = number(kHeight);
    builder.DrawRRect(RRect::FromRadius({x, y, x + 40, y + 30}, 7), paint);
  }
  return builder.Build();
}

// A request together with the device and threads that it meets. The defaults succeed, so a test
// names only what differs.
struct Case {
  bool impeller = false;
  ImageByteFormat format = ImageByteFormat::kRawRgba;
  int largest_target = 64;
  bool gpu_disabled = false;
  int width = kWidth;
  int64_t application = kApplication;
  int lost_at_tile = 0;
  bool raster_ends_first = false;
};

// Nothing when the callback has never been called; `answer` hears in any case.
std::optional<Bytes> TakeSnapshot(const Case& given, std::optional<Bytes>* answer = nullptr) {
  // The callbacks write to these by reference on the UI thread, so they stand outside the block
  // that holds the threads.
  std::optional<Bytes> result;
  int answers = 0;
  const auto delegate = std::make_shared<Delegate>(given.largest_target, given.gpu_disabled);
  DisplayListBuilder builder;
  if (given.lost_at_tile > 0) {
    const int draws = given.impeller ? given.lost_at_tile : 1;  // The other way has no tiles.
    builder.DrawImage(std::make_shared<LosingImage>(delegate->surface_context(), draws), {0, 0},
                      ImageQuality::kNearest, {});
  }
  builder.DrawDisplayList(RandomDrawing());
  const auto list = builder.Build();
  std::promise<void> forgotten;  // By everybody who could still call back.
  {
    // Each may still give work to those above it.
    base::Thread ui("ui"), io("io"), raster("raster");
    const auto state = std::make_shared<UIDartState>(
        TaskRunners{nullptr, ui.GetRunner(), raster.GetRunner(), io.GetRunner()}, nullptr, true);
    state->AddSnapshotDelegate(kApplication, delegate);
    // A drawing posted from now on never runs. It must still be destroyed along with its callback,
    // or the wait below would not end.
    if (given.raster_ends_first) raster.Join();
    ui.GetRunner()->PostTask([&] {
      // Owns nothing; only the deleter matters. It runs when the last copy of the callback is
      // destroyed, called or not, which lets the test wait for a callback that may never come.
      const std::shared_ptr<void> kept(nullptr, [&](void*) { forgotten.set_value(); });
      SnapshotCallback done = [&result, kept](Bytes bytes) { result = std::move(bytes); };
      if (answer) {
        // Wrapped like this, a callback that is dropped uncalled is expected to be heard all the
        // same, once and with empty bytes. `result` stays unset then.
        done = base::Answer<Bytes>([answer, &answers, kept](Bytes bytes) {
          *answer = std::move(bytes);
          ++answers;
        });
      }
      (given.impeller ? TarnwellSnapshotImpeller::RasterizeToImage
                      : TarnwellSnapshotSkia::RasterizeToImage)(
          *state, list, given.application, given.width, kHeight, given.format, std::move(done));
    });
    // Waits while the threads still exist, for the work passes from one to the next before the
    // callback is let go.
    forgotten.get_future().wait();
  }
  EXPECT_EQ(answer ? 1 : 0, answers);
  return result;
}

TEST(SnapshotTest, TilesAndContractsMakeTheSameBytes) {
  // The reference is drawn in one piece, without a delegate. Both ways must match it byte for
  // byte, with several tiles at 64 and with a limit of 4096 that exceeds the whole picture.
  const auto whole = DrawToBitmap(*RandomDrawing(), kWidth, kHeight);
  for (const ImageByteFormat format : {ImageByteFormat::kRawRgba, ImageByteFormat::kPng}) {
    const Bytes expected = EncodeImage(*whole, format);
    for (const bool impeller : {false, true}) {
      for (const int largest_target : {64, 4096}) {
        EXPECT_TRUE(expected == TakeSnapshot({.impeller = impeller,
                                              .format = format,
                                              .largest_target = largest_target}));
      }
    }
  }
}

TEST(SnapshotTest, WhoHearsWhatWithoutAPicture) {
  // Silence and an empty answer are different results: the first means that the callback never
  // ran, the second that it ran with an empty vector.
  enum Heard { kNothing, kNoBytes, kPicture };
  const struct {
    const char* what;
    Case given;
    Heard skia, impeller;
  } kCases[] = {
      {"no size", {.width = 0}, kNothing, kNothing},
      {"format 2", {.format = ImageByteFormat::kRawUnmodified}, kNothing, kNothing},
      {"no such application", {.application = 4}, kNoBytes, kNothing},
      {"no device allowed", {.gpu_disabled = true}, kPicture, kNothing},
      {"device lost", {.lost_at_tile = 3}, kNoBytes, kNothing},
      {"raster thread has ended", {.raster_ends_first = true}, kNothing, kNothing},
  };
  const auto heard = [](const std::optional<Bytes>& bytes) {
    return !bytes ? kNothing : bytes->empty() ? kNoBytes : kPicture;
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.what);
    for (const bool impeller : {false, true}) {
      Case given = row.given;
      given.impeller = impeller;
      const Heard expected = impeller ? row.impeller : row.skia;
      EXPECT_EQ(expected, heard(TakeSnapshot(given)));
      std::optional<Bytes> answer;
      TakeSnapshot(given, &answer);
      // Answer turns silence into empty bytes, so kNothing and kNoBytes are both heard as kNoBytes
      // here.
      EXPECT_EQ(expected == kPicture ? kPicture : kNoBytes, heard(answer));
    }
  }
}

}  // namespace
}  // namespace engine
