/*
 * Writes lines to standard error in pieces, as far as they go without waiting, and ends a line
 * left unfinished before the next one begins.
 */
#include "relay/log.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <string_view>

namespace relay {
namespace {

// For PIPE_BUF bytes.
bool HasRoom() {
  pollfd error{.fd = STDERR_FILENO, .events = POLLOUT, .revents = 0};
  return poll(&error, 1, 0) > 0;
}

}  // namespace

void Log(std::string line) {
  for (char& c : line) {
    if (static_cast<unsigned char>(c) < ' ' || c == '\x7f') c = ' ';
  }
  line += '\n';
  static bool is_cut = false;  // the last line
  if (is_cut) line.insert(0, 1, '\n');
  std::string_view rest = line;
  while (!rest.empty() && HasRoom()) {
    const ssize_t written =
        write(STDERR_FILENO, rest.data(), std::min<size_t>(rest.size(), PIPE_BUF));
    if (written <= 0) break;
    rest.remove_prefix(written);
  }
  // When nothing was written the flag stays: the output still ends where it did before.
  if (rest.size() < line.size()) is_cut = !rest.empty();
}

}  // namespace relay
