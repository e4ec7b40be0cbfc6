/*
 * Runs the compiled framework in a Dart isolate inside a test, with this code in the place of the
 * application around it. A Window starts the program, which hands back its table of slots through
 * CreateWindow; from then on tests call in by slots, and the program calls out through the
 * exported functions at the end, which mostly record what they hear in the Window or ask its
 * callbacks. Widgets pair a layout node with a chain of render objects made at Mount. Nothing runs
 * by itself: time passes by Pass and Frame, and a frame is begun only if one was asked for.
 */
#include "framework/tests/host.h"

#include <cmath>
#include <cstdlib>

#include "engine/raster/raster.h"
#include "engine/ui/dart_ui_table.h"
#include "engine/ui/ui_objects.h"
#include "engine/vm/include/program_code.h"
#include "tarnwell/base/message_loop.h"
#include "tarnwell/base/tests/test_clock.h"

namespace host {

// The environment variable ROUNDS overrides the usual number; text that is no number counts as 0,
// as atoi has it.
int Rounds(int usual) {
  const char* const wanted = std::getenv("ROUNDS");
  return wanted ? std::atoi(wanted) : usual;
}

std::vector<std::string> errors;
// The newest window. ShareRuntimeFromRuntimeShell gives it to the program as its runtime, so it
// has to be set before main runs.
Window* current = nullptr;
std::function<void()> window_ready = [] {};

namespace {

const vm::ProgramImage* Image() {
  // Done once per process, at the first window. If opening fails, the failure is reported that one
  // time and later calls get the same null.
  static const vm::ProgramImage* const image = [] {
    if (const char* flag = std::getenv("VM_TEST_FLAGS")) {
      // Flags must be set before Dart_Initialize. The whole variable is passed as a single flag.
      EXPECT_FALSE(Dart_SetVMFlags(1, &flag));
    }
    EXPECT_FALSE(Dart_Initialize(nullptr));
    char* error = nullptr;
    const vm::ProgramImage* opened = Dart_OpenProgramImage(FRAMEWORK, &error);
    if (!opened) ADD_FAILURE() << error;
    return opened;
  }();
  return image;
}

const std::shared_ptr<engine::FontCollection>& Fonts() {
  static const auto fonts = std::make_shared<engine::FontCollection>();
  return fonts;
}

// Of all windows.
base::TestClock& Clock() {
  static base::TestClock clock;
  return clock;
}

// The engine posts to this thread.
engine::TaskRunners Runners() {
  // The current loop can be asked for only once this thread has one. Just the second of the four
  // runners is filled in.
  base::MessageLoop::EnsureInitializedForCurrentThread();
  return {nullptr, base::MessageLoop::GetCurrent().GetRunner(), nullptr, nullptr};
}

}  // namespace

// Width and height are in logical points; the pixels are cut to whole ones, so 375 at a ratio of
// 1.5 gives 562. The order matters: the isolate, the native resolver and the platform
// configuration have to be there before main is invoked, and main has to have run before the
// metrics arrive.
Window::Window(int32_t id, double pixel_ratio, int width, int height)
    : viewport_{static_cast<float>(width), static_cast<float>(height)},
      width_(static_cast<int>(width * pixel_ratio)),
      height_(static_cast<int>(height * pixel_ratio)),
      state_(std::make_shared<engine::UIDartState>(Runners(), Fonts(), true)) {
  current = this;
  Clock();
  char* error = nullptr;
  if (!Dart_CreateIsolateGroup("test", Image(), nullptr, &state_, &error)) {
    ADD_FAILURE() << error;
    return;
  }
  state_->DidCreateIsolate("test");
  // Left open until the destructor, so that handles which tests get outside of any other scope
  // live as long as the window.
  Dart_EnterScope();
  Dart_SetNativeResolver(Dart_LookupLibrary("dart:ui"), engine::ResolveFfiNativeFunction);
  auto configuration = std::make_unique<engine::PlatformConfiguration>(*this, 0);
  // The state takes ownership in the next line; this plain pointer is valid as long as the state
  // keeps the configuration.
  configuration_ = configuration.get();
  state_->SetPlatformConfiguration(std::move(configuration));
  configuration_->DidCreateIsolate(*state_);

  const std::string id_text = std::to_string(id);
  std::vector<Dart_Handle> entries;
  for (const char* text : {id_text.c_str(), "1", "0", "0", "1", ""}) {
    entries.push_back(Dart_NewStringFromCString(text));
  }
  Dart_Handle arguments = List(entries);
  const Dart_Handle result = Dart_Invoke(Dart_RootLibrary(), "main", 1, &arguments);
  EXPECT_FALSE(Dart_IsError(result)) << Dart_GetError(result);
  configuration_->UpdateWindowMetrics(
      {pixel_ratio, static_cast<double>(width_), static_cast<double>(height_)});
  // CreateWindow must have delivered the table by now, since Call depends on it.
  EXPECT_TRUE(table_) << "The window hasn't been created.";
}

// A window with a viewport but no isolate. state_ stays null, by which the destructor knows that
// there is nothing to shut down.
Window::Window(Size viewport)
    : viewport_(viewport),
      width_(static_cast<int>(viewport.width)),
      height_(static_cast<int>(viewport.height)) {
  current = this;
}

Window::~Window() {
  if (!state_) return;
  // The program is told while its isolate and the scope still exist; only then are they taken
  // down.
  if (table_) Call<Slot::kShutdownWindow>();
  Dart_ExitScope();
  state_->Close();
  Dart_ShutdownIsolate();
  // A window made later may have become the current one, and must stay it.
  if (current == this) current = nullptr;
}

Dart_Handle Window::List(const std::vector<Dart_Handle>& objects) {
  const Dart_Handle list = vm::HandleOf(vm::NewList({}));
  for (const Dart_Handle object : objects) vm::ListAdd(vm::ValueOf(list), vm::ValueOf(object));
  return list;
}

void Window::Show(Widget& root, RouteType type, int32_t page, uint32_t callback_id,
                  const PageRouteConfig& config) {
  // Mounting comes first because the attachment needs the root's object. page_config lives on the
  // stack, so its address is good for this call only.
  root.Mount();
  const PageConfig page_config;
  Call<Slot::kAttachPage>(PageAttachment{callback_id, type, page, type == RouteType::kSwitchTab,
                                         config, &page_config, Dart_Null(), root.object});
}

void Window::Pass(base::TimeDelta time) { Clock().Pass(time); }

// Moves the clock on by 16 ms, whether or not a frame follows, and returns false if none was
// wanted. The lag is taken off the frame's time, so -16 ms gives a frame that lies 16 ms ahead of
// the clock.
bool Window::Frame(base::TimeDelta lag) {
  Pass(std::chrono::milliseconds(16));
  const base::TimePoint now = base::TimePoint::Now();
  if (frame_due_ && *frame_due_ <= now) {
    wants_frame_ = true;
    frame_due_.reset();
  }
  // The wish is cleared before the frame begins, so that one made during the frame counts for the
  // next.
  if (!std::exchange(wants_frame_, false)) return false;
  configuration_->BeginFrame(now + -lag, ++frame_number_);
  return true;
}

// Stops at the first Frame that returns false. A frame due at a later time does not keep it going:
// with one due in 100 ms it returns after 16. It is a failure if more than most_frames frames are
// drawn.
void Window::Settle(int most_frames) {
  for (int i = 0; Frame(); ++i) {
    if (i == most_frames) {
      ADD_FAILURE() << "The program asks for frames without end.";
      return;
    }
  }
}

// Runs what the engine has posted to this thread. Frame and Settle don't call it.
void Window::RunTasks() { base::MessageLoop::GetCurrent().loop()->FlushTasks(); }

void Window::Point(ui::PointerPhase phase, double x, double y, int finger) {
  // Taken from the real width, so that it fits the pixels even where the constructor cut them: 562
  // / 375, not 1.5.
  const double ratio = width_ / viewport_.width;
  const ui::PointerData data{.time_micros = base::TimePoint::Now().nanoseconds() / 1000,
                             .phase = phase,
                             .pointer = finger,
                             .x = x * ratio,
                             .y = y * ratio};
  configuration_->DispatchPointerDataPacket({&data, 1});
}

void Window::Wheel(double x, double y, double way) {
  const double ratio = width_ / viewport_.width;
  const ui::PointerData data{.time_micros = base::TimePoint::Now().nanoseconds() / 1000,
                             .phase = ui::PointerPhase::kHover,
                             .signal = ui::PointerSignal::kScroll,
                             .x = x * ratio,
                             .y = y * ratio,
                             .scroll_delta_y = way * ratio};
  configuration_->DispatchPointerDataPacket({&data, 1});
}

void Window::ReportTimings(const ui::FrameTiming& timing) {
  configuration_->ReportTimings({&timing, 1});
}

void Window::Send(const char* channel, std::string_view data) {
  configuration_->DispatchPlatformMessage(std::make_unique<engine::PlatformMessage>(
      engine::PlatformMessage{channel, std::vector<uint8_t>(data.begin(), data.end())}));
}

// Keeps one bitmap over all frames and repaints just the parts that differ from the last tree; the
// first frame repaints everything. Draw() paints the same tree in full, so both agree only if
// ChangedParts misses nothing.
void Window::Render(const engine::Scene& scene) {
  ++frames_drawn;
  auto tree = std::make_unique<engine::LayerTree>(scene.root, width_, height_);
  const engine::IRect all{0, 0, width_, height_};
  changed_parts_ = tree_ ? engine::ChangedParts(*tree_, *tree) : std::vector{all};
  if (!drawn_in_parts_) drawn_in_parts_ = engine::Bitmap::Allocate(width_, height_);
  const auto pixels = engine::PixelView::Of(*drawn_in_parts_);
  for (const engine::IRect& part : changed_parts_) {
    for (int y = part.top; y < part.bottom; ++y) {
      // Cleared first, or translucent content would be blended over its own earlier picture.
      std::fill_n(pixels.Row(y) + part.left, part.Width(), 0);
    }
    engine::DrawInto(pixels.Part(part), all, *tree->Flatten(part.ToRect(), nullptr));
  }
  // Replaced last, because the old tree is what the new one was compared with.
  tree_ = std::move(tree);
}

// Needs a tree, so at least one frame must have been rendered.
std::shared_ptr<engine::Bitmap> Window::Draw() const {
  const engine::Rect all{0, 0, static_cast<float>(width_), static_cast<float>(height_)};
  return engine::DrawToBitmap(*tree_->Flatten(all, nullptr), width_, height_);
}

}  // namespace host

