// The module in the real machine, with the real natives and layout engine. A small host plays the
// widgets, the renderer's exported functions and the rasterizer.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/layers/changed_parts.h"
#include "engine/ui/platform_configuration.h"
#include "engine/ui/ui_dart_state.h"
#include "layout/bonode.h"
#include "tarnwell/base/transformation_matrix.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/ffi_table.h"

namespace host {

using namespace tarnwell;

// An object of the framework's, held as a widget holds it.
class Held {
 public:
  Held() = default;
  explicit Held(Dart_Handle object)
      : handle_(Dart_IsNull(object) ? nullptr : Dart_NewPersistentHandle(object)) {}
  Held(Held&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  Held& operator=(Held&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Held() {
    if (handle_) Dart_DeletePersistentHandle(handle_);
  }
  explicit operator bool() const { return handle_; }
  // Inside a scope.
  operator Dart_Handle() const {
    return handle_ ? Dart_HandleFromPersistent(handle_) : Dart_Null();
  }

 private:
  Dart_PersistentHandle handle_ = nullptr;
};

class Element;

struct Touch {
  std::string type;
  Peer target;
  std::vector<TouchPoint> touches, changed;
};

struct GestureReport {
  int32_t handler;
  GestureType type;
  GestureEvent event;
};

// One window with an isolate of its own.
class Window : public engine::PlatformConfigurationClient {
 public:
  explicit Window(int32_t id = 1, double pixel_ratio = 1, int width = 100, int height = 100);
  // For a program that the engine runs: the isolate and its frames are the engine's.
  explicit Window(Size viewport);
  ~Window() override;

  template <Slot slot, typename... Arguments>
  auto Call(Arguments&&... arguments) {
    const intptr_t token = Dart_EnterGenerated();
    struct Exit {
      ~Exit() { Dart_ExitGenerated(token); }
      intptr_t token;
    } exit{token};
    return table_->Call<slot>(std::forward<Arguments>(arguments)...);
  }
  Dart_Handle List(const std::vector<Dart_Handle>& objects);
  // Mounts the elements: a list of their objects. `Elements`: pointers of some kind.
  template <typename Elements>
  Dart_Handle MountAll(const Elements& elements) {
    std::vector<Dart_Handle> objects;
    for (const auto& element : elements) {
      element->Mount();
      objects.push_back(element->object);
    }
    return List(objects);
  }

  // Attaches the element as a page of its own.
  void Show(Widget& root, RouteType type = RouteType::kAppLaunch, int32_t page = 1,
            uint32_t callback_id = 0, const PageRouteConfig& config = {});
  // The clock stands still but for this and for frames, however long the test takes.
  void Pass(base::TimeDelta time);
  // 16 ms later. False if the program hasn't asked for a frame. `lag`: how far the frame's time
  // lies behind the clock, as when a busy thread begins it late; below 0: ahead of it.
  bool Frame(base::TimeDelta lag = {});
  // Until nothing is asked for any more.
  void Settle(int most_frames = 100);
  // What the engine has posted to this thread.
  void RunTasks();
  void Point(ui::PointerPhase phase, double x, double y, int finger = 1);
  void Wheel(double x, double y, double way);
  // The last frame has come to the screen.
  void ReportTimings(const ui::FrameTiming& timing);
  // A message of the engine's host, and those that it got.
  void Send(const char* channel, std::string_view data);
  std::vector<std::pair<std::string, std::string>> messages;

  // Of the last frame.
  const engine::LayerTree& tree() const { return *tree_; }
  std::shared_ptr<engine::Bitmap> Draw() const;
  // Where the last frame was drawn anew, and what has become of the frames before in this way.
  const std::vector<engine::IRect>& changed_parts() const { return changed_parts_; }
  const engine::Bitmap& DrawnInParts() const { return *drawn_in_parts_; }
  uint32_t At(int x, int y) const { return Draw()->At(x, y); }

  int frames_drawn = 0;
  std::vector<uint32_t> routes_done;
  std::vector<std::pair<int32_t, int32_t>> fonts_done;  // tag, whether it is there
  std::vector<int32_t> resources_asked;
  std::vector<Touch> touches;
  std::vector<std::pair<std::string, int32_t>> gestures;  // "back", "done", "asked" with the page
  std::vector<GestureReport> gesture_reports;
  // The answers of scripts, by the handler's id.
  std::function<bool(int32_t)> accepts_gesture = [](int32_t) { return true; };
  std::function<bool(int32_t)> responds_to_move = [](int32_t) { return true; };
  std::function<double(double)> deceleration = [](double velocity) { return velocity; };
  std::vector<IntersectionReport> intersections;
  std::vector<MouseEvent> mouse;
  bool wants_timings = false;
  std::vector<std::pair<int32_t, std::vector<double>>> first_frames;  // by page
  // Mounts the child of a list that comes late.
  std::function<Dart_Handle(int32_t)> mount_child = [](int32_t) { return Dart_Null(); };
  // Of shared elements on their way: what a worklet is asked, and what it answers.
  struct HeroFrame {
    NativeRect from, to, current;
    uint8_t direction;
  };
  std::vector<HeroFrame> hero_frames;
  std::function<NativeRect(const NativeRect&)> hero_answer = [](const NativeRect& box) {
    return box;
  };

  // --- Called by the exported functions ---
  void Created(FfiTable* table) { table_.reset(table); }
  Size viewport() const { return viewport_; }

 private:
  bool ImplicitViewEnabled() override { return true; }
  std::string DefaultRouteName() override { return "/"; }
  void ScheduleFrame() override { wants_frame_ = true; }
  void ScheduleFrameAfter(base::TimeDelta delay) override {
    frame_due_ = base::TimePoint::Now() + delay;
  }
  void Render(const engine::Scene& scene) override;
  void HandlePlatformMessage(std::unique_ptr<engine::PlatformMessage> message) override {
    messages.emplace_back(message->channel,
                          std::string(message->data->begin(), message->data->end()));
  }
  engine::MessageBytes ReadAsset(const std::string&) override { return {}; }
  void UpdateIsolateDescription(const std::string&, int64_t) override {}
  void SetNeedsReportTimings(bool wants) override { wants_timings = wants; }
  void SetNeedReportFrameRasterized(bool) override {}
  void SetUiRunnerThreshold(int64_t, bool) override {}
  void SetRasterRunnerThreshold(int64_t, bool) override {}
  bool IsUseParallelPipeline() override { return false; }
  void SetUseParallelPipeline(bool) override {}
  double GetDisplayRefreshRate() override { return 60; }
  void FreeImagesGpuResources() override {}
  engine::MessageBytes GetPersistentIsolateData() override { return {}; }
  std::vector<std::string> ComputePlatformResolvedLocale(const std::vector<std::string>&) override {
    return {};
  }

  const Size viewport_;
  const int width_, height_;  // in pixels
  std::shared_ptr<engine::UIDartState> state_;
  engine::PlatformConfiguration* configuration_ = nullptr;
  std::unique_ptr<FfiTable> table_;
  std::unique_ptr<engine::LayerTree> tree_;
  std::vector<engine::IRect> changed_parts_;
  std::shared_ptr<engine::Bitmap> drawn_in_parts_;
  bool wants_frame_ = false;
  std::optional<base::TimePoint> frame_due_;
  int64_t frame_number_ = 0;
};

// How many rounds of random steps a test makes: as many as ROUNDS says, or else this few.
int Rounds(int usual);
// Every error line that the framework has written since the test began.
extern std::vector<std::string> errors;
// Whose exported functions are called.
extern Window* current;
// Called when the program has a window.
extern std::function<void()> window_ready;

}  // namespace host

namespace tarnwell {

// Plays an element: its layout node and the chain of wrappers below it, down to the connector or
// the scroll view that holds the children. Values may be set before the objects are made and after.
class Widget {
 public:
  explicit Widget(host::Window& window);
  virtual ~Widget();
  Widget(const Widget&) = delete;

