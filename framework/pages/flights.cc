/*
 * Lets elements fly between two pages while these change, and lets a page grow out of the
 * container that opened it. A window gets one Flights object, when its first hero or container is
 * attached, and it listens to the page stack. Begin pairs the heroes of both pages by tag and
 * looks for a card, Move sets the boxes, and End releases the heroes. AddInFront paints what is
 * under way, from boxes measured as if the pages were at rest. Progress is 0 at the lower page and
 * 1 at the upper one, in both directions.
 */
#include "framework/pages/flights.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "framework/render/painter.h"
#include "framework/render/rects.h"
#include "framework/scroll/physics.h"
#include "framework/window.h"

namespace framework {

namespace {

// A page may have to load something first. One that comes later has another reason than the touch.
constexpr TimeDelta kLongestAnswer = std::chrono::seconds(10);

// Those with a size that are seen when their page is at rest, the first of each tag.
std::vector<std::pair<RenderHero*, Rect>> HeroesIn(Page& page) {
  const Size window = page.size();
  std::vector<std::pair<RenderHero*, Rect>> heroes;
  std::vector<RenderObject*> objects{&page};
  while (!objects.empty()) {
    RenderObject* object = objects.back();
    objects.pop_back();
    const Children children = object->children();
    // Pushed in reverse, so that the first child is popped first. The walk then follows the order
    // of the tree, which decides who is the first of a tag.
    objects.insert(objects.end(), children.rbegin(), children.rend());
    auto* hero = dynamic_cast<RenderHero*>(object);
    if (!hero || hero->props().tag.empty() || !hero->first_child()) continue;
    Rect box = hero->InWindow({0, 0, hero->size().width, hero->size().height});
    // Takes off how far the page is from its resting place: on a page that is still at x = 300, a
    // hero at 320 in the window gets 20.
    box.x -= static_cast<float>(page.place().x);
    box.y -= static_cast<float>(page.place().y);
    // At least a part has to lie within the window; touching its edge isn't enough. A hero that
    // fails here doesn't keep a later one with the same tag from being chosen.
    const bool is_seen = box.width > 0 && box.height > 0 && box.x < window.width &&
                         box.y < window.height && box.x + box.width > 0 && box.y + box.height > 0;
    const auto has_tag = [&](const auto& other) {
      return other.first->props().tag == hero->props().tag;
    };
    if (is_seen && std::ranges::none_of(heroes, has_tag)) heroes.emplace_back(hero, box);
  }
  return heroes;
}

// Other types of tween, such as "arc", leave the progress as it is.
bool IsEasing(const std::string& name) {
  return name == "linear" || name.starts_with("ease") || name.starts_with("cubic-bezier");
}

}  // namespace

// Called for its effect alone: the listener has to be there before the pages next change.
void RenderHero::Attached() { Flights::Of(window()); }
void RenderHero::Detached() {
  // Without a listener there are no flights to drop, and Of would make a new one just for this.
  if (is_flying_ && window().pages().listener()) Flights::Of(window()).DropFlightsWithoutHero();
}
void RenderOpenContainer::Attached() { Flights::Of(window()); }
void RenderOpenContainer::Touched() { Flights::Of(window()).TouchedIn(*this); }

// The cast at the end relies on nobody else setting a listener on this page stack.
Flights& Flights::Of(Window& window) {
  PageStack& pages = window.pages();
  if (!pages.listener()) {
    auto& flights = vm::ObjectOf<Flights>(ToHeap(std::make_unique<Flights>()));
    pages.Insert(flights, nullptr);
    pages.SetListener(&flights);
  }
  return static_cast<Flights&>(*pages.listener());
}

// The shown hero of a flight is one of its two, and a card is made from a row of opened_, so
// neither needs a visit of its own.
void Flights::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  for (const Flight& flight : flights_) {
    visitor.Visit(flight.lower);
    visitor.Visit(flight.upper);
  }
  for (const auto& [page, container] : opened_) {
    visitor.Visit(page);
    visitor.Visit(container);
  }
  visitor.Visit(touched_);
}

