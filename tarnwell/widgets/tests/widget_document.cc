/*
 * Drives a document and its widgets on a single thread, in steps that the test chooses. The sink's
 * UI tasks pile up in the DirectScheduler until Update() flushes them into the isolate; Layout()
 * then lays out the roots and answers who has asked, while frames and idle time go to the window's
 * animator. Whatever touches the machine opens a Scope first, which makes this world's isolate and
 * recorder the current ones. What was called comes back as lines of text, in which WithNames()
 * puts ids for object numbers.
 */
#include "tarnwell/widgets/tests/widget_document.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <map>
#include <regex>
#include <utility>

#include "engine/vm/include/program_image.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

// In place of the real one: the caller is in the window's isolate already.
void WindowRef::RunInIsolate(std::function<void(Window&)> task) const {
  // The strong reference keeps the window until the task is through. If the window is gone
  // already, the task is dropped.
  const std::shared_ptr<Window> alive = window.lock();
  if (!alive) return;
  Dart_EnterScope();
  task(*alive);
  Dart_ExitScope();
}

namespace {

Dart_Isolate CreateIsolate() {
  static const vm::ProgramImage& image = [&]() -> const vm::ProgramImage& {
    // Flags count only if they are set before the machine starts, so this goes ahead of
    // Dart_Initialize.
    if (const char* flag = std::getenv("VM_TEST_FLAGS")) {
      EXPECT_EQ(nullptr, Dart_SetVMFlags(1, &flag));
    }
    EXPECT_EQ(nullptr, Dart_Initialize(nullptr));
    EXPECT_EQ(0, InitDartAPIDLTarnwell(Dart_GetApiData()));
    return *new vm::ProgramImage;
  }();
  char* error = nullptr;
  // An isolate can't be made while the thread is in another one. That one is left, not shut down,
  // as its world may still be in use.
  if (Dart_CurrentIsolate()) Dart_ExitIsolate();
  const Dart_Isolate isolate = Dart_CreateIsolateGroup("test", &image, nullptr, nullptr, &error);
  EXPECT_TRUE(isolate) << error;
  return isolate;
}

}  // namespace

// The isolate and the framework of one world. Several may be there side by side.
class WidgetWorld::Scope {
 public:
  explicit Scope(WidgetWorld& world) {
    if (Dart_CurrentIsolate() != world.isolate_) {
      if (Dart_CurrentIsolate()) Dart_ExitIsolate();
      Dart_EnterIsolate(world.isolate_);
    }
    if (world.recorder_) world.recorder_->Activate();
    Dart_EnterScope();
  }
  // Closes the handle scope alone. The isolate stays current, which the shutdown in ~WidgetWorld
  // counts on.
  ~Scope() { Dart_ExitScope(); }
};

// UI tasks wait for the end of the cycle and run here.
class WidgetWorld::DirectScheduler : public SchedulerDelegate {
 public:
  explicit DirectScheduler(WidgetWorld& world) : world_(world) {}
  void ScheduleUpdate() override {}
  void PostUITask(base::Closure task) override { tasks_.push_back(std::move(task)); }
  void SetSchedulerClient(base::WeakPtr<SchedulerClient>) override {}
  void FlushTasks() override {
    const Scope scope(world_);
    // The list is emptied first, so a task that posts another one doesn't disturb the loop; the
    // new one waits for the next flush.
    for (const base::Closure& task : std::exchange(tasks_, {})) task();
  }

 private:
  WidgetWorld& world_;
  std::vector<base::Closure> tasks_;
};

WidgetWorld::WidgetWorld() : isolate_(CreateIsolate()) {
  base::MessageLoop::EnsureInitializedForCurrentThread();
  const auto& runner = base::MessageLoop::GetCurrent().GetRunner();
  window_data_ = std::make_shared<WindowData>(runner);
  window_data_->DispatchViewportEventImpl({400, 800}, {});
  const TaskRunners runners{runner, runner, runner};
  window_ = std::make_shared<Window>(1, base::WeakPtr<Runtime>(), runners, window_data_);
  surroundings_ = std::shared_ptr<WidgetSurroundings>(
      new WidgetSurroundings{.slots = window_data_->slots,
                             .window = {window_, window_data_},
                             .task_runners = runners,
                             .node_of = &ShadowNode::FromViewTag,
                             .listener_of = &ShadowNode::ListenerOf});
  animations_ = base::MakeRefCounted<CSSAnimationController>(base::WeakPtr<Runtime>(),
                                                             surroundings_->window, runners);
  scheduler_ = std::make_shared<DirectScheduler>(*this);
  recorder_ = std::make_unique<SlotRecorder>(window_data_->slots);
}

WidgetWorld::~WidgetWorld() {
  // The document is gone by now, being the later base. The sink and the animations go while the
  // isolate lives, and what they post still runs in it. Only then comes the shutdown, and the last
  // flush clears what was posted after that.
  sink_ = nullptr;
  animations_ = nullptr;
  {
    const Scope scope(*this);
    base::MessageLoop::GetCurrent().loop()->FlushTasks();
  }
  Dart_ShutdownIsolate();
  window_ = nullptr;
  base::MessageLoop::GetCurrent().loop()->FlushTasks();
}

