/*
 * Takes calls from the host and the framework and passes them on to windows, router, scripts and
 * loaders, hopping to the UI or the scripts' thread where needed. The shared core is the registry
 * of windows behind windows_mutex_: an entry is made on demand, becomes ready in
 * NotifyWindowReady, and leaves through DestroyWindow, ForgetWindow, Destroy or the sweep in
 * WindowForPage. Whatever leaves is moved out under the lock and shut down or dropped after it is
 * released, since the mutex can't be taken twice. Tasks that may be lost carry a WeakPtr; teardown
 * tasks that must finish carry a RefPtr.
 */
#include "tarnwell/runtime/runtime.h"

#include <array>
#include <utility>
#include <vector>

#include "tarnwell/base/delete_on.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/css/css_parser.h"
#include "tarnwell/renderer/flutter_engine.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/image_loader.h"
#include "tarnwell/runtime/script_events.h"
#include "tarnwell/runtime/task_runner_proxies.h"
#include "tarnwell/runtime/worklet_events.h"

namespace tarnwell {

// Members are built in the order of the header, not of this list. weak_factory_ stands first
// there, so GetWeakPtr() already works for the router and the worklets, and task_runners_ and
// engine_ are filled before they are read. Here the members must be used, not the parameters,
// which have been moved from.
Runtime::Runtime(std::shared_ptr<EmbedderDelegate> delegate, TaskRunners task_runners,
                 std::shared_ptr<Engine> engine)
    : delegate_(std::move(delegate)),
      task_runners_(std::move(task_runners)),
      engine_(std::move(engine)),
      css_parser_(std::make_shared<css::CSSParser>(task_runners_.background,
                                                   [delegate = delegate_](const std::string& path) {
                                                     // The parser holds the delegate itself and not the
                                                     // runtime, so loading a resource neither needs the
                                                     // runtime nor keeps it alive.
                                                     return delegate->LoadResource(path);
                                                   })),
      router_(std::make_unique<Router>(GetWeakPtr())),
      worklet_environment_(std::make_shared<WorkletEnvironment>(
          WorkletEnvironment{GetWeakPtr(), task_runners_, engine_})) {
  TARNWELL_LOG(kInfo) << "VzLoad Runtime::Runtime " << this;
}

Runtime::~Runtime() { TARNWELL_LOG(kInfo) << "VzLoad Runtime::~Runtime " << this; }

// The RefPtr that a task below takes to the UI thread may turn out to be the last one, so deletion
// can't simply happen where the count reaches zero.
void Runtime::Release() const {
  if (DropRef()) base::DeleteOn(task_runners_.js, this);
}

base::WeakPtr<Runtime> Runtime::GetWeakPtr() const {
  // The cast lets const methods hand out a pointer through which others may change the runtime.
  return weak_factory_.GetWeakPtr(const_cast<Runtime*>(this));
}

void Runtime::RunOnScriptsThread(std::function<void(Runtime&)> task) const {
  base::TaskRunner::RunNowOrPostTask(task_runners_.js,
                                     [weak = GetWeakPtr(), task = std::move(task)] {
                                       // Lock() gives a strong reference for the length of the
                                       // call, so the runtime can't end in the middle of the task.
                                       // If it has gone before, the task is dropped without a
                                       // word.
                                       if (const auto runtime = weak.Lock()) task(*runtime);
                                     });
}

std::string Runtime::shell_name() const {
  std::lock_guard lock(mutex_);
  return shell_name_;
}

void Runtime::set_shell_name(std::string name) {
  std::lock_guard lock(mutex_);
  shell_name_ = std::move(name);
}

WorkletEvents* Runtime::worklet_events() const { return worklet_environment_->events; }

// --- Windows -----------------------------------------------------------------------------------

WindowRef Runtime::GetWindow(int32_t id) const {
  // Readers share the lock. The result refers weakly to the window but strongly to its data, so
  // holding it doesn't keep the window from ending, while it does count as holding in
  // WindowForPage.
  std::shared_lock lock(windows_mutex_);
  const auto found = windows_.find(id);
  return found == windows_.end() ? WindowRef() : found->second.Ref();
}

WindowRef Runtime::GetOrCreateWindow(int32_t id) {
  std::lock_guard lock(windows_mutex_);
  // The lookup adds an empty entry for a new id. It is filled before the lock is released, so
  // whoever finds an entry can rely on both pointers, as Destroy does, and two threads asking for
  // one id get the same window.
  WindowContext& context = windows_[id];
  if (!context.window) {
    context.data = std::make_shared<WindowData>(task_runners_.ui);
    context.window = std::make_shared<Window>(id, GetWeakPtr(), task_runners_, context.data);
  }
  return context.Ref();
}

// Before it hands out a window, it sweeps those that were made ahead and that nobody needs any
// more. The wanted id is no exception: if its old entry is swept, GetOrCreateWindow makes a new
// one.
WindowRef Runtime::WindowForPage(int32_t id) {
  std::vector<WindowContext> forgotten;  // They end on their own thread, and without the lock.
  {
    std::lock_guard lock(windows_mutex_);
    for (auto entry = windows_.begin(); entry != windows_.end();) {
      auto& [known, context] = *entry;
      // The entry and its window own the data, which makes 2. One WindowRef kept by a page makes
      // it 3, and the entry stays.
      const bool is_held = context.data.use_count() > 2;  // By others than this and the window.
      // The host is asked last, and under the exclusive lock: HasWindow must not call back into
      // methods that take windows_mutex_.
      if (context.is_ready || is_held || delegate_->HasWindow(known)) {
        ++entry;
      } else {
        // The context has to be moved out first, for erase() destroys the entry that `context`
        // refers to.
        forgotten.push_back(std::move(context));
        entry = windows_.erase(entry);
      }
    }
  }
  if (!forgotten.empty()) {
    // The task does nothing when run; it only carries the contexts, which are dropped along with
    // it. After the move the local vector no longer owns a window that could end here.
    task_runners_.ui->PostTask(
        [forgotten = std::make_shared<std::vector<WindowContext>>(std::move(forgotten))] {});
  }
  return GetOrCreateWindow(id);
}

void Runtime::NotifyWindowReady(int32_t window_id) {
  TARNWELL_CHECK(task_runners_.ui->RunsTasksOnCurrentThread());
  // The host has closed it while this report was on its way; going on would tell the host of a
  // window it has given up.
  if (HasClosed(window_id)) return;
  const WindowRef ref = GetWindow(window_id);  // The host may close it meanwhile.
  delegate_->NotifyWindowReady(window_id);
  // Null if there was no such window, or if the host called ForgetWindow inside the call above. A
  // DestroyWindow in there only leaves its id behind, since the entry isn't ready yet, and is
  // carried out at the end.
  if (const auto window = ref.window.lock()) {
    if (auto engine = FlutterEngine::Current()) {
      window->OnReady(std::move(engine));
      ref.data->SetReady();
    }
  } else {
    TARNWELL_LOG(kError) << "NotifyWindowReady: window was not created";
  }
  bool is_unwanted;
  {
    // Both steps need one lock. A DestroyWindow from another thread then comes either before, and
    // its id is found here, or after, and sees is_ready; it can't fall between the two and be
    // lost.
    std::lock_guard lock(windows_mutex_);
    is_unwanted = destroy_when_ready_.erase(window_id) > 0;
    const auto found = windows_.find(window_id);
    if (found != windows_.end()) found->second.is_ready = true;
  }
  // Only now, as DestroyWindow takes the lock itself and shuts down at once only what is marked
  // ready.
  if (is_unwanted) DestroyWindow(window_id);
}

void Runtime::NotifyWindowDestroy(int32_t window_id) { delegate_->NotifyWindowDestroy(window_id); }

// A ready window leaves the registry and is shut down. For one that is not ready, or not known
// yet, the id is kept until NotifyWindowReady picks it up.
void Runtime::DestroyWindow(int32_t window_id) {
  TARNWELL_LOG(kInfo) << "DestroyWindow id=" << window_id;
  WindowContext context;
  {
    std::lock_guard lock(windows_mutex_);
    const auto found = windows_.find(window_id);
    if (found != windows_.end() && found->second.is_ready) {
      context = std::move(found->second);
      windows_.erase(found);
    } else if (!closed_.contains(window_id)) {
      destroy_when_ready_.insert(window_id);
    }
  }
  if (!context.window) {
    TARNWELL_LOG(kInfo) << "DestroyWindow is delayed id=" << window_id;
    return;
  }
  ShutDownWindow(window_id, std::move(context));
}

// Unlike DestroyWindow it doesn't wait for the window to be ready. A pending wish to destroy it is
// dropped too, so that it can't strike the next window of this id.
void Runtime::ForgetWindow(int32_t window_id) {
  WindowContext context;
  {
    std::lock_guard lock(windows_mutex_);
    destroy_when_ready_.erase(window_id);
    closed_.insert(window_id);
    const auto found = windows_.find(window_id);
    if (found != windows_.end()) {
      context = std::move(found->second);
      windows_.erase(found);
    }
  }
  // Behind all that the framework does for this window.
  task_runners_.ui->PostTask([self = base::RefPtr<Runtime>(this), window_id] {
    std::lock_guard lock(self->windows_mutex_);
    // Erases one entry, not all of that id. If an id is closed twice before the UI thread gets
    // here, closed_ holds it twice, and HasClosed stays true until the second task has run. find()
    // can't fail, for each task removes what its own call has inserted.
    self->closed_.erase(self->closed_.find(window_id));
  });
  if (context.window) ShutDownWindow(window_id, std::move(context));
}

bool Runtime::HasClosed(int32_t window_id) const {
  std::shared_lock lock(windows_mutex_);
  return closed_.contains(window_id);
}

// The window has left the registry, so its id is free already. Tasks may be copied on their way,
// and the last copy may go on any thread: so they share the window, which ends here.
void Runtime::ShutDownWindow(int32_t id, WindowContext context) {
  // The router is told on the caller's thread, before the window is shut down.
  router_->ForgetWindow(id);
  base::TaskRunner::RunNowOrPostTask(
      task_runners_.ui, [self = base::RefPtr<Runtime>(this), id,
                         shared = std::make_shared<WindowContext>(std::move(context))] {
        shared->window->Shutdown();
        // Dropped by hand on the UI thread, so that this reference doesn't wait for the last copy
        // of the task. The host hears of it only afterwards.
        shared->window = nullptr;
        self->NotifyWindowDestroy(id);
        // http_client() and not GetHttpClient(), which would create a client just to tell it this.
        if (const auto client = self->http_client()) client->ForgetClosedWindows();
        self->FreePicturesWithoutWindows();
      });
}

// The images that were used last are kept for the next page, which may never come.
void Runtime::FreePicturesWithoutWindows() {
  std::unique_lock lock(windows_mutex_);
  if (!windows_.empty()) return;
  // The lock covers only the look at the registry; the loader is called without it. With two
  // windows open, closing the first returns above and closing the second gets here.
  lock.unlock();
  ImageLoader::GetInstance().PurgeRuntime(ImageLoader::IdOf(GetWeakPtr()));
}

void Runtime::UpdateWindowViewport(int32_t window_id, float width, float height) {
  TARNWELL_LOG(kInfo) << "UpdateWindowViewport"
                      << " id:" << window_id << ", width:" << width << ", height:" << height;
  if (const auto data = KnownWindow(window_id).data) {
    base::TaskRunner::RunNowOrPostTask(task_runners_.ui, [data, size = Size{width, height}] {
      // The safe area is read when the task runs, not when it is posted, so insets set in between
      // are not overwritten with older ones. The task owns the data, so it may run even after the
      // window has ended.
      data->DispatchViewportEventImpl(size, data->metrics().safe_area);
    });
  }
}

void Runtime::SetSafeareaInsetsForWindow(int32_t window_id, float left, float top, float right,
                                         float bottom) {
  TARNWELL_LOG(kInfo) << "SetSafeareaInsetsForWindow"
                      << " id:" << window_id << ", edge_insets:"
                      << "[" << left << ", " << top << ", " << right << ", " << bottom << "]";
  if (const auto data = KnownWindow(window_id).data) {
    data->SetFixedInsets({left, top, right, bottom});
  }
}

void Runtime::UpdateKeyboardStatus(int32_t window_id, int32_t status, double start_height,
                                   double end_height, int32_t duration) {
  TARNWELL_LOG(kInfo) << "UpdateKeyboardStatus"
                      << " id:" << window_id << ", anim_start_position:" << start_height
                      << ", anim_end_position:" << end_height << ", anim_duration:" << duration;
  KnownWindow(window_id).RunInIsolate([=](Window& window) {
    window.OnKeyboardStatusChanged(status, start_height, end_height, duration);
  });
}

void Runtime::UpdateRuntimeInfo(int32_t window_id, std::shared_ptr<const RuntimeInfo> info) {
  TARNWELL_LOG(kInfo) << "UpdateRuntimeInfo window_id: " << window_id;
  if (!info) return;
  // The task shares ownership of `info`, so it stays valid if the window's thread gets to it
  // later.
  KnownWindow(window_id).RunInIsolate([info](Window& window) { window.UpdateRuntimeInfo(*info); });
}

WindowRef Runtime::KnownWindow(int32_t id) const {
  WindowRef window = GetWindow(id);
  if (!window.data) TARNWELL_LOG(kWarning) << "There is no window " << id;
  return window;
}

// --- Routes ------------------------------------------------------------------------------------

void Runtime::NotifyNavigateTo(int32_t window_id, int32_t page_id, PageConfigPtr config,
                               base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] navigateTo page: " << page_id;
  // `done` moves into the event; nothing in this class calls it. The other routes differ in their
  // type, and tab switches and going back have their own entry to the router.
  router_->AddEvent(
      {page_id, window_id, RouteType::kNavigateTo, std::move(done), 0, std::move(config)});
}

