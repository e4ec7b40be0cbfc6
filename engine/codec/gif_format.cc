/*
 * Reads GIF pictures in two stages. GifScanner walks the whole file once, without unpacking
 * pixels, and notes each frame's place, area, disposal, duration and transparent colour.
 * GifGenerator keeps those notes with the encoded bytes, and for each frame it draws it opens a
 * fresh GifReader, jumps to the noted place and unpacks just that frame. No reader outlives a
 * call, so drawing changes nothing in the generator.
 */
#include <gif_lib.h>

#include <algorithm>
#include <array>
#include <string_view>

#include "engine/codec/formats.h"

namespace engine {
namespace {

// giflib over bytes in memory. It reads from any place in them, so each frame can be read by
// itself.
class GifReader {
 public:
  explicit GifReader(std::span<const uint8_t> bytes) : bytes_(bytes) {
    // Opening already reads the file's header and the palette common to all frames. On failure the
    // result is null, which both users of this class check for.
    file_ = DGifOpen(this, Read, nullptr);
  }
  ~GifReader() {
    if (file_) DGifCloseFile(file_, nullptr);
  }
  // giflib holds a pointer to this object, which a copy would not update.
  GifReader(const GifReader&) = delete;

  GifFileType* file() const { return file_; }
  size_t position() const { return position_; }
  void set_position(size_t position) { position_ = position; }

 private:
  // giflib calls this whenever it needs bytes. Near the end it hands over fewer than were asked
  // for, even 0, which giflib takes as a failed read; that is how a file that is cut off shows
  // itself.
  static int Read(GifFileType* file, GifByteType* target, int size) {
    auto& reader = *static_cast<GifReader*>(file->UserData);
    const size_t count = std::min(size_t(size), reader.bytes_.size() - reader.position_);
    std::copy_n(reader.bytes_.begin() + reader.position_, count, target);
    reader.position_ += count;
    return int(count);
  }

  const std::span<const uint8_t> bytes_;
  size_t position_ = 0;
  GifFileType* file_;
};

struct GifFrame {
  size_t position;  // of its description
  int transparent_index;
};

struct GifContents {
  int width;
  int height;
  std::vector<FrameInfo> infos;
  std::vector<GifFrame> frames;
  uint32_t play_count = 1;
};

// Notes all frames without unpacking them. One that is cut off ends the list, so of a file that
// isn't complete the part before that is shown.
class GifScanner {
 public:
  explicit GifScanner(std::span<const uint8_t> bytes) : reader_(bytes) {}

  GifContents Scan() {
    GifRecordType record;
    while (reader_.file() && DGifGetRecordType(reader_.file(), &record) == GIF_OK) {
      // Anything but a frame or an extension, such as the mark at the end of the file, stops the
      // scan.
      const bool read = record == IMAGE_DESC_RECORD_TYPE  ? ScanFrame()
                        : record == EXTENSION_RECORD_TYPE ? ScanExtension()
                                                          : false;
      if (!read) break;
    }
    return std::move(contents_);
  }

 private:
  bool ScanFrame() {
    GifFileType* const file = reader_.file();
    // The byte that announces a frame has been read by now, so this is the place of the
    // description itself, just where DGifGetImageDesc has to start when the frame is drawn.
    const size_t position = reader_.position();
    if (DGifGetImageDesc(file) != GIF_OK) return false;
    const GifImageDesc area = file->Image;
    // Steps over the packed pixels block by block; a null block marks their end. A frame is noted
    // only after that, so one whose data stops early never gets into the list.
    int code_size;
    GifByteType* block;
    int status = DGifGetCode(file, &code_size, &block);
    while (status == GIF_OK && block) status = DGifGetCodeNext(file, &block);
    if (status != GIF_OK) return false;

    // The first frame settles the image's size. With a stated width of 100 and a first frame 90
    // wide at 20, the image becomes 110 wide.
    if (contents_.frames.empty()) {
      // Some files give a size that their own first frame doesn't fit in.
      contents_.width = std::max(file->SWidth, area.Left + area.Width);
      contents_.height = std::max(file->SHeight, area.Top + area.Height);
    }
    // Later frames are cut to that size: in an image 110 wide, a frame from 100 to 130 gets the
    // area 100 to 110, and one that starts at 120 gets an empty one at the edge. Clearing the area
    // later relies on this.
    const auto within = [](int value, int size) { return std::min(value, size); };
    contents_.infos.push_back(
        {.area = {within(area.Left, contents_.width), within(area.Top, contents_.height),
                  within(area.Left + area.Width, contents_.width),
                  within(area.Top + area.Height, contents_.height)},
         .disposal = control_.DisposalMode == DISPOSE_BACKGROUND ? Disposal::kRestoreBackground
                     : control_.DisposalMode == DISPOSE_PREVIOUS ? Disposal::kRestorePrevious
                                                                 : Disposal::kKeep,
         .duration = control_.DelayTime * 10});
    contents_.frames.push_back({position, control_.TransparentColor});
    // The control block holds for one frame only; without this, the next frame would inherit its
    // delay, disposal and transparent colour.
    control_ = kNoControl;
    return true;
  }

