#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

// What has to be answered exactly once, whoever loses it on the way:
//
//   widget.TakeSnapshot(base::Answer<std::vector<uint8_t>>([](auto bytes) { ... }));
//
// The first call counts. When the last copy goes unused, because a window has closed or a task was
// dropped, the function gets an empty value, on the thread that let go.
namespace tarnwell::base {

template <typename T>
class Answer {
 public:
  explicit Answer(std::function<void(T)> function)
      : question_(std::make_shared<Question>(std::move(function))) {}

  // Any thread.
  void operator()(T value) const { question_->Answer(std::move(value)); }

 private:
  struct Question {
    explicit Question(std::function<void(T)> function) : function(std::move(function)) {}
    ~Question() { Answer(T()); }

    void Answer(T value) {
      if (answered.exchange(true)) return;
      // What the function holds goes with the call, not with the last copy.
      std::exchange(function, nullptr)(std::move(value));
    }

    std::atomic<bool> answered = false;
    std::function<void(T)> function;
  };

  std::shared_ptr<Question> question_;
};

}  // namespace tarnwell::base
