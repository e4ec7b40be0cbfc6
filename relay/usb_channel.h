#pragma once

// The phone's side of the relay. It connects to one port, on the phones that usbmuxd knows and on
// the local machine, where a simulator or a tunnel may listen. The first connection that is made is
// the session, the only one until it ends. Start it with `Start`; it then runs for ever.

#include <boost/asio/generic/stream_protocol.hpp>
#include <boost/asio/io_context.hpp>
#include <cstdint>
#include <string>
#include <vector>

#include "relay/mailbox.h"
#include "relay/usbmuxd.h"

namespace relay {

class UsbChannel {
 public:
  UsbChannel(net::io_context& context, uint16_t port, std::string usbmuxd, Mailbox& from_phone,
             Mailbox& to_phone)
      : context_(context),
        port_(port),
        usbmuxd_(std::move(usbmuxd)),
        from_phone_(from_phone),
        to_phone_(to_phone) {}

  void Start();

 private:
  using Socket = net::generic::stream_protocol::socket;
  struct Session;
  struct Attempt;

  net::awaitable<void> WatchAttachedDevices();
  net::awaitable<void> ConnectToWantedDevice();
  net::awaitable<UsbmuxdSocket> ConnectToDevice(uint32_t device_id);
  net::awaitable<void> ConnectToLocalPort();

  void OnDeviceEvent(DeviceEvent event);
  bool IsWanted(uint32_t device_id) const;

  net::awaitable<void> RunSession(Session& session);
  net::awaitable<void> ReadFrames(Session& session);
  net::awaitable<void> WriteFrames(Session& session);

  net::io_context& context_;
  const uint16_t port_;
  const std::string usbmuxd_;
  Mailbox& from_phone_;
  Mailbox& to_phone_;

  std::vector<uint32_t> attached_;  // the one attached last is wanted
  Session* session_ = nullptr;
  Condition changed_;           // one of the two above
  Attempt* attempt_ = nullptr;  // to connect to a phone, while it runs
  uint32_t last_ping_tag_ = 0;
};

}  // namespace relay
