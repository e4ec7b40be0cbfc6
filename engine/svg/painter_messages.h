#pragma once

#include <sys/socket.h>

#include <cerrno>
#include <cstddef>
#include <cstdint>

// What SvgDocument and the program that reads and draws SVGs for it (painter_main.cc) tell each
// other. Both are built together, so the structs go through their socket as they are.
namespace engine {

constexpr char kReady = 1;  // the painter's first word

struct SvgRequest {  // the document's text follows
  size_t text_size = 0;
  int width = 0;  // of the picture; 0: only the dimensions are asked for
  int height = 0;
  double horizontal_scale = 0;
  double vertical_scale = 0;
  double viewport_width = 0;
  double viewport_height = 0;
  int64_t patience = 0;  // milliseconds of work
};

struct SvgLength {
  double value = 0;  // in pixels, or the part of the container's length
  bool is_relative = false;
};

struct SvgAnswer {  // the pixels follow, if some were asked for and there is no error
  bool is_svg = false;
  SvgLength width;
  SvgLength height;
  bool has_view_box = false;
  double view_box_width = 0;
  double view_box_height = 0;
  char error[200] = "";
};

// These return false when the other side has ended.
inline bool SendAll(int socket, const void* data, size_t size) {
  for (const char* next = static_cast<const char*>(data); size > 0;) {
    const ssize_t count = send(socket, next, size, MSG_NOSIGNAL);
    if (count < 0 && errno != EINTR) return false;
    if (count > 0) next += count, size -= count;
  }
  return true;
}
inline bool ReceiveAll(int socket, void* data, size_t size) {
  for (char* next = static_cast<char*>(data); size > 0;) {
    const ssize_t count = recv(socket, next, size, 0);
    if (count == 0 || (count < 0 && errno != EINTR)) return false;
    if (count > 0) next += count, size -= count;
  }
  return true;
}

}  // namespace engine
