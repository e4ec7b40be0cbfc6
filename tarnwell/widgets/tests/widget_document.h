#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tarnwell/animation/css/css_animation_controller.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/shadow/widget_sink.h"
#include "tarnwell/style/tests/test_document.h"
#include "tarnwell/widgets/tests/slot_recorder.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// The UI thread of a test: an isolate of the real machine, a window, a recorded framework. The
// test's thread is that of the scripts as well.
class WidgetWorld {
 protected:
  WidgetWorld();
  ~WidgetWorld();

  class DirectScheduler;
  class Scope;

  const Dart_Isolate isolate_;
  std::shared_ptr<Window> window_;
  std::shared_ptr<WindowData> window_data_;
  std::shared_ptr<WidgetSurroundings> surroundings_;
  std::shared_ptr<DirectScheduler> scheduler_;
  std::unique_ptr<SlotRecorder> recorder_;
  base::RefPtr<CSSAnimationController> animations_;
  std::unique_ptr<WidgetSink> sink_;
};

// A page on it, 400 x 800. Nodes are described as for TestDocument.
//
//   WidgetDocument page;
//   page.Build(page.root(), {"view#a", "view#b {width: 10px}"});
//   page.Update();
class WidgetDocument : private WidgetWorld, public TestDocument {
 public:
  explicit WidgetDocument(std::string_view css = "", FeatureFlags flags = {});
  ~WidgetDocument();

  SlotRecorder& recorder() { return *recorder_; }

  // An update cycle with all that follows on both threads.
  void Update();
  // A frame: lays out what has changed, and answers who waits for that.
  void Layout();

  // The slot calls of an edit with its update. Render objects of nodes that have an id are named:
  // "b" is the layout node, "b.Opacity" the widget of this description.
  std::vector<std::string> CallsOf(const std::function<void()>& edit);

  // Those of the window's next frame.
  std::vector<std::string> CallsOfFrame(double seconds);
  size_t CountCallsOfFrame(double seconds);  // Without their texts, which take time to write.
  // Those of a moment in which nothing else happens.
  std::vector<std::string> CallsInIdleTime();
  bool AwaitsFrame() const { return window_->animator().IsFrameScheduled(); }

  // Boxes and what is seen of them.
  std::string RenderTree();

  void RunTasks();
  void RunOnUIThread(const std::function<void()>& task);
  void CollectGarbage();

 private:
  std::vector<std::string> TakeCalls();
  void RunFrame(double seconds);
  std::string WithNames(std::string line);
  int RootObject();
};

}  // namespace tarnwell
