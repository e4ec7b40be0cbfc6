#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <string>
#include <utility>

#include "tarnwell/animation/worklet/worklet_animation_controller.h"
#include "tarnwell/animation/worklet/worklet_ui_data.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {
namespace {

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
  Start({v}, {}, [&] { log += 'B'; });
  Start({u}, {v}, [&] {
    log += 'A';
    v->Set(Number(1));
  });
  EXPECT_EQ(Frame(), "AB");
  EXPECT_EQ(Frame(), "");
  u->Set(Number(1));
  u->Set(Number(2));
  EXPECT_EQ(Frame(), "AB");
}

TEST_F(MappersTest, ACycleRunsNothingUntilItIsBroken) {
  const Value u = NewValue(), v = NewValue(), w = NewValue();
  Start({v}, {w}, [&] { log += 'C'; });
  const uint32_t d = Start({w}, {v}, [&] { log += 'D'; });
  Start({u}, {}, [&] { log += 'E'; });
  EXPECT_EQ(Frame(), "");
  controller_->mapper_registry().StopMapper(d);
  controller_->MaybeRequestRender();
  EXPECT_EQ(Frame(), "CE");
}

TEST_F(MappersTest, OneThatWritesItsInputRunsOnceAFrame) {
  const Value z = NewValue();
  const auto add = [&] { z->Set(Number(Read(z) + 1)); };
  const uint32_t next_frame = Start({z}, {z}, add);
  for (int i = 0; i < 3; ++i) Frame();
  EXPECT_EQ(Read(z), 3);
  controller_->mapper_registry().StopMapper(next_frame);

  const uint32_t at_once = Start({z}, {z}, add, /*is_sync=*/true);
  z->Set(Number(1));
  EXPECT_EQ(Read(z), 2);
  Frame();
  EXPECT_EQ(Read(z), 3);
  controller_->mapper_registry().StopMapper(at_once);
  z->Set(Number(10));
  Frame();
  EXPECT_EQ(Read(z), 10);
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
  callback('a', [&] { callback('d'); });
  const int32_t b = callback('b');
  callback('c');
  controller_->RemoveRequestFrame(b);
  EXPECT_EQ(Frame(16'999'999), "ac");
  EXPECT_EQ(timestamp, std::nullopt);
  EXPECT_EQ(Frame(16'999'999), "d");
  EXPECT_EQ(Frame(), "");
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
  answer(binding::PlainJSValue::Object{{"left", 5}});
  const NativeRect current{1, 2, 3, 4, 5, 6};
  const NativeRect moved = events.HandleHeroOnFrame("k", {}, {}, current, 0.5, 0);
  EXPECT_EQ(moved.left, 5);
  EXPECT_EQ(moved.height, 6);
}

}  // namespace
}  // namespace tarnwell
