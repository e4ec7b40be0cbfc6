/*
 * Ties one shadow tree to one window. The constructor builds the scheduler, the widgets'
 * surroundings, the sink and the tree on top of each other, then subscribes to changes of
 * viewport, brightness and accessibility and passes them to the tree. Work for the script thread
 * goes through Link, which drops it once the document has gone, and work for the window goes
 * through the scheduler or the window's isolate. StartRender waits until the window is shown
 * before it starts the tree, and FillPage gives the window the means to fetch the root widgets.
 */
#include "tarnwell/shadow/document.h"

#include <utility>

#include "tarnwell/animation/css/css_animation_controller.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/image_preloader.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/scheduler.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/widget_sink.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// Lets tasks reach the document without keeping it alive. A weak reference alone wouldn't do,
// because the viewport subscription and the callback in StartRender hold the link itself and can
// make it outlive the document. The null pointer set by the destructor stops their tasks.
struct Document::Link {
  Document* document;
  base::RefPtr<base::TaskRunner> scripts;

  // On the thread of the scripts, unless the document has gone.
  static void Post(const std::shared_ptr<Link>& link, std::function<void(Document&)> task) {
    base::TaskRunner::RunNowOrPostTask(link->scripts,
                                       [weak = std::weak_ptr(link), task = std::move(task)] {
                                         if (const auto link = weak.lock(); link && link->document)
                                           task(*link->document);
                                       });
  }
};

namespace {

Scheduler::RunUITasks RunIn(const WindowRef& window) {
  return [window](Scheduler::UITasks tasks) {
    // The batch sits behind a shared pointer so that copies of the closure refer to the same
    // tasks. The exchange below empties it first, so running the closure again would find nothing
    // to do.
    window.RunInIsolate([tasks = std::make_shared<Scheduler::UITasks>(std::move(tasks))](Window&) {
      for (const base::Closure& task : std::exchange(*tasks, {})) task();
    });
  };
}

std::shared_ptr<WidgetSurroundings> SurroundingsIn(const WindowRef& window,
                                                   const Runtime& runtime) {
  return std::shared_ptr<WidgetSurroundings>(
      new WidgetSurroundings{.slots = window.data->slots,
                             .window = window,
                             .task_runners = runtime.task_runners(),
                             .runtime = runtime.GetWeakPtr(),
                             .node_of = &ShadowNode::FromViewTag,
                             .listener_of = &ShadowNode::ListenerOf});
}

}  // namespace

