/*
 * Drives mappers, frame callbacks, the keyboard animation and the dispatch of UI events without a
 * display. Start() registers a mapper with a C++ body, and Frame() plays one frame through the
 * Animator and returns what was logged in it. Values use the runner of the test thread, so a write
 * reaches its listeners before Set() returns. The last two tests need no frames and look only at
 * the arguments and answers of WorkletUIData.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <sstream>
#include <string>
#include <utility>

#include "tarnwell/animation/worklet/keyboard_animation_controller.h"
#include "tarnwell/animation/worklet/worklet_animation_controller.h"
#include "tarnwell/animation/worklet/worklet_ui_data.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {
namespace {

// Lets a C++ lambda serve as a script function. Only the first argument reaches the body; a call
// without arguments gives it an empty value.
struct Function final : binding::ScriptFunction {
  using Body = std::function<binding::PlainJSValue(const binding::PlainJSValue& argument)>;
  explicit Function(Body body) : body(std::move(body)) {}
  const Body body;

  void Call(std::initializer_list<binding::PlainJSValue> arguments, This self) const override {
    CallForValue(arguments, self);
  }
  std::optional<binding::PlainJSValue> CallForValue(
      std::initializer_list<binding::PlainJSValue> arguments, This) const override {
    return body(arguments.size() ? *arguments.begin() : binding::PlainJSValue());
  }
};

SharedValue Number(double number) {
  auto value = base::MakeRefCounted<ShareableValue>();
  value->type = ValueType::kNumber;
  value->value = number;
  return value;
}

// Frames come by hand.
class MappersTest : public testing::Test {
 protected:
  using Value = base::RefPtr<MutableValue>;

  Value NewValue() {
    base::MessageLoop::EnsureInitializedForCurrentThread();
    auto value = base::MakeRefCounted<MutableValue>(base::MessageLoop::GetCurrent().GetRunner());
    // A new value is undefined and holds no double: without this 0, Read() would throw from
    // std::get.
    value->Set(Number(0));
    return value;
  }
  static double Read(const Value& value) { return value->Get()->As<double>(); }

  uint32_t Start(std::vector<Value> inputs, std::vector<Value> outputs, std::function<void()> body,
                 bool is_sync = false) {
    auto mapper = std::make_shared<Mapper>();
    mapper->id = next_id_++;
    mapper->is_sync = is_sync;
    mapper->inputs = std::move(inputs);
    mapper->outputs = std::move(outputs);
    mapper->worklet = base::MakeRefCounted<Function>([body = std::move(body)](const auto&) {
      body();
      return binding::PlainJSValue();
    });
    controller_->StartMapper(std::move(mapper));
    return next_id_ - 1;
  }
  std::string Frame(int64_t nanoseconds = 1) {
    log.clear();
    animator_->OnBeginFrame(base::TimePoint() + std::chrono::nanoseconds(nanoseconds));
    return log;
  }

  std::string log;
  WorkletUIData events_{[this](std::optional<double> time) { timestamp = time; }};
  std::optional<double> timestamp;
  const std::shared_ptr<WorkletEnvironment> environment_ = [this] {
    auto environment = std::make_shared<WorkletEnvironment>();
    environment->events = &events_;
    return environment;
  }();
  const std::shared_ptr<Animator> animator_ = std::make_shared<Animator>();
  const base::RefPtr<WorkletAnimationController> controller_ =
      base::MakeRefCounted<WorkletAnimationController>(animator_, environment_);
  uint32_t next_id_ = 0;
};

TEST_F(MappersTest, ProducersComeFirst) {
  const Value u = NewValue(), v = NewValue();
  // B reads v and is started first, yet A, which writes v, has to run before it. In the order of
  // their start the log would be BA.
  Start({v}, {}, [&] { log += 'B'; });
  Start({u}, {v}, [&] {
    log += 'A';
    v->Set(Number(1));
  });
  EXPECT_EQ(Frame(), "AB");
  EXPECT_EQ(Frame(), "");
  u->Set(Number(1));
  // Two writes before a frame only mark the mapper dirty twice, so A runs once, and B after it.
  u->Set(Number(2));
  EXPECT_EQ(Frame(), "AB");
}

TEST_F(MappersTest, ACycleRunsNothingUntilItIsBroken) {
  const Value u = NewValue(), v = NewValue(), w = NewValue();
  Start({v}, {w}, [&] { log += 'C'; });
  // D needs what C writes and C what D writes, so there is no order for them. Even E, which has no
  // part in the cycle, has to wait.
  const uint32_t d = Start({w}, {v}, [&] { log += 'D'; });
  Start({u}, {}, [&] { log += 'E'; });
  EXPECT_EQ(Frame(), "");
  controller_->mapper_registry().StopMapper(d);
  // The registry can't ask for a frame itself, and OnFrame() returns at once if nobody has asked.
  // C and E are still dirty from their start, so they run now.
  controller_->MaybeRequestRender();
  EXPECT_EQ(Frame(), "CE");
}

TEST_F(MappersTest, OneThatWritesItsInputRunsOnceAFrame) {
  const Value z = NewValue();
  const auto add = [&] { z->Set(Number(Read(z) + 1)); };
  const uint32_t next_frame = Start({z}, {z}, add);
  // Each run dirties the mapper again by its own write and so asks for another frame: 0, 1, 2, 3,
  // one step a frame rather than a loop within one.
  for (int i = 0; i < 3; ++i) Frame();
  EXPECT_EQ(Read(z), 3);
  controller_->mapper_registry().StopMapper(next_frame);

  const uint32_t at_once = Start({z}, {z}, add, /*is_sync=*/true);
  z->Set(Number(1));
  // The write of 1 runs the mapper within Set(), which makes 2. Its own write finds it running, so
  // it isn't entered again but left dirty, and the next frame makes 3.
  EXPECT_EQ(Read(z), 2);
  Frame();
  EXPECT_EQ(Read(z), 3);
  controller_->mapper_registry().StopMapper(at_once);
  z->Set(Number(10));
  Frame();
  EXPECT_EQ(Read(z), 10);
}

