#include "framework/text/field.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "framework/handle_scope.h"
#include "framework/input/focus.h"
#include "framework/render/layout_node.h"
#include "framework/render/painter.h"
#include "framework/text/utf16.h"
#include "framework/window.h"
#include "tarnwell/base/utf8.h"

namespace framework {

namespace {

constexpr double kCursorWidth = 2;
constexpr double kDragSlop = 4;  // A finger that taps moves a little, too.
constexpr auto kBlinkTime = std::chrono::milliseconds(500);
constexpr uint32_t kDeleted = 8, kNoCodePoint = 0;  // What scripts hear in place of a code point.
constexpr int kIntersect = 1;                       // Of clips.
constexpr size_t kRectNumbers = 5;                  // Edges and direction.

// GLFW's.
enum Key : int32_t {
  kEnter = 257,
  kBackspace = 259,
  kDelete = 261,
  kRight,
  kLeft,
  kDown,
  kUp,
  kHome = 268,
  kEnd,
  kKeypadEnter = 335,
};
enum Modifier : int32_t { kShift = 1, kControl = 2 };

// Scripts hear numbers of 750 to the width of the window.
uint32_t ToRpx(double points, const Window& window) {
  const double width = window.metrics().size.width;
  return width > 0 ? static_cast<uint32_t>(std::lround(points * 750 / width)) : 0;
}

}  // namespace

// In a layer of the field's own: when it blinks nothing is painted.
class RenderCursor final : public RenderObject {
 public:
  explicit RenderCursor(Color color) : color_(color) {}

  bool is_lit = true;
  void SetColor(Color color) {
    color_ = color;
    MarkNeedsPaint();
  }
  // In the field; what has been scrolled out of its window isn't seen. Spaces at the end of a line
  // may go on beyond it, the cursor doesn't.
  void Move(Rect rect, const Rect& window) {
    rect.x = std::max(window.x, std::min(rect.x, window.x + window.width - rect.width));
    const float bottom = std::min(rect.y + rect.height, window.y + window.height);
    rect.y = std::max(rect.y, window.y);
    rect.height = std::max(0.f, bottom - rect.y);
    SetPlace({rect.x, rect.y});
    if (SetSize({rect.width, rect.height})) MarkNeedsPaint();
  }