void Flights::Touched() {
  // Null if no container was noted for this touch. An older container is thereby forgotten, and a
  // page that opens now doesn't come out of it.
  touched_ = std::exchange(now_touched_, nullptr);
  touched_at_ = TimePoint::Now();
}

// ---- The way --------------------------------------------------------------------------------

void Flights::Begin(Page& lower, Page& upper, bool opens, bool by_finger) {
  // Set before all else, since BeginCard, and Move after it, go by the direction.
  opens_ = opens;
  const auto below = HeroesIn(lower);
  for (const auto& [hero, box] : HeroesIn(upper)) {
    const auto has_tag = [hero = hero](const auto& other) {
      return other.first->props().tag == hero->props().tag;
    };
    const auto partner = std::ranges::find_if(below, has_tag);
    if (partner == below.end()) continue;
    // When a finger drives the change, both heroes have to allow it, or the pair stays in its
    // pages.
    if (by_finger &&
        !(hero->props().transition_on_gesture && partner->first->props().transition_on_gesture)) {
      continue;
    }
    RenderHero* const left = opens ? partner->first : hero;
    RenderHero* const comes = opens ? hero : partner->first;
    // The hero that arrives decides what is seen on the way: "from" shows the content of the one
    // that is left, anything else its own. On a push that is the upper hero, on the way back the
    // lower one.
    const std::string& shuttle =
        opens ? comes->props().shuttle_on_push : comes->props().shuttle_on_pop;
    flights_.push_back({.lower = partner->first,
                        .upper = hero,
                        .shown = shuttle == "from" ? left : comes,
                        .lower_box = partner->second,
                        .upper_box = box});
    // Both are marked, whichever is shown, so whatever ends a flight has to release both.
    hero->SetFlying(true);
    partner->first->SetFlying(true);
  }
  BeginCard(lower, upper);
  // Above the pages that have come since.
  if (!IsGone() && parent()) parent()->Insert(*this, nullptr);
}

// A page comes out of the container whose touch has opened it, and goes back where it came from.
void Flights::BeginCard(Page& lower, Page& upper) {
  // Pages that are gone can't go back into their container, so their rows are cleared away here.
  std::erase_if(opened_, [](const auto& row) { return !row.first->attached(); });
  if (opens_) {
    // The touch is used up even if the answer comes too late, so one touch makes a card of one
    // page at most.
    RenderOpenContainer* const container = std::exchange(touched_, nullptr);
    const bool is_answer = TimePoint::Now() - touched_at_ < kLongestAnswer;
    if (container && is_answer) opened_.emplace_back(&upper, container);
  }
  // On the way back this finds the row from the opening. A page that no container has opened has
  // none, and gets no card.
  const auto row = std::ranges::find(opened_, &upper, [](const auto& row) { return row.first; });
  if (row == opened_.end()) return;
  RenderOpenContainer* const container = row->second;
  // Climbs from the container to the lower page. If it isn't in there, because another page lies
  // below now, there is no place to come from or go back to.
  const RenderObject* object = container;
  while (object && object != &lower) object = object->parent();
  if (!object || !container->attached()) return;
  Rect box = container->InWindow({0, 0, container->size().width, container->size().height});
  box.x -= static_cast<float>(lower.place().x);
  box.y -= static_cast<float>(lower.place().y);
  // Starts at the end that the change sets out from, so that the card is right even before the
  // first Move.
  card_ = Card{container, &upper, box, opens_ ? 0.0 : 1.0};
}

// With a card, its container sets the time, for both directions.
double Flights::Duration(double usual) const {
  return card_ ? card_->container->props().transition_duration_ms : usual;
}

