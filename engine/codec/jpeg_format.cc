/*
 * Reads JPEG pictures through libjpeg. ReadJpeg looks only at the header, for the size and the
 * orientation, and JpegGenerator keeps these with the encoded bytes. Each decoding makes a new
 * JpegReader, which has to be used in order: header, Shrink, a bitmap of the output size, then
 * ReadInto. The result is turned upright last, so sizes outside the reader are those of the
 * upright picture and sizes inside it are those of the stored one.
 */
#include <csetjmp>
#include <cstdio>
// These need the ones above.
#include <jerror.h>
#include <jpeglib.h>

#include <algorithm>

#include "engine/codec/formats.h"
#include "engine/codec/orientation.h"
#include "engine/display_list/pixel.h"

namespace engine {
namespace {

constexpr int kExifMarker = JPEG_APP0 + 1;
constexpr int kMostScans = 100;  // a small file can ask for millions, each over the whole picture

// libjpeg's reader. It reports errors by a long jump out of its functions, so each call goes
// through `Try`, and what is called there must own nothing.
class JpegReader {
 public:
  explicit JpegReader(std::span<const uint8_t> bytes) {
    // The error handler must stand before the first call, since creating the decompressor can fail
    // already. libjpeg keeps this pointer and client_data when it clears the rest of the struct.
    jpeg_.err = jpeg_std_error(&errors_);
    jpeg_.client_data = this;
    errors_.error_exit = [](j_common_ptr jpeg) { Reader(jpeg).Fail(); };
    // Other warnings are ignored, and the picture is shown with whatever damage they stand for.
    errors_.emit_message = [](j_common_ptr jpeg, int) {
      // The rest of the picture would be grey.
      if (jpeg->err->msg_code == JWRN_HIT_MARKER) Reader(jpeg).Fail();
      if (jpeg->err->msg_code == JWRN_JPEG_EOF) Reader(jpeg).lacks_end_ = true;
    };
    has_header_ = Try([&] {
      jpeg_create_decompress(&jpeg_);
      // A picture of several scans is kept whole until the last, however small it is wanted.
      jpeg_.mem->max_memory_to_use = Bitmap::kMostBytes;
      jpeg_mem_src(&jpeg_, bytes.data(), bytes.size());
      jpeg_save_markers(&jpeg_, kExifMarker, 0xffff);
      jpeg_read_header(&jpeg_, true);
    });
    // Set after the header is read because jpeg_create_decompress would have wiped it.
    jpeg_.progress = &progress_;
    progress_.progress_monitor = [](j_common_ptr jpeg) {
      if (Reader(jpeg).jpeg_.input_scan_number > kMostScans) {
        std::snprintf(Reader(jpeg).error_, sizeof error_, "too many scans");
        std::longjmp(Reader(jpeg).on_error_, 1);
      }
    };
  }
  // Works after a failed start too: jpeg_ begins as zeros, and libjpeg frees nothing where there
  // is no memory manager.
  ~JpegReader() { jpeg_destroy_decompress(&jpeg_); }
  JpegReader(const JpegReader&) = delete;

  bool has_header() const { return has_header_; }
  const char* error() const { return error_; }
  int width() const { return int(jpeg_.image_width); }
  int height() const { return int(jpeg_.image_height); }

  Orientation ReadOrientation() const {
    Orientation orientation;  // XMP has the same marker, and may stand first
    // Stops at the first marker that asks for a turn; one without a usable orientation leaves it
    // upright, and the search goes on.
    for (auto* marker = jpeg_.marker_list; marker && orientation.IsUpright();
         marker = marker->next) {
      orientation = Orientation::FromExif({marker->data, marker->data_length});
    }
    return orientation;
  }

  // Leaves out detail while the picture stays at least that large.
  bool Shrink(int width, int height) {
    // Tries 1/8, 2/8 and so on. For 4000 by 3000 wanted at 750 by 562, 1/8 gives 500 by 375, too
    // small, and 2/8 gives 1000 by 750, which is taken. If nothing up to 7/8 is enough, the loop
    // ends at 8/8, the full size, which the last call then works out.
    jpeg_.scale_denom = 8;
    for (jpeg_.scale_num = 1; jpeg_.scale_num < 8; ++jpeg_.scale_num) {
      if (!Try([&] { jpeg_calc_output_dimensions(&jpeg_); })) return false;
      if (int(jpeg_.output_width) >= width && int(jpeg_.output_height) >= height) break;
    }
    return Try([&] { jpeg_calc_output_dimensions(&jpeg_); });
  }
  int output_width() const { return int(jpeg_.output_width); }
  int output_height() const { return int(jpeg_.output_height); }

  bool ReadInto(Bitmap& bitmap) {
    // libjpeg doesn't turn four inks into red, green and blue, so they are read as they are and
    // mixed afterwards. Both forms take 4 bytes a pixel and fit the bitmap's rows.
    const bool four_inks = jpeg_.jpeg_color_space == JCS_CMYK || jpeg_.jpeg_color_space == JCS_YCCK;
    jpeg_.out_color_space = four_inks ? JCS_CMYK : JCS_EXT_BGRA;
    const bool read = Try([&] {
      jpeg_start_decompress(&jpeg_);
      while (jpeg_.output_scanline < jpeg_.output_height) {
        auto* row = reinterpret_cast<JSAMPROW>(bitmap.Row(int(jpeg_.output_scanline)).data());
        jpeg_read_scanlines(&jpeg_, &row, 1);
      }
      // Judged only now, because what is missing can't be known before all scans are read. ERREXIT
      // ends up in Fail, so `read` becomes false.
      if (lacks_end_ && !IsWhole()) ERREXIT(&jpeg_, JERR_INPUT_EOF);
    });
    if (read && four_inks) MixInks(bitmap);
    return read;
  }

