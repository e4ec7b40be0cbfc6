/*
 * Runs an input field: it edits, lays out and paints the text, blinks the cursor, scrolls,
 * selects, and tells scripts what happened. Keys, composition and fingers change editing_ and
 * mostly end in Moved or Edited, which set flags and ask for a frame. Animate then brings the
 * cursor into sight, asks for another size if needed, and reports selection and lines. The cursor
 * is a child that exists only while the field has the focus. Setters from the renderer share this
 * path, but what a script moves doesn't make the page scroll to the cursor.
 */
#include "framework/text/field.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/input/focus.h"
#include "framework/render/painter.h"
#include "framework/render/rects.h"
#include "framework/scroll/scroll_view.h"
#include "framework/text/utf16.h"
#include "framework/window.h"
#include "tarnwell/base/utf8.h"

namespace framework {

namespace {

// Half of a blink: lit for this long, then dark for as long.
constexpr auto kBlinkTime = std::chrono::milliseconds(500);
// Time between two steps of a selection whose finger rests beyond an edge.
constexpr auto kSelectingStep = std::chrono::milliseconds(50);
constexpr float kCursorHeight = 1.4f;               // At most, in font sizes.
constexpr uint32_t kDeleted = 8, kNoCodePoint = 0;  // What scripts hear in place of a code point.

// GLFW's.
enum Key : int32_t {
  kEnter = 257,
  kBackspace = 259,
  kDelete = 261,
  // Counts on from kDelete, so the order matters: 262 here, up to 265 for kUp.
  kRight,
  kLeft,
  kDown,
  kUp,
  kHome = 268,
  kEnd,
  kKeypadEnter = 335,
};

// Scripts hear numbers of 750 to the width of the window.
uint32_t ToRpx(double points, const Window& window) {
  // 100 points in a window 375 wide are 200. A window without a width yet gives 0 and no division
  // by zero.
  const double width = window.metrics().size.width;
  return width > 0 ? static_cast<uint32_t>(std::lround(points * 750 / width)) : 0;
}

}  // namespace

// In a layer of the field's own: when it blinks nothing is painted.
class RenderCursor final : public RenderObject {
 public:
  explicit RenderCursor(Color color) : color_(color) {}

  // IsGone reads it, so a change needs MarkContentChanged and no new painting.
  bool is_lit = true;
  void SetColor(Color color) {
    color_ = color;
    MarkNeedsPaint();
  }
  // In the field; what has been scrolled out of its window isn't seen. Spaces at the end of a line
  // may go on beyond it, the cursor doesn't.
  void Move(Rect rect, const Rect& window) {
    // In a window from 5 to 105, a cursor 2 wide at 120 goes to 103. The left edge is applied last
    // and wins if there is no room at all.
    rect.x = std::max(window.x, std::min(rect.x, window.x + window.width - rect.width));
    // Taken before the top is moved, so a cut at the top shortens the cursor: from -10 with a
    // height of 24, in a window that begins at 0, 14 remain.
    const float bottom = std::min(rect.y + rect.height, window.y + window.height);
    rect.y = std::max(rect.y, window.y);
    rect.height = std::max(0.f, bottom - rect.y);
    SetPlace({rect.x, rect.y});
    if (SetSize({rect.width, rect.height})) MarkNeedsPaint();
  }

  void Layout(Size) override {}
  // Move leaves a height of 0 when the cursor's line is scrolled out of sight.
  bool IsGone() const override { return !is_lit || size().height <= 0; }
  bool HitTest(HitPath&, Point) const override { return false; }
  void Paint(Painter& painter) override {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size size) {
      ui::Canvas_drawRect(canvas, {0, 0, size.width, size.height}, {.color = color_.argb()});
    });
  }

 private:
  Color color_;
};

RenderInput::RenderInput(Peer peer, const InputProps& props, const ListOf<TextShadow>& shadows,
                         const InputHandlers& handlers)
    : FontFollower(window().fonts()),
      peer_(peer),
      props_(props),
      handlers_(handlers),
      text_(props_, shadows) {
  editing_.SetText(ToUtf16(props.value));
  scroll_.SetPulls(false, false);
  // There is no page yet to take the focus on, so this is only a wish, which Attached hands on.
  if (props.focus) focus_wish_ = window().focus().NewWish();
}