// Ends single flights early, while the others go on: when one of the heroes has left the tree, or
// the shown one has lost its content.
void Flights::DropFlightsWithoutHero() {
  std::erase_if(flights_, [](const Flight& flight) {
    const bool both =
        flight.lower->attached() && flight.upper->attached() && flight.shown->first_child();
    if (!both) {
      flight.lower->SetFlying(false);
      flight.upper->SetFlying(false);
    }
    return !both;
  });
  MarkContentChanged();
}

void Flights::Move(double progress) {
  if (card_) card_->progress = progress;
  // Comes before the loop, which would otherwise ask scripts about heroes that are gone.
  DropFlightsWithoutHero();
  for (Flight& flight : flights_) {
    flight.box = BoxAt(flight, progress);
    const RenderHero* other = flight.shown == flight.lower ? flight.upper : flight.lower;
    // The shown hero's key goes first, and the other's is used if that is empty. With neither, the
    // box from BoxAt stays.
    const std::string& key = flight.shown->props().frame_event_key.empty()
                                 ? other->props().frame_event_key
                                 : flight.shown->props().frame_event_key;
    if (key.empty()) continue;
    // Begin is where the flight sets out, so on the way back it is the upper box. The progress is
    // not turned round with it; the last argument tells the direction.
    const Rect& begin = opens_ ? flight.lower_box : flight.upper_box;
    const Rect& end = opens_ ? flight.upper_box : flight.lower_box;
    const NativeRect wanted =
        vm::CallHandler(HandleHeroOnFrame, window().runtime(), Utf8(key), ToNative(begin),
                        ToNative(end), ToNative(flight.box), progress, uint8_t{!opens_});
    // One value that is infinite or not a number discards the whole answer, and the box from BoxAt
    // stays.
    if (std::isfinite(wanted.left) && std::isfinite(wanted.top) && std::isfinite(wanted.width) &&
        std::isfinite(wanted.height)) {
      flight.box = {static_cast<float>(wanted.left), static_cast<float>(wanted.top),
                    static_cast<float>(wanted.width), static_cast<float>(wanted.height)};
    }
  }
  MarkContentChanged();
}

void Flights::End() {
  // The rows of opened_ are kept, for the way back needs them.
  for (const Flight& flight : std::exchange(flights_, {})) {
    flight.lower->SetFlying(false);
    flight.upper->SetFlying(false);
  }
  card_.reset();
  MarkContentChanged();
}

// Going back is the same way back.
Rect Flights::BoxAt(const Flight& flight, double progress) const {
  const auto& [from, to] = std::pair(flight.lower_box, flight.upper_box);
  const std::string& type = flight.shown->props().rect_tween_type;
  if (IsEasing(type)) progress = EasingOf(type)->GetValue(progress);
  const auto between = [](double from, double to, double part) {
    return from + (to - from) * part;
  };
  const double width = between(from.width, to.width, progress);
  const double height = between(from.height, to.height, progress);
  double x = between(from.x, to.x, progress), y = between(from.y, to.y, progress);
  // The size still changes evenly, but the centre runs along a quarter of an ellipse, x ahead of
  // y. Halfway, x has gone 71 % of its way and y 29 %. At 0 and 1 the sine and cosine give exactly
  // the two boxes.
  if (type == "arc") {
    const double angle = std::numbers::pi * progress / 2;
    x = between(from.x + from.width / 2, to.x + to.width / 2, std::sin(angle)) - width / 2;
    y = between(from.y + from.height / 2, to.y + to.height / 2, 1 - std::cos(angle)) - height / 2;
  }
  return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(width),
          static_cast<float>(height)};
}

// ---- Painting -------------------------------------------------------------------------------

