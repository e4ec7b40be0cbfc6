#pragma once

#include <memory>
#include <span>
#include <vector>

#include "framework/input/contestant.h"

namespace framework {

// Decides who gets what fingers do. Whoever recognizes a gesture first wins, the innermost before
// those around it, unless a script refuses. Those who share a finger with a winner are out, but for
// those whose scripts let both go on.
class Contest {
 public:
  struct Entrant {
    RenderObject* owner;
    DragTaker* taker;
    std::vector<GestureHandler> handlers;
  };

  void Visit(vm::Visitor& visitor) const;
  // Innermost first. False if the finger has stopped something that was gliding.
  bool Down(int32_t finger, bool is_mouse, Point place, TimePoint time,
            std::vector<Entrant> entrants);
  void Move(int32_t finger, Point place, TimePoint time);
  // Nobody around the object gets what the finger does, unless it has won already.
  void KeepWithin(const RenderObject& object, int32_t finger);
  void Up(int32_t finger, Point place, TimePoint time, bool cancelled);
  // Whether somebody has won with it.
  bool IsTaken(int32_t finger) const;
  // What waits for time to pass.
  void CheckTime();
  // The element that had the handler has gone. Another one may have its id by now.
  void Drop(int32_t handler);

 private:
  struct Touch {
    int32_t finger;
    std::vector<Contestant*> contestants;
  };

  Contestant* Find(const Entrant& entrant) const;
  void CancelFirstTaps(Point place, TimePoint time, const std::vector<Entrant>& entrants);
  Contestant& NewContestant(Entrant entrant);
  void CancelLatecomers(const std::vector<Contestant*>& mine, const std::vector<Contestant*>& fresh,
                        TimePoint time);
  void Begin(Contestant& contestant, TimePoint time);
  std::vector<Contestant*> Follow(const std::vector<Contestant*>& mine, int32_t finger, Point place,
                                  TimePoint time);
  void OfferWay(std::span<Contestant* const> moved, TimePoint time);
  void OfferPull(std::span<Contestant* const> moved, TimePoint time);
  bool Accept(Contestant& contestant, TimePoint time);
  void Finish(Contestant& tap, TimePoint time);
  void Cancel(Contestant& contestant, TimePoint time);
  void Tap(Contestant& contestant, TimePoint time);
  bool WaitsForDoubleTap(const Contestant& tap) const;
  void CheckRest(const std::vector<Contestant*>& contestants, TimePoint time);
  void Rest(Contestant& contestant, TimePoint time);
  void TellHeldTaps(TimePoint time);
  void Forget();

  std::vector<std::unique_ptr<Contestant>> contestants_;
  std::vector<Touch> touches_;
  int64_t touch_count_ = 0;
};

}  // namespace framework