void RenderInput::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  // What text_ holds on the heap is reported along with the object's own references, as the
  // collector has to know of it.
  text_.Visit(visitor);
}

// ---- Boxes ----------------------------------------------------------------------------------

Rect RenderInput::Content() const {
  const EdgeInsets insets = EdgesOfElement();
  // Insets larger than the field leave an empty rect, never a negative one.
  return {insets.left, insets.top, std::max(0.f, size().width - insets.left - insets.right),
          std::max(0.f, size().height - insets.top - insets.bottom)};
}

// One line stands in the middle.
Point RenderInput::TextOrigin() const {
  const Rect content = Content();
  double y = content.y;
  // In a content 40 high, a line of 24 begins 8 lower. A line that is higher than the content
  // begins above it, by the same sum.
  if (!props_.is_multi_line) y += (content.height - text_.Lines().front().Height()) / 2;
  // Just one of the two counts: PlaceCursor keeps shift_ at 0 for several lines, and gives a
  // single line no length to scroll.
  return {content.x - shift_, y - scroll_.offset()};
}

Point RenderInput::InText(Point finger) const {
  // TextOrigin already holds the shift and the scrolling, so taking it away gives a place in the
  // paragraph itself.
  const Point own = FromWindow(finger), origin = TextOrigin();
  return {own.x - origin.x, own.y - origin.y};
}

Size RenderInput::Measure(Size min, Size max) {
  // The answer is kept without the least size, one for a bounded and one for an unbounded width.
  // AskForSize later compares these with what the text would need then.
  const Size content = text_.Measure(max.width);
  (std::isfinite(max.width) ? told_within_ : told_unbounded_) = {max.width, content};
  return {std::max(content.width, min.width), std::max(content.height, min.height)};
}

void RenderInput::Layout(Size size) {
  SetSize(size);
  const Rect content = Content();
  text_.SetWidth(content.width);
  // Only a new box brings the cursor into sight. A layout in the same box must not undo what a
  // finger has scrolled.
  if (std::exchange(laid_out_in_, content) != content) ShowCursor();
  PlaceCursor();
  // TellState is silent until there is a width, so a frame is needed after the first layout.
  StartAnimating();
}

// ---- Painting -------------------------------------------------------------------------------

void RenderInput::Paint(Painter& painter) {
  painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size) {
    const bool shows_placeholder = text_.ShowsPlaceholder();
    const ui::Ref<ui::Paragraph> shown =
        shows_placeholder ? text_.placeholder() : text_.paragraph();
    const Rect content = Content();
    const double height = ui::Paragraph_height(shown);
    // Only lines that don't fit are cut.
    const double beyond = height < content.height + 1 ? LettersBeyondLine() : 0;
    ui::Canvas_save(canvas);
    ui::Canvas_clipRect(canvas,
                        {content.x, content.y - beyond, content.x + content.width,
                         content.y + content.height + beyond},
                        kIntersect, true);
    Point origin = TextOrigin();
    if (shows_placeholder) {
      origin = {content.x, content.y};
      if (!props_.is_multi_line) origin.y += (content.height - height) / 2;
    } else if (has_focus_) {
      // Comes before the paragraph, so the letters stand on top of the selection.
      PaintSelection(canvas, shown.value(), editing_.selection(), props_.cursor_color, origin);
    }
    ui::Paragraph_paint(shown, canvas, origin);
    ui::Canvas_restore(canvas);
  });
  RenderObject::Paint(painter);
}

bool RenderInput::HitTest(HitPath& path, Point point) const {
  if (Contains(point)) path.Add(*this, point);
  return false;  // The element's shape decides, which may be round.
}

// The text moves as far as it has to, so that the cursor stays visible.
void RenderInput::ShowCursor() {
  if (text_.width() <= 0) return;
  // Sets the lengths first, since Limit below goes by them. The second call at the end puts the
  // cursor where the new offset has it.
  PlaceCursor();
  if (!has_focus_) return;
  const Rect content = Content(), cursor = text_.CursorRect();
  const auto follow = [](double scroll, double start, double length, double room) {
    // Moves as little as possible: with a room of 100 and a cursor 2 wide at 120, 0 becomes 22,
    // and with one at 10, 50 becomes 10. If the cursor is larger than the room, its start wins,
    // which also keeps the lower bound from passing the upper one.
    return std::clamp(scroll, std::min(start, start + length - room), std::max(0.0, start));
  };
  if (props_.is_multi_line) {
    // A glide still under way would carry the cursor out of sight again.
    scroll_.Stop();
    scroll_.MoveTo(
        scroll_.Limit(follow(scroll_.offset(), cursor.y, cursor.height, content.height)));
  } else {
    shift_ = follow(shift_, cursor.x, cursor.width, content.width);
  }
  // Having the focus implies that cursor_ is set. It is lit at once, so that one sees where it
  // went.
  cursor_->is_lit = true;
  PlaceCursor();
}