// Each run sets off all the others that don't run yet: 12! runs, if nobody stopped them.
TEST_F(MappersTest, SomeThatWriteEachOthersInputsAreStopped) {
  std::vector<Value> values(12);
  for (Value& value : values) value = NewValue();
  int runs = 0;
  for (size_t i = 0; i < values.size(); ++i) {
    Start(
        values, {},
        [&] {
          ++runs;
          for (const Value& value : values) value->Set(Number(runs));
        },
        /*is_sync=*/true);
  }
  values[0]->Set(Number(1));
  // Twelve mappers with at most 100 runs each in one cascade.
  EXPECT_LE(runs, 1200);
  const int stopped = std::exchange(runs, 0);
  Frame();
  // The frame doesn't take up the rest: OnFrame() clears dirty where the last cascade of a mapper
  // was the stopped one.
  EXPECT_EQ(runs, 0);
  values[0]->Set(Number(1));  // A new cause, a new chance.
  // The counts start again from 0 in the new cascade, so it goes exactly as far as the first.
  EXPECT_EQ(runs, stopped);
}

TEST_F(MappersTest, FrameCallbacksRunOnceInTheirOrder) {
  const auto callback = [&](
                            char name, std::function<void()> then = [] {}) {
    return controller_->AddRequestFrame(
        base::MakeRefCounted<Function>([this, name, then](const binding::PlainJSValue& time) {
          EXPECT_EQ(time.ToNumber(), 16);
          EXPECT_EQ(timestamp, 16);
          log += name;
          then();
          return binding::PlainJSValue();
        }));
  };
  // Adds d while the callbacks of a frame run. The map was emptied before they began, so d waits
  // for the next frame.
  callback('a', [&] { callback('d'); });
  const int32_t b = callback('b');
  callback('c');
  controller_->RemoveRequestFrame(b);
  // 16,999,999 nanoseconds are cut, not rounded, to 16 milliseconds.
  EXPECT_EQ(Frame(16'999'999), "ac");
  EXPECT_EQ(timestamp, std::nullopt);
  EXPECT_EQ(Frame(16'999'999), "d");
  EXPECT_EQ(Frame(), "");
}

