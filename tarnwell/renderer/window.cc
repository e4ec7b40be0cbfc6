#include "tarnwell/renderer/window.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "tarnwell/animation/worklet/keyboard_animation_controller.h"
#include "tarnwell/animation/worklet/worklet_animation_controller.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/renderer/flutter_engine.h"
#include "tarnwell/renderer/splash_cache.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/runtime/worklet_events.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {
namespace {

constexpr std::chrono::seconds kLongestPreload{2};
constexpr std::chrono::seconds kQuietTime{10};

// Whether the page shows itself by its splash picture when it is opened.
bool MayHaveSplash(const RouteEvent& event) {
  const bool starts = event.type == RouteType::kAppLaunch || event.type == RouteType::kReLaunch ||
                      event.type == RouteType::kAutoReLaunch;
  return starts && event.page_config && event.page_config->take_splash;
}

// Null if there is none.
Object MountedObject(const std::function<ObjectOrNull()>& root) {
  const ObjectOrNull object = root ? root() : nullptr;
  return object && !Dart_IsNull_DL(object) ? object : nullptr;
}

// Nothing if the page has no render object.
std::optional<PageAttachment> AttachmentOf(const PushedPage& page) {
  const Object root = MountedObject(page.page);
  const Object host = MountedObject(page.host);
  if (!root) return std::nullopt;
  return PageAttachment{.page_id = page.id,
                        .is_tab = page.is_tab,
                        .route_config = page.route_config,
                        .host = host ? host : Dart_Null_DL(),
                        .page = root};
}

bool IsShown(const WidgetSurroundings& document) {
  return std::ranges::any_of(document.chains, [&](const WidgetManager* chain) {
    const Widget* head = chain->head();
    return head && head->IsMounted() && document.slots.Call<Slot::kIsInPage>(head->object());
  });
}

// Milliseconds that a text waits for a font.
int32_t FontTimeout(FontDisplay display) {
  switch (display) {
    case FontDisplay::kSwap:
      return 0;
    case FontDisplay::kFallback:
    case FontDisplay::kOptional:
      return 100;
    default:
      return 3000;
  }
}

std::shared_ptr<const WorkletEnvironment> EnvironmentOf(const base::WeakPtr<Runtime>& runtime) {
  const auto living = runtime.Lock();
  return living ? living->worklet_environment() : std::make_shared<WorkletEnvironment>();
}

}  // namespace

Window::Window(int32_t id, base::WeakPtr<Runtime> runtime, TaskRunners task_runners,
               std::shared_ptr<WindowData> data)
    : id_(id),
      runtime_(std::move(runtime)),
      task_runners_(std::move(task_runners)),
      data_(std::move(data)),
      animator_(std::make_shared<Animator>()),
      worklets_(
          base::MakeRefCounted<WorkletAnimationController>(animator_, EnvironmentOf(runtime_))),
      keyboard_(base::MakeRefCounted<KeyboardAnimationController>(EnvironmentOf(runtime_))) {
  // Behind the worklets', so its turn in a frame comes first, and they follow it without delay.
  keyboard_->AttachBeginFrame(animator_);
}

Window::~Window() { data_->Close(); }

// --- The way into the framework ---

WorkletEvents* Window::worklet_events() const {
  const auto runtime = runtime_.Lock();
  return runtime ? runtime->worklet_events() : nullptr;
}

void Window::RunInIsolate(std::function<void(Window&)> task) {
  if (is_shut_down_) return;
  const auto kept = shared_from_this();
  if (engine_ && engine_->RunInIsolate([&] { task(*this); })) return;
  // Where the isolate has ended, the id of its window may have been given again: to one that comes.
  pending_tasks_.push_back(std::move(task));
}

void Window::OnReady(base::RefPtr<FlutterEngine> engine) {
  engine_ = std::move(engine);
  animator_->AttachToEngine(engine_);
  for (const auto& task : std::exchange(pending_tasks_, {})) RunInIsolate(task);
}

void Window::Shutdown() {
  const auto take_down = [](Window& window) {
    for (const auto& weak : window.documents_) {
      if (const auto document = weak.lock()) WidgetManager::TakeDownAll(*document);
    }
    window.data_->slots.Call<Slot::kShutdownWindow>();
  };
  if (engine_) RunInIsolate(take_down);
  is_shut_down_ = true;
  pending_tasks_.clear();
}

// --- Pages and bars ---

void Window::AddDocument(std::weak_ptr<WidgetSurroundings> document) {
  TakeDownEndedDocuments();  // Of pages that have left since.
  documents_.push_back(std::move(document));
}

void Window::EndDocument(WidgetSurroundings& document) {
  document.has_ended = true;
  TakeDownEndedDocuments();
}

