/*
 * Times the tasks of a loop and logs those that run past their limits. OnBegin() and OnEnd() mark
 * a task, while a timer thread shared by the monitors calls Check() when a limit may be due. The
 * end of a task doesn't cancel its check, which then looks at whatever task is running. The
 * queue's mutex and a monitor's are never held together, so the two sides can't deadlock over
 * them.
 */
#include "engine_changes/flutter/fml/message_monitor.h"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <map>
#include <thread>

#include "tarnwell/base/logging.h"

namespace fml {

// One thread for all monitors; it ends with the last of them.
class TimerQueue {
 public:
  static std::shared_ptr<TimerQueue> Get() {
    static std::mutex mutex;
    // Never freed, so it stays usable while the process ends. Being weak, it lets the queue go
    // with the last monitor, and a later monitor starts a new one.
    static std::weak_ptr<TimerQueue>& current = *new std::weak_ptr<TimerQueue>;
    const std::lock_guard lock(mutex);
    auto queue = current.lock();
    if (!queue) current = queue = std::make_shared<TimerQueue>();
    return queue;
  }

  TimerQueue() : thread_([this] { Run(); }) {}
  ~TimerQueue() {
    {
      const std::lock_guard lock(mutex_);
      is_ending_ = true;
    }
    changed_.notify_one();
    thread_.join();
  }

  // A monitor stands here once, with the earliest of its times.
  void CheckAt(MessageMonitor& monitor, MessageMonitor::Clock::time_point time) {
    const std::lock_guard lock(mutex_);
    Add(monitor, time);
    changed_.notify_one();
  }

  // The monitor isn't called any more when this returns.
  void Forget(MessageMonitor& monitor) {
    std::unique_lock lock(mutex_);
    // Erased now so that no new check starts, and again after the wait, because a check in
    // progress may have added the monitor once more. Called from within the monitor's own check,
    // this would wait forever.
    std::erase_if(times_, [&](const auto& entry) { return entry.second == &monitor; });
    idle_.wait(lock, [&] { return running_ != &monitor; });
    std::erase_if(times_, [&](const auto& entry) { return entry.second == &monitor; });
  }

 private:
  void Add(MessageMonitor& monitor, MessageMonitor::Clock::time_point time) {
    const auto found = std::ranges::find(times_, &monitor, [](const auto& e) { return e.second; });
    if (found != times_.end()) {
      if (found->first <= time) return;
      times_.erase(found);
    }
    times_.emplace(time, &monitor);
  }

  void Run() {
    pthread_setname_np(pthread_self(), "flutter-timer-q");
    std::unique_lock lock(mutex_);
    while (!is_ending_) {
      if (times_.empty()) {
        changed_.wait(lock);
        continue;
      }
      const auto time = times_.begin()->first;
      if (MessageMonitor::Clock::now() < time) {
        changed_.wait_until(lock, time);
        continue;
      }
      running_ = times_.begin()->second;
      times_.erase(times_.begin());
      // Given up during the check, so that others can hand in times meanwhile; running_ makes
      // Forget() wait for the monitor.
      lock.unlock();
      const auto next = running_->Check(MessageMonitor::Clock::now());
      lock.lock();
      if (next != MessageMonitor::Clock::time_point::max()) Add(*running_, next);
      running_ = nullptr;
      idle_.notify_all();
    }
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::condition_variable idle_;
  std::multimap<MessageMonitor::Clock::time_point, MessageMonitor*> times_;
  MessageMonitor* running_ = nullptr;
  bool is_ending_ = false;
  // Declared last, so that the members that Run() uses exist before the thread starts.
  std::thread thread_;
};

namespace {

// A year is as good as never, and a time can still be told for it.
std::chrono::milliseconds ToTimeout(int64_t milliseconds) {
  constexpr std::chrono::milliseconds kLongest = std::chrono::hours(24 * 365);
  // Negative values become 0 and are due at once; large ones stop at 31,536,000,000 ms.
  return std::chrono::milliseconds(std::clamp<int64_t>(milliseconds, 0, kLongest.count()));
}

}  // namespace

MessageMonitor::MessageMonitor(ReportCallback callback, int64_t timeout_ms, bool, bool anr)
    : callback_(std::move(callback)),
      queue_(TimerQueue::Get()),
      next_timeout_(ToTimeout(timeout_ms)),
      next_anr_(anr) {
  TARNWELL_LOG(kInfo) << "MessageMonitor() " << this;
}

MessageMonitor::~MessageMonitor() {
  TARNWELL_LOG(kInfo) << "~MessageMonitor() " << this;
  Stop();
}

void MessageMonitor::Stop() { queue_->Forget(*this); }

void MessageMonitor::OnBegin() {
  Clock::time_point due;
  {
    const std::lock_guard lock(mutex_);
    if (!ended_) return;
    ended_ = timed_out_ = anr_told_ = false;
    timeout_ = next_timeout_;
    anr_ = next_anr_;
    begin_ = Clock::now();
    // With a timeout of 1000 ms alone, a task from 0 to 10 leaves a check at 1000. The next task
    // begins at 20 and is due at 1020, so the queue isn't asked; the check at 1000 finds it 980 ms
    // old and returns 1020.
    due = NextDue();
    // The check that an earlier task has left looks at this one, unless it would come too late.
    if (next_check_ <= due) return;
    next_check_ = due;
  }
  queue_->CheckAt(*this, due);
}

void MessageMonitor::OnEnd() {
  const std::lock_guard lock(mutex_);
  ended_ = true;
}

MessageMonitor::Clock::time_point MessageMonitor::NextDue() const {
  auto due = Clock::time_point::max();
  if (!timed_out_) due = begin_ + timeout_;
  if (anr_ && !anr_told_) due = std::min<Clock::time_point>(due, begin_ + kAnr);
  return due;
}

MessageMonitor::Clock::time_point MessageMonitor::Check(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  if (!ended_ && !timed_out_ && now >= begin_ + timeout_) {
    // Set so that a task is reported once; OnBegin() clears it for the next.
    timed_out_ = true;
    OnTimeout(nullptr);
  }
  if (!ended_ && anr_ && !anr_told_ && now >= begin_ + kAnr) {
    anr_told_ = true;
    OnAnr(nullptr);
  }
  // With max() the queue doesn't keep the monitor, and the next OnBegin() hands in a time again.
  next_check_ = ended_ ? Clock::time_point::max() : NextDue();
  return next_check_;
}

void MessageMonitor::OnTimeout(void*) { TARNWELL_LOG(kInfo) << "OnTimeout " << this; }
void MessageMonitor::OnAnr(void*) { TARNWELL_LOG(kInfo) << "OnAnr " << this; }

void MessageMonitor::SetTimeout(int64_t timeout_ms, bool anr) {
  TARNWELL_LOG(kInfo) << "SetTimeout(" << timeout_ms << " " << anr << ")";
  const std::lock_guard lock(mutex_);
  // Takes effect at the next OnBegin(); a running task keeps the limits that it began with.
  next_timeout_ = ToTimeout(timeout_ms);
  next_anr_ = anr;
}

bool MessageMonitor::IsAnr() const {
  const std::lock_guard lock(mutex_);
  return Clock::now() - begin_ >= kAnr;
}

void MessageMonitor::SetIgnoreThreadLoggingCallback(std::function<void(bool)>) {}

}  // namespace fml
