#include "engine/shell/desktop/display_server.h"

#include <GLFW/glfw3.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <poll.h>

#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>

#include "tarnwell/base/time_point.h"

namespace engine {

namespace base = tarnwell::base;

void EndWithDisplayServer() {
  XSetIOErrorHandler([](Display*) -> int {
    std::fputs("The display server has gone.\n", stderr);
    std::_Exit(1);
  });
}

namespace {

bool NextEvent(Display* display, base::TimePoint end, XEvent* event) {
  while (!XPending(display) && base::TimePoint::Now() < end) {
    pollfd answer{ConnectionNumber(display), POLLIN, 0};
    poll(&answer, 1, /*milliseconds=*/5);
    glfwPollEvents();  // The text may be one of ours.
  }
  if (base::TimePoint::Now() >= end) return false;
  XNextEvent(display, event);
  return true;
}

}  // namespace

std::string ReadClipboard(size_t enough) {
  constexpr std::chrono::seconds kPatience{2};
  const base::TimePoint end = base::TimePoint::Now() + kPatience;
  // Not GLFW's, where the raster thread would take in answers.
  static Display* const display = XOpenDisplay(nullptr);
  if (!display) return "";
  const auto atom = [](const char* name) { return XInternAtom(display, name, False); };
  const Atom utf8 = atom("UTF8_STRING"), parts_follow = atom("INCR"), place = atom("TARNWELL_TEXT");
  const Window window =
      XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
  XSelectInput(display, window, PropertyChangeMask);
  XConvertSelection(display, atom("CLIPBOARD"), utf8, place, window, CurrentTime);

  std::string text;
  bool is_in_parts = false;
  XEvent event;
  while (NextEvent(display, end, &event)) {
    const bool is_part =
        is_in_parts && event.type == PropertyNotify && event.xproperty.state == PropertyNewValue;
    if (event.xany.window != window || (event.type != SelectionNotify && !is_part)) continue;
    Atom type;
    int bits;
    unsigned long count, left;
    unsigned char* bytes = nullptr;
    XGetWindowProperty(display, window, place, 0, /*length=*/INT_MAX / 4, /*delete=*/True,
                       AnyPropertyType, &type, &bits, &count, &left, &bytes);
    if (type == utf8 && text.size() < enough) text.append(reinterpret_cast<char*>(bytes), count);
    XFree(bytes);
    if (type == parts_follow) {
      is_in_parts = true;
    } else if (!is_part || count == 0) {
      XDestroyWindow(display, window);  // Else it stays: some programs end if it goes too early.
      break;
    }
  }
  return text.substr(0, text.find('\0'));
}

}  // namespace engine