// The content covers the box and is cut there: a photo is cropped, never squeezed.
void Flights::AddInFront(ui::Ref<ui::SceneBuilder> scene) const {
  // The card goes first, so that heroes fly above it.
  if (card_) AddCard(scene);
  for (const Flight& flight : flights_) {
    const Size own = flight.shown->size();
    const Rect& box = flight.box;
    RenderObject* content = flight.shown->first_child();
    // An empty hero has no scale; the division below needs both sides above zero.
    if (!content || !(own.width > 0 && own.height > 0)) continue;
    // The larger ratio fills both sides: a hero of 100 x 100 in a box of 200 x 100 is doubled and
    // moved up by 50, and the clip cuts 50 off at the top and at the bottom.
    const double scale = std::max(box.width / own.width, box.height / own.height);
    TransformationMatrix matrix;
    matrix.Translate3d(box.x + (box.width - own.width * scale) / 2,
                       box.y + (box.height - own.height * scale) / 2, 0);
    matrix.Scale3d(scale, scale, 1);
    ui::SceneBuilder_pushClipRect(scene, ui::Make<ui::EngineLayer>(), EdgesOf(box), true);
    ui::SceneBuilder_pushTransformHandle(scene, ui::Make<ui::EngineLayer>(), matrix);
    Painter::AddLayer(scene, engine::Rect::Largest(), *content, content->place());
    ui::SceneBuilder_pop(scene);
    ui::SceneBuilder_pop(scene);
  }
}

// ---- Cards ----------------------------------------------------------------------------------

namespace {

void DrawCard(ui::Ref<ui::Canvas> canvas, const ui::RRect& card, float elevation, Color color) {
  // The shadow is drawn before the card, which then covers the part beneath it.
  if (elevation > 0) {
    constexpr uint32_t kShadow = 0x4D000000;  // black at 30 %
    const auto outline = ui::Make<ui::Path>();
    ui::Path_Create(outline);
    ui::Path_addRRect(outline, card);
    ui::Canvas_drawShadow(canvas, outline, kShadow, elevation, false);
  }
  ui::Canvas_drawRRect(canvas, card, {.color = color.argb()});
}

// Painting and the clip of the child both use this outline, so content can't stick out at the
// round corners.
ui::RRect ClosedCard(Size box, const OpenContainerProps& props) {
  return engine::RRect::FromRadius({0, 0, box.width, box.height}, props.closed_border_radius);
}

Color Mix(Color from, Color to, double part) {
  const auto mix = [part](uint8_t a, uint8_t b) {
    // The difference is an int and may be negative: from 255 to 0, a quarter of the way gives 191.
    return static_cast<uint8_t>(std::lround(a + (b - a) * part));
  };
  return Color::FromARGB(mix(from.alpha(), to.alpha()), mix(from.red(), to.red()),
                         mix(from.green(), to.green()), mix(from.blue(), to.blue()));
}

Color ColorAt(const OpenContainerProps& props, double progress) {
  if (!props.has_middle_color) return Mix(props.closed_color, props.open_color, progress);
  // Each half of the way is stretched to a whole one: 0.25 is midway between closed and middle
  // colour, and at 0.5 both halves give the middle one.
  return progress < 0.5 ? Mix(props.closed_color, props.middle_color, 2 * progress)
                        : Mix(props.middle_color, props.open_color, 2 * progress - 1);
}

}  // namespace

void RenderOpenContainer::Paint(Painter& painter) {
  painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size box) {
    DrawCard(canvas, ClosedCard(box, props_), props_.closed_elevation, props_.closed_color);
  });
}

bool RenderOpenContainer::HitTest(HitPath& path, Point point) const {
  // Joins the path only if the base class has hit something, and after it, which keeps the path
  // innermost first.
  if (!PlacedChildren::HitTest(path, point)) return false;
  path.Add(*this, point);
  return true;
}

void RenderOpenContainer::FindPlaces(std::vector<ChildPlace>& places) const {
  if (first_child()) places.push_back({.child = first_child(), .clip = ClosedCard(size(), props_)});
}

