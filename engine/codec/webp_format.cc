/*
 * Splits a WebP file into frames and decodes them one at a time onto a canvas that the caller
 * keeps. ReadWebp makes one pass over the frames to note area, disposal and duration, then hands
 * the bytes and the demuxer to a generator. The generator looks a frame up again when it is drawn,
 * and decodes it straight into the canvas or, where it must be blended, by way of a temporary
 * bitmap.
 */
#include <webp/decode.h>
#include <webp/demux.h>

#include "engine/codec/formats.h"
#include "engine/display_list/pixel.h"

namespace engine {
namespace {

using Demuxer = std::unique_ptr<WebPDemuxer, decltype(&WebPDemuxDelete)>;

class WebpGenerator : public ImageGenerator {
 public:
  // The base is built first, so it can still read size and play count from `demuxer` before that
  // is moved away.
  WebpGenerator(EncodedImage image, Demuxer demuxer, std::vector<FrameInfo> frames)
      : ImageGenerator(int(WebPDemuxGetI(demuxer.get(), WEBP_FF_CANVAS_WIDTH)),
                       int(WebPDemuxGetI(demuxer.get(), WEBP_FF_CANVAS_HEIGHT)), std::move(frames),
                       PlayCount(*demuxer)),
        image_(std::move(image)),
        demuxer_(std::move(demuxer)) {}

  bool DrawFrame(int index, Bitmap& canvas, std::string& error) const override {
    WebPIterator frame;
    // libwebp counts frames from 1 and takes 0 for the last one.
    if (!WebPDemuxGetFrame(demuxer_.get(), index + 1, &frame)) {
      error = "the frame is missing";
      return false;
    }
    DisposeRequiredFrame(index, canvas);
    // A frame without alpha covers whatever is beneath it, so it can do without the extra bitmap.
    const bool blended = frame.has_alpha && frame.blend_method == WEBP_MUX_BLEND;
    const bool drawn = blended ? Blend(frame, canvas, error)
                               : Read(frame, canvas, frame.x_offset, frame.y_offset, error);
    WebPDemuxReleaseIterator(&frame);
    return drawn;
  }

 private:
  static uint32_t PlayCount(const WebPDemuxer& demuxer) {
    const uint32_t count = WebPDemuxGetI(&demuxer, WEBP_FF_LOOP_COUNT);
    return count == 0 ? kInfinitePlayCount : count;
  }

  static bool Blend(const WebPIterator& frame, Bitmap& canvas, std::string& error) {
    const auto top = Bitmap::Allocate(frame.width, frame.height);
    if (!top) error = "no memory for the frame";
    if (!top || !Read(frame, *top, 0, 0, error)) return false;
    for (int y = 0; y < frame.height; ++y) {
      const auto from = top->Row(y);
      const auto to = canvas.Row(frame.y_offset + y).subspan(frame.x_offset);
      for (int x = 0; x < frame.width; ++x) to[x] = DrawOver(from[x], to[x]);
    }
    return true;
  }

  static bool Read(const WebPIterator& frame, Bitmap& target, int left, int top,
                   std::string& error) {
    WebPDecoderConfig config;
    WebPInitDecoderConfig(&config);
    uint32_t* const start = &target.Row(top)[left];
    // Blue first and multiplied by alpha is the form that Bitmap keeps, so nothing needs
    // converting afterwards.
    config.output.colorspace = MODE_bgrA;
    config.output.is_external_memory = 1;
    config.output.u.RGBA.rgba = reinterpret_cast<uint8_t*>(start);
    config.output.u.RGBA.stride = int(target.row_bytes());
    // Counted from the first pixel written to the end of the bitmap. On a canvas of 100 by 50 a
    // frame at (10, 20) starts 2010 pixels in, which leaves 20000 - 8040 = 11960 bytes.
    config.output.u.RGBA.size = target.byte_size() - 4 * size_t(start - target.Row(0).data());
    const VP8StatusCode status = WebPDecode(frame.fragment.bytes, frame.fragment.size, &config);
    if (status != VP8_STATUS_OK) error = "WebP status " + std::to_string(status);
    return status == VP8_STATUS_OK;
  }

  // The demuxer points into these bytes and holds no copy, so the two have to live together.
  const EncodedImage image_;
  const Demuxer demuxer_;
};

}  // namespace

std::unique_ptr<ImageGenerator> ReadWebp(EncodedImage image) {
  const WebPData data{image.bytes.data(), image.bytes.size()};
  Demuxer demuxer(WebPDemux(&data), WebPDemuxDelete);
  if (!demuxer) return nullptr;
  std::vector<FrameInfo> frames;
  WebPIterator frame;
  for (bool more = WebPDemuxGetFrame(demuxer.get(), 1, &frame); more;
       more = WebPDemuxNextFrame(&frame)) {
    const bool cleared = frame.dispose_method == WEBP_MUX_DISPOSE_BACKGROUND;
    frames.push_back({.area = {frame.x_offset, frame.y_offset, frame.x_offset + frame.width,
                               frame.y_offset + frame.height},
                      .disposal = cleared ? Disposal::kRestoreBackground : Disposal::kKeep,
                      .duration = frame.duration});
  }
  WebPDemuxReleaseIterator(&frame);
  if (frames.empty()) return nullptr;
  return std::make_unique<WebpGenerator>(std::move(image), std::move(demuxer), std::move(frames));
}

}  // namespace engine
