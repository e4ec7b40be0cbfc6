#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <vector>

#include "tarnwell/base/time_point.h"

namespace tarnwell {

// Many scripts set each value that they hear of, and some take their time: a finger has gone on by
// then, and what it did would be undone. So a script that sets what it has heard a moment ago asks
// for nothing.
//
//   answers_.Tell(page, [&] { on_change->Call({page}); });
//   ...
//   if (answers_.Take(page, current)) return;
class LateAnswers {
 public:
  // `tell` calls the script. What that sets at once is about this value and no earlier one.
  template <typename Call>
  void Tell(int32_t value, const Call& tell) {
    Forget();
    told_.push_back({base::TimePoint::Now(), value});
    is_telling_ = true;
    tell();
    is_telling_ = false;
  }

  // True: who sets this value only answers. Each is answered once, and in their order. `current`:
  // the last one that was told or set.
  bool Take(int32_t value, int32_t current) {
    Forget();
    if (is_telling_) told_.clear();
    if (value == current) only_listens_ = false;  // It answers after all.
    const auto answered = std::ranges::find(told_, value, &Told::value);
    if (answered != told_.end() && !only_listens_) {
      told_.erase(told_.begin(), answered + 1);
      return true;
    }
    if (value == current) return true;
    told_.clear();  // Who goes elsewhere means what it sets from then on.
    return false;
  }

  // The values mean something else from now on.
  void Drop() { told_.clear(); }

 private:
  // A script that leaves a value without an answer means what it sets.
  void Forget() {
    constexpr std::chrono::seconds kMostDelay{1};
    const base::TimePoint now = base::TimePoint::Now();
    const auto is_old = [&](const Told& told) { return now - told.time > kMostDelay; };
    if (std::erase_if(told_, is_old) > 0) only_listens_ = true;
  }

  struct Told {
    base::TimePoint time;
    int32_t value;
  };
  std::vector<Told> told_;  // and not answered yet
  bool is_telling_ = false;
  bool only_listens_ = false;  // The script has left a value without an answer.
};

}  // namespace tarnwell
