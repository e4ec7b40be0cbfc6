#include "framework/pages/page_stack.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "framework/render/painter.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr double kLongestTransition = 5'000;  // ms: no touch arrives meanwhile
constexpr double kEdge = 20;                  // points from the left where a page can be taken
constexpr double kLeastDrag = 10;
constexpr double kThrow = 300;  // points per second: lets go of a page before the half

}  // namespace

void PageStack::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  if (transition_) {
    visitor.Visit(transition_->upper);
    visitor.Visit(transition_->lower);
  }
  visitor.Visit(dragged_);
}

Page* PageStack::top() const { return pages_.empty() ? nullptr : pages_.back(); }

Page* PageStack::Find(int32_t id) const {
  for (const auto* pages : {&pages_, &tabs_}) {
    const auto found = std::ranges::find(*pages, id, &Page::id);
    if (found != pages->end()) return *found;
  }
  return nullptr;
}

// ---- Navigation -----------------------------------------------------------------------------

void PageStack::Attach(const PageAttachment& attachment, const Children& roots) {
  EndTransition();
  if (roots.empty()) return Done(attachment.callback_id);

  const Color background =
      attachment.page_config ? attachment.page_config->background : kTransparent;
  Page& page = vm::ObjectOf<Page>(ToHeap(std::make_unique<Page>(
      attachment.page_id, attachment.is_tab, attachment.route_config, background, roots)));
  // From here on the tree holds it.
  const auto close = [this](std::vector<Page*>& pages, size_t from) {
    for (size_t i = from; i < pages.size(); ++i) Drop(*pages[i]);
    pages.resize(std::min(pages.size(), from));
  };
  switch (attachment.open_type) {
    case RouteType::kAppLaunch:
    case RouteType::kReLaunch:
    case RouteType::kAutoReLaunch:
      close(pages_, 0);
      close(tabs_, 0);
      break;
    case RouteType::kSwitchTab:
      close(pages_, !pages_.empty() && pages_[0]->is_tab() ? 1 : 0);
      pages_.clear();
      break;
    case RouteType::kRedirectTo:
      if (!pages_.empty()) {
        std::erase(tabs_, pages_.back());
        close(pages_, pages_.size() - 1);
      }
      break;
    case RouteType::kNavigateTo:
    case RouteType::kNavigateBack:
      break;
  }
  const bool is_bottom = pages_.empty();
  Insert(page, is_bottom && tab_bar_ ? tab_bar_ : app_bar_);
  pages_.push_back(&page);
  if (is_bottom && page.is_tab()) tabs_.push_back(&page);
  UpdateShown();
  window().ReportFirstFrame(attachment.page_id);
  if (attachment.open_type != RouteType::kNavigateTo || is_bottom) {
    return Done(attachment.callback_id);
  }
  StartTransition({.upper = &page,
                   .lower = pages_[pages_.size() - 2],
                   .opens = true,
                   .to = 1,
                   .callback_id = attachment.callback_id});
}

// Whoever holds its roots may show them elsewhere.
void PageStack::Drop(Page& page) {
  Remove(page);
  page.SetChildren({});
}

void PageStack::Pop(int32_t delta, bool animated, uint32_t callback_id) {
  // A page that is still coming turns round where it stands.
  const bool is_coming = transition_ && !transition_->by_finger && transition_->to == 1;
  const double progress = is_coming ? transition_->progress : 1;
  EndTransition();
  if (delta <= 0 || pages_.size() < 2) return Done(callback_id);
  Page& upper = *pages_.back();
  const size_t stays = pages_.size() - std::min<size_t>(delta, pages_.size() - 1);
  for (size_t i = stays; i + 1 < pages_.size(); ++i) Drop(*pages_[i]);
  pages_.resize(stays);
  pages_.push_back(&upper);
  StartTransition({.upper = &upper,
                   .lower = pages_[stays - 1],
                   .opens = false,
                   .progress = progress,
                   .from = progress,
                   .callback_id = callback_id});
  if (is_coming) {
    // What they share is on its way, too, and doesn't wait for the next frame.
    TellListener();
    SetProgress(progress);
  }
  if (!animated) EndTransition();
}

