/*
 * Takes windows through their lives, from the first call about them to their end, and compares
 * what the slots and the host write into one log. The host's part runs in OnScripts, the
 * framework's in OnUI, and TakeLog lets both threads finish before it reads. A route has three
 * steps: a Notify call announces it, Push brings its page, and HandlePageRouteDone reports its end
 * with the number that AttachPage left in last_callback_id. The HttpClient tests need no runtime:
 * they put their own `send` into the config and use a manual task runner.
 */
#include <array>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "tarnwell/base/tests/manual_task_runner.h"
#include "tarnwell/base/tests/temporary_folder.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/renderer/widget_animation.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/tests/runtime_fixture.h"
#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {
namespace {

// Only a target for touches. It is never given an object of the framework, so Mount has none to
// return.
struct TouchedWidget : Widget {
  explicit TouchedWidget(WidgetManager& chain) : Widget(chain, WidgetType::kYogaNode) {}
  Dart_Handle Mount() override { return nullptr; }
};

// Writes touches as type, target and number of fingers: "touchstart 12 1" is one finger on a
// widget of chain 12. The runtime gets a plain pointer to it, so it must be taken out again before
// it goes.
struct ScriptEventsLog : ScriptEvents {
  explicit ScriptEventsLog(EventLog& log) : log(log) {}
  void OnTouch(const OwnedTouchEvent& event) override {
    log.Add(event.type, " ", event.target, " ", event.touches.size());
  }
  void OnMouse(const OwnedMouseEvent& event) override { log.Add(event.type, " ", event.target); }
  void OnTimings(int32_t, const std::array<double, 5>&) override {}
  void OnNavigateBackIntercept(int32_t) override {}
  void OnFontFace(int32_t, int32_t) override {}
  void OnTransition(const AnimationEvent&) override {}
  void OnAnimation(const AnimationEvent&) override {}
  EventLog& log;
};

class WindowTest : public RuntimeTest {
 protected:
  // The lines of the start are dropped, so that each test begins with an empty log.
  WindowTest() {
    Start();
    log_->Take();
  }

  void OpenWindow() {
    OnUI([&] {
      window_ = CreateTestWindow(1);
      NotifyWindowReady(handle_, 1);
    });
    log_->Take();
  }

  // What has happened when all threads have done their part.
  Lines TakeLog() {
    // Work may go from the scripts' thread to the UI thread and back, as the end of a route does,
    // so one round isn't enough: the last task waits for what the UI thread has sent back.
    OnScripts([] {});
    OnUI([] {});
    OnScripts([] {});
    return log_->Take();
  }