// The parameter is moved into window_ first, so everything after it must read the member. The sink
// needs the scheduler and the surroundings, and the tree gets the sink by reference. Members are
// initialized as they are declared, so the declarations must keep this order.
Document::Document(Runtime& runtime, WindowRef window, FeatureFlags flags)
    : window_(std::move(window)),
      link_(std::make_shared<Link>(this, runtime.task_runners().js)),
      scheduler_(std::make_shared<Scheduler>(runtime.task_runners().js, runtime.task_runners().ui,
                                             RunIn(window_))),
      surroundings_(SurroundingsIn(window_, runtime)),
      sink_(std::make_unique<WidgetSink>(scheduler_, surroundings_, flags,
                                         base::MakeRefCounted<CSSAnimationController>(
                                             runtime.GetWeakPtr(), window_, runtime.task_runners())
                                             .get())),
      image_preloader_(base::MakeRefCounted<ImagePreloader>(runtime.GetWeakPtr(), window_)),
      tree_(base::MakeRefCounted<ShadowTree>(
          ShadowTree::Host{
              .parser = runtime.css_parser(),
              .scheduler = scheduler_,
              .feature_flags = flags,
              .color_scheme = runtime.color_scheme(),
              .preload_image = [preloader = image_preloader_](
                                   const std::string& url) { preloader->PreloadImage(url); },
              .runtime = runtime.GetWeakPtr()},
          *sink_)) {
  const Metrics metrics = window_.data->metrics();
  SetViewport(metrics.viewport, metrics.safe_area);
  tree_->SetAccessibilityEnabled(runtime.accessibility_enabled());

  // The window gets a weak pointer, so registering the document doesn't keep its surroundings
  // alive.
  window_.RunInIsolate([surroundings = std::weak_ptr(surroundings_)](Window& window) {
    window.AddDocument(surroundings);
  });
  // The first page waits for its images.
  window_.RunInIsolate([weak = image_preloader_->GetWeakPtr()](Window& window) {
    window.SetPreloadBarrier([weak](base::Closure done) {
      const base::RefPtr<ImagePreloader> preloader = weak.Lock();
      // The result tells the window whether it has to wait for `done`. If the preloader has gone
      // the answer is false, and `done` is not handed to anyone.
      return preloader && preloader->AddPreloadFinishCallbackIfPreloading(std::move(done));
    });
  });

  subscriptions_.push_back(
      window_.data->SubscribeViewportEvent([link = link_](Size size, EdgeInsets safe_area) {
        // The new size is posted and not set right here, since the tree belongs to the script
        // thread and the document may be gone by the time the task runs.
        Link::Post(link, [size, safe_area](Document& self) { self.SetViewport(size, safe_area); });
      }));
  subscriptions_.push_back(
      runtime.OnBrightnessChanged([this, weak = runtime.GetWeakPtr()](ColorScheme scheme) {
        const base::RefPtr<Runtime> runtime = weak.Lock();
        if (runtime && runtime->enable_dark_mode()) {
          tree_->style_engine().SetColorScheme(scheme);
        } else {
          TARNWELL_LOG(kInfo) << "OnPlatformBrightnessChanged RefreshRules: dark mode not support";
        }
      }));
  subscriptions_.push_back(runtime.OnAccessibilityChanged(
      [this](bool enabled) { tree_->SetAccessibilityEnabled(enabled); }));
}

Document::~Document() {
  // Cleared before anything else, so that tasks already on their way to the script thread find no
  // document.
  link_->document = nullptr;
  // The window and the surroundings are captured by value because the document no longer exists
  // when this runs. The capture also keeps the surroundings alive until EndDocument has received
  // them.
  scheduler_->PostUITask([window = window_, surroundings = surroundings_] {
    window.RunInIsolate([surroundings](Window& window) { window.EndDocument(*surroundings); });
  });
}

void Document::SetViewport(Size size, EdgeInsets safe_area) { tree_->SetViewport(size, safe_area); }

void Document::StartRender(base::Closure on_started) {
  // Only the first call counts; the callback of a later one is dropped.
  if (std::exchange(render_started_, true)) return;
  window_.data->WhenShown([link = link_, on_started = std::move(on_started)] {
    Link::Post(link, [on_started](Document& self) {
      // The window may have changed since the constructor read its metrics, so they are read again
      // just before the tree starts.
      const Metrics metrics = self.window_.data->metrics();
      self.SetViewport(metrics.viewport, metrics.safe_area);
      self.tree_->StartRender(on_started);
    });
  });
}

// The completion task only forwards: what the caller passed runs later as a UI task. It holds the
// scheduler itself, so it doesn't need the document.
void Document::RunWhenShown(base::Closure task) {
  tree_->AddRenderCompletionTask(
      [scheduler = scheduler_, task = std::move(task)] { scheduler->PostUITask(task); });
}

void Document::FillPage(PushedPage& page) const {
  const auto object_of = [](ShadowNode* node) {
    // The closure keeps the node's widgets and not the node, and looks up the head only when it is
    // called, so the window gets the widget that is current at that moment. A missing node or an
    // empty chain gives Dart's null.
    return [chain = node ? base::RefPtr(&node->widgets()) : nullptr]() -> ObjectOrNull {
      const Widget* head = chain ? chain->head() : nullptr;
      return head ? head->object() : Dart_Null_DL();
    };
  };
  page.page = object_of(tree_->root_container());
  page.host = object_of(tree_->outer_root());
}

}  // namespace tarnwell
