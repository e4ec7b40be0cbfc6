// Carries debugging messages unchanged between a phone on USB and the WebSocket endpoint of the
// development tool, and holds them while the other side is away:
//
//   VZRemoteDebugProxy [--usbport=PORT] [--wsurl=URL] [--usbmuxd=SOCKET]

#include <climits>
#include <csignal>
#include <cstdlib>
#include <span>

#include "relay/log.h"
#include "relay/usb_channel.h"
#include "relay/websocket_channel.h"

namespace relay {
namespace {

// The value of the first argument that begins with `prefix`, unless it is empty.
std::string FindArgument(std::span<char*> arguments, std::string_view prefix,
                         std::string_view default_value) {
  for (const std::string_view argument : arguments) {
    if (!argument.starts_with(prefix)) continue;
    if (argument.size() > prefix.size()) return std::string(argument.substr(prefix.size()));
    break;
  }
  return std::string(default_value);
}

int Run(std::span<char*> arguments) {
  const std::string port_text = FindArgument(arguments, "--usbport=", "9976");
  const long port = std::strtol(port_text.c_str(), nullptr, 10);
  if (port < 0 || port > USHRT_MAX) {
    Log("invalid --usbport: " + port_text + " is not between 0 and 65535");
    return EXIT_FAILURE;
  }
  Log("got usb port " + std::to_string(port));

  const std::string url_text = FindArgument(arguments, "--wsurl=", "ws://127.0.0.1:9977/");
  auto url = WebSocketUrl::Parse(url_text);
  if (!url) {
    Log("invalid --wsurl: " + url_text +
        (url_text.starts_with("wss:") ? " (wss is not supported)"
                                      : " (expected ws://HOST:PORT/PATH)"));
    return EXIT_FAILURE;
  }

  const std::string usbmuxd = FindArgument(arguments, "--usbmuxd=", "/var/run/usbmuxd");
  net::io_context context(1);
  Mailbox phone_to_tool;
  Mailbox tool_to_phone;
  UsbChannel phone(context, static_cast<uint16_t>(port), usbmuxd, phone_to_tool, tool_to_phone);
  WebSocketChannel tool(context, std::move(*url), tool_to_phone, phone_to_tool);
  phone.Start();
  tool.Start();
  context.run();
  return EXIT_SUCCESS;
}

}  // namespace
}  // namespace relay

int main(int argc, char** argv) {
  std::signal(SIGPIPE, SIG_IGN);  // nobody may be reading the log any more
  return relay::Run(std::span(argv, static_cast<size_t>(argc)));
}
