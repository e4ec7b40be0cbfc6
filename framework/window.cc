#include "framework/window.h"

#include <algorithm>
#include <utility>

#include "framework/app.h"
#include "framework/handle_scope.h"
#include "framework/log.h"
#include "framework/pages/page_stack.h"
#include "framework/render/layout_node.h"
#include "framework/render/painter.h"
#include "framework/scroll/late_list.h"

namespace framework {

Window& Window::Current() { return vm::ObjectOf<Window>(app::window.GetStatic()); }

void SlotEnds() { Window::Current().Settle(); }

namespace {

void AddChildren(std::vector<RenderObject*>& objects, const RenderObject& parent) {
  for (RenderObject* child = parent.first_child(); child; child = child->next_sibling()) {
    objects.push_back(child);
  }
}

}  // namespace

void Window::Visit(vm::Visitor& visitor) const {
  visitor.Visit(pages_);
  pointers_.Visit(visitor);
  focus_.Visit(visitor);
  intersections_.Visit(visitor);
  motions_.Visit(visitor);
  snapshots_.Visit(visitor);
  fonts_.Visit(visitor);
  paragraph_builders_.Visit(visitor);
  for (const auto* objects : {&came_, &left_, &hosts_, &animated_, &reported_}) {
    for (const RenderObject* object : *objects) visitor.Visit(object);
  }
  for (const Waiting& waiting : waiting_) visitor.Visit(waiting.object);
}

// ---- Start and end --------------------------------------------------------------------------

void Window::MakePages() {
  pages_ = &vm::ObjectOf<PageStack>(ToHeap(std::make_unique<PageStack>()));
  pages_->attached_ = true;
}

void Window::RunApplication(RuntimeHandle* runtime) {
  runtime_ = runtime;
  Open();
}

// The pixel ratio arrives with the first metrics: a page that started earlier would load its images
// for the wrong one.
void Window::SetMetrics(const Metrics& metrics) {
  const Metrics before = std::exchange(metrics_, metrics);
  if (metrics == before) return;
  if (pages_) {
    pages_->Layout(metrics.size);
    // Every picture was rounded for the old ratio.
    if (metrics.pixel_ratio != before.pixel_ratio) MarkAllForPaint();
    NeedsFrame();
  }
  if (!handle_) return Open();
  if (metrics.pixel_ratio != before.pixel_ratio) {
    vm::CallHandler(SetDevicePixelRatio, handle_, metrics.pixel_ratio);
  }
  vm::CallHandler(OnViewportChanged, handle_, metrics.size, metrics.insets);
}

void Window::MarkAllForPaint() {
  std::vector<RenderObject*> objects{pages_};
  while (!objects.empty()) {
    RenderObject& object = *objects.back();
    objects.pop_back();
    object.MarkNeedsPaint();
    AddChildren(objects, object);
  }
}

void Window::Open() {
  if (handle_ || !runtime_ || metrics_.size == Size{}) return;
  handle_ = vm::CallHandler(CreateWindow, runtime_, id_, Slots::All().MakeTable(),
                            vm::HandleOf(heap_object()), metrics_.size, metrics_.insets,
                            metrics_.pixel_ratio);
  if (handle_) vm::CallHandler(NotifyWindowReady, runtime_, id_);
}

void Window::ShutDown() {
  if (std::exchange(is_closed_, true)) return;
  snapshots_.Close();
  pages_->Close();
  DetachWhoLeft();
  Detach(*pages_);
  for (auto* objects : {&came_, &left_, &hosts_, &animated_, &reported_}) objects->clear();
  waiting_.clear();
  motions_ = {};
}

// ---- Marks ----------------------------------------------------------------------------------

void Window::NeedsLayout(RenderObject& host) {
  if (!std::exchange(host.waits_for_layout_, true) && host.attached_) hosts_.push_back(&host);
  if (host.attached_) NeedsFrame();
}

void Window::Animate(RenderObject& object) {
  const bool is_listed = std::exchange(object.is_animated_, true);
  if (object.has_left_) return;
  if (!is_listed) animated_.push_back(&object);
  NeedsFrame();
}

void Window::AnimateAfter(RenderObject& object, TimeDelta time) {
  waiting_.push_back({&object, TimePoint::Now() + time});
}

void Window::ReportBox(RenderLayoutNode& node) {
  reported_.push_back(&node);
  NeedsFrame();
}

void Window::Settle() {
  if (is_in_frame_ || is_closed_) return;
  if (needs_frame_ && !std::exchange(frame_is_asked_for_, true)) {
    ui::PlatformConfigurationNativeApi_ScheduleFrame(application_);
  }
  if (waiting_.empty()) return;
  const TimePoint next = std::ranges::min(waiting_, {}, &Waiting::time).time;
  if (next == asked_for_) return;
  asked_for_ = next;
  // Rounded up: a frame that came too early would find nothing due, and be the last one.
  const auto micros = std::chrono::ceil<std::chrono::microseconds>(next - TimePoint::Now());
  ui::PlatformConfigurationNativeApi_ScheduleFrameAfter(application_,
                                                        std::max<int64_t>(micros.count(), 0));
}

// ---- A frame --------------------------------------------------------------------------------

void Window::BeginFrame(TimePoint time) {
  now_ = time;
  frame_is_asked_for_ = false;
  if (is_closed_) return;
  is_in_frame_ = true;
  std::vector<RenderObject*> due = std::exchange(animated_, {});
  for (RenderObject* object : due) object->is_animated_ = false;
  // By the clock. A frame's time lies ahead of it, and who is woken early finds nothing due.
  const TimePoint clock = TimePoint::Now();
  const auto waits = [&](const Waiting& waiting) { return waiting.time > clock; };
  const auto first_due = std::ranges::partition(waiting_, waits).begin();
  for (auto at = first_due; at != waiting_.end(); ++at) due.push_back(at->object);
  waiting_.erase(first_due, waiting_.end());

  // They are held by this list of handles, for they may take each other out of the tree.
  const HandleScope scope;
  for (const RenderObject* object : due) vm::HandleOf(object->heap_object());
  for (RenderObject* object : due) {
    if (object->Animate(time)) Animate(*object);
  }
}

void Window::DrawFrame() {
  is_in_frame_ = false;
  needs_frame_ = !animated_.empty();  // who goes on moving has been asked already
  if (!is_closed_ && metrics_.size != Size{}) {
    AttachWhoCame();
    DetachWhoLeft();
    LayOut();
    focus_.FollowPages();
    focus_.SeekCursor();
    // All that was marked so far is drawn now.
    needs_frame_ = !animated_.empty() || !hosts_.empty() || !left_.empty();
    Render();
    ReportBoxes();
    intersections_.Report(metrics_.size);
    snapshots_.Take();
    pages_->ReportDone();
  }
  Settle();
}

// Images load when their object comes and drop their pixels when the last one goes. A node that has
// only moved is in the tree again by now.
void Window::AttachWhoCame() {
  for (size_t i = 0; i < came_.size(); ++i) {
    RenderObject& object = *came_[i];
    if (object.parent_ && object.parent_->attached_) Attach(object);
  }
  came_.clear();
}

void Window::DetachWhoLeft() {
  for (size_t i = 0; i < left_.size(); ++i) {
    RenderObject& object = *left_[i];
    if (object.attached_ && !(object.parent_ && object.parent_->attached_)) Detach(object);
  }
  left_.clear();
  std::erase_if(hosts_, [](const RenderObject* host) { return !host->attached_; });
  std::erase_if(animated_, [](const RenderObject* object) { return object->has_left_; });
}

void Window::Attach(RenderObject& subtree) {
  std::vector<RenderObject*> objects{&subtree};
  while (!objects.empty()) {
    RenderObject& object = *objects.back();
    objects.pop_back();
    if (std::exchange(object.attached_, true)) continue;
    if (std::exchange(object.waits_for_layout_, false)) NeedsLayout(object);
    if (std::exchange(object.has_left_, false) && std::exchange(object.is_animated_, false)) {
      Animate(object);
    }
    AddChildren(objects, object);
    object.Attached();
  }
}

void Window::Detach(RenderObject& subtree) {
  std::vector<RenderObject*> objects{&subtree};
  while (!objects.empty()) {
    RenderObject& object = *objects.back();
    objects.pop_back();
    if (!std::exchange(object.attached_, false)) continue;
    object.has_left_ = true;
    AddChildren(objects, object);
    object.Detached();
  }
}

void Window::LayOut() {
  if (std::exchange(is_laying_out_, true)) return;
  // Also after an error in one of the objects: the others are laid out the next time.
  const struct End {
    bool& is_laying_out;
    ~End() { is_laying_out = false; }
  } end{is_laying_out_};
  AttachWhoCame();
  // Laying out may ask for more: an image that knows its size, a list that grows.
  for (int round = 0; round < kLayoutRounds && !hosts_.empty(); ++round) {
    std::vector<std::pair<int, RenderObject*>> hosts;
    for (RenderObject* host : hosts_) {
      int depth = 0;
      for (const RenderObject* object = host; object; object = object->parent_) ++depth;
      hosts.emplace_back(depth, host);
      host->waits_for_layout_ = false;
    }
    hosts_.clear();
    std::ranges::sort(hosts);
    for (const auto& [depth, host] : hosts) {
      if (host->attached_) host->LayOutAgain();
    }
    AttachWhoCame();  // Rows of lists: they have their images before they are painted.
  }
  if (!hosts_.empty()) NeedsFrame();
}

void Window::Render() {
  if (!pages_->content_changed_) return;
  motions_.ChooseWhoGlides(metrics_.size);
  const HandleScope scope;
  const ui::Ref<ui::Scene> scene =
      Painter::MakeScene(*pages_, [this](ui::Ref<ui::SceneBuilder> builder) {
        const auto& [width, height] = metrics_.size;
        Painter::AddLayer(builder, {0, 0, width, height}, *pages_, {0, 0});
      });
  ui::PlatformConfigurationNativeApi_Render(application_, scene);
  ui::Scene_dispose(scene);
}

void Window::ReportBoxes() {
  if (reported_.empty()) return;
  const HandleScope scope;
  const std::vector<RenderObject*> nodes = std::exchange(reported_, {});
  for (const RenderObject* object : nodes) vm::HandleOf(object->heap_object());
  LayOutRowsAround(nodes, *pages_);
  for (RenderObject* object : nodes) {
    // Who has left answers when it comes back.
    if (object->attached_ || IsPartOf(*object, *pages_))
      static_cast<RenderLayoutNode&>(*object).ReportBox();
  }
}

void Window::ReportFirstFrame(int32_t page_id) {
  if (timed_pages_.empty()) {
    ui::PlatformConfigurationNativeApi_SetNeedsReportTimings(application_, true);
  }
  timed_pages_.push_back(page_id);
}

void Window::ReportTimings(const ui::FrameTiming& timing) {
  if (is_closed_ || timed_pages_.empty()) return;
  constexpr double kMicros = 1000;  // in a millisecond
  const double times[5] = {timing.vsync / kMicros, timing.build_start / kMicros,
                           timing.build_finish / kMicros, timing.raster_start / kMicros,
                           timing.raster_finish / kMicros};
  for (const int32_t page_id : std::exchange(timed_pages_, {})) {
    vm::CallHandler(ReportFrameTiming, runtime_, id_, page_id, times);
  }
  ui::PlatformConfigurationNativeApi_SetNeedsReportTimings(application_, false);
}

bool Window::TooDeep() {
  if (!std::exchange(has_told_depth_, true)) {
    LogFailure("Elements that lie this deep in each other aren't shown.");
  }
  return false;
}

}  // namespace framework