void Window::TakeDownEndedDocuments() {
  std::erase_if(documents_, [this](const auto& weak) {
    const auto document = weak.lock();
    if (!document) return true;
    if (!document->has_ended || IsShown(*document)) return false;
    WidgetManager::TakeDownAll(*document);
    std::erase_if(operation_widgets,
                  [&](const auto& entry) { return entry.second->surroundings() == document; });
    return true;
  });
}

void Window::AttachPageWidget(const RouteEvent& event, const PushedPage& page) {
  AttachWaitingPage();  // Or it would cover the new one later.
  if (event.type != RouteType::kAppLaunch || !MayHaveSplash(event) || !preload_barrier_) {
    return Attach(event, page);
  }
  // Whichever comes first: the images, or the end of patience.
  waiting_page_ =
      std::make_shared<const base::Closure>([this, event, page] { Attach(event, page); });
  const auto attach = [weak = weak_from_this(), token = std::weak_ptr(waiting_page_)] {
    const auto window = weak.lock();
    if (!window) return;
    window->RunInIsolate([token](Window& window) {
      if (window.waiting_page_ && window.waiting_page_ == token.lock()) window.AttachWaitingPage();
    });
  };
  if (preload_barrier_(attach)) {
    task_runners_.ui->PostDelayedTask(attach, kLongestPreload);
  } else {
    AttachWaitingPage();
  }
}

void Window::AttachWaitingPage() {
  if (const auto page = std::exchange(waiting_page_, nullptr)) (*page)();
}

void Window::Attach(const RouteEvent& event, const PushedPage& page) {
  TARNWELL_LOG(kInfo) << "AttachPageWidget: " << page.id;
  if (auto attachment = AttachmentOf(page)) {
    attachment->callback_id = event.callback_id;
    attachment->open_type = event.type;
    attachment->page_config = event.page_config.get();
    data_->slots.Call<Slot::kAttachPage>(*attachment);
    if (MayHaveSplash(event)) {
      TakeSplashLater(runtime_, weak_from_this(), event.page_config->splash_key);
    }
  } else {
    TARNWELL_LOG(kError) << "Page " << page.id << " has no render object and can't be shown";
    if (const auto runtime = runtime_.Lock()) runtime->router().OnNotAttached(event);
  }
  if (page.on_attached) page.on_attached();
}

void Window::UpdatePage(const PushedPage& page) {
  AttachWaitingPage();
  if (auto attachment = AttachmentOf(page)) {
    attachment->is_there = true;
    data_->slots.Call<Slot::kAttachPage>(*attachment);
  }
}

// What it had taken is given back when no other page has gone for a while: as long as people go
// from page to page, the next one needs as much again.
void Window::ForgetPage(uint32_t number) {
  last_forgotten_ = number;
  task_runners_.ui->PostDelayedTask(
      [weak = weak_from_this(), number] {
        const auto window = weak.lock();
        if (!window || window->last_forgotten_ != number || !window->engine_) return;
        window->engine_->FreeMemory();
      },
      kQuietTime);
}

void Window::AttachBar(Bar bar, PushedPage content) {
  RunInIsolate([bar, content = std::move(content)](Window& window) {
    if (const Object object = MountedObject(content.page)) {
      const FfiTable& slots = window.data_->slots;
      bar == Bar::kApp ? slots.Call<Slot::kAttachAppBar>(object)
                       : slots.Call<Slot::kAttachTabBar>(object);
    } else {
      TARNWELL_LOG(kError) << "A bar has no render object and can't be shown";
    }
    if (content.on_attached) content.on_attached();
  });
}

void Window::SetPreloadBarrier(std::function<bool(base::Closure)> barrier) {
  preload_barrier_ = std::move(barrier);
}

// --- The host's notifications ---

void Window::OnKeyboardStatusChanged(int32_t status, double start_height, double end_height,
                                     int32_t duration) {
  const double ratio = data_->metrics().device_pixel_ratio;
  keyboard_->Move(status, start_height / ratio, end_height / ratio, duration);
  RunInIsolate([status, end_height](Window& window) {
    window.data_->slots.Call<Slot::kKeyboardStatusChanged>(status, end_height);
  });
}

void Window::UpdateRuntimeInfo(const RuntimeInfo& info) {
  RunInIsolate(
      [info](Window& window) { window.data_->slots.Call<Slot::kUpdateRuntimeInfo>(info); });
}

void Window::LoadFontFace(const std::string& family, const std::vector<std::string>& sources,
                          FontDisplay display, int32_t request) {
  RunInIsolate([=](Window& window) {
    window.data_->slots.Call<Slot::kLoadFontFace>(family, sources, FontTimeout(display), request);
  });
}

}  // namespace tarnwell