void PageStack::SwitchToTab(int32_t page_id, uint32_t callback_id) {
  EndTransition();
  const auto tab = std::ranges::find(tabs_, page_id, &Page::id);
  if (tab != tabs_.end()) {
    for (Page* page : pages_) {
      if (std::ranges::find(tabs_, page) == tabs_.end()) Drop(*page);
    }
    pages_ = {*tab};
    UpdateShown();
  }
  Done(callback_id);
}

void PageStack::SetBar(Page*& bar, RenderObject& root) {
  if (bar) Drop(*bar);
  Children roots;
  roots.push_back(&root);
  bar = &vm::ObjectOf<Page>(
      ToHeap(std::make_unique<Page>(Page::kBar, false, PageRouteConfig(), kTransparent, roots)));
  // The tab bar lies right above the tabs, the app bar above everything.
  RenderObject* before = nullptr;
  if (&bar == &tab_bar_) {
    before = pages_.size() > 1 ? pages_[1] : app_bar_;
  }
  Insert(*bar, before);
  UpdateShown();
}

void PageStack::UpdateShown() {
  const auto is_seen = [this](const Page* page) {
    return page == top() || (transition_ && page == transition_->lower);
  };
  for (Page* tab : tabs_) tab->Show(is_seen(tab));
  for (Page* page : pages_) page->Show(is_seen(page));
  if (tab_bar_) tab_bar_->Show(!pages_.empty() && pages_[0]->is_tab() && is_seen(pages_[0]));
}

// The renderer's queue of routes forgets whatever comes before an id that is told out of turn.
void PageStack::Done(uint32_t callback_id) {
  done_.push_back(callback_id);
  window().NeedsFrame();
}

void PageStack::ReportDone() {
  for (const uint32_t id : std::exchange(done_, {})) {
    vm::CallHandler(HandlePageRouteDone, window().runtime(), id);
  }
}

void PageStack::Close() {
  transition_.reset();
  listener_ = nullptr;
  done_.clear();
  pages_.clear();
  tabs_.clear();
  app_bar_ = tab_bar_ = dragged_ = nullptr;
  for (RenderObject* child : children()) {
    Remove(*child);
    child->SetChildren({});
  }
}

// ---- Transitions ----------------------------------------------------------------------------

void PageStack::StartTransition(Transition transition) {
  transition_ = transition;
  UpdateShown();
  SetProgress(transition.progress);
  if (!transition.by_finger) StartAnimating();
}

void PageStack::SetProgress(double progress) {
  transition_->progress = std::clamp(progress, 0.0, 1.0);
  const double width = size().width;
  transition_->upper->Shift((1 - transition_->progress) * width);
  if (transition_->upper->config().forceSecondaryAnimation) {
    transition_->lower->Shift(-transition_->progress * width / 3);
  }
  if (transition_->upper->config().option5Set) MarkNeedsPaint();
  if (listener_ && transition_->is_told) listener_->Move(transition_->progress);
}

bool PageStack::Animate(TimePoint now) {
  if (!transition_ || transition_->by_finger) return false;
  Transition& transition = *transition_;
  // The first frame lays the new page out, out of sight.
  if (transition.start == TimePoint()) {
    transition.start = now;
    return true;
  }
  TellListener();
  const PageRouteConfig& config = transition.upper->config();
  const double usual = transition.opens ? config.option3 : config.option4;
  const double whole =
      std::clamp(listener_ ? listener_->Duration(usual) : usual, 0.0, kLongestTransition);
  const double duration = whole * std::abs(transition.to - transition.from);
  const double passed = std::chrono::duration<double, std::milli>(now - transition.start).count();
  if (passed >= duration) {
    EndTransition();
    return false;
  }
  const double rest = 1 - passed / duration;
  SetProgress(transition.from + (transition.to - transition.from) * (1 - rest * rest * rest));
  return true;
}