 private:
  static JpegReader& Reader(j_common_ptr jpeg) {
    return *static_cast<JpegReader*>(jpeg->client_data);
  }

  template <class Call>
  bool Try(const Call& call) {
    // setjmp returns a second time, with 1, when something below jumps. This frame must still be
    // active then, which is why the call is made from in here.
    if (setjmp(on_error_) != 0) return false;
    call();
    return true;
  }

  [[noreturn]] void Fail() {
    // libjpeg reports this when it would go over max_memory_to_use and has nowhere else to put the
    // data.
    if (errors_.msg_code == JERR_NO_BACKING_STORE) {
      std::snprintf(error_, sizeof error_, "the image is too large");
    } else {
      errors_.format_message(reinterpret_cast<j_common_ptr>(&jpeg_), error_);
    }
    std::longjmp(on_error_, 1);
  }

  // Many files lack nothing but the mark at their end.
  bool IsWhole() {
    // With a single scan, rows that lack data have already failed through JWRN_HIT_MARKER. With
    // several, whole scans could be absent without a trace, so such a picture doesn't count as
    // whole.
    if (!jpeg_.progressive_mode) return !jpeg_has_multiple_scans(&jpeg_);
    // For each coefficient of each component, the number of low bits still to come, or -1 if none
    // was seen; three components make 192 entries in a row. Only zeros mean that full precision
    // was reached.
    const int* const missing_bits = jpeg_.coef_bits[0];
    return std::all_of(missing_bits, missing_bits + jpeg_.num_components * DCTSIZE2,
                       [](int bits) { return bits == 0; });
  }

  // Printing programs store how much of each ink is missing.
  void MixInks(Bitmap& bitmap) const {
    // With Adobe's marker the values already say how much ink is missing. Otherwise they are
    // flipped: 0, no ink at all, becomes 0xffffffff.
    const uint32_t inversion = jpeg_.saw_Adobe_marker ? 0 : 0xffffffff;
    for (int y = 0; y < bitmap.height(); ++y) {
      for (uint32_t& pixel : bitmap.Row(y)) {
        const uint32_t inks = pixel ^ inversion;  // cyan in the lowest byte
        const uint32_t black = inks >> 24;
        pixel = 0xff000000 | MultiplyChannels(inks & 255, black) << 16 |
                MultiplyChannels(inks >> 8 & 255, black) << 8 |
                MultiplyChannels(inks >> 16 & 255, black);
      }
    }
  }

  jpeg_decompress_struct jpeg_{};
  jpeg_error_mgr errors_{};
  jpeg_progress_mgr progress_{};
  // Holds the place of the latest Try, and is good only while that runs; a Try inside another
  // would overwrite it.
  std::jmp_buf on_error_;
  char error_[JMSG_LENGTH_MAX] = "";
  bool lacks_end_ = false;
  bool has_header_;
};

class JpegGenerator : public ImageGenerator {
 public:
  JpegGenerator(EncodedImage image, int width, int height, Orientation orientation)
      : ImageGenerator(width, height), image_(std::move(image)), orientation_(orientation) {}

  bool DrawFrame(int, Bitmap& canvas, std::string& error) const override {
    // At the full size Shrink can't end on a smaller output, so the rows match those of the
    // canvas.
    const auto bitmap = DecodeAtLeast(width(), height(), error);
    if (!bitmap) return false;
    for (int y = 0; y < height(); ++y) std::ranges::copy(bitmap->Row(y), canvas.Row(y).begin());
    return true;
  }

 private:
  std::shared_ptr<Bitmap> DecodeAtLeast(int width, int height, std::string& error) const override {
    // The wanted size is that of the upright picture: 300 by 400 has to be asked of the reader as
    // 400 by 300.
    if (orientation_.transposed) std::swap(width, height);
    JpegReader reader(image_.bytes);
    if (!reader.has_header() || !reader.Shrink(width, height)) {
      error = reader.error();
      return nullptr;
    }
    auto bitmap = Bitmap::Allocate(reader.output_width(), reader.output_height());
    if (!bitmap) {
      error = "the image is too large";
      return nullptr;
    }
    if (!reader.ReadInto(*bitmap)) {
      error = reader.error();
      return nullptr;
    }
    if (orientation_.IsUpright()) return bitmap;
    bitmap = TurnUpright(*bitmap, orientation_);
    if (!bitmap) error = "no memory for turning the image";
    return bitmap;
  }

  const EncodedImage image_;
  const Orientation orientation_;
};

}  // namespace

std::unique_ptr<ImageGenerator> ReadJpeg(EncodedImage image) {
  const JpegReader reader(image.bytes);
  if (!reader.has_header()) return nullptr;
  const Orientation orientation = reader.ReadOrientation();
  int width = reader.width();
  int height = reader.height();
  // A quarter turn exchanges the sides, and the generator must report the size as it will be
  // shown.
  if (orientation.transposed) std::swap(width, height);
  return std::make_unique<JpegGenerator>(std::move(image), width, height, orientation);
}

}  // namespace engine
