#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace engine {

using MessageBytes = std::optional<std::vector<uint8_t>>;  // none: a null in the program

// A message between a program and its host, by the name of a channel.
struct PlatformMessage {
  std::string channel;
  MessageBytes data;
  // Called at most once, on any thread. Empty when nobody waits for an answer.
  std::function<void(MessageBytes answer)> respond = {};
};

}  // namespace engine