  void Layout(Size) override {}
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
    : peer_(peer), props_(props), shadows_(shadows), handlers_(handlers), editing_(*this) {
  editing_.SetText(ToUtf16(props.value));
  scroll_.SetPulls(false, false);
  if (props.focus) focus_wish_ = window().focus().NewWish();
}

void RenderInput::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  for (const TextShadow* shadow : shadows_) visitor.Visit(shadow);
  visitor.Visit(paragraph_);
  visitor.Visit(placeholder_);
}

// ---- The paragraph --------------------------------------------------------------------------

std::u16string RenderInput::ShownText() const {
  std::u16string shown = editing_.text();
  for (char16_t& unit : shown) {
    if (props_.password) {
      unit = unit >= 0xDC00 && unit < 0xE000 ? u'\u200D' : u'•';
    } else if (!props_.is_multi_line && (unit == u'\n' || unit == u'\r')) {
      unit = u' ';
    }
  }
  return shown;
}

vm::Value RenderInput::MakeParagraph(std::u16string_view text, bool is_placeholder) const {
  TextStyle style = props_.text;
  style.background = {};  // The box paints it.
  ListOf<TextShadow> shadows = shadows_;
  if (is_placeholder) {
    style.color = props_.placeholder_color;
    if (props_.placeholder_font_size >= 0) style.font_size = props_.placeholder_font_size;
    style.font_weight = props_.placeholder_font_weight.value_or(style.font_weight);
    shadows.clear();
  }
  const auto builder = ui::Make<ui::ParagraphBuilder>();
  const ui::TextStyle shown = ToUiStyle(style, shadows);
  ui::ParagraphBuilder_Create(
      builder,
      {.align = static_cast<engine::TextAlign>(std::min<uint8_t>(props_.text_align.value_or(4), 5)),
       .soft_wrap = props_.is_multi_line,
       .text = shown});
  ui::ParagraphBuilder_pushStyle(builder, shown);
  const Span composing = is_placeholder ? Span() : editing_.composing();
  const auto add = [&](size_t start, size_t end) {
    if (start < end) ui::ParagraphBuilder_addText(builder, ToUtf8(text.substr(start, end - start)));
  };
  if (composing.IsEmpty()) {
    add(0, text.size());
  } else {
    add(0, composing.start);
    ui::TextStyle underlined = shown;
    underlined.decoration |= 1;
    underlined.decoration_color = style.color.argb();
    ui::ParagraphBuilder_pushStyle(builder, underlined);
    add(composing.start, composing.end);
    ui::ParagraphBuilder_pop(builder);
    add(composing.end, text.size());
  }
  const auto result = ui::Make<ui::Paragraph>();
  ui::ParagraphBuilder_build(builder, result);
  return result.value();
}

// Of the text as it is now. Without any, an invisible character gives the cursor its line.
void RenderInput::Prepare() const {
  const HandleScope scope;
  std::u16string shown = ShownText();
  if (shown.empty()) shown.push_back(u'\u200B');
  if (paragraph_.IsNull() || shown != built_text_) {
    paragraph_ = MakeParagraph(shown, false);
    built_text_ = std::move(shown);
    built_width_ = -1;
  }
  if (built_width_ == width_) return;
  // A line of one field moves sideways when it is too long.
  ui::Paragraph_layout(
      paragraph(), props_.is_multi_line
                       ? width_
                       : std::max(width_, std::ceil(ui::Paragraph_maxIntrinsicWidth(paragraph()))));
  built_width_ = width_;
}

Span RenderInput::Boundary(const ui::Numbers& numbers) const {
  if (numbers.size() < 2) return {};
  const auto place = [this](double number) {
    return std::min(static_cast<size_t>(number), editing_.text().size());
  };
  return {place(numbers[0]), place(numbers[1])};
}

Span RenderInput::GraphemeAt(size_t offset) const {
  Prepare();
  const HandleScope scope;
  return Boundary(ui::Paragraph_getGraphemeBoundary(paragraph(), static_cast<int64_t>(offset)));
}

Span RenderInput::WordAt(size_t offset) const {
  // Words of a password can't be told apart.
  if (props_.password) return {0, editing_.text().size()};
  Prepare();
  const HandleScope scope;
  return Boundary(ui::Paragraph_getWordBoundary(paragraph(), static_cast<int64_t>(offset)));
}

std::vector<RenderInput::Line> RenderInput::Lines() const {
  Prepare();
  const HandleScope scope;
  const ui::Numbers numbers = ui::Paragraph_computeLineMetrics(paragraph());
  constexpr size_t kLineNumbers = 8;
  std::vector<Line> lines;
  for (size_t i = 0; i + kLineNumbers <= numbers.size(); i += kLineNumbers) {
    const double* n = &numbers[i];
    lines.push_back({static_cast<size_t>(n[0]), static_cast<size_t>(n[1]), n[2] != 0, n[3], n[4],
                     n[5], n[6], n[7]});
  }
  if (lines.empty()) lines.push_back({});
  return lines;
}

RenderInput::Line RenderInput::CursorLine() const {
  const std::vector<Line> lines = Lines();
  const size_t cursor = editing_.cursor();
  auto line = std::ranges::upper_bound(lines, cursor, {}, &Line::start);
  if (line != lines.begin()) --line;
  if (is_at_wrap_ && line != lines.begin() && line->start == cursor) --line;
  return *line;
}

// Of the grapheme before it in its line, else of the one behind it.
RenderInput::Beside RenderInput::BesideCursor(const Line& line) const {
  const size_t cursor = editing_.cursor();
  const bool is_behind = cursor > line.start;
  if (!is_behind && (cursor >= editing_.text().size() || cursor >= line.end)) return {line.left};
  const Span grapheme = GraphemeAt(is_behind ? cursor - 1 : cursor);
  const HandleScope scope;
  const ui::Numbers rect = ui::Paragraph_getRectsForRange(
      paragraph(), static_cast<int64_t>(grapheme.start), static_cast<int64_t>(grapheme.end), 0);
  if (rect.size() < kRectNumbers) return {line.left};
  const bool is_right_to_left = rect[4] == static_cast<double>(engine::TextDirection::kRightToLeft);
  return {is_behind != is_right_to_left ? rect[2] : rect[0], is_right_to_left};
}

Rect RenderInput::CursorRect() const {
  const Line line = CursorLine();
  return {static_cast<float>(BesideCursor(line).x), static_cast<float>(line.Top()), kCursorWidth,
          static_cast<float>(line.Height())};
}

RenderInput::Place RenderInput::PlaceAt(Point point) const {
  Prepare();
  const HandleScope scope;
  const ui::Numbers position = ui::Paragraph_getPositionForOffset(paragraph(), point);
  if (position.size() < 2) return {0};
  return {std::min(static_cast<size_t>(position[0]), editing_.text().size()), position[1] != 0};
}

RenderInput::Place RenderInput::PlaceUnder(Point finger) const {
  const Point own = FromWindow(finger), origin = TextOrigin();
  return PlaceAt({own.x - origin.x, own.y - origin.y});
}

// ---- Boxes ----------------------------------------------------------------------------------

EdgeInsets RenderInput::Insets() const {
  for (const RenderObject* object = parent(); object; object = object->parent()) {
    if (const auto* node = dynamic_cast<const RenderLayoutNode*>(object)) {
      return node->layout().insets;
    }
  }
  return {};
}

Rect RenderInput::Content() const {
  const EdgeInsets insets = Insets();
  return {insets.left, insets.top, std::max(0.f, size().width - insets.left - insets.right),
          std::max(0.f, size().height - insets.top - insets.bottom)};
}

// One line stands in the middle.
Point RenderInput::TextOrigin() const {
  const Rect content = Content();
  double y = content.y;
  if (!props_.is_multi_line) y += (content.height - Lines().front().Height()) / 2;
  return {content.x - shift_, y - scroll_.offset()};
}

Size RenderInput::Measure(Size min, Size max) {
  const double old_width = width_;
  width_ = std::isfinite(max.width) ? max.width : std::numeric_limits<float>::infinity();
  Prepare();
  Size size{max.width, 0};
  {
    const HandleScope scope;
    if (!std::isfinite(max.width)) {
      double widest = ui::Paragraph_longestLine(paragraph()) + kCursorWidth;
      if (!props_.placeholder.empty()) {
        const auto placeholder =
            ui::Ref<ui::Paragraph>(MakeParagraph(ToUtf16(props_.placeholder), true));
        ui::Paragraph_layout(placeholder, std::numeric_limits<float>::infinity());
        widest = std::max(widest, ui::Paragraph_longestLine(placeholder));
      }
      size.width = static_cast<float>(std::ceil(widest));
    }
    const double line = Lines().front().Height();
    const double height = !props_.is_multi_line ? line
                          : props_.auto_height  ? ui::Paragraph_height(paragraph())
                                                : 2 * line;
    constexpr double kRounding = 0.01;  // What adding up a line's parts leaves over.
    size.height = static_cast<float>(std::ceil(height - kRounding));
  }
  width_ = old_width;
  size = {std::max(size.width, min.width), std::max(size.height, min.height)};
  // A pass asks what the size would be, then gives one.
  if (min != max) {
    last_min_ = min;
    last_max_ = max;
    measured_ = size;
  }
  return size;
}

void RenderInput::Layout(Size size) {
  SetSize(size);
  const Rect content = Content();
  if (std::exchange(width_, content.width) != content.width) placeholder_ = {};
  if (std::exchange(laid_out_in_, content) != content) ShowCursor();
  PlaceCursor();
  StartAnimating();
}

// ---- Painting -------------------------------------------------------------------------------

void RenderInput::Paint(Painter& painter) {
  painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size) {
    const Rect content = Content();
    const Point origin = TextOrigin();
    const bool shows_placeholder = editing_.text().empty() && !props_.placeholder.empty();
    if (shows_placeholder && placeholder_.IsNull()) {
      placeholder_ = MakeParagraph(ToUtf16(props_.placeholder), true);
      ui::Paragraph_layout(placeholder(), content.width);
    }
    Prepare();
    // Letters may be higher than their line: only lines that don't fit are cut.
    const bool fits =
        ui::Paragraph_height(shows_placeholder ? placeholder() : paragraph()) < content.height + 1;
    const double beyond = fits ? props_.text.font_size / 2 : 0;
    ui::Canvas_save(canvas);
    ui::Canvas_clipRect(canvas,
                        {content.x, content.y - beyond, content.x + content.width,
                         content.y + content.height + beyond},
                        kIntersect, true);
    if (shows_placeholder) {
      double y = content.y;
      if (!props_.is_multi_line) y += (content.height - ui::Paragraph_height(placeholder())) / 2;
      ui::Paragraph_paint(placeholder(), canvas, {content.x, y});
    } else {
      PaintSelection(canvas, origin);
      ui::Paragraph_paint(paragraph(), canvas, origin);
    }
    ui::Canvas_restore(canvas);
  });
  RenderObject::Paint(painter);
}