void PageStack::TellListener() {
  if (!listener_ || std::exchange(transition_->is_told, true)) return;
  listener_->Begin(*transition_->lower, *transition_->upper, transition_->opens,
                   transition_->by_finger);
}

void PageStack::EndTransition() {
  if (!transition_) return;
  SetProgress(transition_->by_finger ? 1 : transition_->to);
  const Transition ended = *std::exchange(transition_, std::nullopt);
  if (ended.is_told && listener_) listener_->End();
  ended.lower->Shift(0);
  if (ended.progress == 0) {
    std::erase(pages_, ended.upper);
    Drop(*ended.upper);
  }
  UpdateShown();
  if (ended.callback_id) Done(*ended.callback_id);
  if (ended.reports_gesture) {
    vm::CallHandler(NotifyNavigateBackDoneByGesture, window().runtime(), window().handle(),
                    ended.upper->id());
  }
}

// ---- Ways back that a finger or a script leads ----------------------------------------------

void PageStack::Hold() {
  if (transition_ && !transition_->by_finger) EndTransition();
  if (transition_ || pages_.size() < 2) return;
  StartTransition({.upper = pages_.back(),
                   .lower = pages_[pages_.size() - 2],
                   .opens = false,
                   .by_finger = true,
                   .progress = 1,
                   .from = 1});
  TellListener();
}

void PageStack::LetGo(bool closes) {
  if (!transition_ || !transition_->by_finger) return;
  transition_->by_finger = false;
  transition_->from = transition_->progress;
  transition_->to = closes ? 0 : 1;
  transition_->start = {};  // with the next frame: the last one may be long past
  transition_->reports_gesture = closes;
  StartAnimating();
  if (!closes) return;
  vm::CallHandler(NotifyNavigateBackByGesture, window().runtime(), window().handle(),
                  transition_->upper->id());
}

bool PageStack::Wants(const Drag& drag) const {
  return drag.horizontal && drag.start.x < kEdge && drag.place.x - drag.start.x > kLeastDrag &&
         !transition_ && pages_.size() > 1;
}

void PageStack::Move(const Drag& drag) { DragBack((drag.place.x - drag.start.x) / size().width); }
void PageStack::End(const Drag& drag) { EndDrag(drag.velocity.x); }

// A finger has the page that it has taken, also when a script opens another one meanwhile.
void PageStack::DragBack(double way) {
  if (!dragged_) {
    dragged_ = top();
    if (dragged_ && !dragged_->is_intercepted) Hold();
  }
  way_back_ = std::clamp(way, 0.0, 1.0);
  if (LeadsDragged()) SetProgress(1 - way_back_);
}

bool PageStack::LeadsDragged() const {
  return transition_ && transition_->by_finger && transition_->upper == dragged_;
}

void PageStack::EndDrag(double speed) {
  const double way = std::exchange(way_back_, 0);
  const bool closes = speed > kThrow || (way > 0.5 && speed > -kThrow);
  if (LeadsDragged()) {
    LetGo(closes);
  } else if (closes && dragged_ && dragged_ == top() && dragged_->is_intercepted) {
    vm::CallHandler(OnNavigateBackIntercept, window().runtime(), dragged_->id());
  }
  dragged_ = nullptr;
}

// No wheel and no glide closes a page.
bool PageStack::CanMove(double way) const {
  if (way > 0) return way_back_ > 0;
  return pages_.size() > 1 && window().pointers().HasFingers() &&
         (!transition_ || transition_->by_finger);
}

double PageStack::MoveBy(double way) {
  if (!CanMove(way)) return way;
  const double wanted = way_back_ - way / size().width;
  DragBack(wanted);
  return (way_back_ - wanted) * size().width;
}

bool PageStack::Release(double speed) {
  if (!dragged_) return false;
  // Who has put it back throws the content.
  const bool has_moved = way_back_ > 0;
  EndDrag(has_moved ? -speed : 0);
  return has_moved;
}

void PageStack::StartUserGesture() { Hold(); }

