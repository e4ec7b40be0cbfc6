// In place of GLFW where that would wait for the display server or other programs without end.
#pragma once

#include <optional>
#include <string>

#include "tarnwell/base/time_point.h"

namespace engine {

// After glfwInit. Xlib would end the process when another program goes before it has got the text
// that it pastes. When the server itself goes, the process does end, but at once: the usual way
// waits for threads that wait for the server.
void HandleDisplayErrors();

// Other programs get this text when they paste, as long as somebody polls GLFW's events.
void CopyText(const std::string& text);

// The text that was copied last, here or in another program. That one takes its time or never
// answers, so nobody waits for it:
//
//   CopiedText copied;
//   ...
//   if (const auto text = copied.Take()) Paste(*text);  // Else ask again soon.
class CopiedText {
 public:
  CopiedText();

  // Empty if there is none, or if for two seconds in which somebody looked no program has given all
  // of a text. Of a long one it is the beginning.
  std::optional<std::string> Take();

 private:
  void Ask(unsigned long format);
  void TakePart();

  const tarnwell::base::TimeDelta start_;  // By a clock that runs while somebody looks for a text.
  unsigned long window_ = 0;  // That gets the other program's answers.
  bool comes_in_parts_ = false;
  bool is_complete_ = false;
  std::string text_;
};

}  // namespace engine
