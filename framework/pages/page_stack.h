#pragma once

#include <optional>

#include "framework/input/pointers.h"
#include "framework/pages/page.h"
#include "framework/scroll/scroll_partner.h"

namespace framework {

// Hears of the transitions between two pages. One that holds render objects is one itself.
class PageListener {
 public:
  // Both pages are laid out.
  virtual void Begin(Page& lower, Page& upper, bool opens, bool by_finger) = 0;
  virtual void Move(double progress) = 0;  // 0: only the lower one is seen
  virtual void End() = 0;

  // Whether it shows the page itself, as long as the transition lasts, and how long that is, in
  // milliseconds.
  virtual bool Shows(const RenderObject& /*page*/) const { return false; }
  virtual double Duration(double usual) const { return usual; }
  // A finger has gone down, somewhere in the window.
  virtual void Touched() {}

 protected:
  ~PageListener() = default;
};

// The root of all that a window shows: one page at the bottom, or several tabs of which one is
// shown, the pages that were opened above it, and the bars.
//
// Each navigation that has a callback id is reported as done exactly once, in order, with the frame
// that shows its end. A navigation that arrives during a transition ends that one first.
class PageStack final : public RenderObject, public DragTaker, public ScrollPartner {
 public:
  PageStack() : RenderObject(LayoutRole::kHost) {}
  void Visit(vm::Visitor& visitor) const override;

  void Attach(const PageAttachment& attachment, const Children& roots);
  void Pop(int32_t delta, bool animated, uint32_t callback_id);
  void SwitchToTab(int32_t page_id, uint32_t callback_id);
  void SetAppBar(RenderObject& root) { SetBar(app_bar_, root); }
  void SetTabBar(RenderObject& root) { SetBar(tab_bar_, root); }

  Page* Find(int32_t id) const;
  Page* top() const;
  bool IsMoving() const { return transition_.has_value(); }
  // It belongs to the tree of this one.
  void SetListener(PageListener* listener) { listener_ = listener; }
  PageListener* listener() const { return listener_; }

  // A script leads the transition that closes a page: the one with this id, else the top page.
  void StartUserGesture();
  void UpdateRouteAnimation(int32_t page_id, double progress);
  void StopUserGesture();
  void NavigatorPop();

  void ReportDone();
  void Close();

  bool KeepsLayer() const override { return true; }
  void Paint(Painter& painter) override;
  bool Animate(TimePoint now) override;

  // The drag from the left edge.
  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  bool Wants(const Drag& drag) const override;
  void Move(const Drag& drag) override;
  void End(const Drag& drag) override;
  void Touched() override {
    if (listener_) listener_->Touched();
  }

  // A scroll view at its start, whose finger goes on, moves the page back.
  ScrollPartner* scroll_partner(AssociativeContainer kind) override {
    return kind == AssociativeContainer::kPopGesture ? this : nullptr;
  }
  bool CanMove(double way) const override;
  double MoveBy(double way) override;
  bool Release(double speed) override;

 private:
  struct Transition {
    Page* upper;
    Page* lower;
    bool opens;
    bool by_finger = false;  // leads it, or a script does: no time passes
    double progress = 0;     // 1: only the upper page is seen
    double from = 0, to = 0;
    TimePoint start{};
    std::optional<uint32_t> callback_id{};
    bool reports_gesture = false;  // done, as a way back that a finger has begun
    bool is_told = false;          // to the listener
  };

  void SetBar(Page*& bar, RenderObject& root);
  void Drop(Page& page);
  void StartTransition(Transition transition);
  void TellListener();
  bool LeadsDragged() const;
  void Hold();
  void LetGo(bool closes);
  // By a finger: how far the page is back, as a share of its width.
  void DragBack(double way);
  void EndDrag(double speed);
  void SetProgress(double progress);
  void EndTransition();
  void UpdateShown();
  void Done(uint32_t callback_id);

  std::vector<Page*> tabs_;   // those that aren't shown stay in the tree
  std::vector<Page*> pages_;  // from the bottom; the first may be one of the tabs
  Page* app_bar_ = nullptr;
  Page* tab_bar_ = nullptr;
  PageListener* listener_ = nullptr;
  std::optional<Transition> transition_;
  Page* dragged_ = nullptr;  // by a finger
  double way_back_ = 0;      // of a drag; a page that wants to be asked doesn't follow it
  std::vector<uint32_t> done_;
};

}  // namespace framework
