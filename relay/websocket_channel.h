#pragma once

// The tool's side of the relay: a client of its WebSocket debugging endpoint. It connects again
// whenever the connection is lost, unless the tool has ended the session for good.

#include <boost/asio/io_context.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "relay/mailbox.h"

namespace relay {

struct WebSocketUrl {
  std::string text;       // the whole
  std::string host;       // name or address, without the brackets of IPv6
  std::string port;       // in decimal
  std::string authority;  // host and port as the URL has them
  std::string target;     // path and query

  // Nothing unless it is a valid URL of the scheme "ws".
  static std::optional<WebSocketUrl> Parse(std::string_view text);
};

// With this code one side ends the debugging session on purpose.
inline constexpr uint16_t kVZRemoteDebugDisconnectCodeClose = 2000;

class WebSocketChannel {
 public:
  WebSocketChannel(net::io_context& context, WebSocketUrl url, Mailbox& from_tool, Mailbox& to_tool)
      : context_(context), url_(std::move(url)), from_tool_(from_tool), to_tool_(to_tool) {}

  void Start();

 private:
  struct Connection;

  net::awaitable<void> KeepConnected();
  net::awaitable<void> Open(Connection& connection);
  net::awaitable<void> ReadMessages(Connection& connection);
  net::awaitable<void> WriteMessages(Connection& connection);

  net::io_context& context_;
  const WebSocketUrl url_;
  Mailbox& from_tool_;
  Mailbox& to_tool_;
};

}  // namespace relay
