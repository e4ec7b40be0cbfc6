#pragma once

#include <string>

namespace relay {

// Writes one line to standard error. Control characters are replaced, for phone and tool decide on
// parts of some lines and must not be able to forge others. Messages mustn't wait for whoever
// should read the log: what doesn't fit into its pipe is dropped.
void Log(std::string line);

}  // namespace relay
