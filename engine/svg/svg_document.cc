#include "engine/svg/svg_document.h"

#include <dlfcn.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <csignal>
#include <cstring>
#include <filesystem>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/thread.h"

namespace engine {
namespace {

using tarnwell::base::Thread;

// Whether the painter couldn't be started the last time. That is told once, not for each picture.
std::atomic<bool> is_painter_missing = false;

// The program that does the work; see painter_main.cc. Each thread has its own from its first
// document on, so a slow one holds up no other thread's.
class PainterProcess {
 public:
  ~PainterProcess() {
    if (process_ != 0) End();
  }

  // Returns the error, if any.
  std::string Ask(const SvgRequest& request, const void* text, SvgAnswer& answer,
                  Bitmap* picture = nullptr, const std::atomic<bool>* is_unwanted = nullptr) {
    // Others may have ended it since.
    if (process_ != 0 && waitpid(process_, nullptr, WNOHANG) != 0) Forget();
    if (process_ == 0 && !Start()) return "svg_painter can't be started";
    if (SendAll(socket_, &request, sizeof request) && SendAll(socket_, text, request.text_size) &&
        WaitForAnswer(is_unwanted) && ReceiveAll(socket_, &answer, sizeof answer) &&
        (!picture || *answer.error ||
         ReceiveAll(socket_, picture->Row(0).data(), picture->byte_size()))) {
      return answer.error;
    }
    const int status = End();
    if (NobodyWants(is_unwanted)) return "nobody wants it any more";
    return WIFSIGNALED(status) && WTERMSIG(status) == SIGPROF ? "it takes too long to draw"
                                                              : "it is too much for librsvg";
  }

 private:
  bool Start() {
    // It lies beside the add-on or program that this code is a part of.
    Dl_info here;
    dladdr(&is_painter_missing, &here);
    std::string path = std::filesystem::path(here.dli_fname).replace_filename("svg_painter");
    const std::string error = Spawn(path);
    if (!is_painter_missing.exchange(!error.empty()) && !error.empty()) {
      TARNWELL_LOG(kError) << "All SVGs are left out, for " << path
                           << " can't be started: " << error;
    }
    return error.empty();
  }

  // Returns the error, if any.
  std::string Spawn(std::string& path) {
    int sockets[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0) return strerror(errno);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, sockets[1], STDIN_FILENO);
    // Node has both closed in the programs that it starts. What librsvg prints is an error, and no
    // output of the host.
    posix_spawn_file_actions_adddup2(&files, STDERR_FILENO, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files, STDERR_FILENO, STDERR_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    char* const arguments[] = {path.data(), nullptr};
    const int problem = posix_spawn(&process_, path.c_str(), &files, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&files);
    close(sockets[1]);
    socket_ = sockets[0];
    if (problem != 0) {
      Forget();
      return strerror(problem);
    }
    char word;
    if (ReceiveAll(socket_, &word, sizeof word)) return {};
    End();
    return "it ends at once";
  }

  // Somebody who waits for this thread wants nothing else.
  static bool NobodyWants(const std::atomic<bool>* is_unwanted) {
    return Thread::IsAwaited() || (is_unwanted && *is_unwanted);
  }

  // False: nobody wants it any more.
  bool WaitForAnswer(const std::atomic<bool>* is_unwanted) {
    constexpr int kInterval = 50;  // milliseconds
    pollfd answer{socket_, POLLIN, 0};
    while (poll(&answer, 1, kInterval) <= 0) {
      if (NobodyWants(is_unwanted)) return false;
    }
    return true;
  }

  // Returns how it has ended, by itself or now.
  int End() {
    int status = 0;
    kill(process_, SIGKILL);
    waitpid(process_, &status, 0);
    Forget();
    return status;
  }

  void Forget() {
    close(socket_);
    process_ = 0;
  }

  pid_t process_ = 0;  // 0: none
  int socket_ = -1;
};

thread_local PainterProcess painter;

}  // namespace

std::unique_ptr<SvgDocument> SvgDocument::Parse(std::span<const uint8_t> text,
                                                std::chrono::milliseconds patience) {
  SvgAnswer answer;
  const SvgRequest request{.text_size = text.size(), .patience = patience.count()};
  const std::string error = painter.Ask(request, text.data(), answer);
  if (!error.empty() && !is_painter_missing) {
    TARNWELL_LOG(kError) << "An SVG is left out: " << error;
  }
  if (!error.empty() || !answer.is_svg) return nullptr;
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
                                          std::chrono::milliseconds patience,
                                          const std::atomic<bool>* is_unwanted) {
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
                           .patience = patience.count()};
  SvgAnswer answer;
  error = painter.Ask(request, text_.data(), answer, bitmap.get(), is_unwanted);
  return error.empty() ? bitmap : nullptr;
}

}  // namespace engine
