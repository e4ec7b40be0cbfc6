#pragma once

// How the coroutines of the relay run side by side and wait: for each other, for a point in time,
// or for a socket that may never get ready. All run on one thread, so nothing here needs a lock.

#include <utility>  // Asio uses it without including it

#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/system/system_error.hpp>
#include <chrono>
#include <exception>
#include <memory>
#include <vector>

namespace relay {

namespace net = boost::asio;
using Clock = std::chrono::steady_clock;

// Both channels leave this much time between two attempts to connect.
inline constexpr std::chrono::seconds kRetryInterval{3};

// Tells waiting coroutines that something has changed. Waiting also ends for no reason at times, so
// it stands in a loop:
//
//   while (queue.empty()) co_await changed.Wait();
class Condition {
 public:
  void Notify() {
    for (net::steady_timer* timer : waiting_) timer->cancel();
  }

  net::awaitable<void> Wait(Clock::time_point deadline = Clock::time_point::max()) {
    net::steady_timer timer(co_await net::this_coro::executor, deadline);
    waiting_.push_back(&timer);
    boost::system::error_code notified;
    co_await timer.async_wait(net::redirect_error(net::use_awaitable, notified));
    std::erase(waiting_, &timer);
  }

 private:
  std::vector<net::steady_timer*> waiting_;
};

inline net::awaitable<void> SleepUntil(Clock::time_point time) {
  net::steady_timer timer(co_await net::this_coro::executor, time);
  co_await timer.async_wait(net::use_awaitable);
}

// Runs the two halves of a connection until both have ended. A writer that fails leaves the reader
// at work, which alone sees what the peer sent before it went. When the reader has ended, `close`
// must end the writer.
template <class Close>
net::awaitable<void> RunConnection(net::awaitable<void> reader, net::awaitable<void> writer,
                                   Close close) {
  bool writing = true;
  Condition writer_ended;
  const auto until_lost = [](net::awaitable<void> half) -> net::awaitable<void> {
    try {
      co_await std::move(half);
    } catch (const boost::system::system_error&) {
    }
  };
  net::co_spawn(co_await net::this_coro::executor, until_lost(std::move(writer)),
                [&](std::exception_ptr failure) {
                  if (failure) std::rethrow_exception(failure);
                  writing = false;
                  writer_ended.Notify();
                });
  co_await until_lost(std::move(reader));
  close();
  while (writing) co_await writer_ended.Wait();
}

// Closes a socket that isn't ready in time, which ends whatever waits for it. Ready means that this
// object is gone.
class Deadline {
 public:
  template <class Socket>
  Deadline(Socket& socket, Clock::duration time) : timer_(socket.get_executor(), time) {
    // The timer may have run out already, with the handler on its way, when this object goes.
    timer_.async_wait([&socket, armed = std::weak_ptr(armed_)](auto) {
      boost::system::error_code ignored;
      if (!armed.expired()) socket.close(ignored);
    });
  }

 private:
  std::shared_ptr<char> armed_ = std::make_shared<char>();
  net::steady_timer timer_;
};

// For an attempt to connect: nobody listens, or nobody has answered in time. Both are usual, and
// the next attempt follows, so the log has no line about them.
inline bool IsNoAnswer(const boost::system::error_code& error) {
  return error == net::error::connection_refused || error == net::error::timed_out ||
         error == net::error::operation_aborted;  // by the deadline
}

}  // namespace relay
