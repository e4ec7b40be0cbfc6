#include "engine/shell/desktop/display_server.h"

#include <GLFW/glfw3.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "tarnwell/base/logging.h"

extern "C" Display* glfwGetX11Display(void);  // GLFW's header for it needs more than Xlib's.

namespace engine {

namespace base = tarnwell::base;

void HandleDisplayErrors() {
  // The host may have windows of its own, and its own way with their errors.
  static const XErrorHandler host_handler =
      XSetErrorHandler([](Display* connection, XErrorEvent* error) {
        if (connection != glfwGetX11Display()) return host_handler(connection, error);
        char reason[80];
        XGetErrorText(connection, error->error_code, reason, sizeof(reason));
        TARNWELL_LOG(kWarning) << "The display server refuses a request: " << reason;
        return 0;
      });
  XSetIOErrorHandler([](Display*) -> int {
    std::fputs("The display server has gone.\n", stderr);
    std::_Exit(EXIT_FAILURE);
  });
}

// ---- The clipboard --------------------------------------------------------------------------

namespace {

// Of a longer text the beginning is pasted.
constexpr size_t kMaxSize = 1 << 20;

// Not GLFW's, which drops what it hasn't asked for. Null if the server takes nobody any more.
Display* Connection() {
  static Display* const connection = XOpenDisplay(nullptr);
  return connection;
}

Atom AtomOf(const char* name) { return XInternAtom(Connection(), name, False); }

// None if nobody has copied anything.
Window OwnerOfText() {
  return Connection() ? XGetSelectionOwner(Connection(), AtomOf("CLIPBOARD")) : None;
}

// GLFW's, when a text was copied here. Others may have copied something since.
Window own_window = None;
std::string own_text;

// Of a pause only a little counts: a host that was too busy to look has kept the other program
// waiting. All texts share the clock, or ten pastes would wait ten times for one that never answers.
base::TimeDelta TimeOfLooking() {
  constexpr base::TimeDelta kMostOfPause = std::chrono::milliseconds(100);
  static base::TimePoint last_look;
  static base::TimeDelta time{};
  const base::TimePoint now = base::TimePoint::Now();
  return time += std::min(now - std::exchange(last_look, now), kMostOfPause);
}

// By that clock. A program that takes its time for each text isn't one that hangs.
base::TimeDelta last_given{};

}  // namespace

void CopyText(const std::string& text) {
  glfwSetClipboardString(nullptr, text.c_str());
  own_window = OwnerOfText();
  own_text = text;
}

CopiedText::CopiedText() : start_(TimeOfLooking()) {
  const Window owner = OwnerOfText();
  if (owner == None || owner == own_window) {
    if (owner != None) text_ = own_text;
    is_complete_ = true;
    return;
  }
  window_ = XCreateSimpleWindow(Connection(), DefaultRootWindow(Connection()), 0, 0, 1, 1, 0, 0, 0);
  Ask(AtomOf("UTF8_STRING"));
}

void CopiedText::Ask(unsigned long format) {
  XConvertSelection(Connection(), AtomOf("CLIPBOARD"), format, AtomOf("TARNWELL_TEXT"), window_,
                    CurrentTime);
}

std::optional<std::string> CopiedText::Take() {
  constexpr base::TimeDelta kPatience = std::chrono::seconds(2);
  const base::TimeDelta now = TimeOfLooking();
  const bool is_late = now - std::max(start_, last_given) > kPatience;
  while (!is_complete_) {
    XEvent event;
    const int awaited = comes_in_parts_ ? PropertyNotify : SelectionNotify;
    if (!XCheckTypedWindowEvent(Connection(), window_, awaited, &event)) {
      if (is_late) break;
      return std::nullopt;
    }
    if (comes_in_parts_ || event.xselection.property != None) {
      TakePart();
    } else if (event.xselection.target != XA_STRING) {
      Ask(XA_STRING);  // Old programs know no other.
    } else {
      is_complete_ = true;
    }
  }
  if (!is_complete_) {
    TARNWELL_LOG(kWarning) << "The program that has the copied text doesn't give it.";
    if (text_.size() < kMaxSize) text_.clear();
  } else if (window_ != None) {
    last_given = now;
    XDestroyWindow(Connection(), window_);  // Some programs end if it has gone before they answer.
  }
  if (text_.size() > kMaxSize) {
    size_t size = kMaxSize;
    while (size > 0 && (text_[size] & 0xC0) == 0x80) --size;  // Not within a character.
    text_.resize(size);
  }
  return text_.substr(0, text_.find('\0'));
}

void CopiedText::TakePart() {
  const Atom place = AtomOf("TARNWELL_TEXT");
  Atom format = None;
  int bits;
  unsigned long size, left;
  unsigned char* bytes = nullptr;
  XGetWindowProperty(Connection(), window_, place, 0, /*length=*/INT_MAX / 4, /*delete=*/False,
                     AnyPropertyType, &format, &bits, &size, &left, &bytes);
  if (format == None) return;  // This one was taken already.
  if (format == AtomOf("INCR")) {
    comes_in_parts_ = true;
    XSelectInput(Connection(), window_, PropertyChangeMask);
  } else {
    is_complete_ = !comes_in_parts_ || size == 0;
    if (format == XA_STRING) {  // Latin-1, whose numbers are Unicode's.
      const std::u16string letters(bytes, bytes + size);
      icu::UnicodeString(letters.data(), static_cast<int32_t>(size)).toUTF8String(text_);
    } else if (format == AtomOf("UTF8_STRING") && text_.size() <= kMaxSize) {
      text_.append(reinterpret_cast<const char*>(bytes), size);
    }
  }
  XFree(bytes);
  XDeleteProperty(Connection(), window_, place);  // Has the next part sent.
}

}  // namespace engine