void Runtime::NotifyRedirectTo(int32_t window_id, int32_t page_id, PageConfigPtr config,
                               base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] redirectTo page: " << page_id;
  router_->AddEvent(
      {page_id, window_id, RouteType::kRedirectTo, std::move(done), 0, std::move(config)});
}

void Runtime::NotifyAppLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                              base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] appLaunch page: " << page_id;
  router_->AddEvent(
      {page_id, window_id, RouteType::kAppLaunch, std::move(done), 0, std::move(config)});
}

void Runtime::NotifyReLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                             base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] reLaunch page: " << page_id;
  router_->AddEvent(
      {page_id, window_id, RouteType::kReLaunch, std::move(done), 0, std::move(config)});
}

// The host does so when it has seen that files of the app have changed.
void Runtime::NotifyAutoReLaunch(int32_t window_id, int32_t page_id, PageConfigPtr config,
                                 base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] autoReLaunch page: " << page_id;
  // Started before the router gets the event. The task takes only the id, so it doesn't keep the
  // runtime alive.
  base::TaskRunner::RunNowOrPostTask(task_runners_.ui, [id = ImageLoader::IdOf(GetWeakPtr())] {
    ImageLoader::GetInstance().ForgetFiles(id);
  });
  router_->AddEvent(
      {page_id, window_id, RouteType::kAutoReLaunch, std::move(done), 0, std::move(config)});
}