void RenderInput::PaintSelection(ui::Ref<ui::Canvas> canvas, Point origin) const {
  const Span selection = editing_.selection();
  if (!has_focus_ || selection.IsEmpty()) return;
  const Color color = props_.cursor_color;
  const ui::Paint paint{.color = Color::FromARGB(static_cast<uint8_t>(color.alpha() * 0.3),
                                                 color.red(), color.green(), color.blue())
                                     .argb()};
  const ui::Numbers rects = ui::Paragraph_getRectsForRange(
      paragraph(), static_cast<int64_t>(selection.start), static_cast<int64_t>(selection.end), 1);
  for (size_t i = 0; i + kRectNumbers <= rects.size(); i += kRectNumbers) {
    ui::Canvas_drawRect(canvas,
                        {origin.x + rects[i], origin.y + rects[i + 1], origin.x + rects[i + 2],
                         origin.y + rects[i + 3]},
                        paint);
  }
}

bool RenderInput::HitTest(HitPath& path, Point point) const {
  if (!Contains(point)) return false;
  path.Add(*this, point);
  return true;
}

// The text moves as far as it has to, so that the cursor stays visible.
void RenderInput::ShowCursor() {
  if (width_ <= 0) return;
  PlaceCursor();
  if (!has_focus_) return;
  const Rect content = Content(), cursor = CursorRect();
  const auto follow = [](double scroll, double start, double length, double room) {
    return std::clamp(scroll, std::min(start, start + length - room), std::max(0.0, start));
  };
  if (props_.is_multi_line) {
    scroll_.Stop();
    scroll_.MoveTo(
        scroll_.Limit(follow(scroll_.offset(), cursor.y, cursor.height, content.height)));
  } else {
    shift_ = follow(shift_, cursor.x, cursor.width, content.width);
  }
  cursor_->is_lit = true;
  PlaceCursor();
}

