// Where GLFW relies on the display server and on other programs without end.
#pragma once

#include <cstddef>
#include <string>

namespace engine {

// The process ends at once when the display server goes. In the usual way it wouldn't: that waits
// for threads that wait for the server.
void EndWithDisplayServer();

// The text that was copied last; of a long one at least so many bytes from its beginning. The
// program that has it gets two seconds.
std::string ReadClipboard(size_t enough);

}  // namespace engine
