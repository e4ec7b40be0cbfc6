#include "framework/render/input.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "framework/handle_scope.h"
#include "framework/input/focus.h"
#include "framework/input/utf16.h"
#include "framework/paint/painter.h"
#include "framework/render/layout_node.h"
#include "framework/window.h"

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
  void Move(const Rect& rect) {
    SetPlace({rect.x, rect.y});
    if (SetSize({rect.width, rect.height})) MarkNeedsPaint();
  }

  void Layout(Size) override {}
  bool IsGone() const override { return !is_lit; }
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
  wants_focus_ = props.focus;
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
  const auto behind = std::ranges::upper_bound(lines, editing_.cursor(), {},
                                               [](const Line& line) { return line.start; });
  return behind == lines.begin() ? lines.front() : *(behind - 1);
}

// Beside the grapheme before it in its line, else beside the one behind it.
Rect RenderInput::CursorRect() const {
  const Line line = CursorLine();
  const size_t cursor = editing_.cursor();
  double x = line.left;
  const auto edge = [&](Span grapheme, bool is_behind) {
    const HandleScope scope;
    const ui::Numbers rect = ui::Paragraph_getRectsForRange(
        paragraph(), static_cast<int64_t>(grapheme.start), static_cast<int64_t>(grapheme.end), 0);
    if (rect.size() < kRectNumbers) return;
    const bool is_right_to_left =
        rect[4] == static_cast<double>(engine::TextDirection::kRightToLeft);
    x = is_behind != is_right_to_left ? rect[2] : rect[0];
  };
  if (cursor > line.start) {
    edge(GraphemeAt(cursor - 1), true);
  } else if (cursor < editing_.text().size() && cursor < line.end) {
    edge(GraphemeAt(cursor), false);
  }
  return {static_cast<float>(x), static_cast<float>(line.Top()), kCursorWidth,
          static_cast<float>(line.Height())};
}

size_t RenderInput::PlaceAt(Point point) const {
  Prepare();
  const HandleScope scope;
  const ui::Numbers position = ui::Paragraph_getPositionForOffset(paragraph(), point);
  return position.empty() ? 0 : std::min(static_cast<size_t>(position[0]), editing_.text().size());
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
  return {content.x - scroll_.x, y - scroll_.y};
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
    size.height = static_cast<float>(std::ceil(height));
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
  ShowCursor();
  StartAnimating();
}

// ---- Painting -------------------------------------------------------------------------------

