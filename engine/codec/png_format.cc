#include <png.h>

#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>
#include <utility>
#include <vector>

#include "engine/codec/formats.h"
#include "engine/display_list/pixel.h"

namespace engine {
namespace {

// Adds up what falls into each of a row of cells, of which there are fewer than things to add.
class Cells {
 public:
  using Pixel = std::array<uint64_t, 4>;

  Cells(int things, int cells) : things_(things), cells_(cells) {}

  // Calls add(cell, weight) for the one or two cells in which this thing lies. The weights in a
  // cell add up to the number of things.
  void Spread(int thing, const auto& add) const {
    const int64_t start = int64_t{thing} * cells_, end = start + cells_;
    const auto cell = static_cast<int>(start / things_);
    const int64_t border = (int64_t{cell} + 1) * things_;
    add(cell, static_cast<uint64_t>(std::min(end, border) - start));
    if (end > border) add(cell + 1, static_cast<uint64_t>(end - border));
  }

 private:
  const int things_, cells_;
};

constexpr png_byte kProfile[] = "iCCP";

// A file may have one colour profile, but libpng unpacks as many as there are.
bool HasSeveralProfiles(std::span<const uint8_t> bytes) {
  constexpr size_t kSignature = 8, kAroundContent = 12;
  int profiles = 0;
  for (size_t at = kSignature; at + kAroundContent <= bytes.size();
       at += kAroundContent + png_get_uint_32(&bytes[at])) {
    profiles += std::equal(kProfile, kProfile + 4, &bytes[at + 4]);
  }
  return profiles > 1;
}

// libpng's reader for a picture in memory. It reports errors by a long jump out of its functions,
// so what is called through `Try` must own nothing.
class PngReader {
 public:
  explicit PngReader(std::span<const uint8_t> bytes) : rest_(bytes) {
    png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, Fail, [](png_structp, auto) {});
    if (png_) info_ = png_create_info_struct(png_);
    if (!info_) return;
    png_set_read_fn(png_, this, Read);
    // A small file may hold gigabytes of notes, and nobody reads them.
    png_set_chunk_cache_max(png_, 1);
    has_header_ = Try([&] {
      if (HasSeveralProfiles(bytes)) {
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, kProfile, 1);
      }
      png_read_info(png_, info_);
    });
  }
  ~PngReader() { png_destroy_read_struct(&png_, &info_, nullptr); }
  PngReader(const PngReader&) = delete;

  bool has_header() const { return has_header_; }
  const char* error() const { return error_; }
  int width() const { return static_cast<int>(png_get_image_width(png_, info_)); }
  int height() const { return static_cast<int>(png_get_image_height(png_, info_)); }

  // libpng's own function for this takes rows of deep interlaced pictures for others.
  bool ReadInto(Bitmap& bitmap) {
    return Try([&] {
      for (int passes = Start(); passes > 0; --passes) {
        for (int y = 0; y < bitmap.height(); ++y) {
          png_read_row(png_, reinterpret_cast<png_bytep>(bitmap.Row(y).data()), nullptr);
        }
      }
    });
  }

  // Makes the picture smaller while its rows are read: a small file may hold one of a gigabyte.
  // Null when it failed, or when the file has its rows in another order.
  std::shared_ptr<Bitmap> ReadSmaller(int width, int height) {
    if (png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE || !Try([&] { Start(); })) {
      return nullptr;
    }
    const int full_width = this->width(), full_height = this->height();
    const Cells columns(full_width, width), rows(full_height, height);
    const uint64_t weight_of_pixel = uint64_t(full_width) * full_height;

    const auto bitmap = Bitmap::Allocate(width, height);
    if (!bitmap) return nullptr;
    std::vector<uint32_t> row(full_width);
    std::vector<Pixel> row_sums(width), sums(size_t(width) * 2);  // Of two rows in turn.
    const auto finish = [&](int y) {
      const auto begin = sums.begin() + y % 2 * width;
      std::transform(begin, begin + width, bitmap->Row(y).begin(),
                     [&](const Pixel& sum) { return Mean(sum, weight_of_pixel); });
      std::fill_n(begin, width, Pixel{});
    };
    const bool is_read = Try([&] {
      int reached = 0;
      for (int y = 0; y < full_height; ++y) {
        png_read_row(png_, reinterpret_cast<png_bytep>(row.data()), nullptr);
        std::ranges::fill(row_sums, Pixel{});
        for (int x = 0; x < full_width; ++x) {
          const uint32_t pixel = Premultiply(row[x]);
          columns.Spread(x, [&](int cell, uint64_t weight) {
            for (int i = 0; i < 4; ++i) row_sums[cell][i] += (pixel >> 8 * i & 0xFF) * weight;
          });
        }
        rows.Spread(y, [&](int cell, uint64_t weight) {
          if (cell != reached) finish(std::exchange(reached, cell));
          for (int x = 0; x < width; ++x) {
            Pixel& sum = sums[cell % 2 * width + x];
            for (int i = 0; i < 4; ++i) sum[i] += row_sums[x][i] * weight;
          }
        });
      }
      finish(reached);
    });
    return is_read ? bitmap : nullptr;
  }