// Where it is in the text, which has moved or has another length now.
void RenderInput::PlaceCursor() {
  const Rect content = Content();
  const std::vector<Line> lines = Lines();
  scroll_.SetLengths(props_.is_multi_line ? lines.back().Bottom() : 0, content.height);
  const Rect cursor = CursorRect();
  // Without the spaces at its end, but the cursor may stand behind those.
  const double length =
      std::max<double>(lines.front().left + lines.front().width, cursor.x) + kCursorWidth;
  shift_ =
      props_.is_multi_line ? 0 : std::clamp(shift_, 0.0, std::max(0.0, length - content.width));
  if (!cursor_) return;
  const Point origin = TextOrigin();
  cursor_->Move({static_cast<float>(origin.x) + cursor.x, static_cast<float>(origin.y) + cursor.y,
                 cursor.width, cursor.height},
                content);
  cursor_->MarkContentChanged();
}

// ---- Coming, going, blinking ----------------------------------------------------------------

void RenderInput::Attached() {
  if (focus_wish_ != 0) window().focus().Await(*this);
}

void RenderInput::Detached() { window().focus().TakeFrom(*this); }

bool RenderInput::Animate(TimePoint now) {
  if (scroll_.IsMoving()) ScrollTo(scroll_.At(now), false);
  TellState();
  if (has_focus_) {
    window().focus().MakeRoom();  // It may have grown.
    const TimePoint real_now = TimePoint::Now();
    if (real_now >= next_blink_) {
      cursor_->is_lit = !cursor_->is_lit;
      cursor_->MarkContentChanged();
      next_blink_ = real_now + kBlinkTime;
    }
    WaitToBlink();
  }
  return scroll_.IsMoving();
}

// Each key puts the blinking off, but one frame that comes too early is enough.
void RenderInput::WaitToBlink() {
  const TimePoint now = TimePoint::Now();
  if (!has_focus_ || wakes_at_ > now) return;
  wakes_at_ = next_blink_;
  AnimateAfter(next_blink_ - now);
}