void Runtime::NotifySwitchTab(int32_t window_id, int32_t page_id, PageConfigPtr config,
                              base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] switchTab page: " << page_id;
  router_->SwitchTab(
      {page_id, window_id, RouteType::kSwitchTab, std::move(done), 0, std::move(config)});
}

void Runtime::NotifyNavigateBack(int32_t window_id, int32_t page_id, int32_t delta, bool animated,
                                 base::Closure done) {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] navigateBack page: " << page_id << " delta: " << delta
                      << " animated: " << animated;
  // No page config is given here; `delta` and `animated` go beside the event.
  router_->Pop({page_id, window_id, RouteType::kNavigateBack, std::move(done)}, delta, animated);
}

void Runtime::NotifyRouteDone(int32_t window_id) { delegate_->NotifyRouteDone(window_id); }

// --- Appearance and settings -------------------------------------------------------------------

void Runtime::UpdateColorSchemeConfig(int32_t color_scheme, bool enable_dark_mode) {
  // Without dark mode the scheme is light, whatever was passed. The values are only stored:
  // callbacks are told by OnPlatformBrightnessChanged alone.
  enable_dark_mode_ = enable_dark_mode;
  color_scheme_ =
      enable_dark_mode ? ColorScheme{static_cast<uint8_t>(color_scheme)} : ColorScheme::kLight;
}

