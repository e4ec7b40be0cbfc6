// Reads and draws SVGs for SvgDocument, in a process of its own: librsvg can neither be stopped nor
// limited, and a short text can end whoever uses it. Ends with the thread that has started it.

#include <librsvg/rsvg.h>
#include <malloc.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <memory>
#include <string>

#include "engine/raster/pixel_view.h"
#include "engine/svg/painter_messages.h"

namespace engine {
namespace {

constexpr rlim_t kMostMemory = rlim_t{2} << 30;
constexpr double kPixelsPerInch = 90;
constexpr double kFontSize = 12;  // of a document that sets none

struct Unref {
  void operator()(RsvgHandle* handle) const { g_object_unref(handle); }
};
using Document = std::unique_ptr<RsvgHandle, Unref>;

SvgLength ToPixels(RsvgLength length) {
  switch (length.unit) {
    case RSVG_UNIT_PERCENT:
      return {length.length, true};
    case RSVG_UNIT_PX:
      return {length.length};
    case RSVG_UNIT_EM:
      return {length.length * kFontSize};
    case RSVG_UNIT_EX:
      return {length.length * kFontSize / 2};
    case RSVG_UNIT_IN:
      return {length.length * kPixelsPerInch};
    case RSVG_UNIT_CM:
      return {length.length * kPixelsPerInch / 2.54};
    case RSVG_UNIT_MM:
      return {length.length * kPixelsPerInch / 25.4};
    case RSVG_UNIT_PT:
      return {length.length * kPixelsPerInch / 72};
    case RSVG_UNIT_PC:
      return {length.length * kPixelsPerInch / 6};
  }
  return {};
}

Document Read(const std::string& text) {
  // librsvg would unpack gzip, of any size.
  if (text.empty() || text[0] == 0x1f) return nullptr;
  // Without a base URL it refuses every reference to a file or to the network.
  Document document(rsvg_handle_new_from_data(reinterpret_cast<const uint8_t*>(text.data()),
                                              text.size(), nullptr));
  if (document) rsvg_handle_set_dpi(document.get(), kPixelsPerInch);
  return document;
}

SvgAnswer Describe(RsvgHandle* document) {
  if (!document) return {};
  RsvgLength width, height;
  RsvgRectangle view_box{};
  gboolean always_true, has_view_box;
  rsvg_handle_get_intrinsic_dimensions(document, &always_true, &width, &always_true, &height,
                                       &has_view_box, &view_box);
  return {.is_svg = true,
          .width = ToPixels(width),
          .height = ToPixels(height),
          .has_view_box = has_view_box != 0,
          .view_box_width = view_box.width,
          .view_box_height = view_box.height};
}

// Returns the error, if any.
std::string Draw(RsvgHandle* document, const SvgRequest& request, Bitmap& bitmap) {
  const RsvgRectangle viewport{0, 0, request.viewport_width, request.viewport_height};
  const PixelView picture = PixelView::Of(bitmap);
  for (int top = 0; top < bitmap.height(); top += kLongestEdge) {
    for (int left = 0; left < bitmap.width(); left += kLongestEdge) {
      PixelView part = picture.Part(
          IRect{left, top, left + kLongestEdge, top + kLongestEdge}.Intersect(picture.bounds));
      part.bounds = {0, 0, part.bounds.Width(), part.bounds.Height()};
      const CairoSurface surface = SurfaceOf(part);
      const Cairo cairo(cairo_create(surface.get()));
      cairo_translate(cairo.get(), -left, -top);
      cairo_scale(cairo.get(), request.horizontal_scale, request.vertical_scale);
      GError* problem = nullptr;
      if (!rsvg_handle_render_document(document, cairo.get(), &viewport, &problem)) {
        const std::string error =
            problem ? problem->message : cairo_status_to_string(cairo_status(cairo.get()));
        g_clear_error(&problem);
        return error;
      }
    }
  }
  return {};
}

// The process ends when it has worked that long before the next call. 0: as long as it likes.
void GiveTime(int64_t milliseconds) {
  const itimerval timer{{}, {milliseconds / 1000, milliseconds % 1000 * 1000}};
  setitimer(ITIMER_PROF, &timer, nullptr);
}

void LimitHarm() {
  // Also in the middle of a drawing.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // Writing gigabytes for a debugger would take longer than any drawing.
  prctl(PR_SET_DUMPABLE, 0);
  // Threads of the host may have blocked the timer's signal.
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  std::signal(SIGPROF, SIG_DFL);
  // Sanitizers have taken terabytes by now. The sixth number is the memory that can be written.
  rlim_t pages = 0;
  std::ifstream statm("/proc/self/statm");
  for (int i = 0; i < 6; ++i) statm >> pages;
  const rlim_t most_memory = pages * getpagesize() + kMostMemory;
  const rlimit memory{most_memory, most_memory};
  setrlimit(RLIMIT_DATA, &memory);
}

// Fills the answer. The document has gone by then, for even its end can end the process.
std::shared_ptr<Bitmap> Answer(const SvgRequest& request, const std::string& text,
                               SvgAnswer& answer) {
  const Document document = Read(text);
  answer = Describe(document.get());
  if (request.width == 0) return nullptr;
  auto picture = Bitmap::Allocate(request.width, request.height);
  const std::string error =
      picture ? Draw(document.get(), request, *picture) : "no memory for the wanted size";
  error.copy(answer.error, sizeof answer.error - 1);
  return error.empty() ? picture : nullptr;
}

// False when there won't be another one.
bool Receive(int socket, SvgRequest& request) {
  // What a large document has taken would stay for good.
  constexpr int kQuietTime = 1000;  // milliseconds
  pollfd next{socket, POLLIN, 0};
  if (poll(&next, 1, kQuietTime) == 0) malloc_trim(0);
  return ReceiveAll(socket, &request, sizeof request);
}

void Serve(int socket) {
  SendAll(socket, &kReady, sizeof kReady);
  for (SvgRequest request; Receive(socket, request);) {
    std::string text(request.text_size, '\0');
    if (!ReceiveAll(socket, text.data(), text.size())) return;
    SvgAnswer answer;
    GiveTime(std::max<int64_t>(request.patience, 1));
    const std::shared_ptr<Bitmap> picture = Answer(request, text, answer);
    GiveTime(0);
    SendAll(socket, &answer, sizeof answer);
    if (picture) SendAll(socket, picture->Row(0).data(), picture->byte_size());
  }
}

}  // namespace
}  // namespace engine

int main() {
  engine::LimitHarm();
  engine::Serve(STDIN_FILENO);
  _exit(0);  // Libraries keep memory for good, which the sanitizers would call leaks.
}
