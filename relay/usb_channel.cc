/*
 * Runs the phone's side as three loops on one io_context: one follows the attached phones, one
 * connects to the phone attached last and one to the local port. Whichever connects first sets
 * session_ and runs a reader and a writer on its socket; a connection that comes up later is
 * dropped. The reader fills from_phone_, the writer empties to_phone_ and sends pings. A single
 * thread runs it all, so there are no locks, but state can change during a co_await and is checked
 * again afterwards.
 */
#include "relay/usb_channel.h"

#include <algorithm>
#include <array>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <cstring>
#include <optional>

#include "relay/device_info.h"
#include "relay/frame.h"
#include "relay/log.h"

namespace relay {
namespace {

using net::ip::tcp;
using Socket = net::generic::stream_protocol::socket;

constexpr std::chrono::seconds kPingInterval{1};

// Reads ahead, so that many small frames cost few system calls.
class FrameInput {
 public:
  explicit FrameInput(Socket& socket) : socket_(socket) {}

  // Fills the whole target or throws when the connection ends before that.
  net::awaitable<void> Read(void* target, size_t size) {
    for (auto* next = static_cast<char*>(target); size > 0;) {
      size_t count;
      // Large reads skip the buffer and its copy, but only once it is empty, or bytes would change
      // their order. Of 100000 bytes, the first read goes straight to the target; when it brings
      // 40000, the other 60000 come through the buffer.
      if (begin_ == end_ && size >= buffer_.size()) {
        count = co_await socket_.async_read_some(net::buffer(next, size), net::use_awaitable);
      } else {
        if (begin_ == end_) co_await Fill();
        count = std::min(size, end_ - begin_);
        std::memcpy(next, &buffer_[begin_], count);
        begin_ += count;
      }
      next += count;
      size -= count;
    }
  }

  template <size_t size>
  net::awaitable<std::array<uint8_t, size>> Take() {
    std::array<uint8_t, size> bytes;
    co_await Read(bytes.data(), size);
    co_return bytes;
  }

  // Grows with the bytes that arrive: the size is only what the phone says.
  net::awaitable<std::string> TakeString(size_t size) {
    std::string bytes;
    while (bytes.size() < size) {
      const size_t old_size = bytes.size();
      // For 200000 bytes the string grows to 65536, then 131072, then 200000, each step only after
      // the one before has been filled.
      bytes.resize(std::min(size, old_size + std::max(old_size, buffer_.size())));
      co_await Read(&bytes[old_size], bytes.size() - old_size);
    }
    co_return bytes;
  }

  // Goes through the buffer even for large sizes, so a frame to be ignored takes no further
  // memory.
  net::awaitable<void> Skip(size_t size) {
    while (size > 0) {
      if (begin_ == end_) co_await Fill();
      const size_t count = std::min(size, end_ - begin_);
      begin_ += count;
      size -= count;
    }
  }

 private:
  net::awaitable<void> Fill() {
    // Called only when the buffer is used up. Both positions are reset before the read, so that
    // one that throws leaves an empty buffer and not the old bytes.
    begin_ = 0;
    end_ = 0;
    end_ = co_await socket_.async_read_some(net::buffer(buffer_), net::use_awaitable);
  }

  Socket& socket_;
  std::array<char, 1 << 16> buffer_;
  size_t begin_ = 0;
  size_t end_ = 0;
};

// Nothing for a payload that can't be a message.
net::awaitable<std::optional<Message>> ReadMessage(FrameInput& input, FrameHeader header) {
  // With a payload size of 9, 5 bytes follow the length field. A length of 3 takes 3 of them and
  // skips 2; a length of 6 can't be right, so all 5 are skipped and there is no message.
  size_t rest = header.payload_size;
  if (rest >= kLengthSize) {
    const size_t length = DecodeLength(co_await input.Take<kLengthSize>());
    rest -= kLengthSize;
    if (length <= rest) {
      Message message{.text = header.type == FrameType::kText, .bytes = {}};
      message.bytes = co_await input.TakeString(length);
      co_await input.Skip(rest - length);
      // The tool would drop the connection over such a text.
      if (message.text && !IsUtf8(message.bytes)) co_return std::nullopt;
      co_return message;
    }
  }
  co_await input.Skip(rest);
  co_return std::nullopt;
}

std::string ToString(FrameType type) { return std::to_string(static_cast<uint32_t>(type)); }

}  // namespace

// Lives in the coroutine that made the connection; the channel only points to it while RunSession
// runs.
struct UsbChannel::Session {
  Socket socket;
  std::string peer;
  std::optional<uint32_t> device_id;  // none on the local machine
};

// Known to the channel as long as it exists.
struct UsbChannel::Attempt {
  Attempt(UsbChannel& channel, uint32_t device_id)
      : channel(channel), device_id(device_id), socket(channel.context_) {
    channel.attempt_ = this;
  }
  ~Attempt() { channel.attempt_ = nullptr; }
  // The end of a copy would clear attempt_ while the original still runs.
  Attempt(const Attempt&) = delete;
  Attempt& operator=(const Attempt&) = delete;