// Where it is in the text, which has moved or has another length now.
void RenderInput::PlaceCursor() {
  const Rect content = Content();
  const std::vector<Line> lines = text_.Lines();
  // A single line gets the length 0, so neither wheel nor finger can move it up or down.
  scroll_.SetLengths(props_.is_multi_line ? lines.back().Bottom() : 0, content.height);
  const Rect cursor = text_.CursorRect();
  // Without the spaces at its end, but the cursor may stand behind those.
  const double length =
      std::max<double>(lines.front().left + lines.front().width, cursor.x) + cursor.width;
  // Pulls the line back when it has become shorter: with letters up to 100, spaces up to a cursor
  // at 130, 2 wide, and a content of 120, the shift is at most 12.
  shift_ =
      props_.is_multi_line ? 0 : std::clamp(shift_, 0.0, std::max(0.0, length - content.width));
  // The limits above are needed without the focus too, the rest only with a cursor.
  if (!cursor_) return;
  const Point origin = TextOrigin();
  // Lines are often far higher than letters, which stand in their middle.
  const float height = std::min(cursor.height, kCursorHeight * props_.text.font_size);
  cursor_->Move({static_cast<float>(origin.x) + cursor.x,
                 static_cast<float>(origin.y) + cursor.y + (cursor.height - height) / 2,
                 cursor.width, height},
                content);
  cursor_->MarkContentChanged();
}

// ---- Coming, going, blinking ----------------------------------------------------------------

void RenderInput::FontsChanged() { Changed(Change::kSize); }

void RenderInput::Attached() {
  FollowFonts(window().fonts());
  // A wish from the constructor, or from SetFocus before the field was on a page; 0 means none.
  if (focus_wish_ != 0) window().focus().Await(*this);
}

void RenderInput::Detached() { window().focus().TakeFrom(*this); }

// The order matters: scrolling and selecting come first, then FollowKeys settles the view, so that
// TellState reports how things stand at the end. The result speaks only for a glide; blinking and
// selecting go by their own timers.
bool RenderInput::Animate(TimePoint now) {
  if (scroll_.IsMoving()) ScrollTo(scroll_.At(now), false);
  // The finger rests, but the text under it has moved since, so the same place may select more.
  if (next_step_.Rings()) SelectTo(finger_);
  FollowKeys();
  TellState();
  // If the cursor is sought, SeekCursor makes room itself after it has scrolled.
  if (has_focus_ && !is_sought_) window().focus().MakeRoom();  // It may have grown.
  if (has_focus_ && blinks_.Rings()) {  // Scripts that hear of the room may have taken it.
    cursor_->is_lit = !cursor_->is_lit;
    cursor_->MarkContentChanged();
    blinks_.Set(*this, kBlinkTime);
  }
  return scroll_.IsMoving();
}

void RenderInput::TellState() {
  const Span selection = editing_.selection();
  if (has_focus_ && selection != told_selection_) {
    // Noted before the handler runs, so the same selection isn't told twice if that leads back
    // here.
    told_selection_ = selection;
    Tell(handlers_.selection_change, static_cast<uint32_t>(selection.start),
         static_cast<uint32_t>(selection.end));
  }
  if (!props_.is_multi_line || text_.width() <= 0) return;
  const std::vector<Line> lines = text_.Lines();
  const double height = lines.back().Bottom();
  if (lines.size() == told_lines_ && height == told_height_) return;
  told_lines_ = lines.size();
  told_height_ = height;
  Tell(handlers_.line_change, static_cast<uint32_t>(std::lround(height)), ToRpx(height, window()),
       static_cast<uint32_t>(lines.size()));
}

// ---- Focus ----------------------------------------------------------------------------------