void RenderInput::TellState() {
  const Span selection = editing_.selection();
  if (has_focus_ && selection != told_selection_) {
    told_selection_ = selection;
    Tell(handlers_.selection_change, static_cast<uint32_t>(selection.start),
         static_cast<uint32_t>(selection.end));
  }
  if (!props_.is_multi_line || width_ <= 0) return;
  const std::vector<Line> lines = Lines();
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
  told_selection_ = editing_.selection();
  if (!cursor_) {
    cursor_ =
        &vm::ObjectOf<RenderCursor>(ToHeap(std::make_unique<RenderCursor>(props_.cursor_color)));
    Insert(*cursor_, nullptr);
  }
  SetSelection();
  Moved();
  Tell(handlers_.focus, Utf8(ToUtf8(editing_.text())),
       static_cast<uint32_t>(std::lround(keyboard_height)));
}

void RenderInput::LostFocus() {
  EndComposition();
  has_focus_ = false;
  if (cursor_) Remove(*std::exchange(cursor_, nullptr));
  MarkNeedsPaint();
  Tell(handlers_.blur, Utf8(ToUtf8(editing_.text())), Utf8(), Utf8());
}

void RenderInput::TellKeyboardHeight(double height) const {
  constexpr uint32_t kMilliseconds = 250;
  Tell(handlers_.keyboard_height_change, static_cast<uint32_t>(std::lround(height)), kMilliseconds);
}

void RenderInput::TellPadding(double padding) const {
  Tell(handlers_.page_bottom_padding_change, padding);
}

double RenderInput::CursorBottom() const {
  const Rect cursor = CursorRect();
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
  const Span composing = editing_.composing();
  const std::u16string before = editing_.text();
  editing_.Type(text, limits());
  if (!composing.IsEmpty()) {
    paragraph_ = {};  // Nothing is underlined any more.
    const std::u16string_view stays(editing_.text().data() + composing.start,
                                    editing_.cursor() - composing.start);
    Tell(handlers_.composition_end, Utf8(ToUtf8(stays)));
  }
  if (editing_.text() == before) return Moved();
  uint32_t code_point = kNoCodePoint;
  if (is_key && !text.empty()) {
    size_t next = 0;
    code_point = tarnwell::base::TakeCharacter(text, next);
  }
  Edited(code_point);
}

void RenderInput::Compose(std::u16string_view text) {
  if (editing_.composing().IsEmpty()) {
    if (text.empty()) return;
    Tell(handlers_.composition_start, Utf8(ToUtf8(text)));
  }
  editing_.Compose(text);
  paragraph_ = {};  // Another part is underlined.
  Tell(handlers_.composition_update, Utf8(ToUtf8(text)));
  Edited(kNoCodePoint);
  if (text.empty()) Tell(handlers_.composition_end, Utf8());
}

// Whatever comes in between ends it. What is composed stays, as far as there is room for it.
void RenderInput::EndComposition() {
  const Span composing = editing_.composing();
  if (composing.IsEmpty()) return;
  Type(editing_.text().substr(composing.start, composing.end - composing.start), false);
}

void RenderInput::Press(const ui::KeyData& key) {
  const bool selecting = key.modifiers & kShift;
  const TextEditing::Step step =
      key.modifiers & kControl ? TextEditing::Step::kWord : TextEditing::Step::kGrapheme;
  EndComposition();
  const auto remove = [&](bool forward) {
    const size_t before = editing_.text().size();
    editing_.Delete(step, forward);
    if (editing_.text().size() != before) Edited(kDeleted);
  };
  switch (key.key) {
    case kLeft:
    case kRight:
      editing_.Move(step, (key.key == kRight) != BesideCursor(CursorLine()).is_right_to_left,
                    selecting);
      return Moved();
    case kUp:
    case kDown:
      return MoveToLine(key.key == kDown, selecting);
    case kHome:
    case kEnd:
      return MoveInLine(key.key == kEnd, selecting, step == TextEditing::Step::kWord);
    case kBackspace:
      return remove(false);
    case kDelete:
      return remove(true);
    case kEnter:
    case kKeypadEnter:
      if (props_.is_multi_line && props_.confirm_type == "return") return Type(u"\n", true);
      Tell(handlers_.confirm, Utf8(ToUtf8(editing_.text())));
      if (!props_.confirm_hold) window().focus().TakeFrom(*this);
      return;
    case 'A':
      if (!(key.modifiers & kControl)) return;
      editing_.MoveTo(0, false);
      editing_.MoveTo(editing_.text().size(), true);
      return Moved();
    default:
      return;
  }
}

