/*
 * Settles who gets a touch. Down finds or makes contestants for what lies under the finger, Move
 * measures the way and gives those still waiting their chance, and Up ends winners and sorts out
 * taps. Accept is the one way to win, and it cancels open rivals that share a touch. While
 * touches_ holds the fingers that are down, contestants_ also keeps double taps between their taps
 * and the taps held for them. CheckTime acts when no event comes, and Forget, run last by it and
 * by Up, is where contestants are destroyed.
 */
#include "framework/input/contest.h"

#include <algorithm>
#include <chrono>
#include <ranges>
#include <utility>

#include "framework/input/pointers.h"
#include "framework/window.h"

namespace framework {

namespace {

using Stage = Contestant::Stage;
using State = Contestant::State;
using enum GestureType;

constexpr auto kLongPressTime = std::chrono::milliseconds(500);

// Compares numbers from touch_count_, not finger ids, and these stay listed after the finger has
// lifted. So a tap held since touch 1 still meets a double tap whose list is {1, 2}.
bool ShareTouch(const Contestant& a, const Contestant& b) {
  return std::ranges::find_first_of(a.touches, b.touches) != a.touches.end();
}

bool Enters(const Contest::Entrant& entrant, const Contestant& contestant) {
  // An element with two handlers has two contestants, so without a taker the handler's id must
  // match too, and there has to be at least one handler. With a taker the handlers don't count.
  return contestant.owner == entrant.owner && contestant.taker == entrant.taker &&
         (entrant.taker || contestant.handlers[0].id == entrant.handlers[0].id);
}

bool IsOpen(const Contestant& contestant) {
  return contestant.stage == Stage::kWaits || contestant.stage == Stage::kHeld;
}

bool HasWon(const Contestant* contestant) { return contestant->stage == Stage::kWon; }

}  // namespace

void Contest::Visit(vm::Visitor& visitor) const {
  for (const auto& contestant : contestants_) visitor.Visit(contestant->owner);
}

// Of an earlier finger that is still there, or of a first tap.
Contestant* Contest::Find(const Entrant& entrant) const {
  const auto is_same = [&](const std::unique_ptr<Contestant>& contestant) {
    return Enters(entrant, *contestant) &&
           (contestant->IsTouched() || contestant->IsBetweenTaps() ||
            contestant->stage == Stage::kHeld);
  };
  const auto found = std::ranges::find_if(contestants_, is_same);
  return found == contestants_.end() ? nullptr : found->get();
}

bool Contest::Down(int32_t finger, bool is_mouse, Point place, TimePoint time,
                   std::vector<Entrant> entrants) {
  // Stale first taps go before Find can see them, and the taps held for them are told next.
  // Otherwise this finger could join a double tap that is too late.
  CancelFirstTaps(place, time, entrants);
  TellHeldTaps(time);

  const bool stops_glide = std::ranges::any_of(
      entrants, [](const Entrant& entrant) { return entrant.taker && entrant.taker->IsGliding(); });
  ++touch_count_;
  touches_.push_back({finger, {}});
  std::vector<Contestant*> mine, fresh;
  for (Entrant& entrant : entrants) {
    Contestant* contestant = Find(entrant);
    // This tap still waits for the second half of a double tap, which may be this very finger. It
    // takes no further finger, and no new contestant is made beside it.
    if (contestant && contestant->stage == Stage::kHeld) continue;
    // An entrant named twice finds the contestant it was given a moment ago, which must not get
    // the same finger again.
    if (std::ranges::find(mine, contestant) != mine.end()) continue;
    if (!contestant) {
      contestant = &NewContestant(std::move(entrant));
      contestant->may_tap = !stops_glide;
      contestant->is_mouse = is_mouse;
      fresh.push_back(contestant);
    }
    contestant->Add(finger, place, time);
    contestant->touches.push_back(touch_count_);
    mine.push_back(contestant);
  }
  touches_.back().contestants = mine;

  CancelLatecomers(mine, fresh, time);
  for (Contestant* contestant : fresh) Begin(*contestant, time);
  return !stops_glide;
}

// A tap elsewhere, or too late, is no second one.
void Contest::CancelFirstTaps(Point place, TimePoint time, const std::vector<Entrant>& entrants) {
  // By index, since Cancel calls scripts: an index outlives a vector that grows, and the
  // unique_ptrs keep the contestants themselves in place.
  for (size_t i = 0; i < contestants_.size(); ++i) {
    Contestant& first = *contestants_[i];
    const auto is_first = [&](const Entrant& entrant) { return Enters(entrant, first); };
    if (first.IsBetweenTaps() && (time - first.last_tap > kDoubleTapTime ||
                                  Distance(place, first.place()) > kDoubleTapSlop ||
                                  std::ranges::none_of(entrants, is_first))) {
      Cancel(first, time);
    }
  }
}

Contestant& Contest::NewContestant(Entrant entrant) {
  contestants_.push_back(
      std::make_unique<Contestant>(*entrant.owner, entrant.taker, std::move(entrant.handlers)));
  Contestant& contestant = *contestants_.back();
  contestant.may_rest =
      contestant.taker ? contestant.taker->WaitsForRest() : contestant.Is(kLongPress);
  return contestant;
}

// Who comes when another one has won already has no chance.
void Contest::CancelLatecomers(const std::vector<Contestant*>& mine,
                               const std::vector<Contestant*>& fresh, TimePoint time) {
  for (const Contestant* winner : mine) {
    if (!HasWon(winner)) continue;
    for (Contestant* other : mine) {
      if (!IsOpen(*other) || other->GoesWith(*winner)) continue;
      // It hasn't heard kBegan yet, so it must not hear kCancelled either.
      if (std::ranges::find(fresh, other) != fresh.end()) {
        other->stage = Stage::kOut;  // without a word
      } else {
        Cancel(*other, time);
      }
    }
  }
}

void Contest::Begin(Contestant& contestant, TimePoint time) {
  // Comes before the stage check, so even one that CancelLatecomers has put out gets it. Forget
  // calls Released for any taker it lets go, and so the two calls stay paired.
  if (contestant.taker) contestant.taker->Touched();
  if (contestant.stage != Stage::kWaits) return;
  contestant.Tell(State::kBegan, time);
  if (!contestant.may_rest) return;
  contestant.pressed_at = time;
  contestant.time_is_up.Set(*contestant.owner, kLongPressTime);
}

void Contest::Move(int32_t finger, Point place, TimePoint time) {
  const auto touch = std::ranges::find(touches_, finger, &Touch::finger);
  if (touch == touches_.end()) return;
  // A copy, for scripts called below may start or end touches and so move what touch points to.
  const std::vector<Contestant*> mine = touch->contestants;
  // The rest is judged before the move counts. If the finger lay still for 600 ms and jumps now,
  // the long press has had its chance before Follow looks for strayed fingers.
  CheckRest(mine, time);
  std::vector<Contestant*> moved = Follow(mine, finger, place, time);
  // A fast finger has gone far enough for both directions with its first move.
  const auto across = std::ranges::stable_partition(
      moved, [](const Contestant* contestant) { return !contestant->GoesAcross(); });
  // Those whose direction fits come first, then a pull past an end, then those that go across.
  // With a way of (30, 20) a horizontal drag is asked before a vertical one, even if the vertical
  // one is further in.
  OfferWay({moved.begin(), across.begin()}, time);
  if (std::ranges::none_of(mine, HasWon)) OfferPull(moved, time);
  OfferWay(across, time);
  TellHeldTaps(time);
}

// Answers for whom the move counts.
std::vector<Contestant*> Contest::Follow(const std::vector<Contestant*>& mine, int32_t finger,
                                         Point place, TimePoint time) {
  std::vector<Contestant*> moved;
  for (Contestant* contestant : mine) {
    if (contestant->stage == Stage::kOut || !contestant->Follow(finger, place, time)) continue;
    moved.push_back(contestant);
    if (HasWon(contestant)) {
      contestant->Progress(State::kMoved, time);
    } else if (contestant->HasStrayed()) {
      // The alarm may still ring, but CheckTime and CheckRest both look at may_rest. A drag goes
      // on waiting, while taps and long presses are over.
      contestant->may_rest = false;
      if (contestant->Is(kTap) || contestant->Is(kDoubleTap) || contestant->Is(kLongPress)) {
        Cancel(*contestant, time);
      }
    }
  }
  return moved;
}

void Contest::OfferWay(std::span<Contestant* const> moved, TimePoint time) {
  // When one wins, Accept cancels its rivals, and the stage check passes over them. One that goes
  // with the winner still waits and may win by the same move.
  for (Contestant* contestant : moved) {
    if (contestant->stage == Stage::kWaits && contestant->Recognizes(time) &&
        Accept(*contestant, time)) {
      contestant->Progress(State::kRecognized, time);
    }
  }
}

// Where nobody can go that way, somebody may be pulled past an end, the outermost one first.
void Contest::OfferPull(std::span<Contestant* const> moved, TimePoint time) {
  for (Contestant* contestant : moved | std::views::reverse) {
    if (contestant->stage == Stage::kWaits && contestant->taker &&
        contestant->taker->WantsPastEnd(contestant->ToDrag(time)) && Accept(*contestant, time)) {
      return contestant->Progress(State::kRecognized, time);
    }
  }
}

void Contest::KeepWithin(const RenderObject& object, int32_t finger) {
  const auto touch = std::ranges::find(touches_, finger, &Touch::finger);
  if (touch == touches_.end()) return;
  const std::vector<Contestant*> mine = touch->contestants;
  for (const RenderObject* around = object.parent(); around; around = around->parent()) {
    for (Contestant* contestant : mine) {
      if (contestant->owner == around && IsOpen(*contestant)) Cancel(*contestant, TimePoint::Now());
    }
  }
}

void Contest::Up(int32_t finger, Point place, TimePoint time, bool cancelled) {
  const auto touch = std::ranges::find(touches_, finger, &Touch::finger);
  if (touch == touches_.end()) return;
  const std::vector<Contestant*> mine = std::move(touch->contestants);
  touches_.erase(touch);
  // The lift may be the first event after the time for a long press has passed, so the rest is
  // judged here too.
  if (!cancelled) CheckRest(mine, time);

  std::vector<Contestant*> tapped;
  for (Contestant* contestant : mine) {
    contestant->Lift(finger, place);
    if (contestant->IsTouched() || contestant->stage == Stage::kOut) continue;
    if (cancelled) {
      Cancel(*contestant, time);
    } else if (HasWon(contestant)) {
      // Out before End and the scripts are called, so a Cancel from within finds nothing to do and
      // kEnded isn't followed by kCancelled.
      contestant->stage = Stage::kOut;
      if (contestant->taker) contestant->taker->End(contestant->ToDrag(time));
      contestant->Tell(State::kEnded, time);
    } else {
      tapped.push_back(contestant);
    }
  }
  for (Contestant* contestant : tapped) {
    // An earlier tap in this loop may have won and cancelled this one, hence the second look at
    // the stage.
    if (contestant->stage == Stage::kWaits) Tap(*contestant, time);
  }
  TellHeldTaps(time);
  Forget();
}

bool Contest::IsTaken(int32_t finger) const {
  const auto touch = std::ranges::find(touches_, finger, &Touch::finger);
  return touch != touches_.end() && std::ranges::any_of(touch->contestants, HasWon);
}

// All fingers have left, and nobody has won with them so far.
void Contest::Tap(Contestant& contestant, TimePoint time) {
  // With a tap and a double tap on one element, the first lift makes the tap kHeld and sets taps
  // to 1. A second lift in time makes taps 2, and Finish cancels the held tap through Accept, as
  // both share the first touch. If no second touch comes, CheckTime cancels the double tap and
  // TellHeldTaps finishes the tap.
  const bool is_tap = contestant.may_tap && !contestant.HasStrayed();
  if (is_tap && contestant.Is(kTap)) {
    if (WaitsForDoubleTap(contestant)) {
      contestant.stage = Stage::kHeld;
    } else {
      Finish(contestant, time);
    }
  } else if (is_tap && contestant.Is(kDoubleTap)) {
    if (++contestant.taps == 2) return Finish(contestant, time);
    contestant.last_tap = time;
    contestant.time_is_up.Set(*contestant.owner, kDoubleTapTime);
  } else {
    Cancel(contestant, time);
  }
}

bool Contest::WaitsForDoubleTap(const Contestant& tap) const {
  return std::ranges::any_of(contestants_, [&](const std::unique_ptr<Contestant>& other) {
    return other->Is(kDoubleTap) && other->stage == Stage::kWaits && other->may_tap &&
           ShareTouch(tap, *other) && !other->GoesWith(tap);
  });
}

void Contest::TellHeldTaps(TimePoint time) {
  for (size_t i = 0; i < contestants_.size(); ++i) {
    Contestant& tap = *contestants_[i];
    if (tap.stage == Stage::kHeld && !WaitsForDoubleTap(tap)) Finish(tap, time);
  }
}

void Contest::Finish(Contestant& tap, TimePoint time) {
  if (!Accept(tap, time)) return;
  tap.stage = Stage::kOut;
  tap.Tell(State::kEnded, time);
}

bool Contest::Accept(Contestant& contestant, TimePoint time) {
  for (const GestureHandler& handler : contestant.handlers) {
    if (vm::CallHandler(ShouldAcceptGesture, Window::Current().runtime(), handler.id)) continue;
    Cancel(contestant, time);
    return false;
  }
  if (!IsOpen(contestant)) return false;
  // Set before the loop, so that IsOpen is false for the contestant itself. It shares its own
  // touches and would be cancelled with the others.
  contestant.stage = Stage::kWon;
  for (size_t i = 0; i < contestants_.size(); ++i) {
    Contestant& other = *contestants_[i];
    if (IsOpen(other) && ShareTouch(contestant, other) && !contestant.GoesWith(other)) {
      Cancel(other, time);
    }
  }
  return true;
}

void Contest::Cancel(Contestant& contestant, TimePoint time) {
  // The stage changes before anybody is told, so a Cancel that comes back in from a script returns
  // at once and kCancelled is told one time.
  const Stage before = std::exchange(contestant.stage, Stage::kOut);
  if (before == Stage::kOut) return;
  if (before == Stage::kWon && contestant.taker) {
    Drag drag = contestant.ToDrag(time);
    // Without speed, a gesture that is broken off throws nothing.
    drag.velocity = {};
    contestant.taker->End(drag);
  }
  contestant.Tell(State::kCancelled, time);
}

void Contest::CheckTime() {
  const TimePoint now = TimePoint::Now();
  for (size_t i = 0; i < contestants_.size(); ++i) {
    Contestant& contestant = *contestants_[i];
    if (contestant.stage != Stage::kWaits || !contestant.time_is_up.Rings()) continue;
    if (contestant.IsBetweenTaps()) Cancel(contestant, now);
    if (contestant.may_rest && contestant.IsTouched()) Rest(contestant, now);
  }
  TellHeldTaps(now);
  Forget();
}

// A busy thread hears of what a finger does next before it finds the time for alarms.
void Contest::CheckRest(const std::vector<Contestant*>& contestants, TimePoint time) {
  for (Contestant* contestant : contestants) {
    if (contestant->stage == Stage::kWaits && contestant->may_rest && !contestant->has_rested &&
        time - contestant->pressed_at >= kLongPressTime) {
      Rest(*contestant, time);
    }
  }
}

void Contest::Rest(Contestant& contestant, TimePoint time) {
  // The alarm or an event gets here first, and the other then does nothing. The flag is set before
  // Recognizes, which looks at just this for a long press.
  if (std::exchange(contestant.has_rested, true)) return;
  if (contestant.Recognizes(time) && Accept(contestant, time)) {
    contestant.Progress(State::kRecognized, time);
  }
}

void Contest::Drop(int32_t handler) {
  for (size_t i = 0; i < contestants_.size(); ++i) {
    Contestant& contestant = *contestants_[i];
    if (!contestant.owner->attached() &&
        std::ranges::find(contestant.handlers, handler, &GestureHandler::id) !=
            contestant.handlers.end()) {
      Cancel(contestant, TimePoint::Now());
    }
  }
}

void Contest::Forget() {
  // One that is out but still touched has to stay, since touches_ points to it until Up.
  const auto is_over = [](const std::unique_ptr<Contestant>& contestant) {
    return contestant->stage == Stage::kOut && !contestant->IsTouched();
  };
  // Kept until all have been told, for the collector finds them here.
  for (size_t i = 0; i < contestants_.size(); ++i) {
    if (is_over(contestants_[i]) && contestants_[i]->taker) contestants_[i]->taker->Released();
  }
  std::erase_if(contestants_, is_over);
}

}  // namespace framework