  WindowHandle* window_ = nullptr;
};

TEST_F(WindowTest, CallsWaitInTheirOrderUntilItIsReady) {
  const auto chain = base::MakeRefCounted<WidgetManager>(12);
  base::RefPtr<Widget> widget;
  const TouchPoint point{};
  // The event only points to `point` and the widget; both outlive the call, since OnUI waits. The
  // one finger is listed as touching and as changed, even for "touchend".
  const auto touch = [&](Utf8 type) {
    OnUI([&] {
      HandleTouchEvent(handle_, {.touches = {&point, 1},
                                 .changed_touches = {&point, 1},
                                 .type = type,
                                 .target = widget.get(),
                                 .time_stamp = 0,
                                 .bubbles = true,
                                 .cancelable = true,
                                 .composed = true});
    });
  };
  ScriptEventsLog scripts(*log_);
  base::Subscription listener;
  // The window exists after this, but isn't ready: that takes NotifyWindowReady, and until then
  // calls to its slots are kept back.
  OnUI([&] {
    CreateTestWindow(1);
    const WindowRef window = runtime()->GetWindow(1);
    chain->Open(std::shared_ptr<WidgetSurroundings>(
                    new WidgetSurroundings{window.data->slots, window, runtime()->task_runners()}),
                ComputedStyle::Initial({}), false);
    widget = base::MakeRefCounted<TouchedWidget>(*chain);
  });
  OnScripts([&] {
    runtime()->set_script_events(&scripts);
    listener = runtime()->router().AddRouteDoneListener(
        [&](RouteType type) { log_->Add("done ", static_cast<int>(type)); });
    // The config is what brings the line "FillPageConfig()" ahead of "AttachPage"; routes
    // announced with a null config go without it.
    runtime()->NotifyNavigateTo(1, 7, std::make_shared<PageConfig>(), [&] { log_->Add("c"); });
    runtime()->router().Push(TestPage(7));
    runtime()->UpdateKeyboardStatus(1, 3, 0, 300, 250);
    runtime()->UpdateRuntimeInfo(1, std::make_shared<RuntimeInfo>());
    runtime()->GetWindow(1).RunInIsolate(
        [](Window& window) { window.data()->slots.Call<Slot::kHitTest>(1, 2); });
  });
  EXPECT_EQ(TakeLog(), Lines());
  OnUI([&] { NotifyWindowReady(handle_, 1); });
  // All that was kept back comes in the order of the calls. In "AttachPage(7, 4)" 7 is the page
  // and 4 the route type of NotifyNavigateTo, the same 4 that the listener gets in "done 4".
  EXPECT_EQ(TakeLog(),
            (Lines{"WindowReady 1", "FillPageConfig()", "AttachPage(7, 4)",
                   "KeyboardStatusChanged(3, 300)", "UpdateRuntimeInfo()", "HitTest(1, 2)"}));

  touch("touchstart");  // Dropped: the transition goes on.
  EXPECT_EQ(TakeLog(), Lines());
  OnUI([&] {
    // The same number is reported twice, but "c" and "done 4" come once: the first report uses the
    // number up.
    HandlePageRouteDone(handle_, last_callback_id);
    HandlePageRouteDone(handle_, last_callback_id);
  });
  EXPECT_EQ(TakeLog(), (Lines{"c", "done 4"}));
  // A touch whose start was dropped stays dropped to its end, though the transition is over by
  // now. Otherwise the scripts would see a move without a start.
  touch("touchmove");  // Of the same finger.
  touch("touchend");
  EXPECT_EQ(TakeLog(), Lines());
  touch("touchstart");
  EXPECT_EQ(TakeLog(), Lines{"touchstart 12 1"});
  // This one goes on while the next page comes.
  OnScripts([&] { runtime()->NotifyNavigateTo(1, 8, nullptr, nullptr); });
  touch("touchmove");
  touch("touchend");
  // The scripts know of the start, so they must hear of an end: the new route gives them one
  // "touchcancel" in place of the move and the end.
  EXPECT_EQ(TakeLog(), Lines{"touchcancel 12 1"});
  widget = nullptr;
  // `scripts` lives on this stack, while the runtime lasts until the fixture ends.
  OnScripts([&] { runtime()->set_script_events(nullptr); });
}

TEST_F(WindowTest, EventsMeetTheirPages) {
  OpenWindow();
  const auto on_scripts = [&](const std::function<void(Runtime&, Router&)>& task) {
    OnScripts([&] { task(*runtime(), runtime()->router()); });
    return TakeLog();
  };
  // The redirect to 6 overtakes the way to 5. Page 5 comes too late: it isn't attached, its
  // callback never runs, and the window doesn't go on waiting for it.
  EXPECT_EQ(on_scripts([](Runtime& runtime, Router& router) {
              runtime.NotifyNavigateTo(1, 5, nullptr, [] { ADD_FAILURE(); });
              runtime.NotifyRedirectTo(1, 6, nullptr, nullptr);
              router.Push(TestPage(6));
              router.Push(TestPage(5));
              EXPECT_FALSE(router.IsAnimating(1));  // Nobody will ever report page 5 done.
            }),
            Lines{"AttachPage(6, 5)"});
  // Page 6 is there, so the switch reaches the framework at once. Page 8 isn't, so nothing is
  // written until it is pushed below. The switch has a number of its own, one past that of the
  // last attached page.
  EXPECT_EQ(on_scripts([](Runtime& runtime, Router&) {
              runtime.NotifySwitchTab(1, 6, nullptr, nullptr);
              runtime.NotifySwitchTab(1, 8, nullptr, nullptr);
            }),
            Lines{"SwitchToTabPage(6, " + std::to_string(last_callback_id + 1) + ")"});
  EXPECT_EQ(on_scripts([](Runtime&, Router& router) { router.Push(TestPage(8)); }),
            Lines{"AttachPage(8, 1)"});
  // A relaunch gives up the pages that were there. So the switch to 6 writes no "SwitchToTabPage"
  // this time, as for a page that was never pushed.
  EXPECT_EQ(on_scripts([](Runtime& runtime, Router&) {
              runtime.NotifyReLaunch(1, 9, nullptr, nullptr);
              runtime.NotifySwitchTab(1, 6, nullptr, nullptr);
            }),
            Lines{"RelaunchPages(2)"});
}

// The host starts its app anew and counts from 1 again. The old contexts go when the collector
// finds them: before the new page starts, or after that.
TEST_F(WindowTest, APageIdComesAgain) {
  OpenWindow();
  OnScripts([&] {
    Router& router = runtime()->router();
    // Push returns a number for this very page. ForgetPage needs it, as the page id is 1 each
    // time.
    const auto open = [&] {
      runtime()->NotifyReLaunch(1, 1, nullptr, nullptr);
      return router.Push(TestPage(1));
    };
    const uint32_t first = open(), second = open();
    runtime()->NotifyReLaunch(1, 1, nullptr, nullptr);
    // The third page 1 is announced but not pushed yet. Forgetting the first must not take that
    // announcement away.
    router.ForgetPage(1, 1, first);
    router.Push(TestPage(1));
    // Now the third one is there, and forgetting the second must leave it alone. The switch and
    // the lookup below would fail if it were gone.
    router.ForgetPage(1, 1, second);
    runtime()->NotifySwitchTab(1, 1, nullptr, nullptr);
    EXPECT_EQ(router.GetWindowIdByPage(1), 1);
  });
  const Lines log = TakeLog();
  Lines expected;
  for (int i = 0; i < 3; ++i) {
    expected.insert(expected.end(), {"RelaunchPages(2)", "AttachPage(1, 2)"});
  }
  expected.push_back("SwitchToTabPage(1, " + std::to_string(last_callback_id + 1) + ")");
  EXPECT_EQ(log, expected);
}

// It failed to start; the host tries once more.
TEST_F(WindowTest, APageThatNeverStartedCanBeOpenedAgain) {
  OpenWindow();
  OnScripts([&] {
    Router& router = runtime()->router();
    runtime()->NotifyNavigateTo(1, 7, nullptr, [] { ADD_FAILURE(); });
    // The window counts as animating from the announcement on, not just from the moment the page
    // is attached.
    EXPECT_TRUE(router.IsAnimating(1));
    // Nothing was pushed, so there is no number from Push, and 0 stands in its place. This ends
    // the open route without calling its callback, and the same id can be announced again.
    router.ForgetPage(7, 1, 0);
    EXPECT_FALSE(router.IsAnimating(1));
    runtime()->NotifyNavigateTo(1, 7, nullptr, [&] { log_->Add("done"); });
    router.Push(TestPage(7));
  });
  EXPECT_EQ(TakeLog(), Lines{"AttachPage(7, 4)"});
  OnUI([&] { HandlePageRouteDone(handle_, last_callback_id); });
  EXPECT_EQ(TakeLog(), Lines{"done"});
}

// Each window shows the page with its own id, so `id` below is both. Window 1 has its number for
// the report in reports_[0], window 2 in reports_[1].
class TwoWindowsTest : public WindowTest {
 protected:
  // A page is on its way into each. The second one was faster at loading it.
  TwoWindowsTest() {
    OpenWindow();
    OnUI([&] {
      CreateTestWindow(2);
      NotifyWindowReady(handle_, 2);
    });
    log_->Take();
    OnScripts([&] {
      for (const int32_t id : {1, 2}) {
        runtime()->NotifyNavigateTo(id, id, nullptr, [this, id] { log_->Add("done ", id); });
      }
      // The pages come in the other order than they were announced. Page 2 is attached first all
      // the same, because each window has its own queue of routes.
      for (const int32_t id : {2, 1}) {
        PushedPage page = TestPage(id);
        page.window_id = id;
        // The number must be copied while this page is the last one attached, since the next one
        // overwrites last_callback_id.
        page.on_attached = [&, id] { reports_[id - 1] = last_callback_id; };
        runtime()->router().Push(page);
      }
    });
    // This also makes sure that both numbers have been stored before a test uses them.
    EXPECT_EQ(TakeLog(), (Lines{"AttachPage(2, 4)", "AttachPage(1, 4)"}));
  }