// Keeps its horizontal place over several lines.
void RenderInput::MoveToLine(bool down, bool selecting) {
  const Rect cursor = CursorRect();
  const double x = wanted_x_.value_or(cursor.x);
  const double y = down ? cursor.y + cursor.height + 1 : cursor.y - 1;
  Place place{0};
  if (y > Lines().back().Bottom()) {
    place = {editing_.text().size()};
  } else if (y >= 0) {
    place = PlaceAt({x, y});
  }
  editing_.MoveTo(place.offset, selecting);
  Moved(place.is_at_wrap, x);
}

void RenderInput::MoveInLine(bool to_end, bool selecting, bool of_text) {
  const Line line = CursorLine();
  size_t place = to_end ? line.end : line.start;
  // A line feed belongs to the line that it ends.
  if (to_end && line.is_hard_break && place > line.start && place <= editing_.text().size() &&
      editing_.text()[place - 1] == u'\n') {
    --place;
  }
  if (of_text) place = to_end ? editing_.text().size() : 0;
  editing_.MoveTo(place, selecting);
  Moved(/*is_at_wrap=*/to_end && !of_text && !line.is_hard_break);
}

std::u16string RenderInput::SelectedText() const {
  const Span selection = editing_.selection();
  if (props_.password) return {};
  return editing_.text().substr(selection.start, selection.end - selection.start);
}

void RenderInput::Edited(uint32_t code_point) {
  Moved();
  AskForSize();
  Tell(handlers_.input, Utf8(ToUtf8(editing_.text())), static_cast<uint32_t>(editing_.cursor()),
       code_point);
}

void RenderInput::Moved(bool is_at_wrap, std::optional<double> wanted_x) {
  is_at_wrap_ = is_at_wrap;
  wanted_x_ = wanted_x;
  ShowCursor();
  MarkNeedsPaint();
  next_blink_ = TimePoint::Now() + kBlinkTime;
  WaitToBlink();
  StartAnimating();
  if (has_focus_) window().focus().MakeRoom();
}

// ---- Fingers --------------------------------------------------------------------------------

void RenderInput::Tapped(Point finger, int count) {
  if (props_.disable) return;
  const Place touched = PlaceUnder(finger);
  const bool selects_word = count == 2 && has_focus_;  // else the first one was for another field
  const double shift = shift_, offset = scroll_.offset();
  window().focus().Give(*this);
  EndComposition();
  // Where the cursor has been so far doesn't move the text.
  shift_ = shift;
  scroll_.MoveTo(offset);
  editing_.MoveTo(touched.offset, false);
  if (selects_word) {
    const Span word = WordAt(touched.offset);
    editing_.MoveTo(word.start, false);
    editing_.MoveTo(word.end, true);
  }
  Moved(touched.is_at_wrap && !selects_word);
}

// Sideways it selects, else it moves the lines, as long as there are more.
bool RenderInput::Wants(const Drag& drag) const {
  const Point way{drag.start.x - drag.place.x, drag.start.y - drag.place.y};
  if (std::max(std::abs(way.x), std::abs(way.y)) < kDragSlop) return false;
  return drag.horizontal ? has_focus_ : scroll_.Limit(scroll_.offset() + way.y) != scroll_.offset();
}

void RenderInput::Move(const Drag& drag) {
  if (!selects_ && !scroll_.IsHeld()) {  // It goes on with what it begins with.
    selects_ = drag.horizontal;
    if (selects_) {
      EndComposition();
      editing_.MoveTo(PlaceUnder(drag.start_in_window).offset, false);
    } else {
      scroll_.Hold(drag.start.y + std::clamp(drag.place.y - drag.start.y, -kDragSlop, kDragSlop));
    }
  }
  if (!selects_) return ScrollTo(scroll_.Under(drag.place.y), true);
  const Place place = PlaceUnder(drag.place_in_window);
  editing_.MoveTo(place.offset, true);
  Moved(place.is_at_wrap);
}

void RenderInput::End(const Drag& drag) {
  selects_ = false;
  if (!scroll_.IsHeld()) return;
  scroll_.LetGo();
  if (std::abs(drag.velocity.y) < kLeastGlide) return;
  scroll_.GlideBy(std::clamp<double>(-drag.velocity.y, -kFastestGlide, kFastestGlide), kKeptSpeed);
  StartAnimating();
}