// ---- Widgets --------------------------------------------------------------------------------

namespace tarnwell {

using host::Held;

// The node and the state keep pointers into this object, so a widget has to stay where it was
// built.
Widget::Widget(host::Window& window) : window(window) {
  BONodeSetExternalHost(node, this);
  state.layout = &layout;
}

Widget::~Widget() { BONodeFree(node); }

bool Widget::Has(Part part) const {
  switch (part) {
    case kGestures:
      return gestures_.has_value();
    case kOpacity:
      return opacity_.has_value();
    case kFilter:
      return filter_.has_value();
    case kBackdropFilter:
      return backdrop_blur_.has_value();
    case kClip:
      return clip_.has_value();
    // The box and the content are there in any widget; the other parts only once their value is
    // set.
    default:
      return true;
  }
}

// Makes the render object of one part around the given child. The optional values are dereferenced
// unchecked, so Has(part) must hold. The content part ignores the child and mounts the widget's
// children instead.
Dart_Handle Widget::Make(Part part, Dart_Handle child) {
  switch (part) {
    case kGestures:
      return window.Call<Slot::kMountGestureDetector>(this, GestureRecognizers(*gestures_), child);
    case kOpacity:
      return window.Call<Slot::kMountOpacity>(child, *opacity_);
    case kFilter:
      return window.Call<Slot::kMountFilter>(filter_->first, child, filter_->second);
    case kBackdropFilter:
      return window.Call<Slot::kMountBackdropFilter>(FilterType::kBlur, *backdrop_blur_,
                                                     CornerRadii(), child);
    case kBox:
      return window.Call<Slot::kMountDecoratedBox>(this, decoration, Dart_Null(), Dart_Null(),
                                                   DecoratedBoxHandlers(), child);
    case kClip:
      return window.Call<Slot::kMountClipRRect>(false, *clip_, EdgeInsets(), child);
    default:
      break;
  }
  const Dart_Handle objects = window.MountAll(children);
  if (!scroll_) return window.Call<Slot::kMountYGConnector>(HasZIndex(), objects);
  return window.Call<Slot::kMountScrollView>(this, *scroll_, GestureRecognizers(scroll_gestures_),
                                             Dart_Null(), ScrollViewHandlers(), objects);
}

// The nearest object further in.
Dart_Handle Widget::Below(int part) const {
  while (++part < kParts) {
    if (parts_[part]) return parts_[part];
  }
  return Dart_Null();
}

// Works from the innermost part outwards, as each wrapper needs the object it encloses. A second
// call does nothing. The Yoga node comes last and gets both the content and the outermost part,
// which Below(-1) finds.
void Widget::Mount() {
  if (object) return;
  for (int part = kParts; part-- > 0;) {
    if (Has(Part(part))) parts_[part] = Held(Make(Part(part), Below(part)));
  }
  object = Held(window.Call<Slot::kMountYogaNode>(this, state, parts_[kContent], Below(-1)));
}

// A wrapper that is needed late takes its place in the chain.
void Widget::Wrap(Part part) {
  // Before mounting there is no chain yet; the value already stored is enough for Mount to make
  // the part.
  if (!object) return;
  parts_[part] = Held(Make(part, Below(part)));
  // Looks outwards for the nearest part that exists, which then adopts the new one in place of
  // what it held. If there is none, the Yoga node itself does.
  int above = part - 1;
  while (above >= 0 && !parts_[above]) --above;
  window.Call<Slot::kAdoptChild>(above < 0 ? object : parts_[above], parts_[part]);
}

void Widget::StyleChanged() {
  if (object) window.Call<Slot::kMarkRenderObjectNeedsLayout>(object);
}

Widget& Widget::Width(float points) {
  BONodeStyleSetWidth(node, points);
  StyleChanged();
  return *this;
}

Widget& Widget::Height(float points) {
  BONodeStyleSetHeight(node, points);
  StyleChanged();
  return *this;
}

Widget& Widget::Color(uint32_t argb) {
  decoration.background = tarnwell::Color(argb);
  if (object) window.Call<Slot::kUpdateBackgroundColor>(parts_[kBox], decoration.background);
  return *this;
}

Widget& Widget::Opacity(double opacity) {
  // Stored before Wrap, whose Make reads it. The first call on a mounted widget adds the wrapper,
  // later ones only update it; the other wrapped values below work alike.
  opacity_ = opacity;
  if (!parts_[kOpacity]) {
    Wrap(kOpacity);
  } else {
    window.Call<Slot::kUpdateOpacity>(parts_[kOpacity], opacity);
  }
  return *this;
}

Widget& Widget::Filter(FilterType type, double amount) {
  filter_ = {type, amount};
  if (!parts_[kFilter]) {
    Wrap(kFilter);
  } else {
    window.Call<Slot::kUpdateFilter>(parts_[kFilter], type, amount);
  }
  return *this;
}

Widget& Widget::BackdropBlur(double amount) {
  backdrop_blur_ = amount;
  if (!parts_[kBackdropFilter]) {
    Wrap(kBackdropFilter);
  } else {
    window.Call<Slot::kUpdateBackdropFilter>(parts_[kBackdropFilter], FilterType::kBlur, amount);
  }
  return *this;
}

Widget& Widget::Clip(float radius) {
  const RadiusPair corner{{radius}, {radius}};
  clip_ = {corner, corner, corner, corner};
  if (!parts_[kClip]) {
    Wrap(kClip);
  } else {
    window.Call<Slot::kUpdateClipRRectRadius>(parts_[kClip], *clip_);
  }
  return *this;
}

Widget& Widget::Gestures(std::vector<GestureRecognizer> recognizers) {
  gestures_ = std::move(recognizers);
  if (!parts_[kGestures]) {
    Wrap(kGestures);
  } else {
    window.Call<Slot::kUpdateGestureRecognizers>(parts_[kGestures], GestureRecognizers(*gestures_));
  }
  return *this;
}

Widget& Widget::Matrix(const TransformationMatrix& matrix) {
  const bool is_new = !matrix_;
  matrix_ = matrix;
  state.matrix = &matrix_->m[0][0];
  // The program gets the address of the matrix once. Later values are written to the same place,
  // so it is enough to announce the change.
  if (object && is_new) window.Call<Slot::kSetYogaMatrixData>(object, state.matrix);
  if (object) window.Call<Slot::kYogaTransformChanged>(object);
  return *this;
}

bool Widget::HasZIndex() const { return children_with_z_index_ > 0; }

Widget& Widget::ZIndex(float z_index) {
  // Counts the change, before the old value is overwritten: from 0 to 3 adds 1, from 3 to 5 adds
  // 0, from 5 to 0 takes 1 off.
  if (parent) parent->children_with_z_index_ += (z_index != 0) - (layout.z_index != 0);
  layout.z_index = z_index;
  if (parent && parent->object && !parent->scroll_) {
    window.Call<Slot::kConnectorZIndexChanged>(parent->parts_[kContent], parent->HasZIndex());
  }
  return *this;
}

Widget& Widget::Visible(bool visible) {
  state.visible = visible;
  if (object) window.Call<Slot::kSetVisibility>(object, visible);
  return *this;
}

// Has to come before Mount, where Make decides once between a scroll view and a connector.
Widget& Widget::Scrolls(std::vector<GestureRecognizer> recognizers) {
  scroll_ = {.scroll_y = true};
  scroll_gestures_ = std::move(recognizers);
  return *this;
}

Widget& Widget::ScrollTo(float offset) {
  // Scrolls must have been called before, or there are no properties to write to.
  scroll_->scroll_top = offset;
  if (object) window.Call<Slot::kScrollViewSetScrollTop>(parts_[kContent], offset);
  return *this;
}

void Widget::Insert(Widget& child, Widget* before) {
  if (child.parent) child.parent->Remove(child);
  child.parent = this;
  // Searched for only after the removal above: if the child came from this same widget, erasing it
  // has made earlier iterators invalid.
  const auto at = before ? std::ranges::find(children, before) : children.end();
  // Children of a scroll view stay out of its layout tree and are laid out on their own, so
  // ReadLayout doesn't go into them either.
  if (!scroll_) {
    if (before) {
      BONodeInsertBefore(node, child.node, before->node);
    } else {
      BONodeAppendChild(node, child.node);
    }
  }
  children.insert(at, &child);
  children_with_z_index_ += child.layout.z_index != 0;
  // Without an object the list is all that is needed; Mount mounts the children from it.
  if (!object) return;
  child.Mount();
  const Held& content = parts_[kContent];
  if (scroll_ && before) {
    window.Call<Slot::kScrollViewInsertChild>(content, child.object, before->object);
  } else if (scroll_) {
    window.Call<Slot::kScrollViewAppendChild>(content, child.object);
  } else if (before) {
    window.Call<Slot::kConnectorInsertChild>(content, HasZIndex(), child.object, before->object);
  } else {
    window.Call<Slot::kConnectorAppendChild>(content, HasZIndex(), child.object);
  }
}

// The child must be one of this widget's, or the count of z indices goes wrong. It keeps its node
// and its object and can be inserted again elsewhere.
void Widget::Remove(Widget& child) {
  std::erase(children, &child);
  children_with_z_index_ -= child.layout.z_index != 0;
  child.parent = nullptr;
  if (!scroll_) {
    BONodeRemoveChild(node, child.node);
    BONodeMarkDirty(child.node);  // its place was that in this one
  }
  if (!object) return;
  if (scroll_) {
    window.Call<Slot::kScrollViewRemoveChild>(parts_[kContent], child.object);
  } else {
    window.Call<Slot::kConnectorRemoveChild>(parts_[kContent], HasZIndex(), child.object);
  }
}

void Widget::CalculateLayout(float width, float height) {
  // A new size makes the whole tree dirty; with the same size and a clean node nothing is
  // calculated or read.
  if (width != last_width_ || height != last_height_) {
    BONodeMarkDirtyAndPropagateToDescendants(node);
    last_width_ = width;
    last_height_ = height;
  }
  if (!BONodeIsDirty(node)) return;
  const Size viewport = window.viewport();
  BONodeCalculateLayout(node, width, height, viewport.width, viewport.height);
  ReadLayout();
}

bool Widget::ReadLayout() {
  const float box[4] = {BONodeLayoutGetTop(node), BONodeLayoutGetLeft(node),
                        BONodeLayoutGetWidth(node), BONodeLayoutGetHeight(node)};
  bool changed = box[0] != layout.top || box[1] != layout.left || box[2] != layout.width ||
                 box[3] != layout.height;
  layout.top = box[0], layout.left = box[1], layout.width = box[2], layout.height = box[3];
  bool children_changed = false;
  if (!scroll_) {
    // Uses |= and not ||, so that each child is read even after one has changed.
    for (Widget* child : children) children_changed |= child->ReadLayout();
  }
  // Tells the object only of changes further in; its own change goes to the caller by the return
  // value.
  if (children_changed && object) window.Call<Slot::kDescendantLayoutChanged>(object);
  return changed || children_changed;
}

// ---- The renderer's exported functions ------------------------------------------------------

void YogaCalculateLayout(Peer node, double width, double height) {
  node->CalculateLayout(width, height);
}
void YogaMarkDescendantsDirty(Peer node) { BONodeMarkDirtyAndPropagateToDescendants(node->node); }
void YogaTriggerIntersection(Peer node, const IntersectionReport& report) {
  node->window.intersections.push_back(report);
}
void SceneToImage(Object scene, uint32_t width, uint32_t height, ImageByteFormat,
                  ByteCompletion* completion) {
  // The completion belongs to this function, which calls it before it returns. The format asked
  // for is ignored: the answer is the bitmap's own 4 bytes per pixel, row by row.
  const std::unique_ptr<ByteCompletion> owned(completion);
  const engine::LayerTree tree(engine::PeerOf<engine::Scene>(scene)->root, width, height);
  const engine::Rect all{0, 0, static_cast<float>(width), static_cast<float>(height)};
  const auto bitmap = engine::DrawToBitmap(*tree.Flatten(all, nullptr), width, height);
  std::vector<uint8_t> bytes;
  for (uint32_t y = 0; y < height; ++y) {
    const auto* row = reinterpret_cast<const uint8_t*>(bitmap->Row(y).data());
    bytes.insert(bytes.end(), row, row + width * 4);
  }
  (*owned)(std::move(bytes));
}
void OnLayoutFinished(Peer, double, double, double, double) {}
ObjectOrNull ListViewMountChild(Peer node, int32_t index) {
  return node->window.mount_child(index);
}
ObjectOrNull GridViewMountChild(Peer, int32_t) { return Dart_Null(); }
ObjectOrNull ScrollViewMountChild(Peer list, int32_t index) { return list->MountRow(index); }

void SetCurrentDartIsolate(RuntimeHolder*) {}
void InitializeUITaskRunner(RuntimeHolder*) {}
void RuntimeHolderSetFfiTable(RuntimeHolder*, FfiTable* table) {
  // The application starts at once.
  const std::unique_ptr<FfiTable> owned(table);
  // Runs within the call that delivers the table, which is freed when this returns.
  owned->Call<Slot::kRunApplication>();
}
void NotifyFlutterReady(RuntimeHolder*) {}
RuntimeHandle* ShareRuntimeFromRuntimeShell(RuntimeHolder*, Object, Utf8) {
  return reinterpret_cast<RuntimeHandle*>(host::current);
}
WindowHandle* CreateWindow(RuntimeHandle* runtime, int32_t, FfiTable* table, Object, Size,
                           EdgeInsets, double) {
  // Runtime and window handle are both the same host::Window, which is why the functions below may
  // cast either one back to it.
  reinterpret_cast<host::Window*>(runtime)->Created(table);
  return reinterpret_cast<WindowHandle*>(runtime);
}
void NotifyWindowReady(RuntimeHandle*, int32_t) { host::window_ready(); }
void SetDevicePixelRatio(WindowHandle*, double) {}
void OnViewportChanged(WindowHandle*, Size, EdgeInsets) {}
void ReportFrameTiming(RuntimeHandle* window, int32_t, int32_t page, const double (&times)[5]) {
  reinterpret_cast<host::Window*>(window)->first_frames.push_back(
      {page, {std::begin(times), std::end(times)}});
}
// Errors are collected for the whole process, not per window.
void LogError(Utf8, Utf8 message) { host::errors.emplace_back(message); }

void HandleTouchEvent(RuntimeHandle* runtime, const TouchEvent& event) {
  auto& window = *reinterpret_cast<host::Window*>(runtime);
  // The type and both lists of touches are copied, so the record doesn't depend on the event after
  // this call.
  window.touches.push_back({std::string(event.type),
                            event.target,
                            {event.touches.begin(), event.touches.end()},
                            {event.changed_touches.begin(), event.changed_touches.end()}});
}
void HandleMouseEvent(RuntimeHandle* window, const MouseEvent& event) {
  reinterpret_cast<host::Window*>(window)->mouse.push_back(event);
}
void HandleGestureEvent(RuntimeHandle* runtime, int32_t handler, GestureType type,
                        const GestureEvent& event) {
  reinterpret_cast<host::Window*>(runtime)->gesture_reports.push_back({handler, type, event});
}
bool ShouldAcceptGesture(RuntimeHandle* runtime, int32_t handler) {
  return reinterpret_cast<host::Window*>(runtime)->accepts_gesture(handler);
}
bool ShouldGestureResponse(RuntimeHandle* runtime, int32_t handler,
                           const NativeOriginalPointerEvent&) {
  return reinterpret_cast<host::Window*>(runtime)->responds_to_move(handler);
}
double AdjustDecelerationVelocity(RuntimeHandle* runtime, int32_t, double velocity) {
  return reinterpret_cast<host::Window*>(runtime)->deceleration(velocity);
}
void HandlePageRouteDone(RuntimeHandle* runtime, uint32_t callback_id) {
  reinterpret_cast<host::Window*>(runtime)->routes_done.push_back(callback_id);
}
void NotifyNavigateBackByGesture(RuntimeHandle*, WindowHandle* window, int32_t page) {
  // The words "back", "done" and "asked" go into one list, which so keeps the order of all three
  // kinds of call.
  reinterpret_cast<host::Window*>(window)->gestures.emplace_back("back", page);
}
void NotifyNavigateBackDoneByGesture(RuntimeHandle*, WindowHandle* window, int32_t page) {
  reinterpret_cast<host::Window*>(window)->gestures.emplace_back("done", page);
}
NativeRect HandleHeroOnFrame(RuntimeHandle* runtime, Utf8, const NativeRect& from,
                             const NativeRect& to, const NativeRect& current, double,
                             uint8_t direction) {
  auto& window = *reinterpret_cast<host::Window*>(runtime);
  // Records the frame first, then lets the test's callback decide on the place; the program gets
  // its answer.
  window.hero_frames.push_back({from, to, current, direction});
  return window.hero_answer(current);
}
void OnNavigateBackIntercept(RuntimeHandle* window, int32_t page) {
  reinterpret_cast<host::Window*>(window)->gestures.emplace_back("asked", page);
}

void AddPendingFont(RuntimeHandle*, Utf8) {}
void RemovePendingFont(RuntimeHandle*, Utf8) {}
void NotifyFontFaceLoad(RuntimeHandle* runtime, int32_t tag, int32_t is_loaded) {
  reinterpret_cast<host::Window*>(runtime)->fonts_done.emplace_back(tag, is_loaded);
}
// The test answers by the slots.
void LoadResourceAsync(RuntimeHandle* runtime, WindowHandle*, Utf8, int32_t id) {
  reinterpret_cast<host::Window*>(runtime)->resources_asked.push_back(id);
}
void ForwardHttpGet(RuntimeHandle*, WindowHandle*, Utf8, Object) {}

}  // namespace tarnwell