void PageStack::UpdateRouteAnimation(int32_t page_id, double progress) {
  const Page* page = Find(page_id);
  if (page && page != top()) return;
  Hold();
  if (transition_ && transition_->by_finger && std::isfinite(progress)) SetProgress(progress);
}

void PageStack::StopUserGesture() { LetGo(false); }

void PageStack::NavigatorPop() {
  Hold();
  LetGo(true);
}

// ---- Painting -------------------------------------------------------------------------------

void PageStack::Paint(Painter& painter) {
  painter.Draw(*this, [](ui::Ref<ui::Canvas> canvas, Size size) {
    ui::Canvas_drawRect(canvas, {0, 0, size.width, size.height}, {.color = 0xFFFFFFFF});
  });
  for (RenderObject* child : children()) {
    if (child->parent() != this || (transition_ && listener_ && listener_->Shows(*child))) continue;
    if (transition_ && child == transition_->upper && transition_->upper->config().option5Set) {
      const Color color = transition_->upper->config().option5Color;
      const uint8_t alpha = std::lround(color.alpha() * transition_->progress);
      const Color faded = Color::FromARGB(alpha, color.red(), color.green(), color.blue());
      painter.Draw(*this, [faded](ui::Ref<ui::Canvas> canvas, Size size) {
        ui::Canvas_drawRect(canvas, {0, 0, size.width, size.height}, {.color = faded.argb()});
      });
    }
    painter.Paint(*child, child->place());
  }
}

// ---- Slots ----------------------------------------------------------------------------------

namespace {

PageStack& Pages() { return Window::Current().pages(); }

// A page inside its host comes with it.
void AttachPage(const PageAttachment& attachment) {
  Page* const page = attachment.is_there ? Pages().Find(attachment.page_id) : nullptr;
  Children roots;
  for (const Dart_Handle handle : {attachment.host, attachment.page}) {
    auto* root = vm::NativeObjectAs<RenderObject>(vm::ValueOf(handle));
    // It may have got another host and this one again before anybody saw it.
    if (root && (!root->parent() || root->parent() == page)) roots.push_back(root);
  }
  if (!attachment.is_there) return Pages().Attach(attachment, roots);
  if (page) page->SetChildren(roots);
}

}  // namespace

void DeclarePages(Slots& slots) {
  slots.On<Slot::kAttachPage, AttachPage>();
  slots.On<Slot::kIsInPage, [](const RenderObject& object) { return object.IsIn(Pages()); }>();
  slots.On<Slot::kPopPages, [](int32_t delta, bool animated, uint32_t callback_id) {
    Pages().Pop(delta, animated, callback_id);
  }>();
  slots.On<Slot::kSwitchToTabPage, [](int32_t page_id, uint32_t callback_id) {
    Pages().SwitchToTab(page_id, callback_id);
  }>();
  slots.On<Slot::kAttachTabBar, [](RenderObject& root) { Pages().SetTabBar(root); }>();
  slots.On<Slot::kAttachAppBar, [](RenderObject& root) { Pages().SetAppBar(root); }>();
  slots.On<Slot::kUpdateRouteConfig, [](int32_t page_id, bool forces_secondary_animation) {
    Page* page = Pages().Find(page_id);
    if (page) page->SetForcesSecondaryAnimation(forces_secondary_animation);
  }>();
  slots.On<Slot::kSetNavigateBackInterception, [](int32_t page_id, bool intercepts) {
    if (Page* page = Pages().Find(page_id)) page->is_intercepted = intercepts;
  }>();
  slots.On<Slot::kStartUserGesture, [] { Pages().StartUserGesture(); }>();
  slots.On<Slot::kStopUserGesture, [] { Pages().StopUserGesture(); }>();
  slots.On<Slot::kUpdateRouteAnimation, [](int32_t page_id, double progress) {
    Pages().UpdateRouteAnimation(page_id, progress);
  }>();
  slots.On<Slot::kNavigatorPop, [] { Pages().NavigatorPop(); }>();
}

}  // namespace framework