  bool ScanExtension() {
    int kind;
    GifByteType* block;  // its first byte is its length
    int status = DGifGetExtension(reader_.file(), &kind, &block);
    if (status == GIF_OK && block && kind == GRAPHICS_EXT_FUNC_CODE) {
      DGifExtensionToGCB(block[0], block + 1, &control_);
    }
    // The vertical tab is the number 11, the length of the name behind it, so length and name are
    // compared in one go.
    const bool is_loop = status == GIF_OK && block && kind == APPLICATION_EXT_FUNC_CODE &&
                         std::string_view(reinterpret_cast<char*>(block), 12) == "\vNETSCAPE2.0";
    while (status == GIF_OK && block) {
      status = DGifGetExtensionNext(reader_.file(), &block);
      if (status == GIF_OK && block && is_loop && block[0] >= 3 && block[1] == 1) {
        // The count has its low byte first and tells how often to repeat after the first time:
        // bytes 2 and 0 mean 2 repetitions, thus 3 plays, while 0 means without end.
        const uint32_t repetitions = block[2] | block[3] << 8;
        contents_.play_count =
            repetitions == 0 ? ImageGenerator::kInfinitePlayCount : repetitions + 1;
      }
    }
    return status == GIF_OK;
  }

  static constexpr GraphicsControlBlock kNoControl{.DisposalMode = DISPOSAL_UNSPECIFIED,
                                                   .UserInputFlag = false,
                                                   .DelayTime = 0,
                                                   .TransparentColor = NO_TRANSPARENT_COLOR};

  GifReader reader_;
  GifContents contents_{};
  GraphicsControlBlock control_ = kNoControl;  // belongs to the next frame
};

class GifGenerator : public ImageGenerator {
 public:
  GifGenerator(EncodedImage image, GifContents contents)
      : ImageGenerator(contents.width, contents.height, std::move(contents.infos),
                       contents.play_count),
        image_(std::move(image)),
        frames_(std::move(contents.frames)) {}

  bool DrawFrame(int index, Bitmap& canvas, std::string& error) const override {
    // Must come before any pixel is drawn, since the area it clears may overlap this frame.
    DisposeRequiredFrame(index, canvas);
    GifReader reader(image_.bytes);
    GifFileType* const file = reader.file();
    // Opening has left the reader behind the header with the common palette loaded, so it can go
    // straight to the frame without reading those before it.
    reader.set_position(frames_[index].position);
    if (!file || DGifGetImageDesc(file) != GIF_OK) {
      error = "the frame can't be read";
      return false;
    }
    const Palette palette = ReadPalette(*file, frames_[index].transparent_index);
    const GifImageDesc& area = file->Image;
    std::vector<GifPixelType> line(area.Width);
    // Lines can only be unpacked in the order they are stored. An interlaced frame of 8 lines
    // stores 0, then 4, then 2 and 6, then 1, 3, 5 and 7.
    for (const auto [first, step] : Passes(area.Interlace)) {
      for (int y = first; y < area.Height; y += step) {
        // Without interlacing, all further lines lie below the canvas too. An interlaced frame
        // can't stop here, for later passes return to lines higher up.
        if (!area.Interlace && area.Top + y >= canvas.height()) return true;
        if (DGifGetLine(file, line.data(), area.Width) != GIF_OK) {
          const char* const reason = GifErrorString(file->Error);
          error = reason ? reason : "damaged frame";
          return false;
        }
        DrawLine(line, palette, area.Left, area.Top + y, canvas);
      }
    }
    return true;
  }

 private:
  using Palette = std::array<uint32_t, 256>;  // 0 leaves the pixel as it is
  struct Pass {
    int first;
    int step;
  };

  static std::vector<Pass> Passes(bool interlaced) {
    if (interlaced) return {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    return {{0, 1}};
  }

  static Palette ReadPalette(const GifFileType& file, int transparent_index) {
    // Entries beyond the file's colours stay 0, so pixels with such an index draw nothing. Real
    // colours have full alpha, which keeps even black apart from 0.
    Palette palette{};
    // A frame's own palette goes before the common one; there may be neither.
    const ColorMapObject* const colors = file.Image.ColorMap ? file.Image.ColorMap : file.SColorMap;
    for (int i = 0; colors && i < std::min(colors->ColorCount, 256); ++i) {
      const GifColorType& color = colors->Colors[i];
      palette[i] = 0xff000000u | color.Red << 16 | color.Green << 8 | color.Blue;
    }
    if (transparent_index >= 0) palette[transparent_index & 255] = 0;
    return palette;
  }

  static void DrawLine(const std::vector<GifPixelType>& line, const Palette& palette, int left,
                       int y, Bitmap& canvas) {
    if (y >= canvas.height()) return;
    const auto row = canvas.Row(y);
    // A frame may reach past the right edge, as only its noted area was cut, not its lines.
    for (size_t x = 0; x < line.size() && left + x < row.size(); ++x) {
      if (const uint32_t color = palette[line[x]]) row[left + x] = color;
    }
  }

  const EncodedImage image_;
  const std::vector<GifFrame> frames_;
};

}  // namespace

std::unique_ptr<ImageGenerator> ReadGif(EncodedImage image) {
  GifContents contents = GifScanner(image.bytes).Scan();
  // Also the way out for bytes that giflib couldn't open: the scan then found no frames.
  if (contents.frames.empty() || contents.width == 0 || contents.height == 0) return nullptr;
  return std::make_unique<GifGenerator>(std::move(image), std::move(contents));
}

}  // namespace engine
