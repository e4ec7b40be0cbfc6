#pragma once

#include <mutex>
#include <utility>

namespace tarnwell::base {

// News for a thread that may listen more slowly than things happen. It then hears how they are by
// now, and not later and later of each step: newer ones stand in for those it hasn't taken yet.
template <typename News>
class OnItsWay {
 public:
  explicit OnItsWay(News news) : news_(std::move(news)) {}

  News Take() {
    std::lock_guard lock(mutex_);
    is_taken_ = true;
    return std::move(news_);
  }
  // `renew` gets the news and says whether it has changed them. False: the next ones go their own
  // way.
  template <typename Function>
  bool Renew(const Function& renew) {
    std::lock_guard lock(mutex_);
    return !is_taken_ && renew(news_);
  }

 private:
  std::mutex mutex_;
  News news_;
  bool is_taken_ = false;
};

}  // namespace tarnwell::base
