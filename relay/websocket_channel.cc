#include "relay/websocket_channel.h"

#include <algorithm>
#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/beast/core/bind_handler.hpp>
#include <boost/beast/core/buffers_prefix.hpp>
#include <boost/beast/core/buffers_range.hpp>
#include <boost/beast/websocket.hpp>
#include <cctype>
#include <charconv>

#include "relay/frame.h"
#include "relay/log.h"

namespace relay {
namespace {

namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = beast::websocket;
using boost::system::error_code;
using net::ip::tcp;

constexpr std::chrono::seconds kConnectTimeout{5};

// The largest part of a message that is read or written at once.
constexpr size_t kChunkSize = 1 << 16;

struct CloseFrame {
  uint16_t code;
  std::string reason;
};

// Beast gives up a connection over things that matter here, so this socket stands under it:
// - It refuses the reserved close codes without telling them. The close frame is the last thing
//   that a server sends, so it is found at the end of the bytes received.
// - After a failed write it throws away what the tool sent before it went. So it isn't told of the
//   failure; the reader comes to the end of the connection by itself.
class ToolSocket : public tcp::socket {
 public:
  using tcp::socket::socket;

  bool write_failed() const { return write_failed_; }

  std::optional<CloseFrame> ReceivedCloseFrame() const {
    // With a reserved code no other part of the bytes passes for a close frame: the codes' second
    // byte begins a character in UTF-8 that the reason wouldn't go on with.
    for (size_t start = 0; start + 4 <= tail_.size(); ++start) {
      const std::string_view frame = std::string_view(tail_).substr(start);
      const auto byte = [&](size_t i) { return static_cast<uint8_t>(frame[i]); };
      if (byte(0) == 0x88 && byte(1) == frame.size() - 2 && IsUtf8(frame.substr(4))) {
        return CloseFrame{static_cast<uint16_t>(byte(2) << 8 | byte(3)),
                          std::string(frame.substr(4))};
      }
    }
    return std::nullopt;
  }

  template <class Buffers, class Handler>
  auto async_read_some(const Buffers& buffers, Handler&& handler) {
    return net::async_compose<std::decay_t<Handler>, void(error_code, size_t)>(
        [this, buffers, started = false](auto& self, error_code error = {},
                                         size_t size = 0) mutable {
          if (std::exchange(started, true)) {
            if (error) tail_.clear();  // lost without a close frame: a message came last
            Remember(beast::buffers_prefix(size, buffers));
            self.complete(error, size);
          } else {
            const Buffers target = buffers;
            tcp::socket::async_read_some(target, std::move(self));
          }
        },
        handler, *this);
  }

  template <class Buffers, class Handler>
  auto async_write_some(const Buffers& buffers, Handler&& handler) {
    return net::async_compose<std::decay_t<Handler>, void(error_code, size_t)>(
        [this, buffers, started = false](auto& self, error_code error = {},
                                         size_t size = 0) mutable {
          if (std::exchange(started, true)) {
            if (error) write_failed_ = true;
            self.complete({}, write_failed_ ? net::buffer_size(buffers) : size);
          } else if (write_failed_) {
            net::post(std::move(self));  // a write after one that failed may never end
          } else {
            const Buffers source = buffers;
            tcp::socket::async_write_some(source, std::move(self));
          }
        },
        handler, *this);
  }

 private:
  static constexpr size_t kMaxCloseFrameSize = 127;

  template <class Buffers>
  void Remember(const Buffers& received) {
    for (const net::const_buffer part : beast::buffers_range_ref(received)) {
      const size_t size = std::min(part.size(), kMaxCloseFrameSize);
      tail_.append(static_cast<const char*>(part.data()) + part.size() - size, size);
    }
    if (tail_.size() > kMaxCloseFrameSize) tail_.erase(0, tail_.size() - kMaxCloseFrameSize);
  }

  std::string tail_;
  bool write_failed_ = false;
};

// Beast finds this one by the socket's type. It comes after the close frames, and doesn't wait for
// the tool to hang up, which may forget to.
template <class Handler>
void async_teardown(beast::role_type, ToolSocket& socket, Handler&& handler) {
  error_code ignored;
  socket.shutdown(tcp::socket::shutdown_send, ignored);
  net::post(beast::bind_front_handler(std::forward<Handler>(handler), error_code()));
}

bool IsPort(std::string_view text) {
  uint16_t port;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), port);
  return error == std::errc() && end == text.end();
}

}  // namespace