// As JSON.stringify writes it.
std::string TextOf(const binding::PlainJSValue& value) {
  std::ostringstream text;
  if (const auto* object = value.As<binding::PlainJSValue::Object>()) {
    // Each call has a stream of its own, so tellp() is 0 only before the first member, which gets
    // the brace; the later ones get a comma.
    for (const auto& [name, member] : *object) {
      text << (text.tellp() ? "," : "{") << '"' << name << "\":" << TextOf(member);
    }
    text << (object->empty() ? "{}" : "}");
  } else if (const auto* word = value.As<std::string>()) {
    text << '"' << *word << '"';
  } else if (const auto* decision = value.As<bool>()) {
    text << std::boolalpha << *decision;
  } else {
    text << value.ToNumber();
  }
  return text.str();
}

// The keyboard of a window with the ratio 2 rises by 600 pixels, and turns back half way.
TEST_F(MappersTest, TheKeyboardIsFollowedToItsEnd) {
  const auto keyboard = base::MakeRefCounted<KeyboardAnimationController>(environment_);
  keyboard->AttachBeginFrame(animator_);
  for (const char* key : {"onKeyboardStatusChange-7", "onKeyboardStatusChange-8"}) {
    events_.SetHandler(key, base::MakeRefCounted<Function>([&](const auto& event) {
                         log += TextOf(event["detail"]["height"]) + " ";
                         return event["detail"]["pageBottomPadding"];
                       }));
  }
  const auto frames = [&](std::initializer_list<int64_t> milliseconds) {
    std::string heights;
    for (const int64_t time : milliseconds) heights += Frame(time * 1'000'000);
    return heights;
  };
  keyboard->Move(7, 0, 300, 100);
  // The time counts from the first frame, so 1000 gives 0; half of the 100 milliseconds gives 150,
  // all of them 300. The frame at 1150 adds nothing, since the movement is over.
  EXPECT_EQ(frames({1000, 1050, 1100, 1150}), "0 150 300 ");
  EXPECT_FALSE(animator_->IsFrameScheduled());
  keyboard->Move(8, 0, 0, 100);  // From where it is, whatever the host believes.
  // If the given start of 0 were used, both heights would be 0.
  EXPECT_EQ(frames({2000, 2050}), "300 150 ");
  keyboard->Move(7, 0, 300, 0);
  EXPECT_EQ(frames({2060, 2070}), "300 ");
}

TEST_F(MappersTest, WhatFollowsTheKeyboardIsNotAFrameLate) {
  const auto keyboard = base::MakeRefCounted<KeyboardAnimationController>(environment_);
  keyboard->AttachBeginFrame(animator_);
  const Value height = NewValue();
  events_.SetHandler("onKeyboardStatusChange-1",
                     base::MakeRefCounted<Function>([&](const auto& event) {
                       height->Set(Number(event["detail"]["height"].ToNumber()));
                       return binding::PlainJSValue();
                     }));
  Start({height}, {}, [&] { log += std::to_string(static_cast<int>(Read(height))); });
  // Gets the first run out of the way, as a mapper starts dirty. After that only a new height
  // makes it run.
  Frame();
  keyboard->Move(1, 0, 8, 0);
  // The keyboard has to move before the controller runs its mappers. The other way round, this
  // frame would log nothing and the 8 would come with the next one.
  EXPECT_EQ(Frame(), "8");
}

