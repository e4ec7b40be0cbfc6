/*
 * Tests reading, scaling and writing of images, mostly from the encoded bytes to the finished
 * pixels. Files under tests/images are opened and drawn, then compared with text files of expected
 * pixels or with another result of the same code, such as the picture of the undamaged file. The
 * paths are relative, so the tests must run in the folder that holds `tests`. A replaced zlib
 * function adds up unpacked bytes in a global counter, which the test that reads it sets to zero
 * first.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string_view>

#include "engine/codec/image_encoder.h"
#include "engine/codec/image_generator.h"
#include "engine/codec/pixels.h"
#include "engine/display_list/pixel.h"

// Counts what the libraries of the formats unpack.
static size_t unpacked_bytes = 0;
// Being visible in the program itself, this one is found before zlib's when a shared library such
// as libpng looks for the name. It passes each call on to the next function of that name.
extern "C" [[gnu::visibility("default")]] int inflate(z_streamp stream, int flush) {
  static const auto original = reinterpret_cast<decltype(&inflate)>(dlsym(RTLD_NEXT, "inflate"));
  // The stream's total runs on over many calls, so only its growth during this one is added.
  const uLong before = stream->total_out;
  const int result = original(stream, flush);
  unpacked_bytes += stream->total_out - before;
  return result;
}

namespace engine {
namespace {

using Bytes = std::vector<uint8_t>;
using Picture = std::shared_ptr<Bitmap>;

// A file that can't be opened gives no bytes rather than an error.
Bytes ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return Bytes(std::istreambuf_iterator<char>(file), {});
}

std::vector<std::filesystem::path> AllImages() {
  std::vector<std::filesystem::path> paths;
  for (const auto& entry : std::filesystem::recursive_directory_iterator("tests/images")) {
    if (entry.is_regular_file()) paths.push_back(entry.path());
  }
  return paths;
}

// The bytes move into shared ownership, and the generator gets the owner along with them, so
// callers may drop their own copy.
std::unique_ptr<ImageGenerator> Open(Bytes bytes) {
  const auto owner = std::make_shared<const Bytes>(std::move(bytes));
  return ImageGenerator::Create(owner, *owner);
}

// The pictures of all frames in order, again and again; null for one that fails, which must give a
// reason.
std::vector<Picture> DrawFrames(const ImageGenerator& generator, int rounds = 1) {
  std::vector<Picture> pictures;
  // One ground serves all rounds, so from the second round on the first frame is drawn with what
  // the last one left behind.
  ImageGenerator::Ground ground;
  const int count = int(generator.frames().size());
  for (int i = 0; i < rounds * count; ++i) {
    std::string error;
    pictures.push_back(generator.DrawNext(i % count, ground, error));
    // Exactly one of the two must be there, a picture or a reason.
    EXPECT_EQ(error.empty(), pictures.back() != nullptr) << error;
  }
  return pictures;
}

// The largest distance in any of the four channels: 0xff102030 and 0xff122031 differ by 2. The
// channels become signed before the subtraction, which would wrap around otherwise.
int Difference(uint32_t a, uint32_t b) {
  int largest = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    largest = std::max(largest, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
  }
  return largest;
}

// Runs over the size of the first picture and doesn't compare sizes, so a test to which they
// matter has to check them itself.
int Difference(const Bitmap& a, const Bitmap& b) {
  int largest = 0;
  for (int y = 0; y < a.height(); ++y) {
    for (int x = 0; x < a.width(); ++x)
      largest = std::max(largest, Difference(a.At(x, y), b.At(x, y)));
  }
  return largest;
}

// The expected files hold what a browser shows: for each frame its time and its pixels, with red
// first and colours not multiplied by alpha.
TEST(Image, LooksAsInABrowser) {
  for (const auto& path : AllImages()) {
    SCOPED_TRACE(path);
    const auto generator = Open(ReadFile(path));
    ASSERT_TRUE(generator);
    // Only the name counts, not the folder: images of the same name in two folders would share one
    // expected file.
    std::ifstream expected("tests/expected/" + path.filename().string() + ".txt");
    std::string word;
    int width = 0;
    int height = 0;
    uint32_t plays = 0;
    expected >> word >> width >> height >> word >> plays;
    ASSERT_EQ(generator->width(), width);
    ASSERT_EQ(generator->height(), height);
    EXPECT_EQ(generator->play_count(), plays);

    const auto pictures = DrawFrames(*generator);
    for (size_t i = 0; i < pictures.size(); ++i) {
      SCOPED_TRACE(i);
      int duration = -1;
      expected >> word >> duration;
      EXPECT_EQ(generator->frames()[i].duration, duration);
      ASSERT_TRUE(pictures[i]);
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
          uint32_t rgba = 0;
          expected >> std::hex >> rgba >> std::dec;
          // Moves alpha from the lowest byte to the highest, 0x10203080 to 0x80102030, and
          // multiplies the colours by it as in the drawn pictures.
          const uint32_t pixel = Premultiply(rgba >> 8 | rgba << 24);
          EXPECT_LE(Difference(pictures[i]->At(x, y), pixel), 1)
              << x << ' ' << y << std::hex << ' ' << pictures[i]->At(x, y) << ' ' << pixel;
        }
      }
    }
    // The loop above runs over the drawn frames, so missing ones show up only as words left over
    // here.
    EXPECT_FALSE(expected >> word) << "more frames";
    const auto repeated = DrawFrames(*generator, 2);
    for (size_t i = 0; i < repeated.size(); ++i) {
      ASSERT_EQ(Difference(*repeated[i], *pictures[i % pictures.size()]), 0) << i;
    }
  }
}

TEST(Image, IsWholeOrNotThere) {
  for (const auto& path : AllImages()) {
    const Bytes bytes = ReadFile(path);
    const auto whole = DrawFrames(*Open(bytes));
    // Tries every shorter length. The file may be refused, have fewer frames or fail in some, but
    // a picture that does come must equal the whole one. Each byte of a file costs another round
    // of decoding, so large images would make this very slow.
    for (size_t size = 0; size < bytes.size(); ++size) {
      const auto generator = Open(Bytes(bytes.begin(), bytes.begin() + size));
      if (!generator) continue;
      const auto pictures = DrawFrames(*generator);
      ASSERT_LE(pictures.size(), whole.size());
      for (size_t i = 0; i < pictures.size(); ++i) {
        if (pictures[i]) {
          ASSERT_EQ(Difference(*pictures[i], *whole[i]), 0) << path << ", " << size << " bytes";
        }
      }
    }
  }
}

// The mark at its end tells nothing that the picture doesn't.
TEST(Image, IsWholeWithoutTheEndOfAJpeg) {
  for (const char* name : {"plain.jpg", "turned.jpg", "inks.jpg"}) {
    Bytes bytes = ReadFile(std::filesystem::path("tests/images/jpeg") / name);
    const auto whole = DrawFrames(*Open(bytes));
    // Cuts off the two bytes of the end mark. Unlike in the test above, a missing picture is a
    // failure here.
    bytes.erase(bytes.end() - 2, bytes.end());
    const auto pictures = DrawFrames(*Open(bytes));
    ASSERT_TRUE(pictures[0]) << name;
    EXPECT_EQ(Difference(*pictures[0], *whole[0]), 0) << name;
  }
}

// Programs that edit photos put notes of their own in front, in a segment of the same kind.
TEST(Image, IsUprightBehindOtherNotes) {
  Bytes bytes = ReadFile("tests/images/jpeg/turned.jpg");
  const auto upright = DrawFrames(*Open(bytes));
  // A segment's length counts its own two bytes but not the mark before it: 2 and the 6 bytes of
  // the text with its zero make 8.
  constexpr std::array<uint8_t, 10> kNotes{0xff, 0xe1, 0, 8, 'n', 'o', 't', 'e', 's', 0};
  // Behind the two bytes that start every JPEG, and so ahead of the segment with the orientation.
  bytes.insert(bytes.begin() + 2, kNotes.begin(), kNotes.end());
  const auto pictures = DrawFrames(*Open(bytes));
  ASSERT_TRUE(pictures[0]);
  ASSERT_EQ(pictures[0]->width(), upright[0]->width());
  EXPECT_EQ(Difference(*pictures[0], *upright[0]), 0);
}

TEST(Image, IsRefusedWhenHuge) {
  Bytes bytes = ReadFile("tests/images/gif/two_frames.gif");
  // They follow the six bytes of the signature, two bytes each, so both become 65535. Opening
  // still works, and only decoding refuses.
  std::fill_n(&bytes[6], 4, 0xff);  // width and height
  const auto generator = Open(bytes);
  ASSERT_TRUE(generator);
  EXPECT_EQ(generator->width(), 65535);
  std::string error;
  EXPECT_FALSE(generator->Decode(10, 10, error));
  EXPECT_EQ(error, "the image is too large");

  // One that comes in several scans is large in memory however small it is wanted.
  bytes = ReadFile("tests/images/jpeg/plain.jpg");
  const auto frame = std::ranges::search(bytes, std::array{0xff, 0xc2});
  ASSERT_FALSE(frame.empty());
  // The mark, the length and the precision take five bytes, then come height and width with two
  // bytes each. Both become 0xf0f0, which is 61680.
  std::fill_n(&frame[5], 4, 0xf0);
  const auto progressive = Open(bytes);
  ASSERT_TRUE(progressive);
  EXPECT_FALSE(progressive->Decode(10, 10, error));
  EXPECT_EQ(error, "the image is too large");
}

// A small file may hold gigabytes beside its pixels.
TEST(Image, IsReadWithoutNotesAndSpareProfiles) {
  // Zeros pack into very little, and the few fields written below give them the header of a colour
  // profile, beginning with its own size.
  Bytes profile(7'000'000);
  const auto write = [](Bytes& to, size_t at, std::string_view text) {
    std::ranges::copy(text, to.begin() + at);
  };
  // Four bytes with the highest first, as PNG and colour profiles store their numbers.
  const auto number = [](size_t value) {
    std::string bytes;
    for (const int shift : {24, 16, 8, 0}) bytes.push_back(static_cast<char>(value >> shift));
    return bytes;
  };
  write(profile, 0, number(profile.size()));
  write(profile, 12, "mntrRGB XYZ ");
  write(profile, 36, "acsp");
  // First the upper bound for the buffer; `compress` then replaces it by the size really used, and
  // only that much goes into the chunk.
  uLongf packed_size = compressBound(profile.size());
  Bytes packed(packed_size);
  ASSERT_EQ(compress(packed.data(), &packed_size, profile.data(), profile.size()), Z_OK);

  for (const std::string kind : {"zTXt", "iCCP"}) {
    // Both kinds begin alike: a name, a zero that ends it, and a zero for the packing method.
    std::string chunk = kind + std::string("name\0\0", 6);
    chunk.append(packed.begin(), packed.begin() + packed_size);
    const auto* content = reinterpret_cast<const Bytef*>(chunk.data());
    // The length leaves out the four letters of the kind, but the checksum covers them. Both are
    // worked out before the assignment replaces the text that `content` points into.
    chunk = number(chunk.size() - kind.size()) + chunk + number(crc32(0, content, chunk.size()));
    Bytes bytes = ReadFile("tests/images/png/palette.png");
    // The signature has 8 bytes and the header chunk 25: length, kind, 13 bytes of content and
    // checksum.
    constexpr int kEndOfHeader = 33;
    // Two copies, because a single profile is legitimate and would be unpacked; the reader skips
    // profiles only when there are several.
    for (int i = 0; i < 2; ++i) {
      bytes.insert(bytes.begin() + kEndOfHeader, chunk.begin(), chunk.end());
    }
    // Counts from here on cover both opening and drawing. Unpacking even one copy would add up to
    // 7,000,000.
    unpacked_bytes = 0;
    const auto generator = Open(bytes);
    ASSERT_TRUE(generator);
    EXPECT_TRUE(DrawFrames(*generator)[0]);
    EXPECT_LT(unpacked_bytes, 100'000u) << kind;
  }
}

TEST(Image, MayComeUnencoded) {
  const Bytes bytes = {0x10, 0x20, 0x30, 0xff, 0x40, 0, 0x20, 0x80};
  const auto generator = ImageGenerator::FromRawRgba(nullptr, bytes, 1, 2);
  ASSERT_TRUE(generator);
  std::string error;
  const auto picture = generator->Decode(1, 2, error);
  EXPECT_EQ(picture->At(0, 0), 0xff102030);
  EXPECT_EQ(picture->At(0, 1), 0x80400020);
  // The bytes make two pixels. As unsigned numbers -1 and -2 also multiply to 2, so that pair is
  // refused by its signs alone.
  for (const auto& [width, height] : {std::pair(1, 1), {2, 2}, {-1, -2}, {0, 0}}) {
    EXPECT_FALSE(ImageGenerator::FromRawRgba(nullptr, bytes, width, height)) << width;
  }
}

TEST(Image, IsDecodedAtAnySize) {
  // Blue, red, white and green fields; stored lying on the side.
  const auto generator = Open(ReadFile("tests/images/jpeg/turned.jpg"));
  // The proportions differ, so the sides are scaled independently. The corners must keep their
  // colours, within a margin for lossy storage and for mixing with neighbouring fields.
  for (const auto& [width, height] : {std::pair(8, 16), {4, 4}, {2, 2}, {40, 30}, {3, 100}}) {
    std::string error;
    const auto picture = generator->Decode(width, height, error);
    ASSERT_TRUE(picture) << error;
    ASSERT_EQ(picture->width(), width);
    ASSERT_EQ(picture->height(), height);
    EXPECT_LE(Difference(picture->At(0, 0), 0xff0000ff), 60) << width;
    EXPECT_LE(Difference(picture->At(width - 1, 0), 0xffff0000), 60) << width;
    EXPECT_LE(Difference(picture->At(0, height - 1), 0xffffffff), 60) << width;
    EXPECT_LE(Difference(picture->At(width - 1, height - 1), 0xff00ff00), 60) << width;
  }
  // `Stretch` still accepts sides of 1 << 20, so the first size has to fail for want of memory,
  // with 2^40 pixels. The second exceeds its limit for a side.
  for (const auto& [width, height] : {std::pair(1 << 20, 1 << 20), {1 << 27, 1}}) {
    std::string error;
    EXPECT_FALSE(generator->Decode(width, height, error));
    EXPECT_EQ(error, "no memory for the wanted size");
  }
}

// Large ones get small while they are read.
TEST(Image, ShrinksInOneWayAtAnySize) {
  // These are 4,441,550 pixels, just over the 1 << 22 from which a PNG is shrunk while it is read.
  // Neither side is a multiple of 21, so some pixels are shared between two cells.
  const auto large = Bitmap::Allocate(2110, 2105);
  for (int y = 0; y < large->height(); ++y) {
    for (int x = 0; x < large->width(); ++x) {
      large->Row(y)[x] = Premultiply(static_cast<uint32_t>(x / 9 << 24 | y / 9 << 8 | x * y % 250));
    }
  }
  const auto generator = Open(EncodeImage(*large, ImageByteFormat::kPng));
  ASSERT_TRUE(generator);
  std::string error;
  const auto small = generator->Decode(21, 21, error);
  ASSERT_TRUE(small) << error;
  // The reader weighs the pixels of a cell by how much of them lies in it, while `Stretch` also
  // reaches into the neighbouring cells, so the two agree only roughly.
  EXPECT_LE(Difference(*small, *Stretch(*large, 21, 21)), 3);
}

TEST(Stretch, TakesTheMeanOrTheWayBetween) {
  const auto row = Bitmap::Allocate(4, 1);
  std::ranges::copy(std::array{0xff000000u, 0xff000000u, 0xff0000f0u, 0xff0000f0u},
                    row->Row(0).begin());
  // Each new pixel reaches into the other half: the left one weighs the old ones 0.75, 0.75 and
  // 0.25, which gives 240 * 0.25 / 1.75, or 34, and the right one gets 206.
  const auto half = Stretch(*row, 2, 1);
  EXPECT_LT(half->At(0, 0) & 255, half->At(1, 0) & 255);
  EXPECT_EQ((half->At(0, 0) & 255) + (half->At(1, 0) & 255), 0xf0u);
  EXPECT_EQ(Stretch(*row, 1, 1)->At(0, 0), 0xff000078u);
  const auto twice = Stretch(*row, 8, 2);
  // New pixel 3 has its centre at 3.5 / 2 - 0.5 = 1.25, so it takes a quarter of old pixel 2: 60,
  // or 0x3c. Pixel 4 takes three quarters, 180.
  EXPECT_EQ(twice->At(3, 1), 0xff00003cu);
  EXPECT_EQ(twice->At(4, 1), 0xff0000b4u);
}

TEST(EncodeImage, WritesEachForm) {
  const auto bitmap = Bitmap::Allocate(2, 1);
  bitmap->Row(0)[0] = 0xff102030;
  bitmap->Row(0)[1] = 0x80400020;
  EXPECT_EQ(EncodeImage(*bitmap, ImageByteFormat::kRawRgba),
            (Bytes{0x10, 0x20, 0x30, 0xff, 0x40, 0, 0x20, 0x80}));
  EXPECT_EQ(EncodeImage(*bitmap, ImageByteFormat::kRawUnmodified),
            EncodeImage(*bitmap, ImageByteFormat::kRawRgba));
  // Dividing by alpha undoes the multiplication: 0x40 * 255 / 0x80 is 127.5, rounded to 0x80.
  EXPECT_EQ(EncodeImage(*bitmap, ImageByteFormat::kRawStraightRgba),
            (Bytes{0x10, 0x20, 0x30, 0xff, 0x80, 0, 0x40, 0x80}));
  const Bytes extended = EncodeImage(*bitmap, ImageByteFormat::kRawExtendedRgba);
  ASSERT_EQ(extended.size(), 32u);
  float channels[8];
  std::memcpy(channels, extended.data(), sizeof channels);
  EXPECT_FLOAT_EQ(channels[0], 16 / 255.f);
  // Red of the second pixel, 64 / 128, is divided by alpha without rounding to a byte first, which
  // would give 128 / 255.
  EXPECT_FLOAT_EQ(channels[4], 0.5f);
  EXPECT_FLOAT_EQ(channels[7], 128 / 255.f);

  const auto png = Open(EncodeImage(*bitmap, ImageByteFormat::kPng));
  ASSERT_TRUE(png);
  std::string error;
  EXPECT_EQ(Difference(*png->Decode(2, 1, error), *bitmap), 0);
  EXPECT_TRUE(EncodeImage(*bitmap, ImageByteFormat{5}).empty());
}

}  // namespace
}  // namespace engine