void Runtime::UpdateEnableDarkMode(bool enable) { enable_dark_mode_ = enable; }

void Runtime::OnPlatformBrightnessChanged(int32_t color_scheme) {
  RunOnScriptsThread([scheme = ColorScheme{static_cast<uint8_t>(color_scheme)}](Runtime& runtime) {
    // The new value is stored before anybody is told, so a callback that reads color_scheme() sees
    // it. Getting the old one in the same step shows whether it changed: dark reported twice in a
    // row notifies once.
    const ColorScheme before = runtime.color_scheme_.exchange(scheme);
    TARNWELL_LOG(kInfo) << "OnPlatformBrightnessChanged current color_scheme:"
                        << static_cast<int>(before)
                        << ", set color_scheme:" << static_cast<int>(scheme);
    if (before != scheme) runtime.brightness_callbacks_.Notify(scheme);
  });
}

base::Subscription Runtime::OnBrightnessChanged(std::function<void(ColorScheme)> callback) {
  return brightness_callbacks_.Add(std::move(callback));
}

// Stores without notifying. If this has set true, a later OnAccessibilityChanged(true) finds no
// change and stays silent too.
void Runtime::UpdateAccessibilityEnable(bool enable) { accessibility_enabled_ = enable; }

void Runtime::OnAccessibilityChanged(bool enabled) {
  RunOnScriptsThread([enabled](Runtime& runtime) {
    const bool before = runtime.accessibility_enabled_.exchange(enabled);
    TARNWELL_LOG(kInfo) << "OnAccessibilityChanged current enable:" << before
                        << ", set enable:" << enabled;
    if (before != enabled) runtime.accessibility_callbacks_.Notify(enabled);
  });
}

