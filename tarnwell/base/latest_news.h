#pragma once

#include <memory>
#include <mutex>
#include <utility>

namespace tarnwell::base {

// News for a thread that may listen more slowly than things happen. It then hears how they are by
// now, and not later and later of each step.
//
//   places.Tell(place, [](const Place& unheard, Place& next) { return unheard.id == next.id; },
//               [&](auto take) { runner->PostTask([take] { Listen(take()); }); });
template <typename News>
class LatestNews {
 public:
  // If the last ones are still unheard and `replaces` allows it, the next ones take their place; it
  // may add to them what would be lost. Otherwise `send` gets a function that answers them, to be
  // called once on the other thread.
  template <typename Replaces, typename Send>
  void Tell(News next, const Replaces& replaces, const Send& send) {
    if (const auto last = last_.lock()) {
      std::lock_guard lock(last->mutex);
      if (!last->is_heard && replaces(last->news, next)) {
        last->news = std::move(next);
        return;
      }
    }
    const auto message = std::make_shared<Message>(std::move(next));
    last_ = message;
    send([message] {
      std::lock_guard lock(message->mutex);
      message->is_heard = true;
      return std::move(message->news);
    });
  }
  // Somebody else has something to say, after which the next ones are to be heard.
  void Pause() { last_.reset(); }

 private:
  struct Message {
    explicit Message(News told) : news(std::move(told)) {}
    std::mutex mutex{};
    News news;
    bool is_heard = false;
  };
  std::weak_ptr<Message> last_;  // It goes if nobody listens.
};

}  // namespace tarnwell::base