// Everything runs evenly from the closed card to the whole window. The old content and the page are
// both as wide as the card, and the one fades into the other.
void Flights::AddCard(ui::Ref<ui::SceneBuilder> scene) const {
  const auto& [container, page, closed, progress] = *card_;
  const OpenContainerProps& props = container->props();
  const auto between = [p = progress](float from, float to) {
    return static_cast<float>(from + (to - from) * p);
  };
  const float left = between(closed.x, 0), top = between(closed.y, 0);
  const float width = between(closed.width, size().width);
  const float height = between(closed.height, size().height);
  const ui::RRect card =
      engine::RRect::FromRadius({left, top, left + width, top + height},
                                between(props.closed_border_radius, props.open_border_radius));

  const auto draw = [&](ui::Ref<ui::Canvas> canvas, Size) {
    DrawCard(canvas, card, between(props.closed_elevation, props.open_elevation),
             ColorAt(props, card_->progress));
  };
  // The coloured card lies under both contents and shows through wherever they are faint.
  Painter::DrawOnce(scene, draw, size());

  ui::SceneBuilder_pushClipRRect(scene, ui::Make<ui::EngineLayer>(), card, true);
  const auto add = [&](RenderObject& content, float own_width, double opacity) {
    if (!(opacity > 0) || !(own_width > 0)) return;
    TransformationMatrix matrix;
    matrix.Translate3d(left, top, 0);
    // One factor for both directions, taken from the width: a page 400 wide in a card of 200 is
    // halved. What is then too high for the card is cut by its clip.
    matrix.Scale3d(width / own_width, width / own_width, 1);
    // The opacity is capped, because twice the progress passes 1 after half the way.
    ui::SceneBuilder_pushOpacity(scene, ui::Make<ui::EngineLayer>(),
                                 std::lround(std::min(opacity, 1.0) * 255), {0, 0});
    ui::SceneBuilder_pushTransformHandle(scene, ui::Make<ui::EngineLayer>(), matrix);
    Painter::AddLayer(scene, engine::Rect::Largest(), content, {0, 0});
    ui::SceneBuilder_pop(scene);
    ui::SceneBuilder_pop(scene);
  };
  // By way of the card's colour: the old content goes first.
  const double old_opacity = props.fade_through ? 1 - 3 * progress : 1;
  // With fade_through, both are at 0 when the progress is 1/3, and only the colour is seen; at 2/3
  // the page has reached one half. Otherwise the old content stays opaque and the page covers it
  // from the middle on.
  const double page_opacity = props.fade_through ? (3 * progress - 1) / 2 : 2 * progress;
  if (RenderObject* old = container->first_child()) add(*old, closed.width, old_opacity);
  add(*page, size().width, page_opacity);
  ui::SceneBuilder_pop(scene);
}

void DeclareOpenContainer(Slots& slots) {
  slots.On<Slot::kMountOpenContainerRenderObject,
           [](const OpenContainerProps& props, RenderObject* child) {
             return std::make_unique<RenderOpenContainer>(props, child);
           }>();
  slots.On<Slot::kUpdateOpenContainerConfig, &RenderOpenContainer::SetProps>();
}

void DeclareHero(Slots& slots) {
  slots.On<Slot::kMountHeroRenderObject,
           [](Peer, const HeroProps& props, OnPeer, RenderObject* child) {
             return std::make_unique<RenderHero>(props, child);
           }>();
  using Props = HeroProps;
  // A flight under way takes up a new rect_tween_type with its next Move, while the tag, the
  // gesture setting and the shuttles are read when one begins.
  slots.On<Slot::kUpdateHeroTag, &RenderHero::SetText<&Props::tag>>();
  slots.On<Slot::kUpdateHeroTransitionOnGesture, &RenderHero::SetTransitionOnGesture>();
  slots.On<Slot::kUpdateHeroRectTweenType, &RenderHero::SetText<&Props::rect_tween_type>>();
  slots.On<Slot::kUpdateHeroShuttleOnPush, &RenderHero::SetText<&Props::shuttle_on_push>>();
  slots.On<Slot::kUpdateHeroShuttleOnPop, &RenderHero::SetText<&Props::shuttle_on_pop>>();
}

}  // namespace framework