 private:
  using Pixel = Cells::Pixel;
  static uint32_t Mean(const Pixel& sum, uint64_t weight) {
    uint32_t pixel = 0;
    for (int i = 0; i < 4; ++i) {
      pixel |= static_cast<uint32_t>((sum[i] + weight / 2) / weight) << 8 * i;
    }
    return pixel;
  }

  // Returns how often all rows are to be read.
  int Start() {
    const int passes = png_set_interlace_handling(png_);
    png_set_alpha_mode(png_, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB);
    png_set_expand(png_);
    png_set_scale_16(png_);
    png_set_gray_to_rgb(png_);
    png_set_add_alpha(png_, 0xFF, PNG_FILLER_AFTER);
    png_set_bgr(png_);
    png_read_update_info(png_, info_);
    return passes;
  }

  template <class Call>
  bool Try(const Call& call) {
    if (setjmp(on_error_) != 0) return false;
    call();
    return true;
  }
  [[noreturn]] static void Fail(png_structp png, png_const_charp message) {
    auto& reader = *static_cast<PngReader*>(png_get_error_ptr(png));
    std::snprintf(reader.error_, sizeof reader.error_, "%s", message);
    std::longjmp(reader.on_error_, 1);
  }
  static void Read(png_structp png, png_bytep to, size_t size) {
    auto& rest = static_cast<PngReader*>(png_get_io_ptr(png))->rest_;
    if (rest.size() < size) png_error(png, "the file ends too soon");
    std::copy_n(rest.begin(), size, to);
    rest = rest.subspan(size);
  }

  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
  std::span<const uint8_t> rest_;
  std::jmp_buf on_error_;
  char error_[128] = "";
  bool has_header_ = false;
};

class PngGenerator : public ImageGenerator {
 public:
  PngGenerator(EncodedImage image, int width, int height)
      : ImageGenerator(width, height), image_(std::move(image)) {}

  bool DrawFrame(int, Bitmap& canvas, std::string& error) const override {
    PngReader reader(image_.bytes);
    if (!reader.has_header() || !reader.ReadInto(canvas)) {
      error = reader.error();
      return false;
    }
    for (int y = 0; y < height(); ++y) {
      for (uint32_t& pixel : canvas.Row(y)) pixel = Premultiply(pixel);
    }
    return true;
  }

 private:
  std::shared_ptr<Bitmap> DecodeAtLeast(int wanted_width, int wanted_height,
                                        std::string& error) const override {
    constexpr int64_t kLarge = 1 << 22;  // Pixels.
    const bool shrinks =
        wanted_width > 0 && wanted_width < width() && wanted_height > 0 && wanted_height < height();
    if (shrinks && int64_t{width()} * height() > kLarge) {
      PngReader reader(image_.bytes);
      auto bitmap = reader.has_header() ? reader.ReadSmaller(wanted_width, wanted_height) : nullptr;
      if (bitmap) return bitmap;
    }
    return ImageGenerator::DecodeAtLeast(wanted_width, wanted_height, error);
  }

  const EncodedImage image_;
};

}  // namespace

std::unique_ptr<ImageGenerator> ReadPng(EncodedImage image) {
  const PngReader reader(image.bytes);
  if (!reader.has_header()) return nullptr;
  return std::make_unique<PngGenerator>(std::move(image), reader.width(), reader.height());
}

}  // namespace engine
