/*
 * Runs a document on the test's thread while its widgets live in an isolate on a second one, to
 * see that edits, frames and the end of a page may meet in any order. UIThread owns the second
 * thread with its isolate, window and recorder, and its Run waits for a task there. Page puts a
 * scheduler, a sink and a document on top; batches of UI tasks go from the scheduler into the
 * window's isolate. Answers come back through the message loop of the test's thread, which the
 * tests flush by hand after each edit.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <random>
#include <string>
#include <thread>

#include "engine/vm/include/program_image.h"
#include "tarnwell/animation/css/css_animation_controller.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/thread.h"
#include "tarnwell/base/waitable_event.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/shadow/widget_sink.h"
#include "tarnwell/style/tests/test_document.h"
#include "tarnwell/widgets/tests/slot_recorder.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

// Scripts on the test's thread, widgets on another one.
namespace tarnwell {
namespace {

class UIThread {
 public:
  UIThread() {
    Run([this] {
      // The machine is set up once for the process, so a second UIThread skips this and shares the
      // image, which is never freed.
      static const auto& image = [&]() -> const vm::ProgramImage& {
        EXPECT_EQ(nullptr, Dart_Initialize(nullptr));
        return *new vm::ProgramImage;
      }();
      ASSERT_EQ(0, InitDartAPIDLTarnwell(Dart_GetApiData()));
      ASSERT_TRUE(Dart_CreateIsolateGroup("test", &image, nullptr, nullptr, nullptr));
      recorder_ = std::make_unique<SlotRecorder>(data_->slots);
    });
  }
  ~UIThread() {
    Run([this] {
      window_ = nullptr;  // What comes later finds none.
      Dart_ShutdownIsolate();
    });
    // A task of its own: whatever the shutdown has queued on this thread runs before it and still
    // finds the recorder.
    Run([this] { recorder_ = nullptr; });
  }

  // Waits for it.
  void Run(const base::Closure& task) {
    // The event and the task are borrowed from the caller, which works only because Wait() returns
    // after the signal. Called on the UI thread itself, this would wait forever.
    base::AutoResetWaitableEvent done;
    thread_.GetRunner()->PostTask([&] {
      task();
      done.Signal();
    });
    done.Wait();
  }

  const base::RefPtr<base::TaskRunner>& runner() const { return thread_.GetRunner(); }
  const std::shared_ptr<WindowData>& data() const { return data_; }
  // On this thread alone, as long as it lives.
  SlotRecorder& recorder() { return *recorder_; }
  WindowRef window() const { return {window_, data_}; }

 private:
  // Stands first: the members below need this thread's runner to be made, and they are destroyed
  // before it.
  base::Thread thread_{"ui"};
  const std::shared_ptr<WindowData> data_ = std::make_shared<WindowData>(thread_.GetRunner());
  std::shared_ptr<Window> window_ = std::make_shared<Window>(
      1, base::WeakPtr<Runtime>(),
      TaskRunners{thread_.GetRunner(), thread_.GetRunner(), thread_.GetRunner()}, data_);
  std::unique_ptr<SlotRecorder> recorder_;
};

struct Page {
  explicit Page(UIThread& ui)
      : scheduler(std::make_shared<Scheduler>(base::MessageLoop::GetCurrent().GetRunner(),
                                              ui.runner(),
                                              [window = ui.window()](Scheduler::UITasks tasks) {
                                                window.RunInIsolate([&](Window&) {
                                                  for (const base::Closure& task : tasks) task();
                                                });
                                              })),
        runners{ui.runner(), base::MessageLoop::GetCurrent().GetRunner(),
                base::MessageLoop::GetCurrent().GetRunner()},
        animations(base::MakeRefCounted<CSSAnimationController>(base::WeakPtr<Runtime>(),
                                                                ui.window(), runners)),
        sink(scheduler,
             std::shared_ptr<WidgetSurroundings>(
                 new WidgetSurroundings{.slots = ui.data()->slots,
                                        .window = ui.window(),
                                        .task_runners = runners,
                                        .node_of = &ShadowNode::FromViewTag,
                                        .listener_of = &ShadowNode::ListenerOf}),
             {}, animations.get()),
        document(
            ".c{width:calc(50% - 3px);height:calc(2px + 10%)} .o{opacity:.5}"
            "@keyframes m{to{opacity:.1;transform:translateX(9px)}}"
            ".m{animation:m .1s infinite} .t{transition:opacity .05s linear}",
            {}, sink, scheduler) {}

  // The order of the members counts: the sink borrows the animations and the document writes to
  // the sink, so each is made before its user and goes after it.
  const std::shared_ptr<Scheduler> scheduler;
  const TaskRunners runners;
  const base::RefPtr<CSSAnimationController> animations;
  WidgetSink sink;
  TestDocument document;
};

TEST(WidgetThreads, DocumentsMayGoAtAnyMoment) {
  base::MessageLoop::EnsureInitializedForCurrentThread();
  UIThread ui;
  const auto run_tasks = [] { base::MessageLoop::GetCurrent().loop()->FlushTasks(); };
  const std::thread::id scripts = std::this_thread::get_id();
  std::mt19937 random(1);
  for (int i = 0; i < 30; ++i) {
    Page page(ui);
    TestDocument& document = page.document;
    std::vector<ShadowNode*> nodes{&document.root()};
    size_t answers = 0;
    // Lays out what there is, and answers who has asked.
    const base::Closure frame = [&ui, window = ui.window(),
                                 chain =
                                     base::RefPtr(&document.tree().root_container()->widgets())] {
      // The frame may run after its page has gone, so it holds the window reference and the widget
      // chain itself. Only the UIThread is borrowed, which outlives all pages.
      window.RunInIsolate([&](Window&) {
        if (chain->head()) chain->layout_node()->CalculateLayout(400, 800);
        for (YogaNode* node : ui.recorder().TakeLayoutFinishedPending()) {
          node->FlushLayoutFinishedQueue(node->box());
        }
      });
    };
    for (int edit = 0; edit < 40; ++edit) {
      ShadowNode& node = *nodes[random() % nodes.size()];
      if (random() % 3) {
        nodes.push_back(&document.Add(node, random() % 2 ? "view.c" : "view.c.o"));
        // The counter belongs to this round, so no answer may come once the round is over.
        nodes.back()->geometry().SetOnLayoutFinished([&](Rect, Rect) {
          EXPECT_EQ(std::this_thread::get_id(), scripts);
          ++answers;
        });
      } else {
        document.SetClass(node, random() % 2 ? "c" : "o");
      }
      run_tasks();
      if (random() % 4 == 0) ui.runner()->PostTask(frame);  // Scripts go on meanwhile.
    }
    if (i % 2) continue;  // It goes with all its questions.
    ui.Run(frame);
    run_tasks();
    // Run waited for the frame and the flush took in its answers: one for each added node, none
    // for the root, which is in the list but never asked.
    EXPECT_EQ(answers, nodes.size() - 1);
  }
  // The last round, number 29, is odd and ends without waiting, so the loop may still hold tasks
  // of a page that is gone.
  run_tasks();
}

// Scripts restyle, move and remove what moves in each frame. In the end everything rests as the
// document has it.
TEST(WidgetThreads, MovingNodesMayChangeAtAnyMoment) {
  base::MessageLoop::EnsureInitializedForCurrentThread();
  UIThread ui;
  const auto run_tasks = [] { base::MessageLoop::GetCurrent().loop()->FlushTasks(); };
  std::mt19937 random(1);
  Page page(ui);
  TestDocument& document = page.document;
  const auto time = std::make_shared<base::TimePoint>(base::TimePoint::Now());  // UI thread
  const base::Closure frame = [window = ui.window(), time] {
    window.RunInIsolate([&](Window& alive) {
      // Only frames move this clock, by 17 ms each, so the .1s animation takes about six frames a
      // turn and the .05s transition three.
      alive.animator().OnBeginFrame(*time = *time + std::chrono::milliseconds(17));
    });
  };
  std::vector<ShadowNode*> nodes;
  for (int i = 0; i < 100; ++i) nodes.push_back(&document.Add(document.root(), "view.m.t"));
  for (int edit = 0; edit < 600; ++edit) {
    ShadowNode& node = *nodes[random() % nodes.size()];
    switch (random() % 3) {
      case 0:
        document.SetClass(node, random() % 2 ? "m o t" : "t");
        break;
      case 1:
        // Removed nodes stay in the list: they can still be restyled, and case 2 brings them back.
        if (node.parent()) document.Remove(node);
        break;
      case 2:
        if (!node.parent()) document.Move(node, document.root(), nullptr);
        break;
    }
    run_tasks();
    if (edit % 3 == 0) ui.runner()->PostTask(frame);
  }
  // No node keeps the class m, so the endless animation ends and only opacity transitions are
  // left.
  for (ShadowNode* node : nodes) {
    if (!node->parent()) document.Move(*node, document.root(), nullptr);
    document.SetClass(*node, random() % 2 ? "o t" : "t");
  }
  run_tasks();
  // Ten frames are 170 ms, well beyond the 50 ms of a transition.
  for (int i = 0; i < 10; ++i) ui.Run(frame);
  ui.Run([&] {
    // The document's style can be read on the UI thread here only because the test's thread waits
    // in Run.
    for (ShadowNode* node : nodes) {
      EXPECT_EQ(node->widgets().shown_style()->non_inherited().opacity,
                node->style_data.computed->non_inherited().opacity);
    }
  });
}

}  // namespace
}  // namespace tarnwell