void RenderInput::GotFocus(double keyboard_height) {
  has_focus_ = true;
  focus_wish_ = 0;
  // The selection the field already had is no news. One that SetSelection makes below is, and is
  // told in the next frame.
  told_selection_ = editing_.selection();
  if (!cursor_) {
    cursor_ =
        &vm::ObjectOf<RenderCursor>(ToHeap(std::make_unique<RenderCursor>(props_.cursor_color)));
    Insert(*cursor_, nullptr);
  }
  SetSelection();
  // SetSelection moves the cursor as a script does, which doesn't seek it. This call does, so the
  // field comes into view with its new focus.
  Moved();
  Tell(handlers_.focus, Utf8(ToUtf8(editing_.text())),
       static_cast<uint32_t>(std::lround(keyboard_height)));
}

void RenderInput::LostFocus() {
  // Must come while the field still has the focus: the composed text is settled and told first,
  // and FollowKeys can only show the cursor as long as there is one.
  EndComposition();
  FollowKeys();  // What was typed last stays in sight.
  has_focus_ = false;
  taps_ = 0;
  // Comes after EndComposition, which may have set the timer anew.
  blinks_.Stop();
  if (cursor_) Remove(*std::exchange(cursor_, nullptr));
  shift_ = 0;  // A line that is too long shows how it begins.
  MarkNeedsPaint();
  Tell(handlers_.blur, Utf8(ToUtf8(editing_.text())), Utf8(), Utf8());
}

void RenderInput::TellKeyboardHeight(double height) const {
  // The same time is told with each height; it isn't measured.
  constexpr uint32_t kMilliseconds = 250;
  Tell(handlers_.keyboard_height_change, static_cast<uint32_t>(std::lround(height)), kMilliseconds);
}

void RenderInput::TellPadding(double padding) const {
  Tell(handlers_.page_bottom_padding_change, padding);
}

double RenderInput::CursorBottom() const {
  // The cursor's full line counts here, not the shorter bar that PlaceCursor draws. This also
  // needs no cursor_.
  const Rect cursor = text_.CursorRect();
  const Point origin = TextOrigin();
  const Rect rect =
      InWindow({static_cast<float>(origin.x) + cursor.x, static_cast<float>(origin.y) + cursor.y,
                cursor.width, cursor.height});
  return rect.y + rect.height;
}

// ---- Typing ---------------------------------------------------------------------------------

TextEditing::Limits RenderInput::limits() const {
  return {.max_length = props_.max_length, .multi_line = props_.is_multi_line};
}

void RenderInput::Type(std::u16string_view text, bool is_key) {
  // A tap after typing begins a new series and doesn't select a word.
  taps_ = 0;
  const Span composing = editing_.composing();
  // A copy, as the next line changes the text, and the comparison further down needs the old one.
  const std::u16string before = editing_.text();
  const std::u16string refused = editing_.Type(text, limits());
  if (!composing.IsEmpty()) {
    // What has replaced the composition, up to the cursor, which is less than was typed if the
    // limit cut it. From "a{ni}|", typing "你" tells "你".
    const std::u16string_view stays(editing_.text().data() + composing.start,
                                    editing_.cursor() - composing.start);
    Tell(handlers_.composition_end, Utf8(ToUtf8(stays)));
  }
  uint32_t code_point = kNoCodePoint;
  if (is_key && !text.empty()) {
    size_t next = 0;
    // Only the first character of the typed text is told, and only for a key. Everything else is
    // told as kNoCodePoint.
    code_point = tarnwell::base::TakeCharacter(text, next);
  }
  // If nothing fitted, or a composition is settled as it was, scripts hear of no input. Compose
  // has told them of that text already.
  editing_.text() == before ? Moved() : Edited(code_point);
  if (!refused.empty()) Tell(handlers_.refused, Utf8(ToUtf8(refused)), code_point);
}

void RenderInput::Compose(std::u16string_view text) {
  if (editing_.composing().IsEmpty()) {
    // An empty text with nothing composed would tell of an end that had no beginning.
    if (text.empty()) return;
    Tell(handlers_.composition_start, Utf8(ToUtf8(text)));
  }
  // No limits are passed here: composed text may run over max_length until Type settles it.
  editing_.Compose(text);
  Tell(handlers_.composition_update, Utf8(ToUtf8(text)));
  Edited(kNoCodePoint);
  // Empty text gives the composition up. Scripts hear its update and the input first, then the
  // end, with nothing left.
  if (text.empty()) Tell(handlers_.composition_end, Utf8());
}