  UsbChannel& channel;
  const uint32_t device_id;
  UsbmuxdSocket socket;
};

void UsbChannel::Start() {
  const auto start = [this](net::awaitable<void> task) {
    // An exception that leaves a task comes out of context_.run() instead of being lost with the
    // coroutine.
    net::co_spawn(context_, std::move(task), [](std::exception_ptr failure) {
      if (failure) std::rethrow_exception(failure);
    });
  };
  start(WatchAttachedDevices());
  start(ConnectToWantedDevice());
  start(ConnectToLocalPort());
  Log("usb connecting");
}

// The service usually runs only while a phone is plugged in, so it is nothing to speak of when it
// can't be reached.
net::awaitable<void> UsbChannel::WatchAttachedDevices() {
  for (;;) {
    try {
      co_await WatchDevices(usbmuxd_, [this](DeviceEvent event) { OnDeviceEvent(event); });
    } catch (const boost::system::system_error&) {
    }
    // The numbers are void once the service has gone, so no phone may stay wanted by its old one.
    // A running session isn't touched.
    attached_.clear();
    co_await SleepUntil(Clock::now() + kRetryInterval);
  }
}

void UsbChannel::OnDeviceEvent(DeviceEvent event) {
  const std::string id = std::to_string(event.device_id);
  Log((event.attached ? "usb attach: " : "usb detach: ") + id);
  // A phone reported twice moves to the end instead of being listed twice.
  std::erase(attached_, event.device_id);
  if (event.attached) {
    attached_.push_back(event.device_id);
  } else if (session_ && session_->device_id == event.device_id) {
    // Closing aborts what the reader and the writer wait for, and RunSession clears session_
    // afterwards. A local session has no device_id, so no detached phone matches it.
    session_->socket.close();
  }
  // Another phone needn't wait until this one has had its time to answer.
  if (attempt_ && !IsWanted(attempt_->device_id)) attempt_->socket.close();
  changed_.Notify();
}

// With 3 and then 5 attached, only 5 is wanted; when 5 goes, 3 is wanted again.
bool UsbChannel::IsWanted(uint32_t device_id) const {
  return !attached_.empty() && attached_.back() == device_id;
}

net::awaitable<void> UsbChannel::ConnectToWantedDevice() {
  for (;;) {
    while (session_ || attached_.empty()) co_await changed_.Wait();
    // A copy, since attached_ may change during the awaits below.
    const uint32_t device_id = attached_.back();
    // Counted from the start, so that after a session longer than the interval the next attempt
    // follows at once. A failed attempt counts from its end, as it may itself have outlasted the
    // interval.
    auto next_attempt = Clock::now() + kRetryInterval;
    try {
      UsbmuxdSocket socket = co_await ConnectToDevice(device_id);
      Session session{
          .socket = std::move(socket), .peer = std::to_string(device_id), .device_id = device_id};
      // While this phone was connecting, the local port may have become the session or another
      // phone may have been attached.
      if (!session_ && IsWanted(device_id)) co_await RunSession(session);
    } catch (const boost::system::system_error&) {
      next_attempt = Clock::now() + kRetryInterval;
    }
    // Another phone needn't wait for the one that was tried last.
    while (Clock::now() < next_attempt && IsWanted(device_id)) co_await changed_.Wait(next_attempt);
  }
}

net::awaitable<UsbmuxdSocket> UsbChannel::ConnectToDevice(uint32_t device_id) {
  Attempt attempt(*this, device_id);
  // Qualified, because the member function of the same name hides this one.
  co_await relay::ConnectToDevice(attempt.socket, usbmuxd_, device_id, port_);
  co_return std::move(attempt.socket);
}

net::awaitable<void> UsbChannel::ConnectToLocalPort() {
  const tcp::endpoint endpoint(net::ip::address_v4::loopback(), port_);
  const std::string peer = "127.0.0.1:" + std::to_string(port_);
  for (;;) {
    while (session_) co_await changed_.Wait();
    const auto next_attempt = Clock::now() + kRetryInterval;
    try {
      tcp::socket socket(context_);
      co_await socket.async_connect(endpoint, net::use_awaitable);
      socket.set_option(tcp::no_delay(true));
      // Without a listener, a port that the system hands out for outgoing connections can end up
      // connected to itself.
      if (!session_ && socket.local_endpoint() != endpoint) {
        Log("usb connected to " + peer);
        Session session{.socket = std::move(socket), .peer = peer, .device_id = {}};
        co_await RunSession(session);
      }
    } catch (const boost::system::system_error& error) {
      if (!IsNoAnswer(error.code())) {
        Log("usb failed to connect to " + peer + ": " + error.code().message());
      }
    }
    co_await SleepUntil(next_attempt);
  }
}

net::awaitable<void> UsbChannel::RunSession(Session& session) {
  // Callers test session_ right before, with no wait in between, so two sessions can't begin
  // together.
  session_ = &session;
  // Closing the socket aborts reads and writes, but a writer that waits for a message has no
  // operation on it. Without Wake it would notice only when its next ping is due.
  co_await RunConnection(ReadFrames(session), WriteFrames(session), [&] {
    session.socket.close();
    to_phone_.Wake();
  });
  // Cleared before the session itself ends in the caller's block. Notify then wakes the loops that
  // wait for session_ to be null.
  session_ = nullptr;
  changed_.Notify();
  if (session.device_id) Log("usb disconnected from device");
  Log("usb disconnected from " + session.peer);
}

net::awaitable<void> UsbChannel::ReadFrames(Session& session) {
  FrameInput input(session.socket);
  for (;;) {
    const FrameHeader header = DecodeHeader(co_await input.Take<FrameHeader::kSize>());
    if (header.version != FrameHeader::kVersion) co_return;
    // Each case that goes on has taken exactly payload_size bytes, malformed messages included;
    // otherwise the next header would be read from the middle of a payload.
    switch (header.type) {
      case FrameType::kText:
      case FrameType::kBinary:
        if (auto message = co_await ReadMessage(input, header)) {
          from_phone_.Push(std::move(*message));
        } else {
          Log("usb malformed frame of type " + ToString(header.type));
        }
        break;
      case FrameType::kDeviceInfo: {
        const std::string info = co_await input.TakeString(header.payload_size);
        Log("usb connected to " + DescribeDeviceInfo(info));
        break;
      }
      case FrameType::kNone:
      case FrameType::kPing:
      case FrameType::kPong:
        co_await input.Skip(header.payload_size);
        break;
      default:
        Log("usb unexpected frame of type " + ToString(header.type));
        co_return;
    }
  }
}

net::awaitable<void> UsbChannel::WriteFrames(Session& session) {
  auto next_ping = Clock::now();
  while (session.socket.is_open()) {
    // Pings go before messages, so a long queue can't hold them up. The first is due at once.
    if (Clock::now() >= next_ping) {
      const auto ping = EncodeHeader({.type = FrameType::kPing, .tag = ++last_ping_tag_});
      co_await net::async_write(session.socket, net::buffer(ping), net::use_awaitable);
      next_ping = Clock::now() + kPingInterval;
    } else if (to_phone_.empty()) {
      co_await to_phone_.Wait(next_ping);
    } else {
      // Stays valid during the write: pushing to the end of a deque leaves references to its
      // elements intact, and nothing but this loop removes messages.
      const Message& message = to_phone_.front();
      if (message.bytes.size() <= kMaxMessageSize) {
        const MessagePrefix prefix = EncodeMessagePrefix(message);
        const std::array parts{net::buffer(prefix), net::buffer(message.bytes)};
        co_await net::async_write(session.socket, parts, net::use_awaitable);
      } else {
        Log("usb dropped a message of " + std::to_string(message.bytes.size()) +
            " bytes, which is too large for the phone");
      }
      // Removes the message that is too large as well, or it would block the queue for ever.
      to_phone_.PopFront();
    }
  }
}

}  // namespace relay
