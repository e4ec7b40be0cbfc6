#pragma once

// A client of usbmuxd, the system's service for phones on USB. It tells which phones there are and
// connects to their ports. Every request has a connection of its own.

#include <boost/asio/local/stream_protocol.hpp>
#include <cstdint>
#include <functional>
#include <string>

#include "relay/coroutines.h"

namespace relay {

using UsbmuxdSocket = net::local::stream_protocol::socket;

struct DeviceEvent {
  uint32_t device_id;
  bool attached;  // else detached
};

// Reports the phones that are there and then each change. Ends with an exception: the service isn't
// running, or has gone. It numbers the phones anew when it comes back.
net::awaitable<void> WatchDevices(std::string service, std::function<void(DeviceEvent)> on_event);

// Makes the socket a stream to a port on a phone. Throws when the phone refuses or doesn't answer
// in time, or when the socket is closed meanwhile.
net::awaitable<void> ConnectToDevice(UsbmuxdSocket& socket, std::string service, uint32_t device_id,
                                     uint16_t port);

}  // namespace relay