TEST(WorkletUIDataTest, EventsHaveTheirShapes) {
  std::string text;
  WorkletUIData events([](std::optional<double>) {});
  events.SetHandler("k", base::MakeRefCounted<Function>([&](const auto& event) {
                      text = TextOf(event);
                      return binding::PlainJSValue();
                    }));
  // Each of the ten numbers is its index plus one, so the text shows which was read: translationX
  // is 5 and comes from index 4.
  const GestureEvent gesture{1, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}};
  const ScrollReport scroll{2, 1, 3, 4, 5, 6, true};
  const struct {
    std::function<void()> dispatch;
    const char* text;
  } cases[] = {
      {[&] { events.HandleGestureEvent("k", GestureType::kTap, gesture); },
       R"({"state":1,"absoluteX":1,"absoluteY":2})"},
      {[&] { events.HandleGestureEvent("k", GestureType::kLongPress, gesture); },
       R"({"state":1,"absoluteX":1,"absoluteY":2,"translationX":5,"translationY":6,"velocityX":3,)"
       R"("velocityY":4})"},
      {[&] { events.HandleGestureEvent("k", GestureType::kPan, gesture); },
       R"({"state":1,"absoluteX":1,"absoluteY":2,"velocityX":3,"velocityY":4,"deltaX":5,)"
       R"("deltaY":6})"},
      {[&] { events.HandleGestureEvent("k", GestureType::kScale, gesture); },
       R"({"state":1,"focalX":1,"focalY":2,"focalDeltaX":3,"focalDeltaY":4,"scale":7,)"
       R"("horizontalScale":8,"verticalScale":9,"rotation":10,"velocityX":5,"velocityY":6,)"
       R"("pointerCount":2})"},
      {[&] { events.HandleGestureEvent("k", GestureType::kForcePress, gesture); },
       R"({"state":1,"absoluteX":1,"absoluteY":2,"pressure":3})"},
      {[&] { events.HandleGestureEvent("k", GestureType{8}, gesture); }, "{}"},
      {[&] { events.DispatchSwiperViewOnScrollEvent(true, 3, 2, "k"); },
       R"({"detail":{"dx":0,"dy":3,"state":2}})"},
      {[&] { events.DispatchScrollViewOnScrollEvent(scroll, "k"); },
       R"({"detail":{"scrollLeft":1,"scrollTop":2,"scrollWidth":3,"scrollHeight":4,"deltaX":5,)"
       R"("deltaY":6,"isDrag":true}})"},
      {[&] { events.HandlePageRoute("k", 2, 0.5); }, R"({"value":0.5,"status":2})"},
      {[&] { events.AdjustDecelerationVelocity("k", 7); }, "7"},
  };
  for (const auto& [dispatch, expected] : cases) {
    // A dispatch that didn't reach the handler would leave the text of the case before, which
    // differs from the expected one.
    dispatch();
    EXPECT_EQ(text, expected);
  }
}

TEST(WorkletUIDataTest, OnlyTheRightKindOfAnswerCounts) {
  WorkletUIData events([](std::optional<double>) {});
  const auto answer = [&](binding::PlainJSValue value) {
    events.SetHandler("k", base::MakeRefCounted<Function>([value](const auto&) { return value; }));
  };
  EXPECT_TRUE(events.ShouldAcceptGesture("k"));
  answer("text");
  EXPECT_TRUE(events.ShouldAcceptGesture("k"));
  EXPECT_TRUE(std::isnan(events.DispatchScrollViewComputeContentSizeCallback(0, 1, "k")));
  answer(false);
  EXPECT_FALSE(events.ShouldAcceptGesture("k"));
  EXPECT_EQ(events.AdjustDecelerationVelocity("k", 1.5), 1.5);
  // Answers with one side alone: the other five come from current, as the height of 6 shows.
  answer(binding::PlainJSValue::Object{{"left", 5}});
  const NativeRect current{1, 2, 3, 4, 5, 6};
  const NativeRect moved = events.HandleHeroOnFrame("k", {}, {}, current, 0.5, 0);
  EXPECT_EQ(moved.left, 5);
  EXPECT_EQ(moved.height, 6);
}

}  // namespace
}  // namespace tarnwell
