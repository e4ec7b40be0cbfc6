#include "engine/svg/svg_document.h"

#include <dlfcn.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "tarnwell/base/logging.h"

namespace engine {
namespace {

// The program that does the work; see painter_main.cc. It is started when it is needed.
class PainterProcess {
 public:
  // Returns the error, if any. Any thread may ask; one after the other gets its answer.
  std::string Ask(const SvgRequest& request, const void* text, SvgAnswer& answer, Bitmap* picture) {
    const std::lock_guard lock(mutex_);
    // Others may have ended it since.
    if (process_ != 0 && waitpid(process_, nullptr, WNOHANG) != 0) Forget();
    if (process_ == 0) {
      if (std::string error = Start(); !error.empty()) return error;
    }
    if (SendAll(socket_, &request, sizeof request) && SendAll(socket_, text, request.text_size) &&
        ReceiveAll(socket_, &answer, sizeof answer) &&
        (!picture || *answer.error ||
         ReceiveAll(socket_, picture->Row(0).data(), picture->byte_size()))) {
      return answer.error;
    }
    // It has ended, or does now.
    int status = 0;
    kill(process_, SIGKILL);
    waitpid(process_, &status, 0);
    Forget();
    return WIFSIGNALED(status) && WTERMSIG(status) == SIGALRM ? "it takes too long to draw"
                                                              : "it is too much for librsvg";
  }

 private:
  std::string Start() {
    // It lies beside the add-on or program that this code is a part of.
    Dl_info here;
    dladdr(this, &here);
    std::string path = std::filesystem::path(here.dli_fname).replace_filename("svg_painter");
    int sockets[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0) return strerror(errno);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, sockets[1], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, STDERR_FILENO, STDOUT_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    char* const arguments[] = {path.data(), nullptr};
    const int problem = posix_spawn(&process_, path.c_str(), &files, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&files);
    close(sockets[1]);
    socket_ = sockets[0];
    if (problem == 0) return {};
    Forget();
    return path + " can't be started: " + strerror(problem);
  }

  void Forget() {
    close(socket_);
    process_ = 0;
  }

  std::mutex mutex_;
  pid_t process_ = 0;  // 0: none
  int socket_ = -1;    // the program ends when this is closed, and so with this process
};

PainterProcess painter;

}  // namespace

std::unique_ptr<SvgDocument> SvgDocument::Parse(std::span<const uint8_t> text) {
  SvgAnswer answer;
  const std::string error = painter.Ask({.text_size = text.size()}, text.data(), answer, nullptr);
  if (!error.empty()) TARNWELL_LOG(kError) << "An SVG is left out: " << error;
  if (!answer.is_svg) return nullptr;
  return std::unique_ptr<SvgDocument>(new SvgDocument(text, answer));
}

SvgDocument::Size SvgDocument::size() const {
  const auto in_pixels = [](SvgLength length, double container) {
    return length.is_relative ? length.value * container : length.value;
  };
  return {in_pixels(dimensions_.width, container_size_.width),
          in_pixels(dimensions_.height, container_size_.height)};
}

std::optional<SvgDocument::Size> SvgDocument::view_box_size() const {
  if (!dimensions_.has_view_box) return std::nullopt;
  return Size{dimensions_.view_box_width, dimensions_.view_box_height};
}

std::shared_ptr<Bitmap> SvgDocument::Draw(int width, int height, double horizontal_scale,
                                          double vertical_scale, std::string& error,
                                          std::chrono::milliseconds patience) {
  const auto bitmap = Bitmap::Allocate(width, height);
  if (!bitmap) {
    error = "no memory for the wanted size";
    return nullptr;
  }
  const auto [own_width, own_height] = size();
  const auto is_visible = [](double length) { return std::isfinite(length) && length > 0; };
  if (!std::ranges::all_of(std::array{own_width, own_height, horizontal_scale, vertical_scale},
                           is_visible)) {
    return bitmap;  // a matrix that can't be inverted would make cairo fail
  }
  const SvgRequest request{.text_size = text_.size(),
                           .width = width,
                           .height = height,
                           .horizontal_scale = horizontal_scale,
                           .vertical_scale = vertical_scale,
                           .viewport_width = own_width,
                           .viewport_height = own_height,
                           .patience = std::max<int64_t>(patience.count(), 1)};
  SvgAnswer answer;
  error = painter.Ask(request, text_.data(), answer, bitmap.get());
  return error.empty() ? bitmap : nullptr;
}

}  // namespace engine
