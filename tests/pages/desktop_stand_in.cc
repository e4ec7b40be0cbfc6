// Stands in for what else is on a desktop: a window manager, somebody who looks at the renderer's
// window, and programs that copy and paste. Takes a command a line, and answers with a line when it
// has done it:
//
//   look 10 20              answers with the window's pixel there, as ff0000
//   minimise, restore       the window
//   copy UTF8_STRING tea    a text that there is in this format alone
//   copy UTF8_STRING t|ea|| the same in parts, which end with an empty one
//   give                    it to the program that has asked, or will; until then that one waits
//   ask                     for a text, and go before it comes
//   disconnect              the window's program from the display server
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <poll.h>
#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <sstream>
#include <string>
#include <string_view>

namespace {

Display* const display = XOpenDisplay(nullptr);
const Window root = DefaultRootWindow(display);

Atom AtomOf(const std::string& name) { return XInternAtom(display, name.c_str(), False); }

Window NewWindow() { return XCreateSimpleWindow(display, root, 0, 0, 1, 1, 0, 0, 0); }

// ---- Windows --------------------------------------------------------------------------------

Window FindWindow() {
  Window parent, found = None, *all = nullptr;
  unsigned count = 0;
  XQueryTree(display, root, &parent, &parent, &all, &count);
  for (unsigned i = 0; i < count; ++i) {
    char* name = nullptr;
    if (XFetchName(display, all[i], &name) && std::string_view(name) == "Tarnwell Shell") {
      found = all[i];
    }
    XFree(name);
  }
  XFree(all);
  return found;
}

void Show(Window window, long state) {
  const Atom name = AtomOf("WM_STATE");
  XChangeProperty(display, window, name, name, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(&state), 1);
  state == NormalState ? XMapWindow(display, window) : XUnmapWindow(display, window);
}

void Resize(const XConfigureRequestEvent& wish) {
  XWindowChanges size{};
  size.width = wish.width;
  size.height = wish.height;
  XConfigureWindow(display, wish.window, CWWidth | CWHeight, &size);
}

unsigned long Look(Window window, std::istream& place) {
  int x, y;
  place >> x >> y;
  XImage* pixel = XGetImage(display, window, x, y, 1, 1, AllPlanes, ZPixmap);
  return XGetPixel(pixel, 0, 0) & 0xFFFFFF;
}

// ---- Texts ----------------------------------------------------------------------------------

std::string format;
std::istringstream parts;
XSelectionRequestEvent asked{};
bool may_have_it = false;

void Write(const std::string& type, const std::string& text) {
  XChangeProperty(display, asked.requestor, asked.property, AtomOf(type), 8, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(text.data()),
                  static_cast<int>(text.size()));
}

void WritePart() {
  if (std::string part; std::getline(parts, part, '|')) Write(format, part);
}

void Answer(Atom place) {
  XEvent answer{};
  answer.xselection.type = SelectionNotify;
  answer.xselection.requestor = asked.requestor;
  answer.xselection.selection = asked.selection;
  answer.xselection.target = asked.target;
  answer.xselection.property = place;
  XSendEvent(display, asked.requestor, False, NoEventMask, &answer);
}

void Copy(std::istream& words) {
  std::string text;
  words >> format >> text;
  parts = std::istringstream(text);
  asked = {};
  may_have_it = false;
  static const Window owner = NewWindow();
  XSetSelectionOwner(display, AtomOf("CLIPBOARD"), owner, CurrentTime);
}

void Give() {
  if (!may_have_it || asked.requestor == None) return;
  const bool is_whole = parts.str().find('|') == std::string::npos;
  XSelectInput(display, asked.requestor, PropertyChangeMask);
  is_whole ? WritePart() : Write("INCR", "");
  Answer(asked.property);
}

void AskAndGo() {
  const Window window = NewWindow();
  XConvertSelection(display, AtomOf("CLIPBOARD"), AtomOf("UTF8_STRING"), AtomOf("TEXT"), window,
                    CurrentTime);
  XDestroyWindow(display, window);
}

// ---- All of it ------------------------------------------------------------------------------

void Handle(const XEvent& event) {
  switch (event.type) {
    case MapRequest:
      return Show(event.xmaprequest.window, NormalState);
    case ConfigureRequest:
      return Resize(event.xconfigurerequest);
    case SelectionRequest:
      asked = event.xselectionrequest;
      if (asked.target == AtomOf(format)) return Give();
      Answer(None);
      asked = {};
      return;
    case PropertyNotify:
      if (event.xproperty.state != PropertyDelete) return;
      if (event.xproperty.window == asked.requestor) WritePart();
  }
}

void Do(const std::string& command, std::istream& words) {
  const Window window = FindWindow();
  if (command == "look") std::cout << std::hex << Look(window, words);
  if (command == "minimise") Show(window, IconicState);
  if (command == "restore") Show(window, NormalState);
  if (command == "disconnect") XKillClient(display, window);
  if (command == "copy") Copy(words);
  if (command == "ask") AskAndGo();
  if (command == "give") {
    may_have_it = true;
    Give();
  }
  XSync(display, False);
  std::cout << std::endl;
}

}  // namespace

int main() {
  XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });  // Windows go at any time.
  // Poll doesn't see a second command that was read with the first.
  std::setvbuf(stdin, nullptr, _IONBF, 0);
  XSelectInput(display, root, SubstructureRedirectMask);
  while (true) {
    for (XEvent event; XPending(display);) {
      XNextEvent(display, &event);
      Handle(event);
    }
    pollfd sources[] = {{STDIN_FILENO, POLLIN, 0}, {ConnectionNumber(display), POLLIN, 0}};
    poll(sources, 2, /*timeout=*/-1);
    if (!sources[0].revents) continue;
    std::string line, command;
    if (!std::getline(std::cin, line)) return 0;
    std::istringstream words(line);
    words >> command;
    Do(command, words);
  }
}