base::Subscription Runtime::OnAccessibilityChanged(std::function<void(bool)> callback) {
  return accessibility_callbacks_.Add(std::move(callback));
}

void Runtime::OnLowMemory() {
  TARNWELL_LOG(kInfo) << "[Tarnwell.Critical] OnLowMemory";
  // Done at once, and not limited to this runtime: no id is passed, unlike with PurgeRuntime. The
  // parser's caches are cleared on the scripts' thread.
  ImageLoader::GetInstance().PruneAllCache();
  RunOnScriptsThread([](Runtime& runtime) {
    runtime.css_parser()->ClearStyleSheetCache();
    runtime.css_parser()->ClearInlineStyles();
  });
}

void Runtime::ReportTimings(int32_t window_id, int32_t page_id, const double (&times)[5]) {
  delegate_->NotifyFirstFrame(window_id, page_id, times[3]);
  // `times` refers to the caller's array, which may be gone when the task runs, so all five values
  // are copied. The host has been given only the fourth, directly. Without a script context the
  // values are dropped.
  RunOnScriptsThread([page_id, times = std::to_array(times)](Runtime& runtime) {
    if (ScriptEvents* events = runtime.script_events()) events->OnTimings(page_id, times);
  });
}

// --- HTTP --------------------------------------------------------------------------------------

void Runtime::SetCronetConfig(std::shared_ptr<const HttpClientConfig> config) {
  std::lock_guard lock(mutex_);
  // After the swap the parameter holds the old config, which is therefore released after the lock.
  std::swap(http_config_, config);
}

std::shared_ptr<HttpClient> Runtime::http_client() const {
  std::lock_guard lock(mutex_);
  return http_client_;
}

std::shared_ptr<HttpClient> Runtime::GetHttpClient() {
  std::lock_guard lock(mutex_);
  // The choice is made once, under the lock, so all callers share one client. A config that is
  // missing or not enabled leads to the Dart client, and one set after the first call no longer
  // changes anything.
  if (!http_client_) {
    if (http_config_ && http_config_->enable) {
      http_client_ = std::make_shared<HttpClientImpl>(task_runners_.ui, http_config_);
      TARNWELL_LOG(kInfo) << "enable cronet http client";
    } else {
      http_client_ = std::make_shared<HttpClientDartImpl>(task_runners_.ui);
      TARNWELL_LOG(kInfo) << "enable dart http client";
    }
  }
  return http_client_;
}

// --- The end -----------------------------------------------------------------------------------

void Runtime::ShutdownJSEngine() {
  // The context is released before the engine is shut down.
  engine_->ReleaseContext();
  engine_->Shutdown();
}

void Runtime::Destroy() {
  TARNWELL_LOG(kInfo) << "VzLoad Runtime::Destroy " << this;
  // Requests and pictures go first, then the windows, and the worklet context last, when the
  // registry's windows have been shut down and let go.
  RunOnUIThreadAndWait(task_runners_, [self = base::RefPtr<Runtime>(this)] {
    if (const auto client = self->http_client()) client->CancelAllRequests();
    ImageLoader::GetInstance().PurgeRuntime(ImageLoader::IdOf(self->GetWeakPtr()));
    std::unordered_map<int32_t, WindowContext> windows;
    {
      std::lock_guard lock(self->windows_mutex_);
      // Emptied in one step, so Shutdown() runs without the lock and may look up windows. Those
      // that never became ready are taken down as well.
      std::swap(windows, self->windows_);
    }
    for (auto& [id, context] : windows) context.window->Shutdown();
    windows.clear();
    self->engine_->ReleaseWorkletContext();
  });
}

}  // namespace tarnwell