std::optional<WebSocketUrl> WebSocketUrl::Parse(std::string_view text) {
  constexpr std::string_view kScheme = "ws://";
  const auto is_graphic = [](char c) { return c > ' ' && c < '\x7f'; };
  const auto same_letter = [](char a, char b) { return a == std::tolower(b); };
  if (!std::all_of(text.begin(), text.end(), is_graphic) || text.size() < kScheme.size() ||
      !std::equal(kScheme.begin(), kScheme.end(), text.begin(), same_letter)) {
    return std::nullopt;
  }
  WebSocketUrl url{
      .text = std::string(text), .host = {}, .port = "80", .authority = {}, .target = {}};
  text.remove_prefix(kScheme.size());
  text = text.substr(0, text.find('#'));
  const std::string_view authority = text.substr(0, text.find_first_of("/?"));
  url.target = text.substr(authority.size());
  if (!url.target.starts_with('/')) url.target.insert(0, 1, '/');
  url.authority = authority;

  std::string_view host = authority;
  const size_t colon = authority.rfind(':');
  if (colon != authority.npos && authority.find(']', colon) == authority.npos) {
    host = authority.substr(0, colon);
    url.port = authority.substr(colon + 1);
  }
  const bool bracketed = host.starts_with('[') && host.ends_with(']');
  if (bracketed) host = host.substr(1, host.size() - 2);
  url.host = host;
  const bool valid_host = !host.empty() && host.find_first_of("[]@\\%") == host.npos &&
                          (bracketed || host.find(':') == host.npos);
  if (!valid_host || !IsPort(url.port)) return std::nullopt;
  return url;
}

struct WebSocketChannel::Connection {
  explicit Connection(net::io_context& context) : stream(context) {}

  websocket::stream<ToolSocket> stream;
  std::optional<CloseFrame> close;  // what the tool ended it with
};

void WebSocketChannel::Start() {
  net::co_spawn(context_, KeepConnected(), [](std::exception_ptr failure) {
    if (failure) std::rethrow_exception(failure);
  });
}

net::awaitable<void> WebSocketChannel::KeepConnected() {
  for (;;) {
    Connection connection(context_);
    try {
      co_await Open(connection);
      Log("websocket connect to " + url_.text);
      co_await RunConnection(ReadMessages(connection), WriteMessages(connection), [&] {
        error_code ignored;
        connection.stream.next_layer().close(ignored);
        to_tool_.Wake();
      });
    } catch (const boost::system::system_error& error) {
      if (!IsNoAnswer(error.code())) {
        Log("websocket failed to connect to " + url_.text + ": " + error.code().message());
      }
    }
    if (connection.close) {
      Log("websocket failed to connect to " + url_.text + ", code=" +
          std::to_string(connection.close->code) + ", reason=" + connection.close->reason);
      if (connection.close->code == kVZRemoteDebugDisconnectCodeClose) co_return;
    }
    co_await SleepUntil(Clock::now() + kRetryInterval);
  }
}

net::awaitable<void> WebSocketChannel::Open(Connection& connection) {
  auto& stream = connection.stream;
  tcp::resolver resolver(context_);
  const auto endpoints = co_await resolver.async_resolve(url_.host, url_.port, net::use_awaitable);

  const Deadline deadline(stream.next_layer(), kConnectTimeout);
  co_await net::async_connect(stream.next_layer(), endpoints, net::use_awaitable);
  stream.next_layer().set_option(tcp::no_delay(true));
  stream.set_option(websocket::stream_base::decorator([](websocket::request_type& request) {
    request.set(http::field::sec_websocket_protocol, "client");
  }));
  co_await stream.async_handshake(url_.authority, url_.target, net::use_awaitable);

  stream.read_message_max(0);  // no limit
  stream.auto_fragment(false);
  stream.write_buffer_bytes(kChunkSize);
}

net::awaitable<void> WebSocketChannel::ReadMessages(Connection& connection) {
  auto& stream = connection.stream;
  error_code error;
  while (!error) {
    Message message{};
    do {
      // Grows with the bytes that arrive: the hint is only what the frame's header says.
      const size_t old_size = message.bytes.size();
      const size_t room = std::min(stream.read_size_hint(), std::max(old_size, kChunkSize));
      message.bytes.resize(old_size + room);
      const size_t size =
          co_await stream.async_read_some(net::buffer(&message.bytes[old_size], room),
                                          net::redirect_error(net::use_awaitable, error));
      message.bytes.resize(old_size + size);
    } while (!error && !stream.is_message_done());
    if (error) break;
    message.text = stream.got_text();
    from_tool_.Push(std::move(message));
  }
  if (error == websocket::error::closed) {
    const websocket::close_reason& reason = stream.reason();
    const bool no_code = reason.code == websocket::close_code::none;
    connection.close =
        CloseFrame{no_code ? uint16_t{websocket::close_code::no_status} : reason.code,
                   std::string(reason.reason.data(), reason.reason.size())};
  } else {
    connection.close = stream.next_layer().ReceivedCloseFrame();
  }
}

net::awaitable<void> WebSocketChannel::WriteMessages(Connection& connection) {
  auto& stream = connection.stream;
  while (stream.next_layer().is_open()) {
    if (to_tool_.empty()) {
      co_await to_tool_.Wait();
      continue;
    }
    const Message& message = to_tool_.front();
    stream.text(message.text);
    co_await stream.async_write(net::buffer(message.bytes), net::use_awaitable);
    if (stream.next_layer().write_failed()) co_return;
    to_tool_.PopFront();
  }
}

}  // namespace relay