// Whatever comes in between ends it. What is composed stays, as far as there is room for it.
void RenderInput::EndComposition() {
  const Span composing = editing_.composing();
  if (composing.IsEmpty()) return;
  // Typing the composed text over itself puts it under the limits and tells its end. It isn't a
  // key, so no code point is told.
  Type(editing_.text().substr(composing.start, composing.end - composing.start), false);
}

void RenderInput::Press(const ui::KeyData& key) {
  const bool selecting = key.modifiers & kShiftKey;
  const TextEditing::Step step =
      key.modifiers & kControlKey ? TextEditing::Step::kWord : TextEditing::Step::kGrapheme;
  EndComposition();
  const auto remove = [&](bool forward) {
    const size_t before = editing_.text().size();
    editing_.Delete(step, forward);
    // Backspace at the very beginning removes nothing, and then nothing is told.
    if (editing_.text().size() != before) Edited(kDeleted);
  };
  switch (key.key) {
    case kLeft:
    case kRight:
      // Move goes by the order of the text, not by sides: in text from right to left, the right
      // key goes back.
      editing_.Move(step, (key.key == kRight) != text_.IsRightToLeft(), selecting);
      return Moved();
    case kUp:
    case kDown:
      return Moved(text_.MoveToLine(key.key == kDown, selecting));
    case kHome:
    case kEnd:
      // By itself the key stays in the line; with Control it goes to an end of the whole text.
      if (step == TextEditing::Step::kGrapheme) {
        return Moved(text_.MoveInLine(key.key == kEnd, selecting));
      }
      editing_.MoveTo(key.key == kEnd ? editing_.text().size() : 0, selecting);
      return Moved();
    case kBackspace:
      return remove(false);
    case kDelete:
      return remove(true);
    case kEnter:
    case kKeypadEnter:
      if (props_.is_multi_line && props_.confirm_type == "return") return Type(u"\n", true);
      // Scripts hear of the confirmation before the blur that giving up the focus may bring.
      Tell(handlers_.confirm, Utf8(ToUtf8(editing_.text())));
      if (!props_.confirm_hold) window().focus().TakeFrom(*this);
      return;
    case 'A':
      if (!(key.modifiers & kControlKey)) return;
      return Select({0, editing_.text().size()});
    default:
      return;
  }
}

std::u16string RenderInput::SelectedText() const {
  // A password gives nothing, even while part of it is selected.
  return props_.password ? std::u16string() : editing_.SelectedText();
}

void RenderInput::Edited(uint32_t code_point) {
  Moved();
  // Only noted: FollowKeys asks for a size once a frame, however many keys came.
  is_edited_ = true;
  Tell(handlers_.input, Utf8(ToUtf8(editing_.text())), static_cast<uint32_t>(editing_.cursor()),
       code_point);
}

void RenderInput::Moved(const Stand& stand, bool by_script) {
  // At a wrap one offset has two places, at the end of a line and at the start of the next. The
  // stand says which, so it is replaced with each move.
  text_.stand = stand;
  is_moved_ = true;
  MarkNeedsPaint();
  StartAnimating();
  if (!has_focus_) return;
  // Starts the time anew, so the cursor doesn't go dark while one types.
  blinks_.Set(*this, kBlinkTime);
  // Only adds: a script's move doesn't cancel a search that a key has begun.
  is_sought_ |= !by_script;
}

void RenderInput::FollowKeys() {
  // The flags are cleared before the calls, so what is set anew during them waits for the next
  // time.
  if (std::exchange(is_moved_, false)) ShowCursor();
  if (std::exchange(is_edited_, false)) AskForSize();
}

// All at once. That may be more than there is room for: what one sees stays.
void RenderInput::Select(Span range) {
  // Shows the earlier moves first. The selection itself leaves is_moved_ unset, so the view
  // doesn't run to its end.
  FollowKeys();
  editing_.Select(range);
  text_.stand = {};
  PlaceCursor();
  MarkNeedsPaint();
  StartAnimating();
}