bool RenderInput::Wheel(Point way) {
  const double offset = scroll_.Limit(scroll_.offset() + way.y);
  if (offset == scroll_.offset()) return false;
  scroll_.Stop();
  ScrollTo(offset, false);
  return true;
}

void RenderInput::ScrollTo(double offset, bool by_finger) {
  scroll_.MoveTo(offset, by_finger);
  PlaceCursor();
  MarkNeedsPaint();
}

// ---- From the renderer ----------------------------------------------------------------------

void RenderInput::Changed(Change change) {
  if (change == Change::kNothing) return;
  placeholder_ = {};
  MarkNeedsPaint();
  if (change != Change::kSize) return;
  ShowCursor();
  AskForSize();
}

// If it would be another one now.
void RenderInput::AskForSize() {
  if (!handlers_.mark_dirty || measured_ == Size()) return;
  const Size before = measured_;
  if (Measure(last_min_, last_max_) != before) vm::CallHandler(handlers_.mark_dirty, peer_);
}

void RenderInput::SetValue(Utf8 value) {
  const bool was_composing = !editing_.composing().IsEmpty();
  editing_.SetText(ToUtf16(value));
  if (was_composing) {
    paragraph_ = {};
    Tell(handlers_.composition_end, Utf8());
  }
  props_.value = std::string(value);
  Moved();
  AskForSize();
  Tell(handlers_.set_value_completed, value);
}

void RenderInput::SetFocus(bool focus) {
  props_.focus = focus;
  focus_wish_ = 0;
  if (!focus) return window().focus().TakeFrom(*this);
  if (props_.disable) return;
  focus_wish_ = window().focus().NewWish();
  if (!attached()) return;
  window().focus().Await(*this);
  window().focus().FollowPages();
}

void RenderInput::SetDisabled(bool disable) {
  props_.disable = disable;
  if (disable) window().focus().TakeFrom(*this);
}

// The selection wins if both of its ends are set.
void RenderInput::SetSelection() {
  if (!has_focus_) return;
  if (props_.selection_start >= 0 && props_.selection_end >= 0) {
    editing_.MoveTo(static_cast<size_t>(props_.selection_start), false);
    editing_.MoveTo(static_cast<size_t>(props_.selection_end), true);
  } else if (props_.cursor >= 0) {
    editing_.MoveTo(static_cast<size_t>(props_.cursor), false);
  }
  Moved();
}

void RenderInput::SetCursorColor(Color color) {
  props_.cursor_color = color;
  if (cursor_) cursor_->SetColor(color);
  Changed(Change::kLook);
}

void RenderInput::SetPlaceholderStyle(uint8_t weight, Color color, double size) {
  props_.placeholder_font_weight = weight;
  props_.placeholder_color = color;
  props_.placeholder_font_size = static_cast<float>(size);
  placeholder_ = {};
  Changed(Change::kSize);
}

void RenderInput::SetShadows(ListOf<TextShadow> shadows) {
  shadows_ = std::move(shadows);
  paragraph_ = {};
  Changed(Change::kLook);
}

namespace {

using Change = RenderInput::Change;

// Of the text: the paragraph has to be built anew.
template <auto member, typename Value>
void SetText(RenderInput& input, Value value) {
  if constexpr (std::is_same_v<Value, Strings> || std::is_same_v<Value, FontFeatures>) {
    (input.props().text.*member).assign(value.begin(), value.end());
  } else {
    input.props().text.*member =
        static_cast<std::remove_reference_t<decltype(input.props().text.*member)>>(value);
  }
  input.TextChanged();
}

}  // namespace

void RenderInput::TextChanged() {
  paragraph_ = placeholder_ = {};
  Changed(Change::kSize);
}

