#pragma once

// Holds the messages for one side of the relay, in order and without limit, while that side is
// away. Its writer sends the front message and removes it only when that has worked, so a message
// that a lost connection cut short goes out again over the next one.

#include <deque>
#include <string>
#include <utility>

#include "relay/coroutines.h"

namespace relay {

struct Message {
  bool text;  // else binary
  std::string bytes;
};

class Mailbox {
 public:
  void Push(Message message) {
    // Readers grow their buffer ahead of the bytes, and a message may stay here for long.
    if (message.bytes.capacity() > 2 * message.bytes.size()) message.bytes.shrink_to_fit();
    messages_.push_back(std::move(message));
    changed_.Notify();
  }

  bool empty() const { return messages_.empty(); }
  const Message& front() const { return messages_.front(); }
  void PopFront() { messages_.pop_front(); }

  // Waits for a message, for the deadline or for `Wake`.
  net::awaitable<void> Wait(Clock::time_point deadline = Clock::time_point::max()) {
    return changed_.Wait(deadline);
  }
  void Wake() { changed_.Notify(); }

 private:
  std::deque<Message> messages_;
  Condition changed_;
};

}  // namespace relay