  uint32_t reports_[2];
};

// The end of window 2's route leaves window 1 animating, and the callbacks run in the order of the
// reports, not of the announcements.
TEST_F(TwoWindowsTest, DontWaitForEachOther) {
  OnUI([&] { HandlePageRouteDone(handle_, reports_[1]); });
  EXPECT_TRUE(runtime()->router().IsAnimating(1));
  EXPECT_FALSE(runtime()->router().IsAnimating(2));
  OnUI([&] { HandlePageRouteDone(handle_, reports_[0]); });
  EXPECT_EQ(TakeLog(), (Lines{"done 2", "done 1"}));
}

// The late report for window 2 finds no route: there is no "done 2", and it isn't taken for the
// end of window 1's route.
TEST_F(TwoWindowsTest, TheReportOfOneThatHasClosedIsItsOwn) {
  OnScripts([&] { runtime()->ForgetWindow(2); });
  OnUI([&] { HandlePageRouteDone(handle_, reports_[1]); });
  EXPECT_TRUE(runtime()->router().IsAnimating(1));
  OnUI([&] { HandlePageRouteDone(handle_, reports_[0]); });
  EXPECT_EQ(TakeLog(), (Lines{"ShutdownWindow()", "WindowDestroy 2", "done 1"}));
}

// No report will ever come for it.
TEST_F(WindowTest, APageWithoutRootDoesntStopTouches) {
  OpenWindow();
  OnScripts([&] {
    runtime()->NotifyNavigateTo(1, 7, nullptr, nullptr);
    PushedPage page = TestPage(7);
    // With a null root nothing is attached and no number is given out, so the route has to end by
    // itself. `on_attached` still runs.
    page.page = [] { return nullptr; };
    page.on_attached = [&] { log_->Add("attached"); };
    runtime()->router().Push(page);
  });
  EXPECT_EQ(TakeLog(), Lines{"attached"});
  EXPECT_FALSE(runtime()->router().IsAnimating(1));
}

TEST_F(WindowTest, TellsItsMetrics) {
  base::Subscription subscription;
  const auto told = [&](Size size, EdgeInsets insets) {
    log_->Add(size.width, "x", size.height, " ", insets.top);
  };
  OnScripts([&] {
    // The scripts ask for the window before the framework has made it. It is created here, so the
    // listeners are in place for the first metrics.
    const WindowRef window = runtime()->GetOrCreateWindow(1);
    subscription = window.data->SubscribeViewportEvent(told);
    window.data->WhenShown([&] { log_->Add("shown"); });
  });
  const Size size{375, 667};
  const EdgeInsets first{.top = 20};
  OnUI([&] { window_ = CreateTestWindow(1, size, first); });
  EXPECT_EQ(TakeLog(), Lines{"375x667 20"});
  // The same size and insets again are no news, so nobody is told.
  OnUI([&] { OnViewportChanged(window_, size, first); });
  EXPECT_EQ(TakeLog(), Lines());
  // 44 is the top inset. From here on the host's insets stand in place of the framework's.
  OnScripts([&] { runtime()->SetSafeareaInsetsForWindow(1, 0, 44, 0, 0); });
  EXPECT_EQ(TakeLog(), Lines{"375x667 44"});
  // The framework still says 20 and the listener is told once more, but with the host's 44.
  OnUI([&] { OnViewportChanged(window_, size, first); });
  EXPECT_EQ(TakeLog(), Lines{"375x667 44"});
  // WhenShown has waited through all the metrics; it is the window's being ready that counts.
  OnUI([&] { NotifyWindowReady(handle_, 1); });
  EXPECT_EQ(TakeLog(), (Lines{"WindowReady 1", "shown"}));
}

TEST_F(WindowTest, IsDestroyedAsSoonAsItCanBe) {
  // There is no window yet, so the wish is kept. The window still becomes ready first, then it is
  // shut down at once.
  OnScripts([&] { runtime()->DestroyWindow(1); });
  OnUI([&] {
    CreateTestWindow(1);
    NotifyWindowReady(handle_, 1);
  });
  EXPECT_EQ(TakeLog(), (Lines{"WindowReady 1", "ShutdownWindow()", "WindowDestroy 1"}));
  // One that never came up doesn't take the next one with its id along.
  OnScripts([&] {
    // ForgetWindow takes the waiting wish back. If it stayed, the next window 1 would end with
    // "ShutdownWindow()" like the one above.
    runtime()->DestroyWindow(1);
    runtime()->ForgetWindow(1);
  });
  OnUI([&] {
    CreateTestWindow(1);
    NotifyWindowReady(handle_, 1);
  });
  EXPECT_EQ(TakeLog(), Lines{"WindowReady 1"});
}

TEST_F(WindowTest, ClosedWhileTheFrameworkOpensItLeavesItsIdToTheNext) {
  OnUI([&] {
    // The window is closed from the other thread in the middle of this UI task, so opening it
    // within the same task gives null. The calls for it that follow must do nothing, hence the
    // empty log.
    OnScripts([&] { runtime()->ForgetWindow(1); });
    EXPECT_FALSE(CreateTestWindow(1));
    NotifyWindowReady(handle_, 1);
    runtime()->DestroyWindow(1);
  });
  EXPECT_EQ(TakeLog(), Lines());
  // A later task is a new opening, and the id is free again.
  OnUI([&] {
    EXPECT_TRUE(CreateTestWindow(1));
    NotifyWindowReady(handle_, 1);
  });
  EXPECT_EQ(TakeLog(), Lines{"WindowReady 1"});
}

// Those from 100 on are none of the host's.
TEST_F(WindowTest, IsRememberedForPagesThatComeAheadOfIt) {
  OnScripts([&] {
    // The reference is weak, so a window is known as long as somebody holds it.
    const auto is_known = [&](int32_t id) { return !runtime()->GetWindow(id).window.expired(); };
    // The test holds 100 itself. Of the others only the last one asked for is kept: 109 replaces
    // 108, and so on back to 101.
    WindowRef held = runtime()->WindowForPage(100);
    for (int32_t id = 101; id < 110; ++id) runtime()->WindowForPage(id);
    EXPECT_TRUE(is_known(100) && is_known(109));
    EXPECT_FALSE(is_known(108));
    held = {};
    // With `held` gone, the runtime alone could have kept 100, and its place is now taken by 1.
    runtime()->WindowForPage(1);
    EXPECT_FALSE(is_known(100));
    // The host knows ids below 100, so window 1 is kept although 2 was asked for after it.
    runtime()->WindowForPage(2);
    EXPECT_TRUE(is_known(1));  // It is on its way.
  });
}

// The first page waits for its images, but not when another page comes.
TEST_F(WindowTest, PagesThatWaitForImagesKeepTheirOrder) {
  OpenWindow();
  base::Closure images_are_there;
  OnUI([&] {
    // The barrier keeps `done` and returns true, which holds the page back until `done` is called
    // or another page is pushed.
    runtime()->GetWindow(1).window.lock()->SetPreloadBarrier([&](base::Closure done) {
      images_are_there = std::move(done);
      return true;
    });
  });
  OnScripts([&] {
    const auto config = std::make_shared<PageConfig>();
    config->take_splash = true;
    runtime()->NotifyAppLaunch(1, 1, config, nullptr);
    runtime()->router().Push(TestPage(1));
  });
  // The config is passed on without delay; only the attaching waits.
  EXPECT_EQ(TakeLog(), Lines{"FillPageConfig()"});
  OnScripts([&] {
    runtime()->NotifyNavigateTo(1, 2, nullptr, nullptr);
    runtime()->router().Push(TestPage(2));
  });
  // Page 2 ends the wait of page 1, which goes in ahead of it. So the framework gets them in the
  // order of their routes.
  EXPECT_EQ(TakeLog(), (Lines{"AttachPage(1, 0)", "AttachPage(2, 4)"}));
  // The images come after the page has gone ahead without them; it must not be attached a second
  // time.
  OnUI([&] { images_are_there(); });
  EXPECT_EQ(TakeLog(), Lines());
}

TEST_F(WindowTest, AsksWorkletsForGestures) {
  struct Worklets : WorkletEvents {
    // Page through the ids by this key: gesture 7 has a handler, 8 has none.
    bool HasHandler(const std::string& key) override { return key == "shouldAcceptGesture-7"; }
    void HandleGestureEvent(const std::string&, GestureType, const GestureEvent&) override {}
    bool ShouldAcceptGesture(const std::string&) override { return false; }
    bool ShouldGestureResponse(const std::string&, const NativeOriginalPointerEvent&) override {
      return false;
    }
    double AdjustDecelerationVelocity(const std::string&, double) override { return 0; }
    void NotifyUserGestureInProgressChange(const std::string&, bool) override {}
    NativeRect HandleHeroOnFrame(const std::string&, const NativeRect& from, const NativeRect&,
                                 const NativeRect&, double, uint8_t) override {
      return from;
    }
    void HandlePageRoute(const std::string&, uint8_t, double) override {}
    void DispatchScrollViewOnScrollStartEvent(const ScrollReport&, const std::string&) override {}
    void DispatchScrollViewOnScrollEvent(const ScrollReport&, const std::string&) override {}
    void DispatchScrollViewOnScrollEndEvent(const ScrollReport&, const std::string&) override {}
    double DispatchScrollViewComputeContentSizeCallback(int32_t, int32_t,
                                                        const std::string&) override {
      return 0;
    }
    void DispatchSwiperViewOnScrollEvent(bool, double, uint8_t, const std::string&) override {}
    void DispatchDraggableSheetOnScrollEvent(double, double, const std::string&) override {}
    void DispatchOnKeyboardStatusChanged(double, double, const std::string&) override {}
    void SetFrameTimestamp(std::optional<double>) override {}
  } worklets;
  OnUI([&] {
    // Without any worklets there are fixed answers: no gesture is accepted, the velocity is 0, and
    // the hero gets the third rectangle, here the one with left 3.
    EXPECT_FALSE(ShouldAcceptGesture(handle_, 8));
    EXPECT_EQ(AdjustDecelerationVelocity(handle_, 8, 1.5), 0);
    EXPECT_EQ(HandleHeroOnFrame(handle_, "", {}, {}, {3, 0, 0, 0, 0, 0}, 0, 0).left, 3);
    runtime()->worklet_environment()->events = &worklets;
    // With worklets but no handler for 8 the answers differ: the gesture is accepted and the
    // velocity stays 1.5. For 7 the handler is asked and says no.
    EXPECT_TRUE(ShouldAcceptGesture(handle_, 8));
    EXPECT_FALSE(ShouldAcceptGesture(handle_, 7));
    EXPECT_EQ(AdjustDecelerationVelocity(handle_, 8, 1.5), 1.5);
    // `worklets` is a local of this test and must not be reached after it.
    runtime()->worklet_environment()->events = nullptr;
  });
}

// --- Frames ---

TEST_F(WindowTest, FrameCallbacksComeAndGo) {
  OpenWindow();
  OnUI([&] {
    Animator& animator = runtime()->GetWindow(1).window.lock()->animator();
    base::Subscription a, b, c;
    a = animator.AddFrameCallback([&](base::TimePoint) { log_->Add("A"); });
    // The newest callback runs first, so B comes before A. In its first frame B adds C and drops
    // A, but A still has its turn in that frame, and C starts with the next one: B, A, then C, B.
    b = animator.AddFrameCallback([&, once = true](base::TimePoint) mutable {
      log_->Add("B");
      if (!std::exchange(once, false)) return;
      c = animator.AddFrameCallback([&](base::TimePoint) { log_->Add("C"); });
      a = base::Subscription();
    });
    engine_->Frame(1);
    engine_->Frame(2);
    EXPECT_EQ(log_->Take(), (Lines{"B", "A", "C", "B"}));

    int idle_calls = 0;
    // Returning true asks for another call. The first returns true, the second false, so the third
    // idle time calls nobody.
    animator.ScheduleIdleCallback([&](base::TimePoint) { return ++idle_calls < 2; });
    for (int i = 0; i < 3; ++i) engine_->Idle(1);
    EXPECT_EQ(idle_calls, 2);
  });
}

TEST_F(WindowTest, AnAnimationEndsBehindItsTime) {
  OpenWindow();
  OnUI([&] {
    // The animation is given shared ownership of the animator, not just a reference.
    const auto animator = runtime()->GetWindow(1).window.lock()->animator().shared_from_this();
    const auto run = [&](std::chrono::nanoseconds duration) {
      std::vector<float> values;
      WidgetAnimation animation(animator, duration, std::make_unique<LinearCurve>());
      animation.AddListener([&](float value) { values.push_back(value); });
      animation.Start();
      // Frame times are microseconds, and the first frame is the start. With 100 µs the values at
      // 100, 150 and 200 are 0, 0.5 and 1. At 200 the time is reached but not passed, so 201 gives
      // another 1 and ends it, and 202 gives nothing.
      for (int64_t time : {100, 150, 200, 201, 202}) engine_->Frame(time);
      return values;
    };
    EXPECT_EQ(run(std::chrono::microseconds(100)), (std::vector<float>{0, 0.5, 1, 1}));
    // 10 ns are less than one step of the frame clock: the first frame goes straight to the end
    // value and is the last.
    EXPECT_EQ(run(std::chrono::nanoseconds(10)), std::vector<float>{1});
  });
}

// --- Requests and pictures ---

TEST(HttpClient, NineAreUnderWay) {
  std::vector<std::pair<std::string, HttpClientConfig::Done>> sent;
  const auto config = std::make_shared<HttpClientConfig>();
  config->send = [&](const std::string& url, const auto&, HttpClientConfig::Done done) {
    sent.emplace_back(url, std::move(done));
  };
  const auto client =
      std::make_shared<HttpClientImpl>(base::MakeRefCounted<base::ManualTaskRunner>(), config);
  std::vector<uint32_t> ids;
  int answers = 0;
  const auto count = [&](const std::shared_ptr<const BufferWrap>&) { ++answers; };
  // Of the 12 the first nine are sent and three wait. The ids stay valid for cancelling.
  for (int i = 0; i < 12; ++i) ids.push_back(*client->Request(std::to_string(i), {}, count));
  EXPECT_EQ(sent.size(), 9u);
  // Cancelling a request that was sent frees its place, so "9", the first one waiting, goes out.
  client->CancelRequest(ids[3]);
  ASSERT_EQ(sent.size(), 10u);
  EXPECT_EQ(sent[9].first, "9");
  sent[3].second(nullptr);  // Nobody waits for it any more.
  for (const int i : {8, 0, 5}) {
    // This must be a copy. An answer frees a place, the next request is appended to `sent`, and
    // the vector may then move its elements while the callback is still running.
    const HttpClientConfig::Done done = sent[i].second;
    done(nullptr);
    done(nullptr);  // The first answer counts.
  }
  EXPECT_EQ(answers, 3);
  // Three places became free, but only "10" and "11" were left to send.
  ASSERT_EQ(sent.size(), 12u);
  EXPECT_EQ(sent[11].first, "11");
  client->CancelAllRequests();
  testing::internal::CaptureStderr();
  // "11" was still under way. Its answer now only leads to a message and isn't counted.
  sent[11].second(nullptr);
  EXPECT_NE(testing::internal::GetCapturedStderr().find(
                "http client is exiting. response will be ignored."),
            std::string::npos);
  // A client that has been ended takes no more requests: there is no id.
  EXPECT_FALSE(client->Request("late", {}, count));
  EXPECT_EQ(answers, 3);
}

// The host has forgotten nine, or needs long for them.
TEST(HttpClient, OthersPassWhatTakesLong) {
  std::vector<HttpClientConfig::Done> sent;
  const auto config = std::make_shared<HttpClientConfig>();
  config->send = [&](const std::string&, const auto&, HttpClientConfig::Done done) {
    sent.push_back(std::move(done));
  };
  const auto runner = base::MakeRefCounted<base::ManualTaskRunner>();
  const auto client = std::make_shared<HttpClientImpl>(runner, config);
  int answers = 0, late = 0;
  const auto ask = [&](int count) {
    for (int i = 0; i < count; ++i) {
      client->Request(
          "", {}, [&](const auto&) { ++answers; }, [&] { ++late; });
    }
  };
  ask(12);
  runner->Advance(std::chrono::milliseconds(3999));
  EXPECT_EQ(sent.size(), 9u);
  // At exactly 4000 ms the first nine count as late. They give up their places, and the three that
  // waited are sent.
  runner->Advance(std::chrono::milliseconds(1));
  EXPECT_EQ(sent.size(), 12u);
  EXPECT_EQ(late, 9);
  // Late doesn't mean cancelled: the answer still reaches the one who asked.
  sent[0](nullptr);
  EXPECT_EQ(answers, 1);
  ask(12);
  // Three of the first 12 still hold places, so six of the new ones go out: 12 + 6 = 18. Had the
  // late answer freed a place again, there would be 19.
  EXPECT_EQ(sent.size(), 9u + 9u);  // An answer that comes late leaves no second place.
}

// A host that answers at once isn't called ever deeper.
TEST(HttpClient, ThousandsMayWait) {
  bool is_open = false;
  std::vector<HttpClientConfig::Done> held;
  const auto config = std::make_shared<HttpClientConfig>();
  config->send = [&](const std::string&, const auto&, HttpClientConfig::Done done) {
    // While closed, answers are held back: nine are sent and 99,991 wait. Once open, `done` is
    // called from within `send`, which in turn frees the place for the next one.
    is_open ? done(nullptr) : held.push_back(std::move(done));
  };
  const auto client =
      std::make_shared<HttpClientImpl>(base::MakeRefCounted<base::ManualTaskRunner>(), config);
  int answers = 0;
  for (int i = 0; i < 100'000; ++i) client->Request("", {}, [&](const auto&) { ++answers; });
  is_open = true;
  for (const auto& done : std::exchange(held, {})) done(nullptr);
  EXPECT_EQ(answers, 100'000);
}

TEST_F(WindowTest, ItsRequestsEndWithIt) {
  OpenWindow();
  const auto ask = [&](const char* url) {
    runtime()->GetHttpClient()->Request(
        url, runtime()->GetWindow(1).window,
        [this](const std::shared_ptr<const BufferWrap>& body) { log_->Add(body->bytes().size()); });
  };
  OnScripts([&] { ask("a"); });
  // That is one line for a request under way. Its answer is still to come, as one of the two zeros
  // below.
  EXPECT_EQ(TakeLog().size(), 1u);
  OnScripts([&] {
    runtime()->DestroyWindow(1);
    // Both "a", which was open, and "b", asked for after the end, are answered with an empty body
    // rather than with none, so `body` can be read.
    ask("b");
  });
  // The last answer may come a moment after the rest.
  Lines lines = TakeLog();
  while (lines.size() < 4) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    for (auto& line : TakeLog()) lines.push_back(std::move(line));
  }
  EXPECT_EQ(lines, (Lines{"ShutdownWindow()", "WindowDestroy 1", "0", "0"}));
}

TEST_F(WindowTest, KeepsASplashPicture) {
  const base::TemporaryFolder folder;
  // Puts the cache into a folder of this test, so that no older picture can be found there.
  setenv("TMPDIR", folder.path().c_str(), 1);
  OpenWindow();
  OnUI([&] {
    // Replaces the recording slot by one that answers at once with a picture 3 wide and 2 high, 4
    // bytes per pixel. Slots are plain function pointers, so the lambdas can't capture anything.
    runtime()->GetWindow(1).data->slots.Register(
        SlotOf<Slot::kTakeSplashSnapshot>::key,
        reinterpret_cast<void*>(+[](SplashRequest* request, OnSplashSnapshot done) {
          const std::array<uint8_t, 3 * 2 * 4> pixels{1, 2, 3};
          done(request, 3, 2, pixels);
        }));
  });
  const auto config = std::make_shared<PageConfig>();
  *config = {.background = {}, .take_splash = true, .splash_key = "pages/index?x=1"};
  OnScripts([&] {
    runtime()->UpdateColorSchemeConfig(2, true);
    runtime()->NotifyAppLaunch(1, 1, config, nullptr);
    runtime()->router().Push(TestPage(1));
  });
  // The name is "s", then the page's path in hex without its query, then the color scheme.
  // "pages/index?x=1" gives 70 for "p", 61 for "a" and so on, and ends with 78 for "x".
  const std::string file = folder.path() + "/tarnwell_splash_cache/s_70616765732f696e646578_dark";
  while (!std::filesystem::exists(file)) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  // Width and height come first, 4 bytes each with the lowest first, then the pixels. The length
  // 11 is given because the text contains zeros: 8 bytes of sizes and the pixels 1, 2, 3. The
  // other 21 are zero.
  const std::string expected =
      std::string("\3\0\0\0\2\0\0\0\1\2\3", 11) + std::string(3 * 2 * 4 - 3, '\0');
  // One that couldn't be taken doesn't replace it.
  static std::atomic<bool> has_failed;
  // It is static because the slot can't capture it, so it has to be reset in case the test runs
  // again in the same process.
  has_failed = false;
  OnUI([&] {
    runtime()->GetWindow(1).data->slots.Register(
        SlotOf<Slot::kTakeSplashSnapshot>::key,
        reinterpret_cast<void*>(+[](SplashRequest* request, OnSplashSnapshot done) {
          done(request, 0, 0, {});
          has_failed = true;
        }));
  });
  OnScripts([&] {
    // Page 2 uses the same config and so the same key. A picture taken for it would go to the same
    // file.
    runtime()->NotifyReLaunch(1, 2, config, nullptr);
    runtime()->router().Push(TestPage(2));
  });
  while (!has_failed) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  OnScripts([] {});  // Where files are written.
  std::ifstream in(file, std::ios::binary);
  EXPECT_EQ(std::string(std::istreambuf_iterator(in), {}), expected);
  OnUI([&] {
    // Reading drops the query as writing does. 2 is the scheme set above; nothing was stored for
    // 1.
    EXPECT_EQ(BytesOf(GetSplashCacheImage("s", "pages/index?x=1", 2)), expected);
    EXPECT_TRUE(Dart_IsNull(GetSplashCacheImage("s", "pages/index", 1)));
    // As a path this would lead to the very same file. A name that leaves its folder must find
    // nothing.
    EXPECT_TRUE(Dart_IsNull(GetSplashCacheImage("../tarnwell_splash_cache/s", "pages/index", 2)));
  });
  unsetenv("TMPDIR");
}

}  // namespace
}  // namespace tarnwell