// WidgetWorld is the first base, so the scheduler and the surroundings exist when the sink is made
// within the argument list.
WidgetDocument::WidgetDocument(std::string_view css, FeatureFlags flags)
    : TestDocument(css, flags,
                   *(sink_ = std::make_unique<WidgetSink>(scheduler_, surroundings_, flags,
                                                          animations_.get())),
                   scheduler_) {
  Layout();
  recorder_->Take();
}

WidgetDocument::~WidgetDocument() = default;

void WidgetDocument::Update() {
  // The tree hands its UI tasks to the scheduler, these run in the isolate, and what they post to
  // the loop runs last.
  tree().Update();
  scheduler_->FlushTasks();
  RunTasks();
}

void WidgetDocument::Layout() {
  {
    const Scope scope(*this);
    for (YogaNode* node : recorder_->LayoutRoots(RootObject())) node->CalculateLayout(400, 800);
    for (YogaNode* node : recorder_->TakeLayoutFinishedPending()) {
      const Rect box = node->box();
      node->FlushLayoutFinishedQueue(box);
    }
  }
  RunTasks();
}

void WidgetDocument::RunTasks() {
  // One loop stands for both threads, so the isolate is entered for whatever may be in it.
  const Scope scope(*this);
  base::MessageLoop::GetCurrent().loop()->FlushTasks();
}

void WidgetDocument::RunOnUIThread(const std::function<void()>& task) {
  const Scope scope(*this);
  task();
}

void WidgetDocument::CollectGarbage() {
  {
    const Scope scope(*this);
    Dart_CollectGarbage();
  }
  RunTasks();
}

int WidgetDocument::RootObject() {
  return SlotRecorder::NumberOf(tree().root_container()->widgets().head()->object());
}

std::string WidgetDocument::RenderTree() {
  const Scope scope(*this);
  return recorder_->RenderTree(RootObject());
}

std::vector<std::string> WidgetDocument::CallsOf(const std::function<void()>& edit) {
  // Empties the record only: earlier edits that had no update yet are still counted in.
  recorder_->Take();
  edit();
  Update();
  return TakeCalls();
}

std::vector<std::string> WidgetDocument::CallsOfFrame(double seconds) {
  recorder_->Take();
  RunFrame(seconds);
  return TakeCalls();
}

size_t WidgetDocument::CountCallsOfFrame(double seconds) {
  recorder_->Take();
  RunFrame(seconds);
  return recorder_->Take().size();
}

void WidgetDocument::RunFrame(double seconds) {
  {
    const Scope scope(*this);
    // The seconds are a point in time, not a step: 1.0 and then 1.5 are half a second apart.
    window_->animator().OnBeginFrame(
        base::TimePoint() +
        std::chrono::duration_cast<base::TimeDelta>(std::chrono::duration<double>(seconds)));
  }
  RunTasks();
}

std::vector<std::string> WidgetDocument::CallsInIdleTime() {
  recorder_->Take();
  {
    const Scope scope(*this);
    window_->animator().OnIdle(base::TimePoint::Max());
  }
  RunTasks();
  return TakeCalls();
}

std::vector<std::string> WidgetDocument::TakeCalls() {
  // Names are looked up after the edit, so objects of nodes that have left the document keep their
  // numbers.
  std::vector<std::string> calls = recorder_->Take();
  for (std::string& call : calls) call = WithNames(std::move(call));
  return calls;
}

std::string WidgetDocument::WithNames(std::string line) {
  const Scope scope(*this);
  std::map<std::string, std::string> names;
  for (ShadowNode* node = &root(); node; node = NextInOrder(*node)) {
    if (node->id().IsEmpty() && node != &root()) continue;
    const std::string id = node == &root() ? "P" : node->id().Utf8();
    for (int slot = 1; slot <= 14; ++slot) {
      const Widget* widget = node->widgets().Get(static_cast<WidgetIdentifier>(slot));
      if (!widget || !widget->IsMounted()) continue;
      const bool is_node = slot == static_cast<int>(WidgetIdentifier::kLayoutNode);
      names[std::string("#").append(std::to_string(SlotRecorder::NumberOf(widget->object())))] =
          is_node ? id : id + "." + widget->Description();
    }
  }
  std::string text;
  // The digits must end at a word boundary, so a colour such as #12ab34 is no match. One of digits
  // alone is, but stays as it is unless an object has that number.
  static const std::regex kNumber("#[0-9]+\\b(?![0-9a-f])");
  auto last = line.cbegin();
  for (std::sregex_iterator match(line.begin(), line.end(), kNumber), end; match != end; ++match) {
    // Copies the text between the matches. With #4 named a and #7 unnamed, "AdoptChild(#4, #7)"
    // becomes "AdoptChild(a, #7)".
    text.append(last, line.cbegin() + match->position());
    const auto name = names.find(match->str());
    text += name == names.end() ? match->str() : name->second;
    last = line.cbegin() + match->position() + match->length();
  }
  return text.append(last, line.cend());
}

}  // namespace tarnwell