void RenderInput::SeekCursor() {
  FollowKeys();  // It may have got the focus in this frame.
  if (!std::exchange(is_sought_, false)) return;
  // More of the field would come under the finger that selects.
  RenderObject& whole = selects_ ? static_cast<RenderObject&>(*cursor_) : *this;
  // From the innermost scroll view outwards, as the field may stand in several.
  for (RenderObject* around = parent(); around; around = around->parent()) {
    if (auto* view = dynamic_cast<RenderScrollView*>(around)) view->Reveal(*cursor_, whole);
  }
  window().focus().MakeRoom();
}

// ---- Fingers --------------------------------------------------------------------------------

void RenderInput::Tapped(Point finger, int count) {
  if (props_.disable) return;
  // Taken before the focus and the end of a composition can change the text, so it is the place
  // that was seen when the finger came down.
  const Point touched = InText(finger);
  // Counted here, since Type and LostFocus begin anew: a second tap after a key makes 0 + 1 = 1
  // and only sets the cursor. Two select a word, more a paragraph.
  taps_ = count > 1 ? taps_ + 1 : 1;
  window().focus().Give(*this);
  EndComposition();
  const Place place = text_.PlaceAt(touched);
  if (taps_ > 1) {
    Select(taps_ == 2 ? text_.WordUnder(touched) : editing_.ParagraphAt(place.offset));
  } else {
    editing_.MoveTo(place.offset, false);
    Moved({place.is_at_wrap});
  }
  is_sought_ = false;  // It is where the finger is, which may come down there again.
}

// Sideways it selects, else it moves the lines, as long as there are more. A mouse has a wheel for
// that, and selects from line to line.
bool RenderInput::Selects(const Drag& drag) const {
  return has_focus_ && (drag.horizontal || (drag.is_mouse && props_.is_multi_line));
}

bool RenderInput::Wants(const Drag& drag) const {
  if (!drag.HasBegun()) return false;
  if (drag.horizontal || Selects(drag)) return has_focus_;
  // A drag that would not move the lines, because they are at their end or all fit, is left to
  // others.
  return scroll_.Limit(scroll_.offset() + drag.start.y - drag.place.y) != scroll_.offset();
}

void RenderInput::Move(const Drag& drag) {
  if (!selects_ && !scroll_.IsHeld()) {  // It goes on with what it begins with.
    selects_ = Selects(drag);
    if (selects_) {
      EndComposition();
      // The selection begins where the finger came down, not where the drag was recognized.
      editing_.MoveTo(text_.PlaceAt(InText(drag.start_in_window)).offset, false);
      Moved();
    } else {
      // The first kSlop points of the way are left out, so the text doesn't jump by them when the
      // drag begins.
      scroll_.Hold(drag.start.y +
                   std::clamp(drag.place.y - drag.start.y, -Drag::kSlop, Drag::kSlop));
    }
  }
  if (!selects_) return ScrollTo(scroll_.Under(drag.place.y), true);
  SelectTo(drag.place_in_window);
}

// While a finger rests beyond an edge, the text that it selects comes into sight, and more of it is
// under the finger.
void RenderInput::SelectTo(Point finger) {
  finger_ = finger;
  const Rect content = Content();
  // Half a font size: with 20, a finger beyond the edge is taken to be 10 points further out.
  const double own = FromWindow(finger).x, letter = props_.text.font_size / 2;
  Point touched = InText(finger);
  if (own < content.x) touched.x -= letter;  // However near the edge, the next one is meant.
  if (own > content.x + content.width) touched.x += letter;
  const Place place = text_.PlaceAt(touched);
  const size_t before = editing_.cursor();
  editing_.MoveTo(place.offset, true);
  // Ends the steps: no new one is set once the same finger finds the same offset, be it at the end
  // of the text or inside the field.
  if (editing_.cursor() == before) return;
  Moved({place.is_at_wrap});
  next_step_.Set(*this, kSelectingStep);
}

void RenderInput::End(const Drag& drag) {
  selects_ = false;
  next_step_.Stop();
  // Only a drag that moved the lines may glide on; one that selected ends here.
  if (!scroll_.IsHeld()) return;
  scroll_.LetGo();
  if (std::abs(drag.velocity.y) < kLeastGlide) return;
  // The sign turns, because a finger going up makes the offset grow.
  scroll_.GlideBy(std::clamp<double>(-drag.velocity.y, -kFastestGlide, kFastestGlide), kKeptSpeed);
  StartAnimating();
}

