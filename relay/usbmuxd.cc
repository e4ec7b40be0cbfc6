/*
 * Talks to usbmuxd over a local socket: a request goes out, and replies come back as a header and
 * a body. WatchDevices keeps listening and reports each phone added or removed; after
 * ConnectToDevice the same socket carries the bytes of the phone's port. Socket failures and
 * replies that don't fit are thrown as system_error, which the channel's loops catch before they
 * try again.
 */
#include "relay/usbmuxd.h"

#include <arpa/inet.h>
#include <usbmuxd-proto.h>

#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <cerrno>
#include <cstring>
#include <system_error>

namespace relay {
namespace {

using boost::system::system_error;

constexpr size_t kMaxMessageBody = 1 << 16;  // those of interest have less than 300 bytes

struct Reply {
  uint32_t type;
  std::string body;

  // Taken in the machine's own byte order, as requests are written too. A body of less than 4
  // bytes throws.
  uint32_t first_number() const {
    uint32_t number;
    if (body.size() < sizeof number) throw system_error(EPROTO, boost::system::generic_category());
    std::memcpy(&number, body.data(), sizeof number);
    return number;
  }
};

// Reads no byte beyond the message: what follows may come from a phone.
net::awaitable<Reply> ReadReply(UsbmuxdSocket& socket) {
  usbmuxd_header header;
  co_await net::async_read(socket, net::buffer(&header, sizeof header), net::use_awaitable);
  // The length includes the 16 bytes of the header: 20 means a body of 4. Less than 16 wraps round
  // to a huge number, which the limit below rejects.
  const size_t body_size = size_t{header.length} - sizeof header;
  if (body_size > kMaxMessageBody) throw system_error(EPROTO, boost::system::generic_category());
  Reply reply{.type = header.message, .body = std::string(body_size, '\0')};
  co_await net::async_read(socket, net::buffer(reply.body), net::use_awaitable);
  co_return reply;
}

// Throws unless the service agrees.
template <class Request>
net::awaitable<void> Ask(UsbmuxdSocket& socket, Request request, usbmuxd_msgtype type) {
  request.header = {.length = sizeof request,
                    .version = USBMUXD_PROTOCOL_VERSION,
                    .message = static_cast<uint32_t>(type),
                    .tag = 1};
  co_await net::async_write(socket, net::buffer(&request, sizeof request), net::use_awaitable);
  const Reply reply = co_await ReadReply(socket);
  if (reply.type != MESSAGE_RESULT || reply.first_number() != RESULT_OK) {
    throw system_error(ECONNREFUSED, boost::system::generic_category());
  }
}

}  // namespace

net::awaitable<void> WatchDevices(std::string service, std::function<void(DeviceEvent)> on_event) {
  UsbmuxdSocket socket(co_await net::this_coro::executor);
  co_await socket.async_connect(service, net::use_awaitable);
  co_await Ask(socket, usbmuxd_listen_request{}, MESSAGE_LISTEN);
  for (;;) {
    const Reply event = co_await ReadReply(socket);
    if (event.type == MESSAGE_DEVICE_ADD || event.type == MESSAGE_DEVICE_REMOVE) {
      on_event({.device_id = event.first_number(), .attached = event.type == MESSAGE_DEVICE_ADD});
    }
  }
}

net::awaitable<void> ConnectToDevice(UsbmuxdSocket& socket, std::string service, uint32_t device_id,
                                     uint16_t port) {
  // For a phone that doesn't answer the service never gives a result.
  const Deadline deadline(socket, std::chrono::seconds(5));
  co_await socket.async_connect(service, net::use_awaitable);
  // The port alone is in network byte order: 9976 is 0x26F8 and goes out as 26 F8.
  co_await Ask(socket,
               usbmuxd_connect_request{
                   .header = {}, .device_id = device_id, .port = htons(port), .reserved = 0},
               MESSAGE_CONNECT);
}

}  // namespace relay