void DeclareInput(Slots& slots) {
  slots.On<Slot::kMountInputRenderObject,
           [](Peer peer, const InputProps& props, ListOf<TextShadow> shadows,
              const InputHandlers& handlers) {
             return std::make_unique<RenderInput>(peer, props, shadows, handlers);
           }>();
  slots.On<Slot::kMeasureInputRenderObject, &RenderInput::Measure>();
  slots.On<Slot::kUpdateInputPageBottomPaddingHandler, &RenderInput::SetPaddingHandler>();
  slots.On<Slot::kFocusInputRenderObject, [](RenderInput& input) { input.SetFocus(true); }>();
  slots.On<Slot::kBlurInputRenderObject, [](RenderInput& input) { input.SetFocus(false); }>();

#define SET(slot, member, change, Type) \
  slots.On<Slot::kUpdateInput##slot, &RenderInput::Set<&InputProps::member, Change::change, Type>>()
  SET(Type, type, kNothing, Utf8);
  SET(Password, password, kSize, bool);
  SET(Placeholder, placeholder, kSize, Utf8);
  SET(MaxLength, max_length, kNothing, int32_t);
  SET(CursorSpacing, cursor_spacing, kNothing, int32_t);
  SET(AutoHeight, auto_height, kSize, bool);
  SET(ConfirmType, confirm_type, kNothing, Utf8);
  SET(ConfirmHold, confirm_hold, kNothing, bool);
  SET(AdjustPosition, adjust_position, kNothing, bool);
  SET(HoldKeyboard, hold_keyboard, kNothing, bool);
#undef SET
  slots.On<Slot::kUpdateInputIsMultiLine, [](RenderInput& input, bool is_multi_line) {
    input.props().is_multi_line = is_multi_line;
    input.TextChanged();
  }>();
  slots.On<Slot::kUpdateInputValue, &RenderInput::SetValue>();
  slots.On<Slot::kUpdateInputDisable, &RenderInput::SetDisabled>();
  slots.On<Slot::kUpdateInputFocus, &RenderInput::SetFocus>();
  slots.On<Slot::kUpdateInputCursorColor, &RenderInput::SetCursorColor>();
  slots.On<Slot::kUpdateInputPlaceholderStyle, &RenderInput::SetPlaceholderStyle>();
  slots.On<Slot::kUpdateInputCursor, [](RenderInput& input, int32_t place) {
    input.props().cursor = place;
    if (place >= 0) input.SetSelection();
  }>();
  slots.On<Slot::kUpdateInputSelectionStart, [](RenderInput& input, int32_t place) {
    input.props().selection_start = place;
    input.SetSelection();
  }>();
  slots.On<Slot::kUpdateInputSelectionEnd, [](RenderInput& input, int32_t place) {
    input.props().selection_end = place;
    input.SetSelection();
  }>();
  slots.On<Slot::kUpdateInputTextAlign, [](RenderInput& input, uint8_t align) {
    input.props().text_align = align;
    input.TextChanged();
  }>();
  slots.On<Slot::kUpdateInputTextShadows, &RenderInput::SetShadows>();
  slots.On<Slot::kUpdateInputColor, SetText<&TextStyle::color, Color>>();
  // The box around the field paints it, with its corners.
  slots.On<Slot::kUpdateInputBackgroundColor, [](RenderInput&, Color) {}>();
  slots.On<Slot::kUpdateInputDecorationColor, SetText<&TextStyle::decoration_color, Color>>();
  slots.On<Slot::kUpdateInputDecorationLine, SetText<&TextStyle::decoration_line, uint8_t>>();
  slots.On<Slot::kUpdateInputDecorationStyle, SetText<&TextStyle::decoration_style, uint8_t>>();
  slots.On<Slot::kUpdateInputDecorationThickness,
           SetText<&TextStyle::decoration_thickness, double>>();
  slots.On<Slot::kUpdateInputFontFeatures, SetText<&TextStyle::font_features, FontFeatures>>();
  slots.On<Slot::kUpdateInputFontSize, SetText<&TextStyle::font_size, double>>();
  slots.On<Slot::kUpdateInputLineHeight, [](RenderInput& input, double height) {
    SetText<&TextStyle::height>(input, std::isnan(height) ? 1 : height);  // as when it was made
  }>();
  slots.On<Slot::kUpdateInputFontWeight, SetText<&TextStyle::font_weight, uint8_t>>();
  slots.On<Slot::kUpdateInputFontStyle, SetText<&TextStyle::font_style, uint8_t>>();
  slots.On<Slot::kUpdateInputFontFamilies, SetText<&TextStyle::font_families, Strings>>();
  slots.On<Slot::kUpdateInputLetterSpacing, SetText<&TextStyle::letter_spacing, double>>();
  slots.On<Slot::kUpdateInputWordSpacing, SetText<&TextStyle::word_spacing, double>>();
}

}  // namespace framework