bool RenderInput::Wheel(Point way) {
  // Must come first, or a move still pending would bring the cursor back into sight in the next
  // frame and undo the wheel.
  FollowKeys();
  const double offset = scroll_.Limit(scroll_.offset() + way.y);
  // False says that nothing moved, as at either end.
  if (offset == scroll_.offset()) return false;
  scroll_.Stop();
  ScrollTo(offset, false);
  return true;
}

void RenderInput::ScrollTo(double offset, bool by_finger) {
  scroll_.MoveTo(offset, by_finger);
  // Only places the cursor and doesn't show it: whoever scrolls may leave it out of sight.
  PlaceCursor();
  MarkNeedsPaint();
}

// ---- From the renderer ----------------------------------------------------------------------

void RenderInput::Changed(Change change) {
  if (change == Change::kNothing) return;
  text_.PropsChanged();
  MarkNeedsPaint();
  // A new look is only painted. Another size can move the lines as well, so the cursor is followed
  // and the size checked.
  if (change != Change::kSize) return;
  ShowCursor();
  AskForSize();
}

// If an answer would be another one now. A pass may have asked for both.
void RenderInput::AskForSize() {
  const auto is_old = [this](const std::optional<ToldSize>& told) {
    return told && text_.Measure(told->width) != told->content;
  };
  if (!handlers_.mark_dirty || !(is_old(told_within_) || is_old(told_unbounded_))) return;
  // Forgotten before the call, so it is asked only once until Measure answers again. Had 100
  // points once given a height of 30 and would now give 60, this is reached.
  told_within_.reset();
  told_unbounded_.reset();
  vm::CallHandler(handlers_.mark_dirty, peer_);
}

void RenderInput::SetValue(Utf8 value) {
  // Read before SetText, as the new text leaves nothing of the composition to tell.
  const bool was_composing = !editing_.composing().IsEmpty();
  editing_.SetText(ToUtf16(value));
  if (was_composing) Tell(handlers_.composition_end, Utf8());
  props_.value = std::string(value);
  // No input is told, since the script made this change itself, and the page doesn't scroll to the
  // cursor.
  Moved({}, /*by_script=*/true);
  AskForSize();
  Tell(handlers_.set_value_completed, value);
}

void RenderInput::SetFocus(bool focus) {
  props_.focus = focus;
  // A later call overrides an older wish, even if this one comes to nothing because the field is
  // disabled.
  focus_wish_ = 0;
  if (!focus) return window().focus().TakeFrom(*this);
  if (props_.disable) return;
  focus_wish_ = window().focus().NewWish();
  // Off the page the wish is kept, and Attached hands it on.
  if (!attached()) return;
  window().focus().Await(*this);
  window().focus().FollowPages();
}

void RenderInput::SetDisabled(bool disable) {
  props_.disable = disable;
  // Enabling the field again doesn't bring the focus back.
  if (disable) window().focus().TakeFrom(*this);
}

// The selection wins if both of its ends are set.
void RenderInput::SetSelection() {
  // Without the focus the values just wait in props_; GotFocus comes here again and applies them.
  if (!has_focus_) return;
  if (HasSetSelection()) {
    editing_.Select(
        {static_cast<size_t>(props_.selection_start), static_cast<size_t>(props_.selection_end)});
  } else if (props_.cursor >= 0) {
    // Below 0 means not set. The check also keeps the cast from making a huge offset of a negative
    // number.
    editing_.MoveTo(static_cast<size_t>(props_.cursor), false);
  }
  Moved({}, /*by_script=*/true);
}

void RenderInput::SetCursorColor(Color color) {
  props_.cursor_color = color;
  if (cursor_) cursor_->SetColor(color);
  // The selection is painted with this color too, so the field needs painting and not just the
  // cursor.
  Changed(Change::kLook);
}

void RenderInput::SetPlaceholderStyle(FontWeight weight, Color color, double size) {
  props_.placeholder_font_weight = weight;
  props_.placeholder_color = color;
  props_.placeholder_font_size = static_cast<float>(size);
  // The placeholder may be what gives the field its size.
  Changed(Change::kSize);
}

void RenderInput::SetShadows(ListOf<TextShadow> shadows) {
  text_.SetShadows(std::move(shadows));
  // Shadows take no room, so nothing is measured again.
  Changed(Change::kLook);
}

}  // namespace framework