void RenderInput::Paint(Painter& painter) {
  painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size) {
    const Rect content = Content();
    ui::Canvas_save(canvas);
    ui::Canvas_clipRect(
        canvas, {content.x, content.y, content.x + content.width, content.y + content.height},
        kIntersect, true);
    const Point origin = TextOrigin();
    if (editing_.text().empty() && !props_.placeholder.empty()) {
      if (placeholder_.IsNull()) {
        placeholder_ = MakeParagraph(ToUtf16(props_.placeholder), true);
        ui::Paragraph_layout(placeholder(), content.width);
      }
      double y = content.y;
      if (!props_.is_multi_line) y += (content.height - ui::Paragraph_height(placeholder())) / 2;
      ui::Paragraph_paint(placeholder(), canvas, {content.x, y});
    } else {
      Prepare();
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
  const Rect content = Content();
  const Rect cursor = CursorRect();
  const auto follow = [](float& scroll, float start, float length, float room, float whole) {
    scroll = std::clamp(scroll, std::min(start, start + length - room), std::max(0.f, start));
    scroll = std::clamp(scroll, 0.f, std::max(0.f, whole - room));
  };
  const std::vector<Line> lines = Lines();
  Point scroll = scroll_;
  float x = static_cast<float>(scroll.x), y = static_cast<float>(scroll.y);
  if (props_.is_multi_line) {
    x = 0;
    follow(y, cursor.y, cursor.height, content.height,
           static_cast<float>(lines.back().Top() + lines.back().Height()));
  } else {
    y = 0;
    follow(x, cursor.x, cursor.width, content.width,
           static_cast<float>(lines.front().left + lines.front().width + kCursorWidth));
  }
  scroll_ = {x, y};
  if (!cursor_) return;
  const Point origin = TextOrigin();
  cursor_->is_lit = true;
  cursor_->Move({static_cast<float>(origin.x) + cursor.x, static_cast<float>(origin.y) + cursor.y,
                 cursor.width, cursor.height});
  cursor_->MarkContentChanged();
}

// ---- Coming, going, blinking ----------------------------------------------------------------

void RenderInput::Attached() {
  if (std::exchange(wants_focus_, false)) window().focus().Give(*this);
}

void RenderInput::Detached() { window().focus().TakeFrom(*this); }

bool RenderInput::Animate(TimePoint) {
  TellState();
  if (!has_focus_) return false;
  const TimePoint now = TimePoint::Now();
  if (now >= next_blink_) {
    cursor_->is_lit = !cursor_->is_lit;
    cursor_->MarkContentChanged();
    next_blink_ = now + kBlinkTime;
  }
  WaitToBlink();
  return false;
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
  const double height = lines.back().Top() + lines.back().Height();
  if (lines.size() == told_lines_ && height == told_height_) return;
  told_lines_ = lines.size();
  told_height_ = height;
  Tell(handlers_.line_change, static_cast<uint32_t>(std::lround(height)), ToRpx(height, window()),
       static_cast<uint32_t>(lines.size()));
}

// ---- Focus ----------------------------------------------------------------------------------

void RenderInput::GotFocus(double keyboard_height) {
  has_focus_ = true;
  told_selection_ = editing_.selection();
  if (!cursor_) {
    cursor_ =
        &vm::ObjectOf<RenderCursor>(ToHeap(std::make_unique<RenderCursor>(props_.cursor_color)));
    Insert(*cursor_, nullptr);
  }
  SetSelection();
  Moved();
  Tell(handlers_.focus, Utf8(ToUtf8(editing_.text())), static_cast<uint32_t>(keyboard_height));
}

void RenderInput::LostFocus() {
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
  const bool was_composing = !editing_.composing().IsEmpty();
  const std::u16string before = editing_.text();
  editing_.Type(text, limits());
  if (was_composing) Tell(handlers_.composition_end, Utf8(ToUtf8(text)));
  if (editing_.text() == before) return Moved();
  uint32_t code_point = kNoCodePoint;
  if (is_key && !text.empty()) {
    code_point = text.size() > 1 && text[0] >= 0xD800 && text[0] < 0xDC00
                     ? 0x10000 + ((text[0] - 0xD800u) << 10) + (text[1] - 0xDC00u)
                     : text[0];
  }
  Edited(code_point);
}

void RenderInput::Compose(std::u16string_view text) {
  if (editing_.composing().IsEmpty()) Tell(handlers_.composition_start, Utf8(ToUtf8(text)));
  editing_.Compose(text);
  paragraph_ = {};  // Another part is underlined.
  Tell(handlers_.composition_update, Utf8(ToUtf8(text)));
  Edited(kNoCodePoint);
}

void RenderInput::Press(const ui::KeyData& key) {
  const bool selecting = key.modifiers & kShift;
  const TextEditing::Step step =
      key.modifiers & kControl ? TextEditing::Step::kWord : TextEditing::Step::kGrapheme;
  if (key.key != kUp && key.key != kDown) wanted_x_ = std::nullopt;
  const auto remove = [&](bool forward) {
    const size_t before = editing_.text().size();
    editing_.Delete(step, forward);
    if (editing_.text().size() != before) Edited(kDeleted);
  };
  switch (key.key) {
    case kLeft:
    case kRight:
      editing_.Move(step, key.key == kRight, selecting);
      return Moved();
    case kUp:
    case kDown:
      MoveToLine(key.key == kDown, selecting);
      return Moved();
    case kHome:
    case kEnd:
      MoveInLine(key.key == kEnd, selecting, step == TextEditing::Step::kWord);
      return Moved();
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
  if (!wanted_x_) wanted_x_ = cursor.x;
  const std::vector<Line> lines = Lines();
  const double y = down ? cursor.y + cursor.height + 1 : cursor.y - 1;
  if (y < 0) return editing_.MoveTo(0, selecting);
  if (y > lines.back().Top() + lines.back().Height()) {
    return editing_.MoveTo(editing_.text().size(), selecting);
  }
  editing_.MoveTo(PlaceAt({*wanted_x_, y}), selecting);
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
}

std::u16string RenderInput::SelectedText() const {
  const Span selection = editing_.selection();
  if (props_.password) return {};
  return editing_.text().substr(selection.start, selection.end - selection.start);
}

void RenderInput::Edited(uint32_t code_point) {
  Moved();
  Changed(Change::kSize);
  Tell(handlers_.input, Utf8(ToUtf8(editing_.text())), static_cast<uint32_t>(editing_.cursor()),
       code_point);
}

void RenderInput::Moved() {
  if (width_ > 0) ShowCursor();
  MarkNeedsPaint();
  next_blink_ = TimePoint::Now() + kBlinkTime;
  WaitToBlink();
  StartAnimating();
  if (has_focus_) window().focus().MakeRoom();
}

// ---- Fingers --------------------------------------------------------------------------------

void RenderInput::Tapped(Point place, int count) {
  if (props_.disable) return;
  window().focus().Give(*this);
  const Point origin = TextOrigin();
  const Point own = FromWindow(place);
  const size_t touched = PlaceAt({own.x - origin.x, own.y - origin.y});
  editing_.MoveTo(touched, false);
  if (count == 2) {
    const Span word = WordAt(touched);
    editing_.MoveTo(word.start, false);
    editing_.MoveTo(word.end, true);
  }
  Moved();
}

bool RenderInput::Wants(const Drag& drag) const {
  const Point way{drag.place.x - drag.start.x, drag.place.y - drag.start.y};
  if (!has_focus_ || std::max(std::abs(way.x), std::abs(way.y)) < kDragSlop) return false;
  return drag.horizontal || (props_.is_multi_line &&
                             Lines().back().Top() + Lines().back().Height() > Content().height);
}

void RenderInput::Move(const Drag& drag) {
  const Point origin = TextOrigin();
  const auto place_of = [&](Point point) {
    const Point own = FromWindow(point);
    return PlaceAt({own.x - origin.x, own.y - origin.y});
  };
  if (drag.horizontal) {
    editing_.MoveTo(place_of(drag.start), false);
    editing_.MoveTo(place_of(drag.place), true);
    return Moved();
  }
  const std::vector<Line> lines = Lines();
  const double room = Content().height;
  if (!drag_scroll_) drag_scroll_ = scroll_.y;
  scroll_.y = std::clamp(*drag_scroll_ + drag.start.y - drag.place.y, 0.0,
                         std::max(0.0, lines.back().Top() + lines.back().Height() - room));
  MarkNeedsPaint();
}

// ---- From the renderer ----------------------------------------------------------------------

void RenderInput::Changed(Change change) {
  if (change == Change::kNothing) return;
  placeholder_ = {};
  MarkNeedsPaint();
  if (change != Change::kSize || !handlers_.mark_dirty || measured_ == Size()) return;
  const Size before = measured_;
  if (Measure(last_min_, last_max_) != before) vm::CallHandler(handlers_.mark_dirty, peer_);
}

void RenderInput::SetValue(Utf8 value) {
  editing_.SetText(ToUtf16(value));
  props_.value = std::string(value);
  Moved();
  Changed(Change::kSize);
  Tell(handlers_.set_value_completed, value);
}

void RenderInput::SetFocus(bool focus) {
  props_.focus = focus;
  wants_focus_ = focus && !attached();
  if (wants_focus_ || props_.disable) return;
  if (focus) {
    window().focus().Give(*this);
  } else {
    window().focus().TakeFrom(*this);
  }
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
  SET(IsMultiLine, is_multi_line, kSize, bool);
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
  slots.On<Slot::kUpdateInputValue, &RenderInput::SetValue>();
  slots.On<Slot::kUpdateInputDisable, &RenderInput::SetDisabled>();
  slots.On<Slot::kUpdateInputFocus, &RenderInput::SetFocus>();
  slots.On<Slot::kUpdateInputCursorColor, &RenderInput::SetCursorColor>();
  slots.On<Slot::kUpdateInputPlaceholderStyle, &RenderInput::SetPlaceholderStyle>();
  slots.On<Slot::kUpdateInputCursor, [](RenderInput& input, int32_t place) {
    input.props().cursor = place;
    input.SetSelection();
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
  slots.On<Slot::kUpdateInputDecorationColor, SetText<&TextStyle::decoration_color, Color>>();
  slots.On<Slot::kUpdateInputDecorationLine, SetText<&TextStyle::decoration_line, uint8_t>>();
  slots.On<Slot::kUpdateInputDecorationStyle, SetText<&TextStyle::decoration_style, uint8_t>>();
  slots.On<Slot::kUpdateInputDecorationThickness,
           SetText<&TextStyle::decoration_thickness, double>>();
  slots.On<Slot::kUpdateInputFontFeatures, SetText<&TextStyle::font_features, FontFeatures>>();
  slots.On<Slot::kUpdateInputFontSize, SetText<&TextStyle::font_size, double>>();
  slots.On<Slot::kUpdateInputLineHeight, SetText<&TextStyle::height, double>>();
  slots.On<Slot::kUpdateInputFontWeight, SetText<&TextStyle::font_weight, uint8_t>>();
  slots.On<Slot::kUpdateInputFontStyle, SetText<&TextStyle::font_style, uint8_t>>();
  slots.On<Slot::kUpdateInputFontFamilies, SetText<&TextStyle::font_families, Strings>>();
  slots.On<Slot::kUpdateInputLetterSpacing, SetText<&TextStyle::letter_spacing, double>>();
  slots.On<Slot::kUpdateInputWordSpacing, SetText<&TextStyle::word_spacing, double>>();
}

}  // namespace framework
