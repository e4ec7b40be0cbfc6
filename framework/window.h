#pragma once

#include <vector>

#include "engine/vm/include/stack.h"
#include "framework/input/focus.h"
#include "framework/input/pointers.h"
#include "framework/render/intersections.h"
#include "framework/render/motions.h"
#include "framework/render/render_object.h"
#include "framework/services.h"
#include "framework/text/fonts.h"
#include "framework/text/paragraph_builders.h"

namespace framework {

class PageStack;
class RenderLayoutNode;

// All that belongs to a window. It lies in a static field, of which each window has its own, and
// whatever else the framework holds is reached from here.
class Window : public vm::NativeObject {
 public:
  struct Metrics {
    double pixel_ratio = 1;
    Size size;  // in points
    EdgeInsets insets;
    bool operator==(const Metrics&) const = default;
  };

  static Window& Current();

  explicit Window(int32_t id) : id_(id) {}
  // The pages need a window that can be found already.
  void MakePages();
  void Visit(vm::Visitor& visitor) const override;

  const Metrics& metrics() const { return metrics_; }
  double pixel_ratio() const { return metrics_.pixel_ratio; }
  PageStack& pages() { return *pages_; }
  Pointers& pointers() { return pointers_; }
  Focus& focus() { return focus_; }
  Intersections& intersections() { return intersections_; }
  Motions& motions() { return motions_; }
  Snapshots& snapshots() { return snapshots_; }
  Fonts& fonts() { return fonts_; }
  ParagraphBuilders& paragraph_builders() { return paragraph_builders_; }
  RuntimeHandle* runtime() const { return runtime_; }
  WindowHandle* handle() const { return handle_; }

  // --- From the UI engine and the renderer ---

  void RunApplication(RuntimeHandle* runtime);
  void SetMetrics(const Metrics& metrics);
  void BeginFrame(TimePoint time);
  void DrawFrame();
  void ReportTimings(const ui::FrameTiming& timing);
  // A page that appears for the first time tells how long it took.
  void ReportFirstFrame(int32_t page_id);
  void ShutDown();
  int64_t application() const { return application_; }
  void set_application(int64_t application) { application_ = application; }

  // --- Marks of render objects. They only take note; Settle tells the UI engine ---

  void NeedsFrame() { needs_frame_ = true; }
  void NeedsLayout(RenderObject& host);
  void Came(RenderObject& object) { came_.push_back(&object); }
  void Left(RenderObject& object) { left_.push_back(&object); }
  void Animate(RenderObject& object);
  void AnimateAfter(RenderObject& object, TimeDelta time);
  // Its box is told behind the next frame.
  void ReportBox(RenderLayoutNode& node);
  void Settle();

  // Brings all boxes up to date. Nothing inside a layout.
  void LayOut();
  bool is_laying_out() const { return is_laying_out_; }
  // The time of this frame.
  TimePoint now() const { return now_; }

  // Painting and hit test go down the tree by recursion: no further than this, and than the stack
  // allows.
  class Deeper {
   public:
    explicit Deeper(Window& window) : window_(window) { ++window_.depth_; }
    ~Deeper() { --window_.depth_; }
    explicit operator bool() const {
      return (window_.depth_ <= kDeepest && vm::HasStackFor(kStackOfPainting)) || window_.TooDeep();
    }

   private:
    Window& window_;
  };

 private:
  static constexpr int kDeepest = 8'000;                  // objects; a layout node has at least two
  static constexpr size_t kStackOfPainting = 128 * 1024;  // of one object, with its handlers
  static constexpr int kLayoutRounds = 4;

  struct Waiting {
    RenderObject* object;
    TimePoint time;
  };

  bool TooDeep();
  void Open();
  void MarkAllForPaint();
  void AttachWhoCame();
  void DetachWhoLeft();
  void Attach(RenderObject& subtree);
  void Detach(RenderObject& subtree);
  void Render();
  void ReportBoxes();

  Metrics metrics_;
  PageStack* pages_ = nullptr;
  Pointers pointers_;
  Focus focus_;
  Intersections intersections_;
  Motions motions_;
  Snapshots snapshots_;
  Fonts fonts_;
  ParagraphBuilders paragraph_builders_;
  const int32_t id_;
  std::vector<int32_t> timed_pages_;
  int64_t application_ = 0;
  RuntimeHandle* runtime_ = nullptr;
  WindowHandle* handle_ = nullptr;
  bool is_closed_ = false;

  bool needs_frame_ = false, frame_is_asked_for_ = false;
  bool is_in_frame_ = false;  // between the two hooks: what is marked is drawn with it
  bool is_laying_out_ = false;
  int depth_ = 0;
  bool has_told_depth_ = false;
  TimePoint now_;
  TimePoint asked_for_;  // a frame at this time

  std::vector<RenderObject*> came_, left_;
  std::vector<RenderObject*> hosts_;  // whose layout is due
  std::vector<RenderObject*> animated_;
  std::vector<Waiting> waiting_;
  std::vector<RenderObject*> reported_;
};

}  // namespace framework