  void Mount();

  Widget& Width(float points);
  Widget& Height(float points);
  Widget& Color(uint32_t argb);
  Widget& Opacity(double opacity);
  Widget& Filter(FilterType type, double amount);
  Widget& BackdropBlur(double amount);
  Widget& Clip(float radius);
  Widget& Gestures(std::vector<GestureRecognizer> recognizers);
  Widget& Matrix(const TransformationMatrix& matrix);
  Widget& ZIndex(float z_index);
  Widget& Visible(bool visible);
  // Before it is mounted.
  Widget& Scrolls(std::vector<GestureRecognizer> recognizers = {});
  ScrollViewProps& scroll_props() { return *scroll_; }
  Widget& ScrollTo(float offset);
  const host::Held& content() const { return parts_[kContent]; }
  float scrolled() const { return scroll_->scroll_top; }

  void Append(Widget& child) { Insert(child, nullptr); }
  void Insert(Widget& child, Widget* before);
  void Remove(Widget& child);

  // Of a list whose rows are mounted late: the framework needs this one.
  virtual Dart_Handle MountRow(int32_t /*index*/) { return Dart_Null(); }

  // A layout pass, as the renderer has one.
  void CalculateLayout(float width, float height);

  host::Window& window;
  NodePtr node = BONodeNew();
  LayoutRecord layout;
  BoxDecoration decoration;
  LayoutNodeState state;
  host::Held object;
  Widget* parent = nullptr;
  std::vector<Widget*> children;

 protected:
  // From the layout node inwards.
  enum Part { kGestures, kOpacity, kFilter, kBackdropFilter, kBox, kClip, kContent, kParts };

  virtual Dart_Handle Make(Part part, Dart_Handle child);
  bool Has(Part part) const;
  void Wrap(Part part);
  Dart_Handle Below(int part) const;
  bool HasZIndex() const;
  bool ReadLayout();
  void StyleChanged();

  host::Held parts_[kParts];
  std::optional<double> opacity_, backdrop_blur_;
  std::optional<std::pair<FilterType, double>> filter_;
  std::optional<CornerRadii> clip_;
  std::optional<TransformationMatrix> matrix_;
  std::optional<ScrollViewProps> scroll_;
  std::optional<std::vector<GestureRecognizer>> gestures_;
  std::vector<GestureRecognizer> scroll_gestures_;
  int children_with_z_index_ = 0;
  float last_width_ = -1, last_height_ = -1;
};

}  // namespace tarnwell

namespace host {

class Element : public tarnwell::Widget {
  using Widget::Widget;
};

// Shows something else in place of children.
class Leaf : public Element {
 public:
  Leaf(Window& window, std::function<Dart_Handle(Leaf&)> make)
      : Element(window), make_(std::move(make)) {}

 protected:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    return part == kContent ? make_(*this) : Element::Make(part, child);
  }

 private:
  const std::function<Dart_Handle(Leaf&)> make_;
};

}  // namespace host
